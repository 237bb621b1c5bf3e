/*
 * Checks the drawings of `qrSvg` through its markup: the version at the edges of capacity, the
 * refusal of one byte too many, two drawings known by their hash, and the label.
 */
import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { qrSvg } from './qr.ts'

/**
 * The side is the symbol plus 4 light modules at both ends, and a symbol has 17 + 4 × version
 * modules. Version 1 gives 21 + 8 = 29, and (29 - 25) / 4 = 1.
 */
const versionOf = (text: string) => (Number(/viewBox="0 0 (\d+)/.exec(qrSvg(text).text)?.[1]) - 25) / 4

test.each([
  ['an empty text', '', 1],
  ['14 bytes', 'a'.repeat(14), 1],
  ['15 bytes', 'a'.repeat(15), 2],
  ['8 letters of two bytes each', 'é'.repeat(8), 2],
  ['the first text whose length takes 16 bits', 'a'.repeat(181), 10],
  ['the longest text', 'a'.repeat(2_331), 40],
])('the QR code of %s has the smallest version that holds it', (_name, text, version) => {
  expect(versionOf(text)).toBe(version)
})

test('a text that is too long for a QR code is refused', () => {
  expect(() => qrSvg('a'.repeat(2_332))).toThrow('QR_TOO_LONG')
})

test('two QR codes are drawn as they were when a decoder read them', () => {
  // Both drawings were verified with a decoder. Versions above 6 also encode their number.
  const link = 'https://till.example/?enroll=1#code='
  // Hashes the whole markup, so even a changed attribute fails here. Five links make 180 bytes,
  // enough for a version above 6.
  const drawn = [link, link.repeat(5)].map((text) =>
    createHash('sha256').update(qrSvg(text).text).digest('hex').slice(0, 16),
  )
  expect(drawn).toEqual(['c3e74e1a100a2f28', '2229f009668d0a54'])
})

test('the label of a QR code is escaped, and read by screen readers', () => {
  expect(qrSvg('a', { label: 'Ana’s "bar" & co' }).text).toContain('aria-label="Ana’s &quot;bar&quot; &amp; co"')
  expect(qrSvg('a').text).toContain('aria-hidden="true"')
})
