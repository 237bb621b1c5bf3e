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

/** What a customer has with the shop, and what a card holds, as ways to pay. */

/** Paid by its code. The sale knows it as a balance. */
const CARD_METHOD_ID = 'value:card'

const noCard = (): FoundCard => ({ ref: '', last4: '', balance: 0, units: 0 })
const cardOf = methodNote('card', noCard)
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
  /** An order that is handed over has deposits of its own. */
  const isDeposit = ({ methodId }: Pick<PaymentInput, 'methodId'>) => methodId === DEPOSIT_METHOD_ID && !isPickup(page)
  const isOfCustomer = (row: PayRow) => row.methodId === PREPAID_METHOD_ID || isDeposit(row)

  const deposits = () => (page.customerId ? freeDeposits(client.state, page.customerId) : [])
  const held = () => sum(deposits(), ({ remaining }) => remaining)
  const account = () => (page.customerId ? customerAccountId(page.customerId) : '')
  const payable = () => (account() ? payableBalance(client.state, account(), client.now(), sale().lines) : 0)

  const paidBy = ({ rows }: PaySession, methodId: string) =>
    sum(rows, (row) => (row.methodId === methodId ? row.amount : 0))
  const byCards = ({ rows }: PaySession) => rows.filter((row) => row.amount > 0 && isCard(row))

  /** Balances and cards that are sold are paid with money. */
  function forGoods(row: PayRow, session: PaySession): number {
    const others = session.rows.filter((other) => other !== row && (isCard(other) || isOfCustomer(other)))
    return payDue(session) - (sale().valueTotal ?? 0) - sum(others, ({ amount }) => amount)
  }

  /** Why nothing but money pays for this basket, or for what it sells of value beside the goods. */
  const moneyOnly = (row: PayRow, session: PaySession): string =>
    sale().valueTotal && (isCard(row) || isOfCustomer(row) || rowMethod(session, row)?.type === 'account')
      ? t('prepaid.moneyOnly')
      : ''

  /** What a payment can take at most, beside the others of the same kind. */
  const most = (row: PayRow, session: PaySession) => Math.min(forGoods(row, session), leftFor(row, session))

  function leftFor(row: PayRow, session: PaySession): number {
    if (!isCard(row)) {
      const all = row.methodId === DEPOSIT_METHOD_ID ? held() : payable()
      return all - paidBy(session, row.methodId) + row.amount
    }
    const { ref, balance } = cardOf(row)
    const others = byCards(session).filter((other) => other !== row)
    const left = balance - sum(others, (other) => (cardOf(other).ref === ref ? other.amount : 0))
    if (!client.networkDown()) return left
    return Math.min(left, offlineCardLimit(client.state) - sum(others, ({ amount }) => amount))
  }

  /** Takes what there is, and leaves the rest to another method. */
  function takeFitting(row: PayRow, session: PaySession): void {
    const due = rowDue(session, row)
    const amount = Math.max(0, Math.min(most(row, session), due))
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
        Object.assign(cardOf(row), card)
        takeFitting(row, session)
      },
    })
  }

  function methods(): PayMethod[] {
    const { state } = client
    const balance = account() ? prepaidBalance(state, account(), client.now()) : 0
    const ofCustomer = (id: string, type: string, name: string, amount: number) =>
      amount > 0 ? [{ id, type, name: `${name}\u00a0· ${money(amount)}` }] : []
    return [
      ...ofCustomer(DEPOSIT_METHOD_ID, 'deposit', t('value.deposit'), isPickup(page) ? 0 : held()),
      ...ofCustomer(PREPAID_METHOD_ID, 'prepaid', t('value.prepaid'), balance),
      ...(cardsOn(state) ? [{ id: CARD_METHOD_ID, type: 'prepaid', name: t('prepaid.method.card') }] : []),
    ]
  }

  /** One payment for each deposit that it draws on. */
  function fromDeposits(payment: PaymentInput, before: number): PaymentInput[] {
    let [skipped, left] = [before, payment.amount]
    return deposits().flatMap(({ id, remaining }) => {
      const used = Math.min(skipped, remaining)
      const amount = Math.min(left, remaining - used)
      skipped -= used
      left -= amount
      return amount > 0 ? [{ ...payment, amount, depositId: id }] : []
    })
  }

  function missing(row: PayRow, session: PaySession): string | null {
    if (!row.amount) return null
    // Said before anybody is asked for money.
    const isOwed = rowMethod(session, row)?.type === 'account'
    if (moneyOnly(row, session) && (isOwed || row.amount > forGoods(row, session))) return t('prepaid.moneyOnly')
    if (isCard(row) && !cardOf(row).ref) return t('prepaid.card.needsCode')
    if (!isCard(row) && !isOfCustomer(row)) return null
    if (row.amount <= most(row, session)) return null
    if (row.methodId === DEPOSIT_METHOD_ID) return t('error.DEPOSIT_INSUFFICIENT')
    const overLimit = isCard(row) && client.networkDown() && row.amount <= cardOf(row).balance
    return t(overLimit ? 'error.OFFLINE_LIMIT_EXCEEDED' : 'error.PREPAID_INSUFFICIENT')
  }

  return {
    name: 'value',
    rowFields(row, session) {
      const why = moneyOnly(row, session)
      const only = why && html`<p>${statusLine(why, 'warn')}</p>`
      if (!isCard(row) || (why && forGoods(row, session) <= 0)) return html`${only}`
      const { ref, last4, balance } = cardOf(row)
      const about = ref && `${t('prepaid.method.card')} ****${last4} · ${money(balance)}`
      return html`${only}<div class="pay-account">${about && html`<span>${about}</span>`}${ghost(t('prepaid.verify.title'), 'pay-card', { id: row.id, small: true })}</div>`
    },
    methods,
    onMethodChosen(row, session) {
      if (!isCard(row) && !isOfCustomer(row)) return false
      // Its row says so; cash in its place would be missing in the drawer.
      if (forGoods(row, session) <= 0 && moneyOnly(row, session)) return true
      if (isCard(row) && !cardOf(row).ref) pickCard(row, session)
      return isCard(row)
    },
    maxAmount(row, session) {
      // Which card it is, nobody has said yet.
      if (isCard(row) ? cardOf(row).ref : isOfCustomer(row)) return Math.max(0, most(row, session))
      return undefined
    },
    missing,
    async confirmSale(session) {
      const payments = byCards(session).map((row) => ({
        methodId: PREPAID_METHOD_ID,
        code: cardOf(row).ref,
        amount: row.amount,
      }))
      // The network may have gone since the card was read.
      if (client.networkDown()) assertOfflineCards(client.state, { type: 'sale.complete', data: { payments } })
      return {}
    },
    paymentData(row) {
      return isCard(row) ? { methodId: PREPAID_METHOD_ID, code: cardOf(row).ref } : {}
    },
    splitPayment(payment, session, row) {
      if (!isDeposit(payment)) return [payment]
      const before = session.rows.slice(0, session.rows.indexOf(row))
      return fromDeposits(payment, paidBy({ ...session, rows: before }, DEPOSIT_METHOD_ID))
    },
    actions: {
      'pay-card': ({ dataset }) => {
        const [row, session] = [sheet.row(dataset.id), sheet.session()]
        if (row && session) pickCard(row, session)
      },
    },
  }
}
