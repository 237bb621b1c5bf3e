import { expect, test } from 'vitest'
import { RECEIPT_PREFIX } from '../../shared/wire/receipt-prefix.ts'
import { ensurePrefix } from './devices.ts'

test('a new till gets a receipt prefix, also if another one sold under all short ones', () => {
  const prefixes = Object.assign(new Map<string, string>(), { has: (prefix: string) => prefix.length < 4 })
  expect(ensurePrefix({ prefixes, record: () => undefined }, 'till-9')).toMatch(RECEIPT_PREFIX)
})
