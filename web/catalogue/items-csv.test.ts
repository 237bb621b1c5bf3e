/*
 * Checks that price lists are decoded whatever encoding they were saved in, and that the notice
 * about taken codes appears only when a code is in use.
 */
import { expect, test } from 'vitest'
import { itemImport } from '../../shared/setup/item-import.ts'
import { upsert } from '../../shared/testing/entities.ts'
import { run, shop } from '../../shared/testing/shop.ts'
import { decodeTable, takenCodesNotice } from './items-csv.ts'

/**
 * The é tells the encodings apart: it is two bytes in UTF-8 but one in windows-1252, where it
 * isn't valid UTF-8.
 */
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

test('takenCodesNotice explains how to change the prices of items that exist', () => {
  const state = run(shop(), upsert('items', { id: 'pipe', name: 'Pipe', sku: 'PVC34', price: 28_500 }))
  const read = (sku: string) => {
    // The file has no ids, so its row becomes an item 'new', whose code then clashes with that of
    // 'pipe'.
    const options = { uid: () => 'new', at: '2026-12-01T00:00:00.000Z' }
    return String(takenCodesNotice(itemImport(`sku,name,price\n${sku},Pipe,29500`, state, options)))
  }
  expect(read('PVC34')).toContain('export the catalog')
  expect(read('PVC12')).toBe('false')
})
