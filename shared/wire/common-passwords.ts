/** What strangers try first. Only passwords that are long enough for an account need to be here. */

/** Keys in a row, as fingers find them. */
const RUNS = [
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

/** Words that get a number or a sign behind them, in the languages of this country and its guests. */
const WORDS = new Set(
  `aku cinta kamu|akucinta|akucintakamu|akusayangkamu|admin|administrator|alhamdulillah|allahuakbar|anjing|babygirl|bali|
  bandung|barcelona|baseball|basketball|bismillah|bonjour|butterfly|changeme|chocolate|cinta|cintaku|computer|dragon|doraemon|
  facebook|football|freedom|garuda|ganteng|google|hello|indonesia|indonesiaku|iloveu|iloveyou|jakarta|jesus|kasir|katasandi|
  kucing|letmein|liverpool|login|manchester|master|merdeka|michael|monkey|motdepasse|naruto|password|passwort|persib|persija|
  pokemon|princess|qwerty|qwertyuiop|rahasia|restaurant|restoran|samsung|sayang|sayangku|sayangkamu|secret|semangat|spongebob|
  starwars|sunshine|superman|surabaya|terserah|tobrena|toko|trustno|warung|welcome|whatever|yogyakarta`
    .split('|')
    .map((word) => word.replace(/\s/g, '')),
)

/** Signs that stand for a letter. */
const LETTERS: Readonly<Record<string, string>> = { '0': 'o', '1': 'i', '3': 'e', '4': 'a', '5': 's', '@': 'a', $: 's' }
const LONGEST = 20

export function isCommonPassword(password: string): boolean {
  if (password.length > LONGEST) return false
  const typed = password.toLowerCase()
  if (/^([\x20-\x7e]{1,3})\1+$/.test(typed) || RUNS.some((run) => run.includes(typed))) return true
  const [, word = ''] = /^[\d\W_]*?(\S+?)[\d\W_]*$/.exec(typed) ?? []
  const spelled = word.replace(/[01345@$]/g, (sign) => LETTERS[sign] ?? sign)
  const half = spelled.slice(0, spelled.length / 2)
  return WORDS.has(spelled) || (half + half === spelled && WORDS.has(half))
}
