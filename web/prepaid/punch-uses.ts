import { sum } from '../../shared/core/money.ts'
import { isPlainObject } from '../../shared/core/validate.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { ValueTargets } from '../../shared/schemas/items.ts'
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
 * Lines of the basket that a punch card or a voucher pays. What stands on a line is a wish: it counts as long as there is a
 * customer with enough uses, so that the basket keeps its price in any case. `null` declines the card for good.
 */

/** What may pay lines of the basket. */
interface Offers {
  cards: PrepaidLot[]
  vouchers: ValueTargets[]
}

type PunchClient = Pick<Client, 'state' | 'page' | 'now' | 'render'>

const codeOf = ({ redeem }: BasketLine): string | null =>
  isPlainObject(redeem) && typeof redeem.code === 'string' ? redeem.code : null

/** Paid otherwise; a guest who keeps their card does so also once the order was put aside. */
function withoutCard({ redeem, ...line }: BasketLine): BasketLine {
  return redeem === null ? { ...line, redeem } : line
}

/** A card brings the line down to what its uses are worth: nothing else may change that price. */
const keepsPrice = (line: BasketLine): boolean =>
  Number.isInteger(line.quantity) &&
  [line.price, line.negotiatedPrice, line.choices, line.engagementLineId, line.unitId].every(
    (value) => value == null,
  ) &&
  !line.discount

export function createPunchUses(client: PunchClient, cards: Pick<CardSheet, 'open'>) {
  const { page } = client
  const isOn = () => client.state.settings.prepaid?.enabled === true

  /** The customer's own cards that pay this line, in the order in which they are used. */
  const cardsFor = ({ itemId }: BasketLine, lots: readonly PrepaidLot[]): PrepaidLot[] =>
    lots.filter(({ eligible }) => lineEligible(client.state, eligible, { itemId }))

  function ownCards(): PrepaidLot[] {
    if (!isOn() || !page.customerId) return []
    const lots = prepaidLots(client.state, { account: customerAccountId(page.customerId), at: client.now() })
    return lots.filter((lot) => !lot.expired && (lot.remainingUnits ?? 0) > 0)
  }

  /** What punch cards that are sold as vouchers pay for. */
  function serviceVouchers(): ValueTargets[] {
    if (!isOn()) return []
    return client.state.items.flatMap((item) => {
      const isOffered = item.active !== false && isServiceVoucher(item)
      return (isOffered && item.value?.targets) || []
    })
  }

  const known = createMemo<Offers>()

  /** A basket is priced many times a tap: its cards are looked up again once the shop, the customer or the minute is another. */
  const offers = (): Offers =>
    known([client.state, page.customerId, toMinute(client.now())], () => ({
      cards: ownCards(),
      vouchers: serviceVouchers(),
    }))

  /**
   * The lines as they are sold, and what they leave on a card. Naming the card lets a sale pass whose last use another till was
   * quicker to take.
   */
  function redeemAll(given: readonly BasketLine[]) {
    const { cards: lots } = offers()
    const taken = new Map<string, number>()
    const free = ({ lotId, remainingUnits = 0 }: PrepaidLot) => remainingUnits - (taken.get(lotId) ?? 0)
    if (!lots.length && !given.some(codeOf)) return { sold: given.map(withoutCard), free }
    const isAutomatic = client.state.settings.prepaid?.autoRedeem === true

    function redeemed(line: BasketLine): BasketLine {
      const { redeem } = line
      const plain = withoutCard(line)
      if (codeOf(line)) return keepsPrice(line) ? line : plain
      const isWished = redeem === undefined ? isAutomatic : redeem !== null
      const own = isWished && keepsPrice(line) ? cardsFor(line, lots) : []
      if (sum(own, free) < line.quantity || !own.length) return plain
      const whole = own.find((lot) => free(lot) > 0)
      const isEnough = whole !== undefined && free(whole) >= line.quantity
      let left = line.quantity
      for (const lot of own) {
        const uses = Math.min(left, free(lot))
        taken.set(lot.lotId, (taken.get(lot.lotId) ?? 0) + uses)
        left -= uses
      }
      return { ...plain, redeem: isEnough ? { lotId: whole.lotId } : {} }
    }

    // What somebody chose comes before what happens by itself.
    const chosen = given.map((line) => (line.redeem === undefined ? null : redeemed(line)))
    return { sold: given.map((line, index) => chosen[index] ?? redeemed(line)), free }
  }

  const lines = (given: readonly BasketLine[]): BasketLine[] => redeemAll(given).sold

  const pill = (text: string, action: string, index: number, on = false): Markup =>
    html`<button type="button" class="chip line-pill${on && ' active'}" ${attributes({ 'data-action': action, 'data-id': index, 'aria-pressed': String(on) })}>${text}</button>`

  /** What a line of the basket offers, or how it is paid. */
  function linePill(index: number): Content {
    const line = page.basket[index]
    if (!line || !isOn() || !keepsPrice(line)) return ''
    const code = codeOf(line)
    if (code) return pill(t('prepaid.voucher.using', { last4: cardTail(code) }), 'punch-off', index, true)
    const { cards: own, vouchers } = offers()
    const payers = cardsFor(line, own)
    const asSold = payers.length ? redeemAll(page.basket) : null
    if (asSold?.sold[index]?.redeem) {
      return pill(t('prepaid.pill.using', { count: sum(payers, asSold.free) }), 'punch-off', index, true)
    }
    const left = sum(payers, ({ remainingUnits }) => remainingUnits)
    if (left >= line.quantity) return pill(t('prepaid.pill.use', { count: left }), 'punch-use', index)
    const isCovered = vouchers.some((targets) => lineEligible(client.state, targets, line))
    return line.quantity === 1 && isCovered && pill(t('prepaid.voucher.use'), 'voucher-use', index)
  }

  function mark(index: number, redeem: BasketLine['redeem']): void {
    const line = page.basket[index]
    if (line) spliceLines(page, index, 1, { ...line, redeem })
    client.render()
  }

  const actions: ActionTable = {
    'punch-use': ({ dataset }) => mark(Number(dataset.id), {}),
    'punch-off': ({ dataset }) => mark(Number(dataset.id), null),
    'voucher-use': ({ dataset }) => {
      const line = page.basket[Number(dataset.id)]
      cards.open({
        title: t('prepaid.voucher.pick'),
        onPick({ ref, units }) {
          // Removed, paid or changed since: no voucher goes with another line.
          const index = line ? page.basket.indexOf(line) : -1
          if (index < 0) return
          if (units <= 0) throw new Error(t('error.PREPAID_INSUFFICIENT'))
          mark(index, { code: ref })
        },
      })
    },
  }
  return { lines, linePill, actions }
}
