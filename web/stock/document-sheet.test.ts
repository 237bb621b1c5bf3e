import { expect, test } from 'vitest'
import { documentTypeName, WRITTEN_TYPES } from './document-sheet.ts'

test('the list of papers names every kind that a shop makes in words', () => {
  const names = [...WRITTEN_TYPES, 'purchase_order', 'purchase_receipt'].map(documentTypeName)
  expect(names.filter((name) => name.includes('_'))).toEqual([])
})
