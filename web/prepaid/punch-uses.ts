import { sum } from '../../shared/core/money.ts'
import { isPlainObject } from '../../shared/core/validate.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { ValueTargets } from '../../shared/schemas/items.ts'
import { unitPrice } from '../../shared/tickets/line-worth.ts'
import { customerAccountId } from '../../shared/value/account.ts'
import { cardTail } from '../../shared/value/cards.ts'
import { lineEligible, prepaidLots } from '../../shared/value/lots.ts'
import type { PrepaidLot } from '../../shared/value/rows.ts'
import { isServiceVoucher } from '../../shared/value/value-items.ts'
import { spliceLines } from '../client/basket.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { attributes, type Content, html, type Markup } from '../ui/html.ts'
import { createMemo, toMinute } from '../ui/memo.ts'
import type { CardSheet } from './card-sheet.ts'

/**
 * Basket lines that a punch card or a voucher pays. `redeem` on a line is only a request: it counts while the customer
 * has enough uses, and otherwise the line keeps its price. `null` declines the card for good.
 */

/** Cards and vouchers that may pay lines of the basket. */
interface Offers {
  cards: PrepaidLot[]
  vouchers: ValueTargets[]
}

type PunchClient = Pick<Client, 'state' | 'page' | 'now' | 'uid' | 'render'>

const voucherCode = ({ redeem }: BasketLine): string | null =>
  isPlainObject(redeem) && typeof redeem.code === 'string' ? redeem.code : null

/** Keeps `null`: a guest who declined the card isn't charged a use after the order was saved and reopened. */
function withoutRedeem({ redeem, ...line }: BasketLine): BasketLine {
  return redeem === null ? { ...line, redeem } : line
}

/** A card sets the price of its line to the worth of the uses, so nothing else may change that price. */
const keepsPrice = (line: BasketLine): boolean =>
  Number.isInteger(line.quantity) &&
  [line.price, line.negotiatedPrice, line.choices, line.engagementLineId, line.unitId].every(
    (value) => value == null,
  ) &&
  !line.discount

export function createPunchUses(client: PunchClient, cards: Pick<CardSheet, 'open'>) {
  const { page } = client
  /** Orders for another day are paid without cards. */
  const isEnabled = () => client.state.settings.prepaid?.enabled === true && !page.ordering

  /** The shop server refuses a card for a free item. */
  const isRedeemable = (line: BasketLine) => keepsPrice(line) && unitPrice(client.state, line) > 0

  /** The customer's own cards that pay this line, in the order in which they are used. */
  const cardsFor = ({ itemId }: BasketLine, lots: readonly PrepaidLot[]): PrepaidLot[] =>
    lots.filter(({ eligible }) => lineEligible(client.state, eligible, { itemId }))

  /** Leaves out uses that were added without their amount: the shop server refuses them too. */
  function customerCards(): PrepaidLot[] {
    if (!isEnabled() || !page.customerId) return []
    const lots = prepaidLots(client.state, { account: customerAccountId(page.customerId), at: client.now() })
    return lots.flatMap((lot) => {
      const { expired, remaining, remainingUnits = 0, unitValue = 0 } = lot
      const paidUnits = Math.min(remainingUnits, Math.ceil(remaining / unitValue))
      return !expired && paidUnits > 0 ? { ...lot, remainingUnits: paidUnits } : []
    })
  }

  /** The items that each voucher for a service can pay. */
  function serviceVouchers(): ValueTargets[] {
    if (!isEnabled()) return []
    return client.state.items.flatMap((item) => {
      const isOffered = item.active !== false && isServiceVoucher(item)
      return (isOffered && item.value?.targets) || []
    })
  }

  const offersMemo = createMemo<Offers>()

  /** Cached, since a basket is priced many times per tap. */
  const offers = (): Offers =>
    offersMemo([client.state, page.customerId, toMinute(client.now()), isEnabled()], () => ({
      cards: customerCards(),
      vouchers: serviceVouchers(),
    }))

  /**
   * Returns the lines as they are sold, and a function for the uses that they leave on a card. If one card is enough,
   * the line names it: then the sale passes even if another till has just taken the last use.
   */
  function redeemAll(basket: readonly BasketLine[]) {
    const { cards: lots } = offers()
    const usedUnits = new Map<string, number>()
    const freeUses = ({ lotId, remainingUnits = 0 }: PrepaidLot) => remainingUnits - (usedUnits.get(lotId) ?? 0)
    const canRedeem = isEnabled() && (lots.length > 0 || basket.some(voucherCode))
    if (!canRedeem) return { sold: basket.map(withoutRedeem), freeUses }
    const isAutomatic = client.state.settings.prepaid?.autoRedeem === true

    function redeemLine(line: BasketLine): BasketLine {
      const { redeem } = line
      const plain = withoutRedeem(line)
      if (voucherCode(line)) return isRedeemable(line) ? line : plain
      const isWanted = redeem === undefined ? isAutomatic : redeem !== null
      const lineCards = isWanted && isRedeemable(line) ? cardsFor(line, lots) : []
      if (sum(lineCards, freeUses) < line.quantity || !lineCards.length) return plain
      const nextCard = lineCards.find((lot) => freeUses(lot) > 0)
      const isEnough = nextCard !== undefined && freeUses(nextCard) >= line.quantity
      let remaining = line.quantity
      for (const lot of lineCards) {
        const uses = Math.min(remaining, freeUses(lot))
        usedUnits.set(lot.lotId, (usedUnits.get(lot.lotId) ?? 0) + uses)
        remaining -= uses
      }
      return { ...plain, redeem: isEnough ? { lotId: nextCard.lotId } : {} }
    }

    // Lines that somebody chose come before automatic ones.
    const chosenLines = basket.map((line) => (line.redeem === undefined ? null : redeemLine(line)))
    return { sold: basket.map((line, index) => chosenLines[index] ?? redeemLine(line)), freeUses }
  }

  const soldLines = (basket: readonly BasketLine[]): BasketLine[] => redeemAll(basket).sold

  const pill = (text: string, action: string, index: number, isActive = false): Markup =>
    html`<button type="button" class="chip line-pill${isActive && ' active'}" ${attributes({ 'data-action': action, 'data-id': index, 'aria-pressed': String(isActive) })}>${text}</button>`

  /** A button on a basket line: pays it with a card or a voucher, or takes that back. */
  function linePill(index: number): Content {
    const line = page.basket[index]
    if (!line || !isEnabled() || !isRedeemable(line)) return ''
    const code = voucherCode(line)
    if (code) return pill(t('prepaid.voucher.using', { last4: cardTail(code) }), 'punch-off', index, true)
    const { cards: customersCards, vouchers } = offers()
    const lineCards = cardsFor(line, customersCards)
    // Goes through the whole basket, and each of its lines is drawn at every tap.
    if (lineCards.length) {
      const { sold, freeUses } = redeemAll(page.basket)
      const uses = sum(lineCards, freeUses)
      if (sold[index]?.redeem) return pill(t('prepaid.pill.using', { count: uses }), 'punch-off', index, true)
      if (uses > 0) return pill(t('prepaid.pill.use', { count: uses }), 'punch-use', index)
    }
    const isCovered = vouchers.some((targets) => lineEligible(client.state, targets, line))
    return line.quantity === 1 && isCovered && pill(t('prepaid.voucher.use'), 'voucher-use', index)
  }

  function setRedeem(index: number, redeem: BasketLine['redeem']): void {
    const line = page.basket[index]
    if (line) spliceLines(page, index, 1, { ...line, redeem })
    client.render()
  }

  /** If the cards have too few uses for the line, the rest of it becomes a line of its own. */
  function useCard(index: number): void {
    const line = page.basket[index]
    if (!line) return
    const uses = sum(cardsFor(line, offers().cards), redeemAll(page.basket).freeUses)
    if (uses > 0 && uses < line.quantity) {
      const rest = { ...line, id: client.uid(), quantity: line.quantity - uses }
      spliceLines(page, index, 1, { ...line, quantity: uses }, rest)
    }
    setRedeem(index, {})
  }

  const actions: ActionTable = {
    'punch-use': ({ dataset }) => useCard(Number(dataset.id)),
    'punch-off': ({ dataset }) => setRedeem(Number(dataset.id), null),
    'voucher-use': ({ dataset }) => {
      const line = page.basket[Number(dataset.id)]
      cards.open({
        title: t('prepaid.voucher.pick'),
        onPick({ ref, units }) {
          // The line may have been removed, paid or changed meanwhile.
          const index = line ? page.basket.indexOf(line) : -1
          if (index < 0) return
          if (units <= 0) throw new Error(t('error.PREPAID_INSUFFICIENT'))
          setRedeem(index, { code: ref })
        },
      })
    },
  }
  return { soldLines, linePill, actions }
}
