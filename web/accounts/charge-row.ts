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
import { chargeData, chargeText } from './account-words.ts'
import type { LimitGate } from './limit-gate.ts'

/** Payments on account: chooses the account, and checks its credit limit. */

/** `accountId` is null until an account is chosen, and empty for the customer's own. */
const chargeNote = methodNote('account', (): { accountId: string | null } => ({ accountId: null }))

type ChargeClient = Pick<Client, 'state' | 'page' | 't' | 'money' | 'now' | 'toast'>

interface ChargeDeps {
  sheet: OpenSheet
  picker: Pick<AccountPicker, 'choose' | 'closePicker'>
  limitGate: LimitGate
}

const isCharge = (session: PaySession, row: PayRow) => rowMethod(session, row)?.type === 'account'

export function createChargeRow(client: ChargeClient, { sheet, picker, limitGate }: ChargeDeps): PayExtra & Screen {
  const { page, t } = client
  /** The approval to exceed a limit, valid for one sale. */
  let limitApproval: { saleId: string; approval: Approval } | null = null
  /** Debts above their limit that were accepted, so that a second attempt at the same sale doesn't ask again. */
  let agreedDebts = ''

  /** The chosen account, or else the one that pays for the sale's customer. */
  function chargedAccount(row: PayRow): Account | null {
    const { accountId } = chargeNote(row)
    const { customerId, activeStore } = page
    if (accountId === null) return customerId ? accountToCharge(client.state, customerId, activeStore) : null
    return findAccount(client.state, accountId || customerAccountId(customerId))
  }

  /**
   * The cashier must have seen who pays before a tap charges them: by choosing the account, or by finding the customer,
   * beside whom their only folio is named. A customer without a folio may belong to a company that the till can't link
   * to them. A delivery platform always pays for its own orders.
   */
  const isPayerKnown = (session: PaySession, row: PayRow): boolean =>
    chargeNote(row).accountId !== null ||
    !hasFolios(client.state) ||
    session.orderType?.settlementCustomerId === page.customerId ||
    openCustomerFolios(client.state, page.customerId, page.activeStore).length === 1

  const chargeRows = (session: PaySession) => session.rows.filter((row) => row.amount > 0 && isCharge(session, row))

  function chooseAccount(row: PayRow): void {
    const ticket = findById(client.state.tickets, page.currentTicket)
    picker.choose({
      query: chargeNote(row).accountId || page.customerId ? '' : (ticket?.name ?? ''),
      onPick({ accountId, customerId, account }) {
        // The payment may have been closed meanwhile, or replaced by another customer's.
        const session = sheet.session()
        if (!session?.rows.includes(row)) return
        const { total } = session
        const isCustomer = account.kind === 'customer'
        if (isCustomer && customerId && customerId !== page.customerId) {
          // The sale gets another customer: a second row that charges the customer's own account would move to them as
          // well.
          const hasCustomerCharge = chargeRows(session).some(
            (otherRow) => otherRow !== row && !chargeNote(otherRow).accountId,
          )
          if (page.customerId && hasCustomerCharge) throw new Error(t('account.oneCustomer', { name: account.label }))
          sheet.sellTo(customerId)
        }
        chargeNote(row).accountId = isCustomer ? '' : accountId
        // Continues as if the method had been tapped with this account known. If the new customer has other prices, the
        // cashier reads the total first.
        if (session.total === total) sheet.useMethod(row, row.methodId)
        else sheet.paint()
      },
    })
  }

  /**
   * Sends the account's routing rules as this till knows them, so that the shop server divides the payment the same
   * way.
   */
  function routesData(account: Account): { routes?: AccountRoute[] } {
    const stored = rowById(client.state.accounts, account.id)
    return stored && 'routes' in stored && stored.routes ? { routes: stored.routes } : {}
  }

  /** Names the kind too: a customer and their company may have the same name. */
  function payerLine(account: Account): Markup {
    const owed = receivableBalance(client.state, account.id)
    const details = joinFacts([
      chargeText(client, account),
      owed > 0 && t('folios.pick.due', { amount: client.money(owed) }),
    ])
    return html`<p><span>${t('folios.pick.chosen', { label: accountTitle(client.state, account.id) })}</span><small>${details}</small></p>`
  }

  return {
    name: 'account',
    rowFields(row, session) {
      if (!isCharge(session, row)) return html``
      const account = chargedAccount(row)
      const name = t(account ? 'folios.pick.change' : 'folios.pick.choose')
      return html`<div class="pay-account">${account && payerLine(account)}${ghost(name, 'pay-account', { id: row.id, small: true })}</div>`
    },
    onMethodChosen(row, session) {
      if (!isCharge(session, row)) return false
      if (chargedAccount(row)) return !isPayerKnown(session, row)
      chooseAccount(row)
      return true
    },
    missing(row, session) {
      const isCharged = row.amount > 0 && isCharge(session, row)
      return isCharged && !chargedAccount(row) ? t('account.needsCustomer') : null
    },
    paymentData(row, session) {
      const account = isCharge(session, row) ? chargedAccount(row) : null
      if (!account) return {}
      return {
        ...chargeData(client, account),
        ...routesData(account),
        ...(Number.isInteger(account.creditLimit) && { balanceSeen: receivableBalance(client.state, account.id) }),
      }
    },
    saleData: ({ saleId }) => (limitApproval?.saleId === saleId ? { limitOverride: true } : {}),
    async confirmSale(session) {
      const accounts = new Map(chargeRows(session).map((row) => [chargedAccount(row)?.id, row]))
      const exceeded = [...accounts].flatMap(([id, row]) => {
        const account = findAccount(client.state, id)
        const rows = chargeRows(session).filter((otherRow) => chargedAccount(otherRow)?.id === id)
        const [balance, amount] = [
          id ? receivableBalance(client.state, id) : 0,
          sum(rows, (accountCharge) => accountCharge.amount),
        ]
        if (!account || account.creditLimit === null || balance + amount <= account.creditLimit) return []
        return [{ account, balance, amount, row }]
      })
      const debts = JSON.stringify([
        session.saleId,
        exceeded.map(({ account, ...debt }) => [account.id, debt.balance, debt.amount]),
      ])
      if (debts !== agreedDebts) limitApproval = null
      for (const { account, balance, amount, row } of debts === agreedDebts ? [] : exceeded) {
        const answer = await limitGate(account, balance, amount)
        if ('cancel' in answer) return null
        if ('part' in answer) {
          sheet.reducePayment(row, Math.max(0, answer.part - (amount - row.amount)))
          client.toast(t('folios.limit.partHint', { amount: client.money(answer.part) }))
          return null
        }
        if (answer.approval) limitApproval = { saleId: session.saleId, approval: answer.approval }
      }
      agreedDebts = debts
      return limitApproval ? { approval: limitApproval.approval } : {}
    },
    actions: {
      'pay-account': ({ dataset }) => {
        const row = sheet.row(dataset.id)
        if (row) chooseAccount(row)
      },
    },
  }
}
