import type { ClientCommand } from '../../../shared/state/command.ts'
import type { PushAnswer, Refusal } from '../../../shared/wire/exchange.ts'
import { RECEIPT_PREFIX, salePrefix } from '../../../shared/wire/receipt-prefix.ts'
import type { Envelope } from '../envelope.ts'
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
  const refused = holding(answer, batch, latest.outbox)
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
