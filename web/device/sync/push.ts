import type { ClientCommand } from '../../../shared/state/command.ts'
import type { PushAnswer, Refusal } from '../../../shared/wire/exchange.ts'
import { RECEIPT_PREFIX, salePrefix } from '../../../shared/wire/receipt-prefix.ts'

/**
 * The refusals that still hold: another window may have numbered or signed a command anew while the answer was under
 * way, and the server has not judged it as it stands now.
 */
export function holding(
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
