import { findById } from '../../../shared/core/validate.ts'
import { findMergeTarget } from '../../../shared/receipts/held-parts.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { t } from '../../i18n.ts'
import type { Envelope } from '../envelope.ts'
import { createWaitReasons, isRefusalAwaitingOthers } from '../wait-reasons.ts'
import { pastRefusalIds, withMoneySettled, withoutRefusals } from './past-refusals.ts'
import { canResend, isLateRound, withRequeued } from './send-again.ts'

/**
 * Handles commands that the shop refused. `quarantine.ts` moves them from the queue to the list of refusals, with
 * details that can't be found later: the money they took, the sale of their guests (`paid-orders.ts`), and their
 * kitchen slips (`repeat-slips.ts`). The next pull removes their effects. After each sync, outdated refusals leave the
 * list (`past-refusals.ts`), and others are adapted and sent again, at most twice (`send-again.ts`,
 * `refused-tables.ts`, `next-shift.ts`). The rest needs people: a PIN (`sign-again.ts`), or somebody who returns the
 * money or takes it again (`refused-money.ts`). An example: `shared/tickets/late-tills.md`.
 */

interface FollowDeps {
  getEnvelope(): Envelope | null
  persist(change: (latest: Envelope) => Envelope): Promise<unknown>
  /** Returns the same state if the command can't be applied. */
  reapply(envelope: Envelope, state: State, command: ClientCommand): State
  /** Called after each change of the list of refusals. */
  onChange(): void
  toast(message: string): void
  now(): string
}

export function createFollowUp(deps: FollowDeps) {
  const { getEnvelope, persist, reapply, onChange, toast, now } = deps
  const refusals = () => getEnvelope()?.rejected ?? []

  async function requeue(id: string, patch: Partial<ClientCommand> = {}, isAutomatic = false): Promise<void> {
    await persist((envelope) =>
      withRequeued(envelope, id, patch, (state, command) => reapply(envelope, state, command), now(), isAutomatic),
    )
    onChange()
  }

  /** Also settles refused money that nobody is owed any more. */
  async function removePastRefusals(): Promise<void> {
    const envelope = getEnvelope() as Envelope
    const waitReasonOf = createWaitReasons(envelope, now())
    const past = pastRefusalIds(envelope).filter((id) => !isRefusalAwaitingOthers(waitReasonOf({ id })))
    if (past.length) await persist((envelope) => withoutRefusals(envelope, past))
    if (withMoneySettled(envelope, now()) !== envelope) await persist((latest) => withMoneySettled(latest, now()))
  }

  /** Sends refused commands again that need nobody's help. Returns whether any were queued. */
  async function resendRefused(): Promise<boolean> {
    const envelope = getEnvelope() as Envelope
    const waitReasonOf = createWaitReasons(envelope, now())
    const rows = refusals().filter((row) => canResend(envelope, row) && !waitReasonOf(row))
    for (const { id } of rows) await requeue(id, {}, true)
    const lateRounds = new Map(
      rows
        .filter(isLateRound)
        .map(({ table, command }) => [table, findMergeTarget(envelope.state, command.data.id)?.name]),
    )
    // Guests of a paid table ordered more. They may have left, so people must know that this is unpaid.
    const paidTables = [...lateRounds].flatMap(([table, mergedTable]) => (table && !mergedTable ? table : []))
    if (paidTables.length) toast(t('sync.nextOrder', { tables: paidTables.join(', ') }))
    for (const [table, mergedTable] of lateRounds)
      if (table && mergedTable) toast(t('sync.joinedOrder', { table, whole: mergedTable }))
    // An order stays refused while the sale that pays it is still waiting.
    return rows.some(({ id }) => !findById(refusals(), id))
  }

  return {
    requeue,
    /** Returns whether commands were queued again. Nothing is judged while a restored server still lacks tables. */
    async followUp(isServerComplete: () => boolean): Promise<boolean> {
      if (!isServerComplete()) return false
      await removePastRefusals()
      return resendRefused()
    },
  }
}
