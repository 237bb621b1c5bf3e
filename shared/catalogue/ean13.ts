import { fail } from '../core/errors.ts'

/** EAN-13 barcodes: their check digit and their bars. */

const GUARD = '101'
const CENTRE = '01010'

/** The bars of each digit with odd parity; the other two sets follow from them. */
const ODD_BARS = [
  '0001101',
  '0011001',
  '0010011',
  '0111101',
  '0100011',
  '0110001',
  '0101111',
  '0111011',
  '0110111',
  '0001011',
]
const invertBars = (bars: string) => [...bars].map((bar) => (bar === '1' ? '0' : '1')).join('')
const RIGHT_BARS = ODD_BARS.map(invertBars)
const EVEN_BARS = RIGHT_BARS.map((bars) => [...bars].reverse().join(''))

/** The first digit has no bars of its own: it decides which of the next six have even parity. */
const EVEN_POSITIONS = [
  '000000',
  '001011',
  '001101',
  '001110',
  '010011',
  '011001',
  '011100',
  '010101',
  '010110',
  '011010',
]

export function ean13CheckDigit(body: string): string {
  if (!/^\d{12}$/.test(body)) fail('INVALID_BARCODE', 'an EAN-13 body is 12 digits')
  const weightedSum = [...body].reduce((total, digit, index) => total + Number(digit) * (index % 2 ? 3 : 1), 0)
  return String((10 - (weightedSum % 10)) % 10)
}

export function isEan13(code: unknown): code is string {
  return typeof code === 'string' && /^\d{13}$/.test(code) && ean13CheckDigit(code.slice(0, 12)) === code[12]
}

/** Encodes a code as 95 modules: 1 is black, 0 is white. */
export function ean13Modules(code: string): string {
  if (!isEan13(code)) return fail('INVALID_BARCODE', `${code} is not a valid EAN-13`)
  const [first = 0, ...digits] = [...code].map(Number)
  const parity = EVEN_POSITIONS[first] ?? ''
  const leftBars = digits.slice(0, 6).map((digit, index) => (parity[index] === '1' ? EVEN_BARS : ODD_BARS)[digit])
  const rightBars = digits.slice(6).map((digit) => RIGHT_BARS[digit])
  return [GUARD, ...leftBars, CENTRE, ...rightBars, GUARD].join('')
}
