/*
 * Builds the selling side of the till around one basket controller, which the order types,
 * discounts, line editor, suggestions, till screen and scanner all receive. Several of these need
 * each other in a circle, so callbacks handed over early read constants that are declared further
 * down. Such a callback must not run before `createSelling` has reached that declaration. Lines,
 * values, panels and tools from extensions are asked for on each call, so that late additions
 * count too.
 */
import { isPageBlocked } from '../../shell/page-block.ts'
import { type AvailabilityDeps, createAvailabilityUI } from '../../till/availability.ts'
import { type BasketDeps, createBasketController } from '../../till/basket.ts'
import { createDiscounts } from '../../till/discounts.ts'
import { createTicketOps } from '../../till/line-editor.ts'
import { createMenuSuggestUI } from '../../till/menu-suggest.ts'
import { createOrderTypeUI } from '../../till/order-type.ts'
import { createTillPreferences } from '../../till/preferences.ts'
import { createRanOutMark } from '../../till/ran-out.ts'
import type { Reasons } from '../../till/reasons.ts'
import { createScan } from '../../till/scan.ts'
import { createPosUI, type PosDeps } from '../../till/till-screen.ts'
import type { Core } from '../core.ts'

/**
 * One object serves several controllers: it is spread into the basket, discounts, availability and
 * till screen, so a name added here reaches all four.
 */
type SellingDeps = Reasons &
  Pick<BasketDeps, 'resetBasket' | 'unbookedMoney' | 'pendingVoids' | 'checkout'> &
  Pick<AvailabilityDeps, 'askApproval' | 'editItem' | 'showStock'> &
  Pick<PosDeps, 'needsShift' | 'shiftGate'>

/** Wires the till's page, basket and scanner. */
export function createSelling(core: Core, deps: SellingDeps) {
  const { client, platform, extensions, slots, identity } = core
  const { page, bridge, preferences: store } = platform
  const scheduleCart = core.cart.scheduleSave
  const preferences = createTillPreferences({ preferences: store, viewport: page.defaultView, native: bridge.native })
  const basket = createBasketController(client, {
    ...deps,
    // The arrow puts off reading `availability`. Passing the method itself would throw here,
    // because that constant isn't initialised until later in this function.
    askManager: (...args) => availability.askManager(...args),
    orderType: () => orderTypes.payload(),
    // Each extension receives the lines returned by the one before: with f and g the result is
    // g(f(lines)), and with none the lines pass through unchanged.
    soldLines: (lines) => extensions.at('soldLines').reduce((changedLines, change) => change(changedLines), lines),
    sellValue: (item) => extensions.at('valueItem').map((sell) => sell(item)),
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
  extensions.add('basketLine', createRanOutMark(client, basket.limitsBeside))
  const availability = createAvailabilityUI(client, { ...deps, document: page, limitsBeside: basket.limitsBeside })
  const sets = createMenuSuggestUI(client, { basket, scheduleCart })
  const pos = createPosUI(client, {
    ...deps,
    panels: () => slots.render('till.panel'),
    menuChip: sets.chip,
    aboutLine: (index) => extensions.at('basketLine').map((draw) => draw(index)),
    moreTools: () => extensions.at('tillTool').map((draw) => draw()),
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
    locked: () => identity.locked() || isPageBlocked(page),
    needsShift: deps.needsShift,
    tillShown: core.tillShown,
    scheduleCart,
    store,
  })
  const parts = [pos, basket, discounts, orderTypes, sets, availability, scan]
  return { preferences, basket, orderTypes, availability, pos, scan, parts, needPrice: editor.needPrice }
}

export type Selling = ReturnType<typeof createSelling>
