import { sum } from '../../shared/core/money.ts'
import type { PaymentInput, PricedBasket } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { customerAccountId } from '../../shared/value/account.ts'
import { freeDeposits } from '../../shared/value/deposits.ts'
import { prepaidBalance } from '../../shared/value/lots.ts'
import { DEPOSIT_METHOD_ID, PREPAID_METHOD_ID } from '../../shared/value/payments.ts'
import { assertOfflineCards, offlineCardLimit, payableBalance } from '../../shared/value/prepaid-payments.ts'
import { payDue, rowDue } from '../checkout/pay-amounts.ts'
import {
  methodNote,
  type OpenSheet,
  type PayExtra,
  type PayMethod,
  type PayRow,
  type PaySession,
  rowMethod,
} from '../checkout/pay-session.ts'
import { isPickup } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { html } from '../ui/html.ts'
import { ghost, statusLine } from '../ui/kit.ts'
import type { CardSheet, FoundCard } from './card-sheet.ts'

/** Payment methods for a customer's deposits and balance, and for cards. */

/** A card that pays by its code. The sale records it as a balance. */
const CARD_METHOD_ID = 'value:card'

const noCard = (): FoundCard => ({ ref: '', last4: '', balance: 0, units: 0 })
const cardNote = methodNote('card', noCard)
const isCard = ({ methodId }: PayRow) => methodId === CARD_METHOD_ID

export const cardsOn = ({ settings }: Pick<State, 'settings'>): boolean =>
  settings.prepaid?.enabled === true && settings.giftcards?.enabled === true

type MethodsClient = Pick<Client, 'state' | 'page' | 't' | 'money' | 'now' | 'networkDown'>

interface MethodsDeps {
  sheet: OpenSheet
  cards: Pick<CardSheet, 'open'>
  /** The basket with its prices. */
  sale(): Pick<PricedBasket, 'lines' | 'valueTotal'>
}

export function createValueMethods(client: MethodsClient, { sheet, cards, sale }: MethodsDeps): PayExtra & Screen {
  const { t, money, page } = client
  /** False at the pickup of an order, which has deposits of its own. */
  const isDeposit = ({ methodId }: Pick<PaymentInput, 'methodId'>) => methodId === DEPOSIT_METHOD_ID && !isPickup(page)
  const isCustomerValue = (row: PayRow) => row.methodId === PREPAID_METHOD_ID || isDeposit(row)

  const customerDeposits = () => (page.customerId ? freeDeposits(client.state, page.customerId) : [])
  const depositTotal = () => sum(customerDeposits(), ({ remaining }) => remaining)
  const buyerAccountId = () => (page.customerId ? customerAccountId(page.customerId) : '')
  const usableBalance = () =>
    buyerAccountId() ? payableBalance(client.state, buyerAccountId(), client.now(), sale().lines) : 0

  const amountPaidBy = ({ rows }: PaySession, methodId: string) =>
    sum(rows, (row) => (row.methodId === methodId ? row.amount : 0))
  const cardRows = ({ rows }: PaySession) => rows.filter((row) => row.amount > 0 && isCard(row))

  /** The amount that this row may pay of the goods. Balances and cards in the basket can only be paid with money. */
  function goodsDue(row: PayRow, session: PaySession): number {
    const otherRows = session.rows.filter(
      (otherRow) => otherRow !== row && (isCard(otherRow) || isCustomerValue(otherRow)),
    )
    return payDue(session) - (sale().valueTotal ?? 0) - sum(otherRows, ({ amount }) => amount)
  }

  /** A warning if the basket contains prepaid value, which only money can pay. Empty otherwise. */
  const moneyOnlyText = (row: PayRow, session: PaySession): string =>
    sale().valueTotal && (isCard(row) || isCustomerValue(row) || rowMethod(session, row)?.type === 'account')
      ? t('prepaid.moneyOnly')
      : ''

  /** The most that a row can pay, given the other rows of its kind. */
  const maxPayment = (row: PayRow, session: PaySession) =>
    Math.min(goodsDue(row, session), availableAmount(row, session))

  function availableAmount(row: PayRow, session: PaySession): number {
    if (!isCard(row)) {
      const total = row.methodId === DEPOSIT_METHOD_ID ? depositTotal() : usableBalance()
      return total - amountPaidBy(session, row.methodId) + row.amount
    }
    const { ref, balance } = cardNote(row)
    const otherRows = cardRows(session).filter((otherRow) => otherRow !== row)
    const remaining = balance - sum(otherRows, (otherRow) => (cardNote(otherRow).ref === ref ? otherRow.amount : 0))
    if (!client.networkDown()) return remaining
    return Math.min(remaining, offlineCardLimit(client.state) - sum(otherRows, ({ amount }) => amount))
  }

  /** Takes what is available, and leaves the rest to another method. */
  function fitAmount(row: PayRow, session: PaySession): void {
    const due = rowDue(session, row)
    const amount = Math.max(0, Math.min(maxPayment(row, session), due))
    if (row.amount && row.amount <= amount) sheet.paint()
    else if (amount < due) sheet.reducePayment(row, amount)
    else {
      row.amount = amount
      sheet.redraw()
    }
  }

  function pickCard(row: PayRow, session: PaySession): void {
    cards.open({
      title: t('prepaid.card.title'),
      due: rowDue(session, row),
      onPick(card) {
        // The sheet may be gone by now, or another customer's.
        if (sheet.session() !== session || !session.rows.includes(row) || !isCard(row)) return
        Object.assign(cardNote(row), card)
        fitAmount(row, session)
      },
    })
  }

  function methods(): PayMethod[] {
    const { state } = client
    const balance = buyerAccountId() ? prepaidBalance(state, buyerAccountId(), client.now()) : 0
    const customerMethod = (id: string, type: string, name: string, amount: number) =>
      amount > 0 ? [{ id, type, name: `${name}\u00a0· ${money(amount)}` }] : []
    return [
      ...customerMethod(DEPOSIT_METHOD_ID, 'deposit', t('value.deposit'), isPickup(page) ? 0 : depositTotal()),
      ...customerMethod(PREPAID_METHOD_ID, 'prepaid', t('value.prepaid'), balance),
      ...(cardsOn(state) ? [{ id: CARD_METHOD_ID, type: 'prepaid', name: t('prepaid.method.card') }] : []),
    ]
  }

  /** Returns one payment for each deposit that is used. */
  function splitByDeposit(payment: PaymentInput, alreadyUsed: number): PaymentInput[] {
    let [skipped, missing] = [alreadyUsed, payment.amount]
    return customerDeposits().flatMap(({ id, remaining }) => {
      const used = Math.min(skipped, remaining)
      const amount = Math.min(missing, remaining - used)
      skipped -= used
      missing -= amount
      return amount > 0 ? [{ ...payment, amount, depositId: id }] : []
    })
  }

  /** The reason why a payment isn't possible as entered, for the cashier. Null if it is. */
  function findRowProblem(row: PayRow, session: PaySession): string | null {
    if (!row.amount) return null
    // Checked before the customer is asked for money.
    const isOnAccount = rowMethod(session, row)?.type === 'account'
    if (moneyOnlyText(row, session) && (isOnAccount || row.amount > goodsDue(row, session)))
      return t('prepaid.moneyOnly')
    if (isCard(row) && !cardNote(row).ref) return t('prepaid.card.needsCode')
    if (!isCard(row) && !isCustomerValue(row)) return null
    if (row.amount <= maxPayment(row, session)) return null
    if (row.methodId === DEPOSIT_METHOD_ID) return t('error.DEPOSIT_INSUFFICIENT')
    const overLimit = isCard(row) && client.networkDown() && row.amount <= cardNote(row).balance
    return t(overLimit ? 'error.OFFLINE_LIMIT_EXCEEDED' : 'error.PREPAID_INSUFFICIENT')
  }

  return {
    name: 'value',
    rowFields(row, session) {
      const warning = moneyOnlyText(row, session)
      const warningLine = warning && html`<p>${statusLine(warning, 'warn')}</p>`
      if (!isCard(row) || (warning && goodsDue(row, session) <= 0)) return html`${warningLine}`
      const { ref, last4, balance } = cardNote(row)
      const cardText = ref && `${t('prepaid.method.card')} ****${last4} · ${money(balance)}`
      return html`${warningLine}<div class="pay-account">${cardText && html`<span>${cardText}</span>`}${ghost(t('prepaid.verify.title'), 'pay-card', { id: row.id, small: true })}</div>`
    },
    methods,
    onMethodChosen(row, session) {
      if (!isCard(row) && !isCustomerValue(row)) return false
      // The row shows the reason. If it became a cash payment instead, that money would be missing in the drawer.
      if (goodsDue(row, session) <= 0 && moneyOnlyText(row, session)) return true
      if (isCard(row) && !cardNote(row).ref) pickCard(row, session)
      return isCard(row)
    },
    maxAmount(row, session) {
      // No limit before a card is chosen.
      if (isCard(row) ? cardNote(row).ref : isCustomerValue(row)) return Math.max(0, maxPayment(row, session))
      return undefined
    },
    missing: findRowProblem,
    async confirmSale(session) {
      const payments = cardRows(session).map((row) => ({
        methodId: PREPAID_METHOD_ID,
        code: cardNote(row).ref,
        amount: row.amount,
      }))
      // The network may have gone since the card was read.
      if (client.networkDown()) assertOfflineCards(client.state, { type: 'sale.complete', data: { payments } })
      return {}
    },
    paymentData(row) {
      return isCard(row) ? { methodId: PREPAID_METHOD_ID, code: cardNote(row).ref } : {}
    },
    splitPayment(payment, session, row) {
      if (!isDeposit(payment)) return [payment]
      const earlierRows = session.rows.slice(0, session.rows.indexOf(row))
      return splitByDeposit(payment, amountPaidBy({ ...session, rows: earlierRows }, DEPOSIT_METHOD_ID))
    },
    actions: {
      'pay-card': ({ dataset }) => {
        const [row, session] = [sheet.row(dataset.id), sheet.session()]
        if (row && session) pickCard(row, session)
      },
    },
  }
}
