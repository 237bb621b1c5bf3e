/** SHA-256 without waiting: the engine answers at once, and every side must reach the same text. */

const ROUNDS = 64
const BLOCK = 64
const LENGTH_BYTES = 8

/**
 * Expects a value of 2 or more. Divisors above the square root are not needed, as each would pair
 * with a smaller one.
 */
const isPrime = (value: number) => {
  for (let divisor = 2; divisor * divisor <= value; divisor++) if (value % divisor === 0) return false
  return true
}

function firstPrimes(count: number): number[] {
  const primes: number[] = []
  for (let value = 2; primes.length < count; value++) if (isPrime(value)) primes.push(value)
  return primes
}

/** The first 32 bits behind the point of a root. */
const fraction = (root: number) => Math.floor((root % 1) * 2 ** 32) | 0
const PRIMES = firstPrimes(ROUNDS)
const CONSTANTS = PRIMES.map((prime) => fraction(Math.cbrt(prime)))
/**
 * The root of 2 is 1.41421356…, and its fraction times 2 ** 32 gives the first word, 0x6a09e667.
 */
const START = PRIMES.slice(0, 8).map((prime) => fraction(Math.sqrt(prime)))

/**
 * Rotates right. `>>>` fills with zeros, where `>>` would copy the sign bit into the result.
 */
const turned = (word: number, bits: number) => (word >>> bits) | (word << (32 - bits))

/** The message with its length, in whole blocks. */
function padded(bytes: ArrayLike<number>): DataView {
  const blocks = Math.ceil((bytes.length + 1 + LENGTH_BYTES) / BLOCK)
  const all = new Uint8Array(blocks * BLOCK)
  all.set(bytes)
  // A single 1 bit ends the message, so that trailing zero bytes still change the digest.
  all[bytes.length] = 0x80
  const view = new DataView(all.buffer)
  // Length in bits, big-endian. The upper four of its eight bytes stay zero, which fits messages
  // below 2 ** 29 bytes.
  view.setUint32(view.byteLength - 4, bytes.length * 8)
  return view
}

/**
 * Escapes carry the UTF-8 bytes: "é" becomes %C3%A9, so 195 and 169. Other characters are ASCII. A
 * lone surrogate throws a URIError.
 */
function utf8(text: string): number[] {
  return Array.from(encodeURIComponent(text).matchAll(/%([0-9A-F]{2})|[^%]/g), ([sign, byte]) =>
    byte ? Number.parseInt(byte, 16) : sign.charCodeAt(0),
  )
}

/** One list for every block: a card's fingerprint takes two thousand of them. */
const words = new Int32Array(ROUNDS)

/**
 * Overwrites the shared `words`, so it must run before the rounds of each block.
 */
function schedule(view: DataView, offset: number): void {
  for (let index = 0; index < 16; index++) words[index] = view.getInt32(offset + index * 4)
  for (let index = 16; index < ROUNDS; index++) {
    const [early, late] = [words[index - 15] as number, words[index - 2] as number]
    const first = turned(early, 7) ^ turned(early, 18) ^ (early >>> 3)
    const second = turned(late, 17) ^ turned(late, 19) ^ (late >>> 10)
    // Storing into an Int32Array wraps the sum to 32 bits.
    words[index] = (words[index - 16] as number) + first + (words[index - 7] as number) + second
  }
}

export function sha256Bytes(bytes: ArrayLike<number>): Uint8Array {
  const view = padded(bytes)
  // A copy, as the blocks add to it and `START` must serve the next call.
  const state = Int32Array.from(START)
  for (let offset = 0; offset < view.byteLength; offset += BLOCK) {
    schedule(view, offset)
    let [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0, h = 0] = state
    for (let round = 0; round < ROUNDS; round++) {
      const mixed = turned(e, 6) ^ turned(e, 11) ^ turned(e, 25)
      const choice = (e & f) ^ (~e & g)
      const one = (h + mixed + choice + (CONSTANTS[round] as number) + (words[round] as number)) | 0
      const two = ((turned(a, 2) ^ turned(a, 13) ^ turned(a, 22)) + ((a & b) ^ (a & c) ^ (b & c))) | 0
      h = g
      g = f
      f = e
      e = (d + one) | 0
      d = c
      c = b
      b = a
      a = (one + two) | 0
    }
    // Each block starts from the sums left by the one before, so blocks must be taken in order.
    for (const [index, word] of [a, b, c, d, e, f, g, h].entries()) state[index] = (state[index] as number) + word
  }
  const digest = new DataView(new ArrayBuffer(32))
  for (const [index, word] of state.entries()) digest.setInt32(index * 4, word)
  return new Uint8Array(digest.buffer)
}

/** 64 hexadecimal digits. */
export const sha256 = (text: string): string =>
  Array.from(sha256Bytes(utf8(text)), (byte) => byte.toString(16).padStart(2, '0')).join('')
