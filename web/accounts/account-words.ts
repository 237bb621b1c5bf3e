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
import { formatDate, t } from '../i18n.ts'
import { textField } from '../ui/fields.ts'
import { type Content, html, joinFacts, type Markup } from '../ui/html.ts'
import { headlineAmount } from '../ui/money-sheet.ts'

/** What the screens of accounts say of one. */

const DAY: Intl.DateTimeFormatOptions = { weekday: 'short', day: 'numeric', month: 'short' }
export const SHORT_DAY: Intl.DateTimeFormatOptions = { day: 'numeric', month: 'short' }

type AccountReader = Pick<Client, 'state' | 'page' | 'now'>

export const dayAndMonth = (instant: string): string => formatDate(instant, SHORT_DAY)

/** One account is a customer or an agent; the filters speak of all of them. */
export function kindName(kind: AccountKind): string {
  if (kind === 'customer') return t('common.customer')
  return isFolioKind(kind) ? t(`folios.kind.${kind satisfies FolioKind}`) : t('accounts.kind.other')
}

/** How long there is to pay; nothing where that is at once. */
export const within = (days: number) => days > 0 && t('accounts.within', { count: days })

/** What tells accounts of one name apart: a customer's own and their company's, which has weeks to pay. */
export const kindAndTerms = (kind: AccountKind, days: number): string => joinFacts([kindName(kind), within(days)])

/** Guests pay when they leave: until then nothing of a stay is late. Others have the days that the shop gives them. */
function dueOf({ state, page, now }: AccountReader, account: Account): string | null {
  const days = termsOf(state, account, page.activeStore)
  if (days > 0) return addDays(now(), days)
  return account.to && account.to > now() ? account.to : null
}

/** What a payment says of the account that it charges. */
export function chargeTo(client: AccountReader, account: Account): Pick<PaymentInput, 'accountId' | 'dueAt'> {
  const dueAt = dueOf(client, account)
  return { ...(account.kind !== 'customer' && { accountId: account.id }), ...(dueAt && { dueAt }) }
}

/** Who pays for a charge of now, and until when. */
export function chargeText(client: AccountReader, account: Account): string {
  const due = dueOf(client, account)
  return joinFacts([
    kindName(account.kind),
    due ? t('accounts.due', { date: dayAndMonth(due) }) : t('accounts.dueToday'),
  ])
}

/** The accounts that pay for a customer before their own, such as their company's: told wherever the customer is found. */
export function payersText(
  { state, page, money }: Pick<Client, 'state' | 'page' | 'money'>,
  customerId: string,
): string {
  return joinFacts(
    openCustomerFolios(state, customerId, page.activeStore).map((account) => {
      const owed = receivableBalance(state, account.id)
      return joinFacts([
        t('folios.pick.chosen', { label: account.label }),
        within(termsOf(state, account, page.activeStore)),
        owed > 0 && t('folios.pick.due', { amount: money(owed) }),
      ])
    }),
  )
}

export const MAX_LABEL = 120

export const folioName = (name: string, value: string, required = false): Markup =>
  textField(name, t('folios.label'), value, MAX_LABEL, { required, placeholder: t('folios.labelHint') })

/** What kind of account it is, whose, and until when: what the name doesn't say already. */
export function aboutAccount({ state, page, now }: AccountReader, account: Account): Markup {
  const { kind, label, to } = account
  const holder = kind === 'customer' ? null : accountHolder(state, account)
  const named = holder && !label.includes(holder.name) && holder.name
  const days = !to && stayIfAmbiguous(state, account)
  const terms = within(termsOf(state, account, page.activeStore))
  const about = joinFacts([kind !== 'folio' && kindName(kind), terms, named, days])
  const until = to && t('folios.departs', { date: formatDate(to, DAY) })
  // Who should have left already is found without reading the dates.
  const late = Boolean(to) && formatDate(to, {}) !== formatDate(now(), {}) && String(to) < now()
  return html`${about}${about && until && ' · '}${until && html`<span class="${late && 'is-late'}">${until}</span>`}`
}

/** The open accounts among these that may take over what one of them owes. */
export const otherAccounts = (state: State, id: string, ids: readonly string[]): Array<{ id: string; name: string }> =>
  [...new Set(ids)].flatMap((other) => {
    const account = other === id ? null : findAccount(state, other)
    if (!account || account.status === 'closed') return []
    return [{ id: other, name: `${accountTitle(state, other) || other} · ${kindName(account.kind)}` }]
  })

type Line = Parameters<typeof titleOf>[0]

export const lineTitle = (line: Line): string => titleOf(line, t)
export const lineDetail = (line: Line, money: (amount: number) => string): string => detailOf(line, t, money)

/** The limit with what happens above it, the shop's own rule included. */
export function limitLine({ state, page, money }: Pick<Client, 'state' | 'page' | 'money'>, account: Account): Content {
  const { creditLimit } = account
  if (creditLimit === null) return ''
  const policy = t(`accounts.policy.${limitPolicyOf(state, account, page.activeStore)}`)
  return t('folios.limitLine', { limit: money(creditLimit), policy })
}

interface Balance {
  amount: number
  /** What is late of it. */
  late?: number
  label?: string
  notes?: readonly Content[]
}

/** What an account owes, as the largest figure of its sheets; a credit is green and keeps its minus. */
export const balanceFigure = (
  money: (amount: number) => string,
  { amount, late = 0, label = t('account.balanceDue'), notes = [] }: Balance,
): Markup =>
  headlineAmount({
    label,
    amount: money(amount),
    late: late > 0 && t('accounts.overdue', { amount: money(late) }),
    notes,
    look: amount < 0 ? 'is-ok' : undefined,
  })
