import { expect, test } from 'vitest'
import { documentStatuses, documentTypes } from '../../shared/stock/document-rows.ts'
import { documentStatusName, documentTypeName } from './document-sheet.ts'

test('the list of papers names every kind and status in words, and no two kinds alike', () => {
  const kinds = documentTypes.map(documentTypeName)
  expect(new Set(kinds).size).toBe(kinds.length)
  const statuses = ['partial', ...documentStatuses]
  expect(kinds.filter((name) => name.includes('_'))).toEqual([])
  expect(statuses.filter((status) => documentStatusName(status) === status)).toEqual([])
})
