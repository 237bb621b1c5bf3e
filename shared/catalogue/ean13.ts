import { fail } from '../core/errors.ts'

/** EAN-13: the 13 digits that every scanner reads, and the bars that stand for them. */

const GUARD = '101'
const CENTRE = '01010'

/** The bars of each digit with odd parity; the other two sets follow from them. */
const ODD = [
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
const inverted = (bars: string) => [...bars].map((bar) => (bar === '1' ? '0' : '1')).join('')
const RIGHT = ODD.map(inverted)
const EVEN = RIGHT.map((bars) => [...bars].reverse().join(''))

/** The first digit has no bars: it shows in which of the next six have even parity. */
const EVEN_PLACES = ['000000', '001011', '001101', '001110', '010011', '011001', '011100', '010101', '010110', '011010']

export function ean13CheckDigit(body: string): string {
  if (!/^\d{12}$/.test(body)) fail('INVALID_BARCODE', 'an EAN-13 body is 12 digits')
  const weighed = [...body].reduce((total, digit, index) => total + Number(digit) * (index % 2 ? 3 : 1), 0)
  return String((10 - (weighed % 10)) % 10)
}

export function isEan13(code: unknown): code is string {
  return typeof code === 'string' && /^\d{13}$/.test(code) && ean13CheckDigit(code.slice(0, 12)) === code[12]
}

/** The 95 modules of a code, a 1 for each bar. */
export function ean13Modules(code: string): string {
  if (!isEan13(code)) return fail('INVALID_BARCODE', `${code} is not a valid EAN-13`)
  const [first = 0, ...digits] = [...code].map(Number)
  const parity = EVEN_PLACES[first] ?? ''
  const left = digits.slice(0, 6).map((digit, index) => (parity[index] === '1' ? EVEN : ODD)[digit])
  const right = digits.slice(6).map((digit) => RIGHT[digit])
  return [GUARD, ...left, CENTRE, ...right, GUARD].join('')
}
