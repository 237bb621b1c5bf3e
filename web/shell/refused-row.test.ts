import { expect, test } from 'vitest'
import { upsert } from '../../shared/testing/entities.ts'
import { NOON, shop } from '../../shared/testing/shop.ts'
import type { RejectedRow } from '../device/envelope.ts'
import { setLanguage } from '../i18n.ts'
import { plainText } from '../ui/html.ts'
import { createRefusedRow } from './refused-row.ts'

test('a refused change of an item names the item and what was typed', () => {
  setLanguage('en')
  const command = upsert('items', { id: 'coffee', price: 27_000, cost: 0, categoryId: 'deleted' })
  const row = { id: 'r', code: 'UNKNOWN_REFERENCE', message: '', status: 409, at: NOON, command } as RejectedRow
  const client = { state: shop(), envelope: null, money: String, errorText: () => 'Category: no longer exists.' }
  const text = plainText(createRefusedRow({ ...client, now: () => NOON })(row))
  const parts = ['coffee', 'Selling price: 27.000', 'Unit cost: 0', 'Category: no longer exists.']
  for (const part of parts) expect(text).toContain(part)
})
