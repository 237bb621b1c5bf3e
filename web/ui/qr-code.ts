/**
 * The module matrix of a QR code (ISO/IEC 18004): bytes only, error correction of level M, the smallest version that
 * holds the text. Tables are indexed by version, so their first entry is never read.
 */

type Matrix = boolean[][]

const VERSIONS = 40
/**
 * Check codewords in each block of a version.
 */
const ECC_PER_BLOCK = [
  0, 10, 16, 26, 18, 24, 16, 18, 22, 22, 26, 30, 22, 22, 24, 24, 28, 28, 26, 26, 26, 26, 28, 28, 28, 28, 28, 28, 28, 28,
  28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28,
]
/**
 * The number of blocks that a version's data is split into.
 */
const BLOCKS = [
  0, 1, 1, 1, 2, 2, 4, 4, 4, 5, 5, 5, 8, 9, 9, 10, 10, 11, 13, 14, 16, 17, 17, 18, 20, 21, 23, 25, 26, 28, 29, 31, 33,
  35, 37, 38, 40, 43, 45, 47, 49,
]
const BYTE_MODE = 0b0100
const PADDING = [0xec, 0x11]

const entry = (table: readonly number[], version: number) => table[version] as number

// ---------- error correction: polynomials over GF(256) ----------

const FIELD = 0x11d
/**
 * Powers of 2 in the field. A value above 255 is reduced: 128 doubled is 256, which becomes 29.
 * After 255 powers they repeat.
 */
const POWERS: number[] = [1]
for (let at = 1; at < 255; at++) {
  const next = (POWERS[at - 1] as number) << 1
  POWERS.push(next > 255 ? next ^ FIELD : next)
}
const LOGARITHMS = new Map(POWERS.map((value, power) => [value, power]))

/**
 * Multiplies by adding exponents: 128 times 2 is 7 + 1, and power 8 is 29. Zero has no logarithm,
 * so it is answered first.
 */
function product(one: number, other: number): number {
  if (!one || !other) return 0
  return POWERS[((LOGARITHMS.get(one) ?? 0) + (LOGARITHMS.get(other) ?? 0)) % 255] as number
}

/** The generator of a degree, without its leading 1. */
function rsDivisor(degree: number): number[] {
  let divisor = [1]
  for (let at = 0; at < degree; at++) {
    const root = POWERS[at] as number
    // Multiplies the polynomial by one more factor, whose root is the next power of 2. For degree
    // 2, [1] becomes [1, 1], then [1, 3, 2], and [3, 2] is returned.
    divisor = [...divisor, 0].map((value, index) => value ^ product(divisor[index - 1] ?? 0, root))
  }
  return divisor.slice(1)
}

function rsRemainder(data: readonly number[], divisor: readonly number[]): number[] {
  let rest = divisor.map(() => 0)
  for (const value of data) {
    // One step of long division. The leading 1 that the divisor lacks would only cancel this
    // factor, so the rest moves up one place instead.
    const factor = value ^ (rest[0] as number)
    rest = divisor.map((part, at) => (rest[at + 1] ?? 0) ^ product(part, factor))
  }
  return rest
}

// ---------- the text as codewords ----------

/** Positions of the alignment patterns, along either side. */
function alignments(version: number): number[] {
  if (version === 1) return []
  const count = Math.floor(version / 7) + 2
  const last = 4 * version + 10
  // Places are counted back from the last one, so an uneven gap falls after the 6. Version 7 has a
  // step of 16 and gives 6, 22, 38. For version 32 the formula would give 28, but the standard has
  // 26.
  const step = version === 32 ? 26 : Math.ceil((last - 6) / (count - 1) / 2) * 2
  return [6, ...Array.from({ length: count - 1 }, (_, at) => last - (count - 2 - at) * step)]
}

/** Modules that carry codewords: all but the patterns, the format and the version. */
function rawModules(version: number): number {
  const side = 17 + 4 * version
  const across = alignments(version).length
  const patterns = across ? 25 * (across ** 2 - 3) - 10 * (across - 2) : 0
  // Takes off the three finder corners, the timing lines, and 31 modules for the format and the
  // dark one. Alignment patterns on a timing line share five modules with it, which are not taken
  // off twice. Version 1 keeps 441 - 192 - 10 - 31 = 208, or 26 codewords.
  return side ** 2 - 3 * 64 - 2 * (side - 16) - 31 - patterns - (version < 7 ? 0 : 36)
}

function dataCodewords(version: number): number {
  return Math.floor(rawModules(version) / 8) - entry(ECC_PER_BLOCK, version) * entry(BLOCKS, version)
}

const countBits = (version: number) => (version < 10 ? 8 : 16)

function versionFor(bytes: Uint8Array): number {
  for (let version = 1; version <= VERSIONS; version++) {
    // Mode, length and text must fit: version 1 has 16 data codewords, or 128 bits, so it holds 14
    // bytes, and 15 need version 2.
    if (4 + countBits(version) + 8 * bytes.length <= 8 * dataCodewords(version)) return version
  }
  throw new Error('QR_TOO_LONG')
}

function dataOf(bytes: Uint8Array, version: number): number[] {
  const capacity = dataCodewords(version)
  const binary = (value: number, length: number) => value.toString(2).padStart(length, '0')
  const head = binary(BYTE_MODE, 4) + binary(bytes.length, countBits(version))
  const bits = head + Array.from(bytes, (byte) => binary(byte, 8)).join('')
  // The head has 12 or 20 bits, so the four closing zeros complete a codeword.
  const ended = bits + '0'.repeat(Math.min(4, 8 * capacity - bits.length))
  const codewords = (ended.match(/.{1,8}/g) ?? []).map((group) => Number.parseInt(group.padEnd(8, '0'), 2))
  while (codewords.length < capacity) codewords.push(...PADDING)
  // Padding is added in pairs and may run one codeword over.
  return codewords.slice(0, capacity)
}

/** Takes the first of every block, then the second of every block; the shorter ones end earlier. */
function interleaved(blocks: readonly number[][]): number[] {
  const longest = Math.max(...blocks.map((block) => block.length))
  return Array.from({ length: longest }, (_, at) => blocks.flatMap((block) => block[at] ?? [])).flat()
}

export function encodeCodewords(bytes: Uint8Array): { version: number; codewords: number[] } {
  const version = versionFor(bytes)
  const data = dataOf(bytes, version)
  const count = entry(BLOCKS, version)
  const short = Math.floor(data.length / count)
  const shortBlocks = count - (data.length % count)
  const divisor = rsDivisor(entry(ECC_PER_BLOCK, version))
  const blocks = Array.from({ length: count }, (_, at) => {
    // The longer blocks come last, and each one shifts the start of the next by one. Version 8
    // splits 154 codewords into 38, 38, 39 and 39, starting at 0, 38, 76 and 115.
    const from = at * short + Math.max(0, at - shortBlocks)
    return data.slice(from, from + short + (at < shortBlocks ? 0 : 1))
  })
  const corrections = blocks.map((block) => rsRemainder(block, divisor))
  return { version, codewords: [...interleaved(blocks), ...interleaved(corrections)] }
}

// ---------- the matrix ----------

const MASKS: ReadonlyArray<(x: number, y: number) => boolean> = [
  (x, y) => (x + y) % 2 === 0,
  (_x, y) => y % 2 === 0,
  (x) => x % 3 === 0,
  (x, y) => (x + y) % 3 === 0,
  (x, y) => (Math.floor(x / 3) + Math.floor(y / 2)) % 2 === 0,
  (x, y) => ((x * y) % 2) + ((x * y) % 3) === 0,
  (x, y) => (((x * y) % 2) + ((x * y) % 3)) % 2 === 0,
  (x, y) => (((x + y) % 2) + ((x * y) % 3)) % 2 === 0,
]

/** A number followed by its check bits. */
function checked(value: number, divisor: number, bits: number): number {
  let rest = value << bits
  for (let at = 31 - Math.clz32(rest); at >= bits; at--) if ((rest >> at) & 1) rest ^= divisor << (at - bits)
  return (value << bits) | rest
}

const bitOf = (value: number, at: number) => ((value >> at) & 1) === 1

/** Everything that is the same whatever the text: null where a codeword's module goes. */
function patterns(version: number): (boolean | null)[][] {
  const size = 17 + 4 * version
  const grid = Array.from({ length: size }, () => Array<boolean | null>(size).fill(null))
  // Ignores places outside the grid, which the light rims of the finders reach.
  const set = (x: number, y: number, dark: boolean) => {
    const row = grid[y]
    if (row && x >= 0 && x < size) row[x] = dark
  }
  const square = (left: number, top: number, reach: number, dark: (ring: number) => boolean) => {
    for (let dy = -reach; dy <= reach; dy++) {
      for (let dx = -reach; dx <= reach; dx++) set(left + dx, top + dy, dark(Math.max(Math.abs(dx), Math.abs(dy))))
    }
  }
  // The timing lines run the full length; the finders drawn later overwrite their ends.
  for (let at = 0; at < size; at++) {
    set(6, at, at % 2 === 0)
    set(at, 6, at % 2 === 0)
  }
  const places = alignments(version)
  const last = places.at(-1)
  for (const y of places) {
    for (const x of places) {
      const underFinder = (x === 6 && y === 6) || (x === 6 && y === last) || (x === last && y === 6)
      if (!underFinder) square(x, y, 2, (ring) => ring !== 1)
    }
  }
  for (const [x, y] of [
    [3, 3],
    [size - 4, 3],
    [3, size - 4],
  ] as const) {
    // From the centre: a dark core of 3 by 3, a light ring, a dark ring, and the light rim.
    square(x, y, 4, (ring) => ring !== 2 && ring !== 4)
  }
  if (version >= 7) {
    // The version goes in twice, mirrored, beside two of the finders.
    const facts = checked(version, 0x1f25, 12)
    for (let at = 0; at < 18; at++) {
      const [near, far] = [Math.floor(at / 3), size - 11 + (at % 3)]
      set(near, far, bitOf(facts, at))
      set(far, near, bitOf(facts, at))
    }
  }
  return grid
}

/** Level M and the mask, written twice. */
function writeFormat(grid: (boolean | null)[][], mask: number): void {
  const size = grid.length
  // Level M is written as 00, so the mask number alone is the value. Mask 0 would give only zeros
  // without the XOR.
  const facts = checked(mask, 0x537, 10) ^ 0x5412
  const set = (x: number, y: number, at: number) => {
    ;(grid[y] as (boolean | null)[])[x] = bitOf(facts, at)
  }
  for (let at = 0; at < 15; at++) {
    // Around the finder at the top left, past the timing lines, then once along the two others.
    if (at < 8) set(8, at + (at > 5 ? 1 : 0), at)
    else set(at === 8 ? 7 : 14 - at, 8, at)
    if (at < 8) set(size - 1 - at, 8, at)
    else set(8, size - 15 + at, at)
  }
  ;(grid[size - 8] as (boolean | null)[])[8] = true
}

/** The free modules in the order of the codewords: up and down in columns of two, from the right. */
function* path(size: number): Generator<readonly [x: number, y: number]> {
  let up = true
  for (let right = size - 1; right > 0; right -= 2) {
    // Steps over the vertical timing line, so that the pairs left of it are columns 5 and 4, 3 and
    // 2, 1 and 0.
    if (right === 6) right = 5
    for (let at = 0; at < size; at++) {
      const y = up ? size - 1 - at : at
      yield [right, y]
      yield [right - 1, y]
    }
    up = !up
  }
}

const RUN = /0{5,}|1{5,}/g
/** A finder's stripes beside a light stretch; they may overlap. */
const LIKE_FINDER = /(?=00001011101|10111010000)/g

/** How hard a symbol is to read: the lower, the better. */
export function penalty(matrix: Matrix): number {
  const rows = matrix.map((row) => row.map(Number).join(''))
  const columns = matrix.map((_, x) => matrix.map((row) => Number(row[x])).join(''))
  let score = 0
  for (const line of [...rows, ...columns]) {
    // A run of 5 costs 3 points, one of 6 costs 4.
    for (const [run] of line.matchAll(RUN)) score += run.length - 2
    score += 40 * [...line.matchAll(LIKE_FINDER)].length
  }
  // Squares of 2 by 2 may overlap: a plain area of 3 by 3 holds four and costs 12.
  for (let y = 1; y < matrix.length; y++) {
    for (let x = 1; x < matrix.length; x++) {
      const corner = matrix[y]?.[x]
      if (corner === matrix[y - 1]?.[x] && corner === matrix[y]?.[x - 1] && corner === matrix[y - 1]?.[x - 1])
        score += 3
    }
  }
  const total = matrix.length ** 2
  const dark = matrix.flat().filter(Boolean).length
  // Costs 10 for each full 5% that the dark share is away from half. Symbols have an odd side, so
  // exactly half, which would give -10, can't occur.
  return score + 10 * (Math.ceil(Math.abs(20 * dark - 10 * total) / total) - 1)
}

export function qrMatrix(text: string): Matrix {
  const { version, codewords } = encodeCodewords(new TextEncoder().encode(text))
  const fixed = patterns(version)
  // Fills the format's modules so that they don't count as free. Each candidate writes its own
  // mask over them.
  writeFormat(fixed, 0)
  const free = [...path(fixed.length)].filter(([x, y]) => fixed[y]?.[x] === null)
  const candidates = MASKS.map((masked, mask): Matrix => {
    const grid = fixed.map((row) => [...row])
    writeFormat(grid, mask)
    for (const [at, [x, y]] of free.entries()) {
      // Highest bit first: module 10 takes bit 5 of codeword 1. Modules left after the last
      // codeword count as 0 and are still masked.
      const dark = bitOf(codewords[at >> 3] ?? 0, 7 - (at % 8))
      ;(grid[y] as (boolean | null)[])[x] = dark !== masked(x, y)
    }
    return grid as Matrix
  })
  const scores = candidates.map(penalty)
  // If scores are equal, the lowest mask number wins.
  return candidates[scores.indexOf(Math.min(...scores))] as Matrix
}
