import { isCovered } from '../../shell/covered.ts'
import { type AvailabilityDeps, createAvailabilityUI } from '../../till/availability.ts'
import { type BasketDeps, createBasketController } from '../../till/basket.ts'
import { createDiscounts } from '../../till/discounts.ts'
import { createTicketOps } from '../../till/line-editor.ts'
import { createMenuSuggestUI } from '../../till/menu-suggest.ts'
import { createOrderTypeUI } from '../../till/order-type.ts'
import { createTillPreferences } from '../../till/preferences.ts'
import { ranOutSince } from '../../till/ran-out.ts'
import type { Reasons } from '../../till/reasons.ts'
import { createScan } from '../../till/scan.ts'
import { createPosUI, type PosDeps } from '../../till/till-screen.ts'
import type { Core } from '../core.ts'

type SellingDeps = Reasons &
  Pick<BasketDeps, 'resetBasket' | 'moneyHere' | 'pendingVoids' | 'checkout'> &
  Pick<AvailabilityDeps, 'askApproval' | 'editItem' | 'showStock'> &
  Pick<PosDeps, 'needsShift' | 'shiftGate'>

/** Goods on their way into the basket: the page of the till, its scanner, and what is said of a line. */
export function createSelling(core: Core, deps: SellingDeps) {
  const { client, platform, adds, slots, identity } = core
  const { page, bridge, preferences: store } = platform
  const scheduleCart = core.cart.schedule
  const preferences = createTillPreferences({ preferences: store, viewport: page.defaultView, native: bridge.native })
  const basket = createBasketController(client, {
    ...deps,
    availabilityCheck: (...asked) => availability.check(...asked),
    orderType: () => orderTypes.payload(),
    soldLines: (lines) => adds.to('soldLines').reduce((all, sold) => sold(all), lines),
    sellValue: (item) => adds.to('valueItem').map((sell) => sell(item)),
    editLine: (index, itemId, preset) => editor.editLine(index, itemId, preset),
    scheduleCart,
  })
  const orderTypes = createOrderTypeUI(client, { basket, preferences })
  const discounts = createDiscounts(client, { ...basket, ...deps })
  const editor = createTicketOps(client, {
    ...basket,
    ...discounts,
    itemVisual: (item) => pos.itemVisual(item),
    priceLabel: (item) => pos.priceLabel(item),
  })
  adds.add('basketLine', ranOutSince(client, basket.limitsBeside))
  const availability = createAvailabilityUI(client, { ...deps, document: page, limitsBeside: basket.limitsBeside })
  const sets = createMenuSuggestUI(client, { basket, scheduleCart })
  const pos = createPosUI(client, {
    ...deps,
    panels: () => slots.render('till.panel'),
    menuChip: sets.chip,
    aboutLine: (index) => adds.to('basketLine').map((draw) => draw(index)),
    moreTools: () => adds.to('tillTool').map((draw) => draw()),
    availability,
    tilesIn: core.motion.tilesIn,
    orderTypeControl: orderTypes.control,
    basket,
    preferences,
    document: page,
    scheduleCart,
  })
  const scan = createScan(client, {
    basket,
    bridge,
    sheets: core.sheets,
    locked: () => identity.locked() || isCovered(page),
    needsShift: deps.needsShift,
    tillShown: core.tillShown,
    scheduleCart,
    store,
  })
  const parts = [pos, basket, discounts, orderTypes, sets, availability, scan]
  return { preferences, basket, orderTypes, availability, pos, scan, parts, needPrice: editor.needPrice }
}

export type Selling = ReturnType<typeof createSelling>
