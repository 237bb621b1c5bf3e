import { sum } from '../../shared/core/money.ts'
import { providerPayments } from '../../shared/wire/money-facts.ts'
import type { MoneyResolution, RejectedRow } from '../device/envelope.ts'
import { isDrawerOnly, moneyTaken } from '../device/refused/refused-money.ts'
import { signedMoney, type TextKey, t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost, statusLine } from '../ui/kit.ts'

/** The account, card or order that was to pay can't any more, so the sale is recorded again in another way. */
const SPENT_CODES: readonly string[] = [
  'ACCOUNT_CLOSED',
  'ENGAGEMENT_CLOSED',
  'ENGAGEMENT_LINES_LOCKED',
  'PREPAID_EXPIRED',
  'PREPAID_INSUFFICIENT',
]

interface MoneyBoxTools {
  money(amount: number): string
  methodName(id: string): string
  time(instant: string): string
  /** The part to return if another card slip turns out to be the same payment. */
  rest: number
}

/** Names the methods and, for mixed payments, the cash part. */
export function paymentMethodsText(
  { sale, part, command }: RejectedRow,
  { money, methodName }: Pick<MoneyBoxTools, 'money' | 'methodName'>,
): string {
  const payments = (command.data.payments ?? []) as Array<{ methodId?: string }>
  const ids = part ? [part.methodId] : payments.map(({ methodId }) => methodId)
  const names = [...new Set(ids.flatMap((id) => (id ? methodName(id) : [])))]
  const { total = 0, taken = total, cash: inCash = 0 } = sale ?? {}
  // Refunded shares have no method.
  const showsCash = names.length ? inCash / taken > 0 && inCash / taken < 1 : inCash !== 0
  const cash = showsCash && t('syncStatus.consoleCash', { amount: money(Math.abs(inCash)) })
  return [names.join(' + '), cash].filter(Boolean).join(' · ') || '—'
}

/** Shows a cash difference, and how to settle it or when it was settled. */
function drawerBox({ id, resolution }: RejectedRow, time: MoneyBoxTools['time'], text: string, words: DrawerWords) {
  if (resolution) {
    const resolvedText = t(words.resolved, { time: time(resolution.at) })
    return html`<div class="money-box" data-resolved="${resolution.how}">${statusLine(resolvedText, 'ok')}</div>`
  }
  return html`<div class="money-box">
    ${statusLine(text, 'warn')}
    <p>${t(words.help)}</p>
    <div class="ways wrap">${ghost(t(words.done), 'sync-money-resolve', { id, attrs: { 'data-how': 'returned' } })}</div>
  </div>`
}

/** Payments through a provider are settled in the list of exceptions. */
function providerBox({ command }: RejectedRow, { money, methodName }: MoneyBoxTools): Markup {
  const payments = providerPayments(command)
  if (!payments.length) return html``
  const method = [...new Set(payments.map(({ methodId }) => methodName(methodId)))].join(' + ')
  const amount = money(sum(payments, (row) => row.amount))
  return html`<div class="money-box">
    ${statusLine(t('money.listed', { amount, method }), 'off')}
    <div class="ways wrap">${ghost(t('payStatus.exceptions'), 'pay-exceptions')}</div>
  </div>`
}

type DrawerWords = Record<'help' | 'done' | 'resolved' | 'again', TextKey>
const REFUND_WORDS = {
  help: 'money.givenHelp',
  done: 'money.back',
  resolved: 'money.resolvedBack',
  again: 'money.sendBack',
} as const
const CASH_WORDS = {
  help: 'money.movedHelp',
  done: 'money.even',
  resolved: 'money.resolvedEven',
  again: 'money.sendEven',
} as const

/**
 * Warns before a settled refusal is sent again, because its money has already been returned or repaid. Null if it isn't
 * settled.
 */
export function resendWarning(row: RejectedRow): string | null {
  if (!row.resolution) return null
  if (isDrawerOnly(row)) return t(CASH_WORDS.again)
  if ((moneyTaken(row)?.amount ?? 1) <= 0) return t(REFUND_WORDS.again)
  return t(row.resolution.how === 'returned' ? 'money.sendReturned' : 'money.sendRepaid')
}

/** Shows the money of a refused command, and the ways to settle it. */
export function moneyBox(row: RejectedRow, tools: MoneyBoxTools): Markup {
  const { money, time, rest } = tools
  const takenMoney = moneyTaken(row)
  const choice = (how: MoneyResolution['how'], text: TextKey = `money.${how}`) =>
    ghost(t(text), 'sync-money-resolve', { id: row.id, attrs: { 'data-how': how } })
  const resolvedBox = ({ how, at }: MoneyResolution) => {
    const text = t(how === 'returned' ? 'money.resolvedReturned' : 'money.resolvedRepaid', { time: time(at) })
    return html`<div class="money-box" data-resolved="${how}">${statusLine(text, 'ok')}</div>`
  }
  if (!takenMoney) {
    const isSpent = row.command.type === 'sale.complete' && SPENT_CODES.includes(row.code)
    // Guests of a room that had checked out may have paid at the desk.
    const label = row.code === 'ACCOUNT_CLOSED' ? 'documents.billHeld' : 'money.repaid'
    const settlement = row.resolution
      ? resolvedBox(row.resolution)
      : html`<div class="ways wrap">${choice('repaid', label)}</div>`
    return html`${isSpent && settlement}${providerBox(row, tools)}`
  }
  if (isDrawerOnly(row)) {
    return drawerBox(row, time, t('money.moved', { cash: signedMoney(takenMoney.cash, money) }), CASH_WORDS)
  }
  if (takenMoney.amount <= 0) {
    const refundText =
      takenMoney.amount < 0 &&
      t('money.given', { amount: money(-takenMoney.amount), method: paymentMethodsText(row, tools) })
    // If the sale was partly paid by card while excess shares were refunded in cash, the drawer lost more than the net
    // amount.
    const cashText =
      takenMoney.cash < takenMoney.amount && t('money.moved', { cash: signedMoney(takenMoney.cash, money) })
    return drawerBox(row, time, [refundText, cashText].filter(Boolean).join('. '), REFUND_WORDS)
  }
  if (row.resolution) return resolvedBox(row.resolution)
  const proof = [takenMoney.reference, takenMoney.payer].filter(Boolean).join(' · ')
  // Money at the bank may be returned in cash, which lowers the expected drawer.
  const ways = takenMoney.amount > takenMoney.cash && [
    ghost(t('payBack.cash', { amount: money(takenMoney.amount) }), 'sync-money-cash', { id: row.id }),
    rest > 0 && ghost(t('payBack.cash', { amount: money(rest) }), 'sync-money-rest', { id: row.id }),
    choice('returned', 'money.returnedOther'),
  ]
  return html`<div class="money-box">
    ${statusLine(t('money.taken', { amount: money(takenMoney.amount), method: paymentMethodsText(row, tools) }), 'warn')}
    ${proof && html`<p class="money-proof">${proof}</p>`}
    ${takenMoney.cash < 0 && html`<p>${t('money.moved', { cash: signedMoney(takenMoney.cash, money) })}</p>`}
    <p>${t('money.toResolve')}</p>
    <div class="ways wrap">${ways || choice('returned')}${choice('repaid')}</div>
  </div>${providerBox(row, tools)}`
}
