import { expect, test } from 'vitest'
import { decodeTable } from './items-csv.ts'

const TEXT = 'name;price\nNescafé;2500'

test.each([
  ['utf-8', Buffer.from(TEXT)],
  ['windows-1252', Buffer.from(TEXT, 'latin1')],
  ['utf-16', Buffer.from(`\uFEFF${TEXT}`, 'utf16le')],
])('reads a price list that was saved as %s', (_name, bytes) => {
  expect(decodeTable(bytes)).toBe(TEXT)
})
