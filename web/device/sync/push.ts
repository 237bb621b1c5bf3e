import type { ClientCommand } from '../../../shared/state/command.ts'
import type { PushAnswer, Refusal } from '../../../shared/wire/exchange.ts'
import { RECEIPT_PREFIX, salePrefix } from '../../../shared/wire/receipt-prefix.ts'
import { type Envelope, isOwnServer } from '../envelope.ts'
import { quarantine, settled } from '../refused/quarantine.ts'
import { withSent } from './put-back.ts'
import { isShownFirst } from './rebase.ts'

/**
 * The refusals that still hold: another window may have numbered or signed a command anew while the answer was under
 * way, and the server has not judged it as it stands now.
 */
function holding(
  { rejected }: PushAnswer,
  sent: readonly ClientCommand[],
  outbox: readonly ClientCommand[],
): Refusal[] {
  const textOf = (commands: readonly ClientCommand[], id: string) =>
    JSON.stringify(commands.find((command) => command.id === id))
  return rejected.filter(({ id }) => {
    const queued = textOf(outbox, id)
    return queued === undefined || queued === textOf(sent, id)
  })
}

/** A till that took a share of a table before it sold that asked its guests for the rest. */
const countsOn = (sale: ClientCommand, share: ClientCommand): boolean =>
  sale.type === 'sale.complete' && share.type === 'ticket.pay' && share.data.ticketId === sale.data.ticketId

/**
 * As much of a batch as a server may judge at once that somebody else wrote. Nobody can tell it on which shares a sale counts: without
 * one of them, it would book less change than the guests got. So these are judged before.
 */
export function upToShares(batch: readonly ClientCommand[]): ClientCommand[] {
  const end = batch.findIndex((sale, at) => batch.slice(0, at).some((share) => countsOn(sale, share)))
  return batch.slice(0, end < 0 ? undefined : end)
}

/** The sales that counted on a share which such a server has refused now. */
function lackingShares(envelope: Envelope, { batch }: Sent, { rejected }: PushAnswer): Refusal[] {
  if (isOwnServer(envelope)) return []
  const shares = batch.filter(({ id }) => rejected.some((row) => row.id === id))
  const lacking = envelope.outbox.filter((sale) => shares.some((share) => countsOn(sale, share)))
  return lacking.map(({ id }) => ({ id, code: 'TICKET_REVISION_CONFLICT' }))
}

interface Sent {
  batch: readonly ClientCommand[]
  /** What the server took of the batch, to be sent again if the server is put back from a copy. */
  taken: readonly ClientCommand[]
  /** Other commands came before these, or are still to come. */
  isReordered: boolean
}

/** The workspace once the server has judged a batch: what it took has left the queue, and what it refused is on the list of that. */
export function withJudged(latest: Envelope, answer: PushAnswer, sent: Sent, at: string): Envelope {
  const { batch, taken, isReordered } = sent
  const refused = [...holding(answer, batch, latest.outbox), ...lackingShares(latest, sent, answer)]
  const next = {
    ...settled(quarantine(latest, refused, at), answer.accepted),
    ...withSent(latest, taken, at),
    lastSync: at,
  }
  // The server has these commands in another order than this device.
  return isReordered || !isShownFirst(latest, batch) ? { ...next, pullTag: null } : next
}

/** The prefix that the server gives this till, and the one that a refused sale was wrongly numbered with. */
export function prefixToAdopt({ rejected }: PushAnswer, sent: readonly ClientCommand[]) {
  for (const { id, code, receiptPrefix = '' } of rejected) {
    if (code !== 'RECEIPT_PREFIX_TAKEN' || !RECEIPT_PREFIX.test(receiptPrefix)) continue
    const sale = sent.find((command) => command.id === id)
    const wrong = sale && salePrefix(sale)
    if (wrong && wrong !== receiptPrefix) return { own: receiptPrefix, wrong }
  }
  return null
}
