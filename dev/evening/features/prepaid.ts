import type { RefundRow } from '../../../shared/receipts/rows.ts'
import type { Dice } from '../../../shared/testing/random-day.ts'
import { item } from '../../../shared/testing/shop.ts'
import { accountCode, cardTail } from '../../../shared/value/cards.ts'
import type { Fault } from '../books.ts'
import type { Cashier } from '../cashier.ts'
import type { Feature, Person } from '../feature.ts'
import { amountIn, type Hand, words } from '../hand.ts'
import type { House } from '../house.ts'
import { bringsBack } from '../manager.ts'
import { moves } from '../money-sheet.ts'
import { isDue, rowsOf, wasPaid } from '../payment-rows.ts'

/** Gift cards, and balances and deposits of regulars: paid before, and spent until nothing is left. */

const SUBMIT = '#modal-form button[type=submit]'
const AMOUNTS = [20_000, 50_000, 150_000]
const DEPOSIT = 'value:deposit'

/** Somebody buys a card, and gives it to a friend. */
async function sellsCard({ house, cashier, paying }: Person, draw: Dice): Promise<void> {
  const { clear, basket, tap, type, read, page, says } = cashier
  await clear()
  if (basket().length) return
  const [party, amount] = [house.nextTable(), draw.pick(AMOUNTS)]
  await tap('[data-action="add-item"][data-id="gift"]')
  await type('#modal-form [name="amount"]', amount)
  const code = read('.new-code b')
  if (!code) return
  await tap(SUBMIT)
  for (const { id = '' } of basket()) house.tables.set(id, party)
  says(`sells ${party} a card of ${amount}: ${code}`)
  await paying.settles(party, draw, false)
  if (!page().client.state.sales.some(({ id }) => house.partyOf(id) === party)) return
  house.shop.codes.push(code)
  house.guests.keeps(`****${code.slice(-4)}`, amount)
  house.met.add('gift card sold')
}

/** An office takes some for its people, and pays for them with its tab. */
async function issuesCards({ house, cashier }: Person, draw: Dice): Promise<void> {
  const { clear, basket, serves, tap, type, confirm, leave, page, says } = cashier
  const { id } = draw.pick(house.shop.state.customers)
  const [count, amount] = [1 + draw.below(3), draw.pick(AMOUNTS)]
  await clear()
  if (basket().length || !(await serves(id))) return
  await tap('[data-action="till-more"]')
  await tap('[data-action="card-check"]')
  if (await tap('[data-action="card-batch"]')) {
    await type('#modal-form [name="batchCount"]', count)
    await type('#modal-form [name="batchAmount"]', amount)
    await confirm()
    const codes = [...page().document.querySelectorAll('#modal-root .card-face b')].map(words)
    says(`issues ${codes} of ${amount} to ${id}`)
    for (const code of codes) {
      house.shop.codes.push(code)
      house.guests.keeps(`****${code.slice(-4)}`, amount)
    }
    if (codes.length) {
      house.guests.keeps(`tab ${id}`, -amount * codes.length)
      house.met.add('gift card issued')
    }
  } else await tap('[data-action="card-back"]')
  await leave()
  // Whoever comes next is somebody else.
  await serves('')
}

/** Somebody who has a card, a balance or a deposit. Where nobody does, one of the regulars leaves some money now. */
async function whoHas(person: Person, draw: Dice): Promise<[way: string, customerId: string]> {
  const held = () =>
    [...person.house.guests.kept].flatMap(([whose, amount]) => (amount > 0 && /^(\*|value)/.test(whose) ? whose : []))
  if (!held().length) await topsUp(person, draw)
  const [way = '', id = ''] = (draw.pick(held()) ?? '').split(' ')
  return [id ? way : 'value:card', id]
}

/** Somebody of a party uses what they have with the shop, and their friends divide the rest. One has paid when they order more. */
async function usesFirst(person: Person, draw: Dice): Promise<void> {
  const { house, cashier, paying } = person
  const { clear, basket, fill, serves, tap, leave, says } = cashier
  const [way, id] = await whoHas(person, draw)
  await clear()
  if (basket().length) return
  const party = house.nextTable()
  for (const _ of [1, 2]) await fill(party, draw)
  if (id) await serves(id)
  await tap('[data-action="checkout"]')
  await paying.paysWith(way, party, draw)
  const used = () => rowsOf(cashier).filter((row) => wasPaid(row) && row.amount)
  const [first] = used()
  /** What pays the whole bill leaves nothing to divide. */
  const isFirst = first && rowsOf(cashier).some(isDue)
  function staysUsed(when: string): void {
    if (!used().some((row) => row.way === first?.way && row.amount === first.amount))
      house.fault('what was paid first is forgotten', `${party}, ${when}: ${JSON.stringify(rowsOf(cashier))}`)
  }
  if (isFirst) {
    says(`takes ${first.amount} of ${party} by ${first.way} first`)
    await paying.divides(party, draw.pick(['equal', 'items']), draw)
    staysUsed('once they had divided the rest')
    await paying.paysWith('card', party, draw)
    await leave()
    await fill(party, draw)
    await tap('[data-action="checkout"]')
    if (rowsOf(cashier).some(({ isThere }) => isThere)) staysUsed('once they had ordered more')
    house.met.add('paid first')
  }
  await paying.settles(party, draw, false)
}

/** Where nobody orders ahead, a deposit is for whatever its guest has next. */
async function topsUp(person: Person, draw: Dice): Promise<void> {
  const { house, cashier } = person
  const isDeposit = house.shop.ways.some((way) => way.id === DEPOSIT) && draw.chance(0.4)
  const { id, name } = draw.pick(house.shop.state.customers)
  const [way, amount] = [draw.pick(['cash', 'card']), draw.pick(AMOUNTS)]
  await cashier.clear()
  if (cashier.basket().length) return
  house.tables.set(id, name)
  await cashier.goTo('customers')
  await cashier.tap(`[data-action="customer-detail"][data-id="${id}"]`)
  await cashier.tap(`[data-action="${isDeposit ? 'deposit-take' : 'prepaid-issue'}"]`)
  await cashier.tap(`#modal-form [name="methodId"][value="${way}"]`)
  await cashier.type('#modal-form [name="amount"]', amount)
  if (!(await moves(person, name, way, 1))) return
  house.guests.keeps(`${isDeposit ? DEPOSIT : 'value:prepaid'} ${id}`, amount)
  house.met.add(isDeposit ? 'deposit left' : 'balance topped up')
}

/** The till looks for it once nobody types any more. */
async function showsCard({ type, tap }: Hand, code: string): Promise<void> {
  await type('[name="cardCode"]', code)
  await tap('[name="cardCode"]')
}

/** What a till says is left. */
async function left(manager: Cashier, whose: string, codes: readonly string[]) {
  const { goTo, leave, tap, read, opensShift } = manager
  const code = codes.find((one) => whose === `****${one.slice(-4)}`)
  await leave()
  if (code) {
    await goTo('pos')
    // Where nobody sells without a shift, the drawer was counted by now.
    if (!(await tap('[data-action="till-more"]'))) {
      await opensShift()
      await tap('[data-action="till-more"]')
    }
    await tap('[data-action="card-check"]')
    await showsCard(manager, code)
    // A card that this till doesn't know is asked of the shop.
    for (let turn = 0; turn < 9 && !manager.see('.card-found .amount'); turn++) await tap('[name="cardCode"]')
    manager.says(`reads of ${whose}: ${read('.card-found')}`)
    const found = read('.card-found .amount')
    await tap('[data-action="card-back"]')
    return amountIn(found)
  }
  const [way, id] = whose.split(' ')
  await goTo('customers')
  await tap(`[data-action="customer-detail"][data-id="${id}"]`)
  const [deposits = '', balance = ''] = read('[data-value-section] p').split('balance')
  return amountIn(way === DEPOSIT ? deposits : balance)
}

export const prepaid: Feature = {
  odds: 40,
  opens({ state, ways, codes }) {
    const value = { type: 'giftcard' as const, amountMode: 'free' as const, min: 10_000, max: 1_000_000 }
    state.items.push(item('gift', 0, { kind: 'value', value, variablePrice: true }))
    state.settings.prepaid = { ...state.settings.prepaid, enabled: true }
    state.settings.giftcards = { enabled: true }
    if (!state.settings.orders?.enabled) ways.push({ id: DEPOSIT })
    ways.push(
      { id: 'value:prepaid' },
      {
        id: 'value:card',
        async choose(hand, draw) {
          await showsCard(hand, draw.pick(codes) ?? '')
          if (await hand.tap('[data-action="card-use"]')) return
          await hand.tap('[data-action="card-back"]')
          await hand.tap('.method[data-id="cash"]')
        },
      },
    )
  },
  deeds: [
    { weight: 12, run: sellsCard },
    { weight: 8, run: topsUp },
    { weight: 10, run: ({ house, paying }, draw) => paying.sell(draw, draw.pick(house.shop.state.customers).id) },
    { weight: 8, run: issuesCards },
    { weight: 22, run: usesFirst },
    {
      weight: 18,
      run: bringsBack('prepaid', async (person, draw) => {
        const [way, id] = await whoHas(person, draw)
        await person.paying.sell(draw, id, way)
      }),
    },
  ],
  /** Each card and each balance holds what its owner thinks. */
  async *reads({ shop, guests, state }: House, manager: Cashier): AsyncGenerator<Fault> {
    // A card ends where its buyer brings it back.
    const back = state().sales.flatMap((row) => (row.type === 'REFUND' ? (row.valueLines ?? []) : []))
    const ended = back.map(({ account }) => `****${cardTail(accountCode(account) ?? '')}`)
    // What a cancelled order left somebody as credit stands in the same balance.
    const credited = (state().valueReceipts ?? []).flatMap((row) =>
      row.type === 'DEPOSIT_REFUND' && row.credit ? row.customerId : [],
    )
    // A coffee that goes back on a punch card reads like one.
    const isOnCard = ({ originalSaleId }: RefundRow) =>
      state().sales.some(
        ({ id, payments }) => id === originalSaleId && payments.some((row) => row.redeem !== undefined),
      )
    for (const row of state().sales) if (row.type === 'REFUND' && isOnCard(row)) credited.push(row.customerId ?? '')
    for (const [whose, amount] of shop.isCalm ? guests.kept : []) {
      if (!/^(\*|value)/.test(whose) || ended.includes(whose) || credited.some((id) => whose.endsWith(` ${id}`)))
        continue
      const said = await left(manager, whose, shop.codes)
      if (said !== amount) yield { kind: 'value is off', detail: `${whose}: ${said}, and not ${amount}` }
    }
  },
}
