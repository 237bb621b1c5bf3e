/*
 * Compares `sha256` with Node's own hash.
 */
import { createHash } from 'node:crypto'
import { expect, it } from 'vitest'
import { sha256 } from './sha256.ts'

it('gives the digest that everybody else gives', () => {
  // Padding takes at least 9 bytes, so 55 bytes fill one block and 56 need a second.
  const texts = [
    '',
    'ses-1:stf-2',
    'Gudang é 倉庫 🍋',
    ...[54, 55, 56, 63, 64, 65, 300].map((length) => 'a'.repeat(length)),
  ]
  for (const text of texts) expect(sha256(text)).toBe(createHash('sha256').update(text).digest('hex'))
})
