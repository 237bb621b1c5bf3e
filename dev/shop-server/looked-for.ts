import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { charged, chargedAccounts } from '../../shared/accounts/charged.ts'
import { unproven } from '../../shared/payments/unproven.ts'
import { approvalDay, refundOf, sentFrom, utcDay, voidOf } from '../../shared/reports/written.ts'
import { ingredientsIn, orderTypeIn, platformNumberIn, storeIn, unitsIn } from '../../shared/sale/named-in.ts'
import type { State } from '../../shared/state/model.ts'
import { boughtItem } from '../../shared/stock/bought.ts'
import { soldWith, wentTo } from '../../shared/tickets/went-on.ts'
import { creditedAccounts, givesCredit, hasValue, namedValue } from '../../shared/value/named-value.ts'
import type { Looked } from './row-file.ts'

/**
 * The lists that grow with every receipt, and what their rows are looked for by. A function that they are looked for with
 * stands in a small file, which imports types only: what it found in years of rows counts until that file changes.
 */
export const LISTS = {
  sales: {
    at: 'at',
    members: ['id', 'number', 'shiftId', 'customerId', 'originalSaleId'],
    readings: {
      ...{ utcDay, refundOf, voidOf, charged, chargedAccounts, hasValue, namedValue, givesCredit, creditedAccounts },
      ...{ storeIn, orderTypeIn, platformNumberIn, ingredientsIn, unitsIn, unproven },
    },
  },
  audit: { at: 'at', members: ['id', 'refId'], readings: { approvalDay, sentFrom } },
  stockMovements: { at: 'at', members: ['id', 'itemId', 'refId'], readings: { boughtItem } },
  receiptDocuments: { at: 'at', members: ['id', 'saleId'], readings: {} },
  kitchenOrders: { at: 'createdAt', members: ['id', 'ticketId', 'saleId'], readings: { wentTo, soldWith } },
} satisfies { [Name in keyof State]?: Looked }

/** What a file takes of others; types say nothing of what it does. */
const IMPORTS = /^import (?!type )([^'"]*) from '(\.[^']+)'/gm

function importsOf(file: string): Array<readonly [names: string, file: string]> {
  const found = readFileSync(file, 'utf8').matchAll(IMPORTS)
  return Array.from(found, ([, names = '', path = '']) => [names, join(file, '..', path)])
}

/** A file and all that it imports. */
function filesOf(file: string, known = new Set<string>()): Set<string> {
  if (known.has(file)) return known
  known.add(file)
  for (const [, imported] of importsOf(file)) filesOf(imported, known)
  return known
}

/** Tells one meaning of each function from another: by the text of its file, and of all that this one imports. */
export function readingVersions(): ReadonlyMap<string, string> {
  const versions = new Map<string, string>()
  for (const [names, file] of importsOf('dev/shop-server/looked-for.ts')) {
    const hash = createHash('sha256')
    for (const part of filesOf(file)) hash.update(readFileSync(part))
    const version = hash.digest('hex')
    for (const name of names.match(/\w+/g) ?? []) versions.set(name, version)
  }
  return versions
}
