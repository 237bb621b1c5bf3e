/** Passwords that are guessed first. Those below the minimum length aren't listed. */

/** Neighbouring keys on common keyboards. */
const KEY_SEQUENCES = [
  '01234567890123456789',
  '98765432109876543210',
  'abcdefghijklmnopqrstuvwxyz',
  'qwertyuiopasdfghjklzxcvbnm',
  'qwertzuiopasdfghjklyxcvbnm',
  'azertyuiopqsdfghjklmwxcvbn',
  '1qaz2wsx3edc4rfv5tgb6yhn',
  'qazwsxedcrfvtgbyhnujm',
  '1q2w3e4r5t6y7u8i9o0p',
  'q1w2e3r4t5y6u7i8o9p0',
]

/** Words that people combine with a number or sign, in languages common in Indonesia. */
const COMMON_WORDS = new Set(
  `aku cinta kamu|akucinta|akucintakamu|akusayangkamu|admin|administrator|alhamdulillah|allahuakbar|anjing|babygirl|bali|
  bandung|barcelona|baseball|basketball|bismillah|bonjour|butterfly|changeme|chocolate|cinta|cintaku|computer|dragon|doraemon|
  facebook|football|freedom|garuda|ganteng|google|hello|indonesia|indonesiaku|iloveu|iloveyou|jakarta|jesus|kasir|katasandi|
  kucing|letmein|liverpool|login|manchester|master|merdeka|michael|monkey|motdepasse|naruto|password|passwort|persib|persija|
  pokemon|princess|qwerty|qwertyuiop|rahasia|restaurant|restoran|samsung|sayang|sayangku|sayangkamu|secret|semangat|spongebob|
  starwars|sunshine|superman|surabaya|terserah|tobrena|toko|trustno|warung|welcome|whatever|yogyakarta`
    .split('|')
    .map((word) => word.replace(/\s/g, '')),
)

/** Characters commonly used in place of letters. */
const LETTER_BY_SIGN: Readonly<Record<string, string>> = {
  '0': 'o',
  '1': 'i',
  '3': 'e',
  '4': 'a',
  '5': 's',
  '@': 'a',
  $: 's',
}
const MAX_LENGTH = 20

export function isCommonPassword(password: string): boolean {
  // Longer passwords count as uncommon without any further test.
  if (password.length > MAX_LENGTH) return false
  const text = password.toLowerCase()
  // Catches a block of one to three characters that fills the whole text by repetition, such as
  // "abcabc", and any unbroken piece of a key sequence, such as "456789".
  if (/^([\x20-\x7e]{1,3})\1+$/.test(text) || KEY_SEQUENCES.some((run) => run.includes(text))) return true
  // Cuts digits and signs off the end, so "bali2024" leaves "bali". This must precede the letter
  // replacement, or "password1" would become "passwordi" and be missed.
  const [, word = ''] = /^[\d\W_]*?(\S+?)[\d\W_]*$/.exec(text) ?? []
  // Signs inside the word become letters: "p@ssw0rd" is looked up as "password".
  const letters = word.replace(/[01345@$]/g, (sign) => LETTER_BY_SIGN[sign] ?? sign)
  const half = letters.slice(0, letters.length / 2)
  // Also finds a listed word typed twice, such as "balibali", whose blocks are too long for the
  // repetition test above. An odd length can't match, as the half is rounded down.
  return COMMON_WORDS.has(letters) || (half + half === letters && COMMON_WORDS.has(half))
}
