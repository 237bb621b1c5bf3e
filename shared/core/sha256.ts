/** SHA-256 without waiting: the engine answers at once, and every side must reach the same text. */

const ROUNDS = 64
const BLOCK = 64
const LENGTH_BYTES = 8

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
const START = PRIMES.slice(0, 8).map((prime) => fraction(Math.sqrt(prime)))

const turned = (word: number, bits: number) => (word >>> bits) | (word << (32 - bits))

function padded(text: string): DataView {
  const bytes = utf8(text)
  const blocks = Math.ceil((bytes.length + 1 + LENGTH_BYTES) / BLOCK)
  const view = new DataView(new ArrayBuffer(blocks * BLOCK))
  for (const [index, byte] of bytes.entries()) view.setUint8(index, byte)
  view.setUint8(bytes.length, 0x80)
  view.setUint32(view.byteLength - 4, bytes.length * 8)
  return view
}

function utf8(text: string): number[] {
  return Array.from(encodeURIComponent(text).matchAll(/%([0-9A-F]{2})|[^%]/g), ([sign, byte]) =>
    byte ? Number.parseInt(byte, 16) : sign.charCodeAt(0),
  )
}

function schedule(view: DataView, offset: number): number[] {
  const words = Array.from({ length: 16 }, (_, index) => view.getInt32(offset + index * 4))
  const at = (index: number) => words[index] as number
  for (let index = 16; index < ROUNDS; index++) {
    const [early, late] = [at(index - 15), at(index - 2)]
    const first = turned(early, 7) ^ turned(early, 18) ^ (early >>> 3)
    const second = turned(late, 17) ^ turned(late, 19) ^ (late >>> 10)
    words.push((at(index - 16) + first + at(index - 7) + second) | 0)
  }
  return words
}

/** 64 hexadecimal digits. */
export function sha256(text: string): string {
  const view = padded(text)
  let state = START
  for (let offset = 0; offset < view.byteLength; offset += BLOCK) {
    const words = schedule(view, offset)
    let [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0, h = 0] = state
    for (let round = 0; round < ROUNDS; round++) {
      const mixed = turned(e, 6) ^ turned(e, 11) ^ turned(e, 25)
      const choice = (e & f) ^ (~e & g)
      const one = (h + mixed + choice + (CONSTANTS[round] as number) + (words[round] as number)) | 0
      const two = ((turned(a, 2) ^ turned(a, 13) ^ turned(a, 22)) + ((a & b) ^ (a & c) ^ (b & c))) | 0
      ;[h, g, f, e, d, c, b, a] = [g, f, e, (d + one) | 0, c, b, a, (one + two) | 0]
    }
    const added = [a, b, c, d, e, f, g, h]
    state = state.map((word, index) => (word + (added[index] as number)) | 0)
  }
  return state.map((word) => (word >>> 0).toString(16).padStart(8, '0')).join('')
}
