import type { ClientCommand } from '../../../shared/state/command.ts'
import type { PushAnswer, Refusal } from '../../../shared/wire/exchange.ts'
import { RECEIPT_PREFIX, salePrefix } from '../../../shared/wire/receipt-prefix.ts'
import type { Envelope } from '../envelope.ts'
import { quarantine, withoutQueued } from '../refused/quarantine.ts'
import { withSent } from './put-back.ts'
import { isAppliedFirst } from './rebase.ts'

/** Ignores refusals of commands that another window has renumbered or signed again since they were sent. */
function currentRefusals(
  { rejected }: PushAnswer,
  batch: readonly ClientCommand[],
  outbox: readonly ClientCommand[],
): Refusal[] {
  const textOf = (commands: readonly ClientCommand[], id: string) =>
    JSON.stringify(commands.find((command) => command.id === id))
  return rejected.filter(({ id }) => {
    const queued = textOf(outbox, id)
    return queued === undefined || queued === textOf(batch, id)
  })
}

/** True if the till subtracted the share from what the guests paid with the sale. */
const dependsOnShare = (sale: ClientCommand, share: ClientCommand): boolean =>
  sale.type === 'sale.complete' && share.type === 'ticket.pay' && share.data.ticketId === sale.data.ticketId

/**
 * The part of a batch that a third-party server can judge at once. Such a server can't be told which shares a sale
 * depends on, and without one of them it would record less change than was given. So shares go in an earlier batch.
 */
export function independentHead(batch: readonly ClientCommand[]): ClientCommand[] {
  const end = batch.findIndex((sale, index) => batch.slice(0, index).some((share) => dependsOnShare(sale, share)))
  return batch.slice(0, end < 0 ? undefined : end)
}

/** Refuses the sales that depend on a share refused by a third-party server. */
function refusalsByShare(envelope: Envelope, { batch }: SentBatch, { rejected }: PushAnswer): Refusal[] {
  if (!envelope.state.thirdParty) return []
  const shares = batch.filter(({ id }) => rejected.some((row) => row.id === id))
  const sales = envelope.outbox.filter((sale) => shares.some((share) => dependsOnShare(sale, share)))
  return sales.map(({ id }) => ({ id, code: 'TICKET_REVISION_CONFLICT' }))
}

interface SentBatch {
  batch: readonly ClientCommand[]
  /** Accepted commands, to send again if the server is restored from a copy. */
  remembered: readonly ClientCommand[]
  /** Commands of other tills were sent along, or earlier ones are still waiting. */
  isReordered: boolean
}

/** Removes accepted commands from the queue, and lists the refused ones. */
export function withPushAnswer(latest: Envelope, answer: PushAnswer, sentBatch: SentBatch, at: string): Envelope {
  const { batch, remembered, isReordered } = sentBatch
  const refused = [...currentRefusals(answer, batch, latest.outbox), ...refusalsByShare(latest, sentBatch, answer)]
  const next = {
    ...withoutQueued(quarantine(latest, refused, at), answer.accepted),
    ...withSent(latest, remembered, at),
    lastSync: at,
  }
  // The server applied the commands in another order than this device.
  return isReordered || !isAppliedFirst(latest, batch) ? { ...next, pullTag: null } : next
}

/** The prefix that the server assigned to this till, and the wrong one of a refused sale. */
export function prefixToAdopt({ rejected }: PushAnswer, batch: readonly ClientCommand[]) {
  for (const { id, code, receiptPrefix = '' } of rejected) {
    if (code !== 'RECEIPT_PREFIX_TAKEN' || !RECEIPT_PREFIX.test(receiptPrefix)) continue
    const sale = batch.find((command) => command.id === id)
    const wrong = sale && salePrefix(sale)
    if (wrong && wrong !== receiptPrefix) return { own: receiptPrefix, wrong }
  }
  return null
}
