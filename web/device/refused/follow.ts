import { findById } from '../../../shared/core/validate.ts'
import { joinedTo } from '../../../shared/receipts/held-parts.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { t } from '../../i18n.ts'
import type { Envelope } from '../envelope.ts'
import { createWhyWaits, isEarly } from '../why-waits.ts'
import { pastRefusals, withMoneySettled, withoutRefusals } from './past-refusals.ts'
import { followsItself, isLateRound, requeued } from './send-again.ts'

/**
 * What becomes of work that the shop refused, step by step. Each of them has a file here.
 * An example: `shared/tickets/late-tills.md`.
 *
 * 1. `quarantine.ts` takes it out of the queue, and writes down what nobody could tell later: the money that it had taken
 *    (`shared/wire/money-facts.ts`), its table, the sale of its guests (`paid-orders.ts`), and what the stations were told
 *    (`tell-stations-again.ts`).
 * 2. The next pull takes what it did out of this till's state. From there on the steps of `follow` below, after each sync:
 * 3. What would change nothing any more leaves the list (`past-refusals.ts`).
 * 4. What can fit by now goes again, twice at most: `send-again.ts` queues it once more, changed so that it fits the tables of
 *    now (`refused-tables.ts`) and the drawers (`next-shift.ts`).
 * 5. The rest waits for people: some of it for a PIN (`sign-again.ts`), its money for somebody to give it back or take it
 *    again (`refused-money.ts`).
 */

interface FollowDeps {
  getEnvelope(): Envelope | null
  persist(change: (latest: Envelope) => Envelope): Promise<unknown>
  /** The state with this command, or the same state where the command can't be applied. */
  reapplied(envelope: Envelope, state: State, command: ClientCommand): State
  /** Called once the list of refusals has changed. */
  changed(): void
  toast(message: string): void
  now(): string
}

export function createFollowing(deps: FollowDeps) {
  const { getEnvelope, persist, reapplied, changed, toast, now } = deps
  const refusals = () => getEnvelope()?.rejected ?? []

  async function requeue(id: string, patch: Partial<ClientCommand> = {}, byItself = false): Promise<void> {
    await persist((envelope) =>
      requeued(envelope, id, patch, (state, command) => reapplied(envelope, state, command), now(), byItself),
    )
    changed()
  }

  /** What would change nothing any more leaves the list, so that people see the money there. */
  async function forgetPast(): Promise<void> {
    const envelope = getEnvelope() as Envelope
    const whyWaits = createWhyWaits(envelope, now())
    const past = pastRefusals(envelope).filter((id) => !isEarly(whyWaits({ id })))
    if (past.length) await persist((envelope) => withoutRefusals(envelope, past))
    if (withMoneySettled(envelope, now()) !== envelope) await persist((latest) => withMoneySettled(latest, now()))
  }

  async function followTables(): Promise<boolean> {
    const envelope = getEnvelope() as Envelope
    const whyWaits = createWhyWaits(envelope, now())
    const rows = refusals().filter((row) => followsItself(envelope, row) && !whyWaits(row))
    for (const { id } of rows) await requeue(id, {}, true)
    const late = new Map(
      rows.filter(isLateRound).map(({ table, command }) => [table, joinedTo(envelope.state, command.data.id)?.name]),
    )
    // The guests of a paid table had more since. They may have gone, so people must hear that this is to be paid.
    const paid = [...late].flatMap(([table, whole]) => (table && !whole ? table : []))
    if (paid.length) toast(t('sync.nextOrder', { tables: paid.join(', ') }))
    for (const [table, whole] of late) if (table && whole) toast(t('sync.joinedOrder', { table, whole }))
    // An order stays while the sale that pays it waits for other tills.
    return rows.some(({ id }) => !findById(refusals(), id))
  }

  return {
    requeue,
    /** Tells whether something waits to be sent again. While a server gets back tables that it lost, none is judged. */
    async follow(knowsTables: () => boolean): Promise<boolean> {
      if (!knowsTables()) return false
      await forgetPast()
      return followTables()
    },
  }
}
