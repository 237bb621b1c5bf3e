import { accountHolder, type FolioKind, isFolioKind, openCustomerFolios } from '../../shared/accounts/folios.ts'
import type { AccountKind } from '../../shared/accounts/rows.ts'
import { addDays } from '../../shared/core/time.ts'
import { lineDetail as detailOf, lineTitle as titleOf } from '../../shared/documents/statement.ts'
import type { PaymentInput } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { type Account, findAccount, limitPolicyOf, termsOf } from '../../shared/value/account.ts'
import { accountTitle } from '../../shared/value/describe-move.ts'
import { receivableBalance } from '../../shared/value/ledger.ts'
import { stayIfAmbiguous } from '../../shared/value/stays.ts'
import type { Client } from '../client/client.ts'
import { DAY_MONTH, formatDate, t } from '../i18n.ts'
import { textField } from '../ui/fields.ts'
import { type Content, html, joinFacts, type Markup } from '../ui/html.ts'
import { headlineAmount } from '../ui/money-sheet.ts'

/** Texts and fields that the account screens share. */

const DAY = { weekday: 'short', ...DAY_MONTH } as const

type AccountReader = Pick<Client, 'state' | 'page' | 'now'>

export const dayAndMonth = (instant: string): string => formatDate(instant, DAY_MONTH)

/** In the singular. The filters have texts of their own. */
export function kindName(kind: AccountKind): string {
  if (kind === 'customer') return t('common.customer')
  return isFolioKind(kind) ? t(`folios.kind.${kind satisfies FolioKind}`) : t('accounts.kind.other')
}

/** The days to pay; false if payment is due at once. */
export const termsText = (days: number) => days > 0 && t('accounts.within', { count: days })

/** Tells accounts of one name apart: a customer's own, and their company's, which has weeks to pay. */
export const kindAndTerms = (kind: AccountKind, days: number): string => joinFacts([kindName(kind), termsText(days)])

/** Follows the account's terms. A stay without terms is due when the guest leaves. Null if payment is due at once. */
function chargeDueDate({ state, page, now }: AccountReader, account: Account): string | null {
  const days = termsOf(state, account, page.activeStore)
  if (days > 0) return addDays(now(), days)
  return account.to && account.to > now() ? account.to : null
}

/** Members of a payment that charges this account. A customer's own account isn't named: it follows from the sale. */
export function chargeData(client: AccountReader, account: Account): Pick<PaymentInput, 'accountId' | 'dueAt'> {
  const dueAt = chargeDueDate(client, account)
  return { ...(account.kind !== 'customer' && { accountId: account.id }), ...(dueAt && { dueAt }) }
}

/** The kind of the account, and when a charge made now is due. */
export function chargeText(client: AccountReader, account: Account): string {
  const due = chargeDueDate(client, account)
  return joinFacts([
    kindName(account.kind),
    due ? t('accounts.due', { date: dayAndMonth(due) }) : t('accounts.dueToday'),
  ])
}

/**
 * Accounts that pay for a customer before their own, such as their company's. Shown wherever a customer is found, so
 * that the cashier knows whom a later tap charges (`isPayerKnown`).
 */
export function payersText(
  { state, page, money }: Pick<Client, 'state' | 'page' | 'money'>,
  customerId: string,
): string {
  return joinFacts(
    openCustomerFolios(state, customerId, page.activeStore).map((account) => {
      const owed = receivableBalance(state, account.id)
      return joinFacts([
        t('folios.pick.chosen', { label: account.label }),
        termsText(termsOf(state, account, page.activeStore)),
        owed > 0 && t('folios.pick.due', { amount: money(owed) }),
      ])
    }),
  )
}

export const MAX_LABEL = 120

export const folioNameField = (name: string, value: string, required = false): Markup =>
  textField(name, t('folios.label'), value, MAX_LABEL, { required, placeholder: t('folios.labelHint') })

/** Kind, terms, holder and departure, as far as the label doesn't say them. */
export function accountDetails({ state, page, now }: AccountReader, account: Account): Markup {
  const { kind, label, to } = account
  const holder = kind === 'customer' ? null : accountHolder(state, account)
  const holderName = holder && !label.includes(holder.name) && holder.name
  const stayDates = !to && stayIfAmbiguous(state, account)
  const terms = termsText(termsOf(state, account, page.activeStore))
  const details = joinFacts([kind !== 'folio' && kindName(kind), terms, holderName, stayDates])
  const departure = to && t('folios.departs', { date: formatDate(to, DAY) })
  // Highlights guests who should have left already.
  const isLate = Boolean(to) && formatDate(to, {}) !== formatDate(now(), {}) && String(to) < now()
  return html`${details}${details && departure && ' · '}${departure && html`<span class="${isLate && 'is-late'}">${departure}</span>`}`
}

/** Select options: the open accounts among `ids`. */
export const openAccountOptions = (
  state: State,
  excludedId: string,
  ids: readonly string[],
): Array<{ id: string; name: string }> =>
  [...new Set(ids)].flatMap((accountId) => {
    const account = accountId === excludedId ? null : findAccount(state, accountId)
    if (!account || account.status === 'closed') return []
    return [{ id: accountId, name: `${accountTitle(state, accountId) || accountId} · ${kindName(account.kind)}` }]
  })

type Line = Parameters<typeof titleOf>[0]

export const lineTitle = (line: Line): string => titleOf(line, t)
export const lineDetail = (line: Line, money: (amount: number) => string): string => detailOf(line, t, money)

/** The credit limit, and what happens above it by the account's own rule or the shop's. */
export function limitLine({ state, page, money }: Pick<Client, 'state' | 'page' | 'money'>, account: Account): Content {
  const { creditLimit } = account
  if (creditLimit === null) return ''
  const policy = t(`accounts.policy.${limitPolicyOf(state, account, page.activeStore)}`)
  return t('folios.limitLine', { limit: money(creditLimit), policy })
}

interface BalanceOptions {
  amount: number
  /** The overdue part. */
  late?: number
  label?: string
  notes?: readonly Content[]
}

/** The balance as the headline of an account's sheets. A credit is green and keeps its minus sign. */
export const balanceFigure = (
  money: (amount: number) => string,
  { amount, late = 0, label = t('account.balanceDue'), notes = [] }: BalanceOptions,
): Markup =>
  headlineAmount({
    label,
    amount: money(amount),
    late: late > 0 && t('accounts.overdue', { amount: money(late) }),
    notes,
    look: amount < 0 ? 'is-ok' : undefined,
  })
