import { sum } from '../../shared/core/money.ts'
import { listedElsewhere } from '../../shared/wire/money-facts.ts'
import type { MoneyResolution, RejectedRow } from '../device/envelope.ts'
import { isDrawerOnly, moneyTaken } from '../device/refused/refused-money.ts'
import { signedMoney, type TextKey, t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost, statusLine } from '../ui/kit.ts'

interface MoneyBoxTools {
  money(amount: number): string
  methodName(id: string): string
  time(instant: string): string
  /** What alone goes back, where another slip proves to be the same. */
  rest: number
}

/** How it was paid; of a mixed payment, how much of it lies in the drawer. */
export function methodsOf(
  { sale, part, command }: RejectedRow,
  { money, methodName }: Pick<MoneyBoxTools, 'money' | 'methodName'>,
): string {
  const payments = (command.data.payments ?? []) as Array<{ methodId?: string }>
  const ids = part ? [part.methodId] : payments.map(({ methodId }) => methodId)
  const names = [...new Set(ids.flatMap((id) => (id ? methodName(id) : [])))]
  const { total = 0, taken = total, cash: inCash = 0 } = sale ?? {}
  // What a sale gave back of shares names no method.
  const isTold = names.length ? inCash / taken > 0 && inCash / taken < 1 : inCash !== 0
  const cash = isTold && t('syncStatus.consoleCash', { amount: money(Math.abs(inCash)) })
  return [names.join(' + '), cash].filter(Boolean).join(' · ') || '—'
}

/** What the drawer lacks, or holds too much, until somebody put it right. */
function drawerBox({ id, resolution }: RejectedRow, time: MoneyBoxTools['time'], text: string, words: DrawerWords) {
  if (resolution) {
    const told = t(words.resolved, { time: time(resolution.at) })
    return html`<div class="money-box" data-resolved="${resolution.how}">${statusLine(told, 'ok')}</div>`
  }
  return html`<div class="money-box">
    ${statusLine(text, 'warn')}
    <p>${t(words.help)}</p>
    <div class="ways wrap">${ghost(t(words.done), 'sync-money-resolve', { id, attrs: { 'data-how': 'returned' } })}</div>
  </div>`
}

/** What a provider took is settled in its own list, by whoever comes first. */
function listedBox({ command }: RejectedRow, { money, methodName }: MoneyBoxTools): Markup {
  const listed = listedElsewhere(command)
  if (!listed.length) return html``
  const method = [...new Set(listed.map(({ methodId }) => methodName(methodId)))].join(' + ')
  const amount = money(sum(listed, (row) => row.amount))
  return html`<div class="money-box">
    ${statusLine(t('money.listed', { amount, method }), 'off')}
    <div class="ways wrap">${ghost(t('payStatus.exceptions'), 'pay-exceptions')}</div>
  </div>`
}

type DrawerWords = Record<'help' | 'done' | 'resolved' | 'again', TextKey>
const GIVEN = {
  help: 'money.givenHelp',
  done: 'money.back',
  resolved: 'money.resolvedBack',
  again: 'money.sendBack',
} as const
const MOVED = {
  help: 'money.movedHelp',
  done: 'money.even',
  resolved: 'money.resolvedEven',
  again: 'money.sendEven',
} as const

/** What to ask before it is sent again: settled, its money isn't where it would count. Nothing while that is open. */
export function askBeforeSending(row: RejectedRow): string | null {
  if (!row.resolution) return null
  if (isDrawerOnly(row)) return t(MOVED.again)
  if ((moneyTaken(row)?.amount ?? 1) <= 0) return t(GIVEN.again)
  return t(row.resolution.how === 'returned' ? 'money.sendReturned' : 'money.sendRepaid')
}

/** What a refused command had taken, and the two ways to settle it. */
export function moneyBox(row: RejectedRow, tools: MoneyBoxTools): Markup {
  const { money, time, rest } = tools
  const taken = moneyTaken(row)
  const choice = (how: MoneyResolution['how'], text: TextKey = `money.${how}`) =>
    ghost(t(text), 'sync-money-resolve', { id: row.id, attrs: { 'data-how': how } })
  if (!taken) {
    // It was to go on a room that had checked out, and its guest may have paid at the desk.
    const isCharge = row.code === 'ACCOUNT_CLOSED' && row.command.type === 'sale.complete' && !row.resolution
    const paid = isCharge && html`<div class="ways wrap">${choice('repaid', 'documents.billHeld')}</div>`
    return html`${paid}${listedBox(row, tools)}`
  }
  if (isDrawerOnly(row)) {
    return drawerBox(row, time, t('money.moved', { cash: signedMoney(taken.cash, money) }), MOVED)
  }
  if (taken.amount <= 0) {
    const given = taken.amount < 0 && t('money.given', { amount: money(-taken.amount), method: methodsOf(row, tools) })
    // Of shares that were too much, more cash may have gone out than came otherwise with the sale.
    const moved = taken.cash < taken.amount && t('money.moved', { cash: signedMoney(taken.cash, money) })
    return drawerBox(row, time, [given, moved].filter(Boolean).join('. '), GIVEN)
  }
  if (row.resolution) {
    const { how, at } = row.resolution
    const text = t(how === 'returned' ? 'money.resolvedReturned' : 'money.resolvedRepaid', { time: time(at) })
    return html`<div class="money-box" data-resolved="${how}">${statusLine(text, 'ok')}</div>`
  }
  const proof = [taken.reference, taken.payer].filter(Boolean).join(' · ')
  // What lies at the bank may leave the drawer, which then expects that much less.
  const ways = taken.amount > taken.cash && [
    ghost(t('payBack.cash', { amount: money(taken.amount) }), 'sync-money-cash', { id: row.id }),
    rest > 0 && ghost(t('payBack.cash', { amount: money(rest) }), 'sync-money-rest', { id: row.id }),
    choice('returned', 'money.returnedOther'),
  ]
  return html`<div class="money-box">
    ${statusLine(t('money.taken', { amount: money(taken.amount), method: methodsOf(row, tools) }), 'warn')}
    ${proof && html`<p class="money-proof">${proof}</p>`}
    ${taken.cash < 0 && html`<p>${t('money.moved', { cash: signedMoney(taken.cash, money) })}</p>`}
    <p>${t('money.toResolve')}</p>
    <div class="ways wrap">${ways || choice('returned')}${choice('repaid')}</div>
  </div>${listedBox(row, tools)}`
}
