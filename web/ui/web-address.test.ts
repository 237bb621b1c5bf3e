/*
 * Runs webAddress on accepted and refused inputs.
 */
import { expect, test } from 'vitest'
import { webAddress } from './web-address.ts'

test.each([
  [' maps.app.goo.gl/x1 ', 'https://maps.app.goo.gl/x1'],
  ['http://localhost:4173', 'http://localhost:4173'],
  ['ulasan kami', ''],
  ['ulasan', ''],
  ['javascript:alert(1)', ''],
  ['sari@warung.id', ''],
  ['ftp://warung.id', ''],
])('webAddress of "%s" is "%s"', (typed, address) => {
  expect(webAddress(typed)).toBe(address)
})
