/*
 * Draws a refused command with `createRefusedRow` and checks the plain text that a reader sees.
 * Both tests go through `refusalText`, which fixes the language, the time and the client, so that
 * they differ only in the code, the command and the error text.
 */
import { expect, test } from 'vitest'
import type { ClientCommand } from '../../shared/state/command.ts'
import { upsert } from '../../shared/testing/entities.ts'
import { command, NOON, shop } from '../../shared/testing/shop.ts'
import type { RejectedRow } from '../device/envelope.ts'
import { setLanguage } from '../i18n.ts'
import { plainText } from '../ui/html.ts'
import { createRefusedRow } from './refused-row.ts'

/**
 * The cast allows a row without `sale` or `kept`, so no total or item count is drawn. With a null
 * envelope, neither the drawer check nor the waiting reasons apply.
 */
function refusalText(code: string, refused: ClientCommand, errorText = ''): string {
  setLanguage('en')
  const row = { id: 'r', code, message: '', status: 409, at: NOON, command: refused } as RejectedRow
  const client = { state: shop(), envelope: null, money: String, errorText: () => errorText, now: () => NOON }
  return plainText(createRefusedRow(client)(row))
}

test('a refused change of an item names the item and what was typed', () => {
  // The amounts are expected as 27.000, not as 27000, which the `String` passed as `money` would
  // give: typed fields don't go through `client.money`.
  const change = upsert('items', { id: 'coffee', price: 27_000, cost: 0, categoryId: 'deleted' })
  const text = refusalText('UNKNOWN_REFERENCE', change, 'Category: no longer exists.')
  const parts = ['coffee', 'Selling price: 27.000', 'Unit cost: 0', 'Category: no longer exists.']
  for (const part of parts) expect(text).toContain(part)
})

test('a refused command shows its note', () => {
  // The error text is empty here, so the note has to come from the command's own data.
  const approval = command('staff.document.review', { id: 'd1', decision: 'apply', note: 'Three are torn' })
  expect(refusalText('STAFF_DOCUMENT_FINAL', approval)).toContain('Three are torn')
})
