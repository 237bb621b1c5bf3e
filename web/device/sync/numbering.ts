import type { ClientCommand } from '../../../shared/state/command.ts'
import { withData } from '../../../shared/tickets/table-work.ts'
import { RECEIPT_PREFIX, saleNumber, salePrefix } from '../../../shared/wire/receipt-prefix.ts'
import { type Envelope, isSettled, type RejectedRow } from '../envelope.ts'

/** Each till numbers its own receipts, `<prefix>-<n>`, so that it can print them offline. */

const sequenceOf = (number: string) => Number(number.slice(number.lastIndexOf('-') + 1)) || 0

/** Considers sales that were made, queued, sent or refused here, and those of the server. */
export function lastReceiptNumber(envelope: Envelope, prefix: string): number {
  const { state, outbox = [], rejected = [], sentNumbers = [] } = envelope
  const olderNumbers = state.history?.receiptNumbers as Record<string, unknown> | undefined
  let highest = Number(olderNumbers?.[prefix]) || 0
  const include = (number: unknown) => {
    if (typeof number !== 'string' || !number.startsWith(`${prefix}-`)) return
    highest = Math.max(highest, Number(number.slice(prefix.length + 1)) || 0)
  }
  // Imported sales have the numbers of an earlier system.
  for (const sale of state.sales ?? []) if ('number' in sale && !sale.archived) include(sale.number)
  for (const command of outbox) include(command.data?.number)
  for (const row of rejected) include(row.command?.data?.number)
  for (const number of sentNumbers) include(number)
  return highest
}

export const nextReceiptNumber = (envelope: Envelope, prefix: string): string =>
  `${prefix}-${lastReceiptNumber(envelope, prefix) + 1}`

interface Renumbered {
  envelope: Envelope
  /** Refused sales that are queued again. */
  moved: ClientCommand[]
  /** Sales that got a new number. */
  count: number
}

/** Sales that were refused because their prefix belongs to another till, by number. */
export function misnumberedSales(envelope: Envelope, prefix: string): RejectedRow[] {
  const numberOf = (row: RejectedRow) => saleNumber(row.command) ?? ''
  return (envelope.rejected ?? [])
    .filter((row) => row.code === 'RECEIPT_PREFIX_TAKEN' && !isSettled(row))
    .filter((row) => numberOf(row) && salePrefix(row.command) !== prefix)
    .sort((a, b) => sequenceOf(numberOf(a)) - sequenceOf(numberOf(b)) || (a.at < b.at ? -1 : 1))
}

/**
 * Changes this till's receipt prefix. Sales that were refused for an old one go to the head of the queue, and all
 * waiting sales with an old one get new numbers.
 */
export function renumberPrefix(envelope: Envelope, prefix: string, formerPrefixes: readonly string[] = []): Renumbered {
  if (!envelope || !RECEIPT_PREFIX.test(prefix)) return { envelope, moved: [], count: 0 }
  const misnumbered = misnumberedSales(envelope, prefix)
  const ids = new Set(misnumbered.map((row) => row.id))
  const oldPrefixes = new Set([...formerPrefixes, ...misnumbered.map((row) => salePrefix(row.command))])
  oldPrefixes.delete('')
  oldPrefixes.delete(prefix)
  const isStale = (command: ClientCommand) => ids.has(command.id) || oldPrefixes.has(salePrefix(command))
  if (!misnumbered.length && !envelope.outbox.some(isStale)) {
    const isSame = envelope.receiptPrefix === prefix
    return { envelope: isSame ? envelope : { ...envelope, receiptPrefix: prefix }, moved: [], count: 0 }
  }

  const outbox = [
    ...misnumbered.map((row) => row.command),
    ...envelope.outbox.filter((command) => !ids.has(command.id)),
  ]
  const rejected = (envelope.rejected ?? []).filter((row) => !ids.has(row.id))
  const next: Envelope = { ...envelope, receiptPrefix: prefix, pullTag: null, outbox, rejected }
  const numbers = new Map<unknown, string>()
  for (const [index, command] of outbox.entries()) {
    if (!isStale(command)) continue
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
