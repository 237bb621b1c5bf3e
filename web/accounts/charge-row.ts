import { accountToCharge, hasFolios, openCustomerFolios } from '../../shared/accounts/folios.ts'
import { sum } from '../../shared/core/money.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import type { AccountRoute } from '../../shared/sale/rows.ts'
import type { Approval } from '../../shared/state/command.ts'
import { type Account, customerAccountId, findAccount } from '../../shared/value/account.ts'
import { accountTitle } from '../../shared/value/describe-move.ts'
import { receivableBalance } from '../../shared/value/ledger.ts'
import {
  methodNote,
  type OpenSheet,
  type PayExtra,
  type PayRow,
  type PaySession,
  rowMethod,
} from '../checkout/pay-session.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { html, joinFacts, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import type { AccountPicker } from './account-picker.ts'
import { chargeText, chargeTo } from './account-words.ts'
import type { LimitGate } from './limit-gate.ts'

/** A payment on account: whom it charges, and whether they may owe that much. */

/** Null until somebody says; empty is the customer's own account. */
const chargeOf = methodNote('account', (): { accountId: string | null } => ({ accountId: null }))

type ChargeClient = Pick<Client, 'state' | 'page' | 't' | 'money' | 'render' | 'now' | 'toast'>

interface ChargeDeps {
  sheet: OpenSheet
  picker: Pick<AccountPicker, 'choose' | 'closePicker'>
  limitGate: LimitGate
}

const isCharge = (session: PaySession, row: PayRow) => rowMethod(session, row)?.type === 'account'

export function createChargeRow(client: ChargeClient, { sheet, picker, limitGate }: ChargeDeps): PayExtra & Screen {
  const { page, t } = client
  /** Who let a payment pass its limit; it holds for that sale alone. */
  let approved: { saleId: string; approval: Approval } | null = null
  /** Debts that somebody has agreed to: not asked for again once a provider took the rest of the bill. */
  let agreed = ''

  /** What was chosen, else that of whoever pays for the sale's customer. */
  function accountOf(row: PayRow): Account | null {
    const { accountId } = chargeOf(row)
    const { customerId, activeStore } = page
    if (accountId === null) return customerId ? accountToCharge(client.state, customerId, activeStore) : null
    return findAccount(client.state, accountId || customerAccountId(customerId))
  }

  /**
   * No tap charges anybody before somebody has read who it is: where they chose the account, or where they found the customer,
   * beside whom the room or company that pays is named. Others may have a company whose account the till doesn't know as theirs.
   * A delivery platform always owes its orders itself.
   */
  const isRead = (session: PaySession, row: PayRow): boolean =>
    chargeOf(row).accountId !== null ||
    !hasFolios(client.state) ||
    session.orderType?.settlementCustomerId === page.customerId ||
    openCustomerFolios(client.state, page.customerId, page.activeStore).length === 1

  const charges = (session: PaySession) => session.rows.filter((row) => row.amount > 0 && isCharge(session, row))

  function choose(row: PayRow): void {
    const ticket = findById(client.state.tickets, page.currentTicket)
    picker.choose({
      query: chargeOf(row).accountId || page.customerId ? '' : (ticket?.name ?? ''),
      onPick({ accountId, customerId, account }) {
        // The sheet may be gone by now, or another customer's.
        const session = sheet.session()
        if (!session?.rows.includes(row)) return
        const { total } = session
        const own = account.kind === 'customer'
        if (own && customerId && customerId !== page.customerId) {
          // Their friend's share would move to this account as well.
          const ofCustomer = charges(session).some((other) => other !== row && !chargeOf(other).accountId)
          if (page.customerId && ofCustomer) throw new Error(t('account.oneCustomer', { name: account.label }))
          sheet.sellTo(customerId)
        }
        chargeOf(row).accountId = own ? '' : accountId
        // From here on it is as if the tap on its method had known who pays. Their own prices are read first.
        if (session.total === total) sheet.useMethod(row, row.methodId)
        else sheet.paint()
      },
    })
  }

  /** The rules by which it sends charges on, as this till knows them: the shop server cuts the payment the same way. */
  function routesOf(account: Account): { routes?: AccountRoute[] } {
    const stored = rowById(client.state.accounts, account.id)
    return stored && 'routes' in stored && stored.routes ? { routes: stored.routes } : {}
  }

  /** A customer and their company may have one name. */
  function whom(account: Account): Markup {
    const owed = receivableBalance(client.state, account.id)
    const about = joinFacts([
      chargeText(client, account),
      owed > 0 && t('folios.pick.due', { amount: client.money(owed) }),
    ])
    return html`<p><span>${t('folios.pick.chosen', { label: accountTitle(client.state, account.id) })}</span><small>${about}</small></p>`
  }

  return {
    name: 'account',
    rowFields(row, session) {
      if (!isCharge(session, row)) return html``
      const account = accountOf(row)
      const name = t(account ? 'folios.pick.change' : 'folios.pick.choose')
      return html`<div class="pay-account">${account && whom(account)}${ghost(name, 'pay-account', { id: row.id, small: true })}</div>`
    },
    onMethodChosen(row, session) {
      if (!isCharge(session, row)) return false
      if (accountOf(row)) return !isRead(session, row)
      choose(row)
      return true
    },
    missing(row, session) {
      const charged = row.amount > 0 && isCharge(session, row)
      return charged && !accountOf(row) ? t('account.needsCustomer') : null
    },
    paymentData(row, session) {
      const account = isCharge(session, row) ? accountOf(row) : null
      if (!account) return {}
      return {
        ...chargeTo(client, account),
        ...routesOf(account),
        ...(Number.isInteger(account.creditLimit) && { balanceSeen: receivableBalance(client.state, account.id) }),
      }
    },
    saleData: ({ saleId }) => (approved?.saleId === saleId ? { limitOverride: true } : {}),
    async confirmSale(session) {
      const accounts = new Map(charges(session).map((row) => [accountOf(row)?.id, row]))
      const over = [...accounts].flatMap(([id, row]) => {
        const account = findAccount(client.state, id)
        const rows = charges(session).filter((other) => accountOf(other)?.id === id)
        const [balance, amount] = [id ? receivableBalance(client.state, id) : 0, sum(rows, (other) => other.amount)]
        if (!account || account.creditLimit === null || balance + amount <= account.creditLimit) return []
        return [{ account, balance, amount, row }]
      })
      const debts = JSON.stringify([
        session.saleId,
        over.map(({ account, ...debt }) => [account.id, debt.balance, debt.amount]),
      ])
      if (debts !== agreed) approved = null
      for (const { account, balance, amount, row } of debts === agreed ? [] : over) {
        const answer = await limitGate(account, balance, amount)
        if ('cancel' in answer) return null
        if ('part' in answer) {
          sheet.reducePayment(row, Math.max(0, answer.part - (amount - row.amount)))
          client.toast(t('folios.limit.partHint', { amount: client.money(answer.part) }))
          return null
        }
        if (answer.approval) approved = { saleId: session.saleId, approval: answer.approval }
      }
      agreed = debts
      return approved ? { approval: approved.approval } : {}
    },
    actions: {
      'pay-account': ({ dataset }) => {
        const row = sheet.row(dataset.id)
        if (row) choose(row)
      },
    },
  }
}
