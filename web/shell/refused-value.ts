/*
 * Turns a refusal code and the current state into a sentence about the account, deposit, order or
 * card involved. It returns null if no case fits, so that the caller can fall back to another
 * text. The order of the checks matters: those for settlements, deposits and orders come first,
 * and what follows is for sales only.
 */
import type { PaymentInput } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { findAccount } from '../../shared/value/account.ts'
import { refundedSince } from '../../shared/value/deposits.ts'
import { accountIn, accountTitle } from '../../shared/value/describe-move.ts'
import { receivableBalance } from '../../shared/value/ledger.ts'
import type { RejectedRow } from '../device/envelope.ts'
import { t } from '../i18n.ts'

/** Suggests what to do if another till had used the same account, deposit or card. */

export function valueAdvice(
  state: State,
  { code, command: { type, data } }: RejectedRow,
  money: (amount: number) => string,
): string | null {
  // A negative balance is shown as 0: a balance of 30,000 gives 30,000, but one of -5,000 gives 0.
  // An account that can't be found gives no advice.
  if (code === 'SETTLEMENT_EXCEEDS_BALANCE') {
    const account = accountIn(state, data)
    const owes = account ? Math.max(0, receivableBalance(state, account.id)) : 0
    return account && t('syncStatus.settledTwice', { name: accountTitle(state, account.id), amount: money(owes) })
  }
  // If the deposit hasn't been refunded since, something else must have used it up. Otherwise the
  // next check says that the money was given twice.
  const usedUp = code === 'DEPOSIT_INSUFFICIENT' && data.depositId && !refundedSince(state, String(data.depositId))
  if (usedUp) return t('syncStatus.depositUsed')
  if (code === 'DEPOSIT_INSUFFICIENT' || code === 'SETTLEMENT_TAKEN_BACK') return t('syncStatus.givenTwice')
  const paysOrder = data.engagementId && ['sale.complete', 'deposit.take'].includes(type)
  if (paysOrder && code === 'ENGAGEMENT_CLOSED') return t('syncStatus.orderClosed')
  if (paysOrder && code === 'ENGAGEMENT_LINES_LOCKED') return t('syncStatus.orderChanged')
  if (type !== 'sale.complete') return null
  const payments = (data.payments ?? []) as readonly PaymentInput[]
  if (code === 'PREPAID_INSUFFICIENT' && payments.some((row) => row.code)) return t('syncStatus.cardSpent')
  // Takes the first closed account if the sale was split over several, and skips payments whose
  // account isn't found.
  const closed = payments.map(({ accountId }) => findAccount(state, accountId)).find((row) => row?.status === 'closed')
  return code === 'ACCOUNT_CLOSED' && closed
    ? t('syncStatus.checkedOut', { name: accountTitle(state, closed.id) })
    : null
}
