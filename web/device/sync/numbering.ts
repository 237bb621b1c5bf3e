import type { ClientCommand } from '../../../shared/state/command.ts'
import { withData } from '../../../shared/tickets/table-work.ts'
import { RECEIPT_PREFIX, saleNumber, salePrefix } from '../../../shared/wire/receipt-prefix.ts'
import { type Envelope, isDecided, type RejectedRow } from '../envelope.ts'

/** A till numbers its receipts itself, `<prefix>-<n>`, so that it never needs the network to print one. */

const rankIn = (number: string) => Number(number.slice(number.lastIndexOf('-') + 1)) || 0

/** The highest number known here: of a sale made, queued, sent or refused, or held by the server. */
export function lastReceiptNumber(envelope: Envelope, prefix: string): number {
  const { state, outbox = [], rejected = [], sentNumbers = [] } = envelope
  const told = state.history?.receiptNumbers as Record<string, unknown> | undefined
  let highest = Number(told?.[prefix]) || 0
  const count = (number: unknown) => {
    if (typeof number !== 'string' || !number.startsWith(`${prefix}-`)) return
    highest = Math.max(highest, Number(number.slice(prefix.length + 1)) || 0)
  }
  // The numbers of the system that the shop had before are no till's.
  for (const sale of state.sales ?? []) if ('number' in sale && !sale.archived) count(sale.number)
  for (const command of outbox) count(command.data?.number)
  for (const row of rejected) count(row.command?.data?.number)
  for (const number of sentNumbers) count(number)
  return highest
}

export const nextReceiptNumber = (envelope: Envelope, prefix: string): string =>
  `${prefix}-${lastReceiptNumber(envelope, prefix) + 1}`

interface Renumbered {
  envelope: Envelope
  /** Refused sales that wait for the server again. */
  moved: ClientCommand[]
  count: number
}

/** Sales refused because their prefix is another till's, in the order of their numbers. */
export function wronglyNumbered(envelope: Envelope, prefix: string): RejectedRow[] {
  const number = (row: RejectedRow) => saleNumber(row.command) ?? ''
  return (envelope.rejected ?? [])
    .filter((row) => row.code === 'RECEIPT_PREFIX_TAKEN' && !isDecided(row))
    .filter((row) => number(row) && salePrefix(row.command) !== prefix)
    .sort((a, b) => rankIn(number(a)) - rankIn(number(b)) || (a.at < b.at ? -1 : 1))
}

/**
 * Gives this till the prefix that is its own: the sales refused for the old one come back ahead of the queue, and every
 * sale that still waits gets the next number of the new one.
 */
export function renumberPrefix(envelope: Envelope, prefix: string, old: readonly string[] = []): Renumbered {
  if (!envelope || !RECEIPT_PREFIX.test(prefix)) return { envelope, moved: [], count: 0 }
  const taken = wronglyNumbered(envelope, prefix)
  const ids = new Set(taken.map((row) => row.id))
  const oldPrefixes = new Set([...old, ...taken.map((row) => salePrefix(row.command))])
  oldPrefixes.delete('')
  oldPrefixes.delete(prefix)
  const stale = (command: ClientCommand) => ids.has(command.id) || oldPrefixes.has(salePrefix(command))
  if (!taken.length && !envelope.outbox.some(stale)) {
    const same = envelope.receiptPrefix === prefix
    return { envelope: same ? envelope : { ...envelope, receiptPrefix: prefix }, moved: [], count: 0 }
  }

  const outbox = [...taken.map((row) => row.command), ...envelope.outbox.filter((command) => !ids.has(command.id))]
  const rejected = (envelope.rejected ?? []).filter((row) => !ids.has(row.id))
  const next: Envelope = { ...envelope, receiptPrefix: prefix, pullTag: null, outbox, rejected }
  const numbers = new Map<unknown, string>()
  for (const [index, command] of outbox.entries()) {
    if (!stale(command)) continue
    const number = nextReceiptNumber(next, prefix)
    outbox[index] = withData(command, { number })
    numbers.set(command.data.id ?? command.id, number)
  }
  const sales = envelope.state.sales.map((sale) => {
    const number = sale.type === 'SALE' ? numbers.get(sale.id) : undefined
    return number ? { ...sale, number } : sale
  })
  return {
    envelope: { ...next, state: { ...envelope.state, sales } },
    moved: outbox.filter((command) => ids.has(command.id)),
    count: numbers.size,
  }
}
