import { expect, test } from 'vitest'
import { decodeTable } from './items-csv.ts'

const TEXT = 'name;price\nNescafé;2500'

test.each([
  ['utf-8', Buffer.from(TEXT)],
  ['windows-1252', Buffer.from(TEXT, 'latin1')],
  ['utf-16', Buffer.from(`\uFEFF${TEXT}`, 'utf16le')],
  ['utf-16 without a byte order mark', Buffer.from(TEXT, 'utf16le')],
  ['big-endian utf-16', Buffer.from(`\uFEFF${TEXT}`, 'utf16le').swap16()],
  ['big-endian utf-16 without a byte order mark', Buffer.from(TEXT, 'utf16le').swap16()],
])('decodeTable reads a price list that was saved as %s', (_name, bytes) => {
  expect(decodeTable(bytes)).toBe(TEXT)
})
