/*
 * Builds a basket controller and a till screen around one stub client, so that tests can drive
 * both without a page. Both controllers get the same client object, and with it the same state and
 * page memory. Notices and opened sheets land in arrays for the test to read. Callbacks that would
 * wait for a person are kept, and run only when the test calls approve or undo.
 */
import type { State } from '../../shared/state/model.ts'
import { NOON, shop } from '../../shared/testing/shop.ts'
import { resetBasket } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import { STUB_DEPS } from '../client/fake-deps.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { formatMoney, t } from '../i18n.ts'
import { createBasketController } from './basket.ts'
import { createTillPreferences } from './preferences.ts'
import { type AvailabilityControls, createPosUI } from './till-screen.ts'

const ALL_THERE: AvailabilityControls = {
  editing: false,
  arrange: (items) => items,
  tile: () => null,
  installHold: () => undefined,
  editButton: () => false,
  editRow: () => false,
  editBanner: () => false,
  newTile: () => false,
  favoriteTab: () => false,
}

/** A till without a page, for tests. Records its notices and sheets. */
export function fakeTill(more: Partial<State> = {}) {
  const page = createPageMemory()
  const notices: string[] = []
  const cooked: Array<{ itemId: string }> = []
  const opened: unknown[] = []
  let approve = (): unknown => undefined
  let undo = (): unknown => undefined
  let ids = 0
  const clock = { now: NOON }
  const client = {
    state: shop(more),
    envelope: null,
    page,
    t,
    // The pattern also matches no-break spaces, so amounts can be compared with text typed with
    // plain spaces.
    money: (amount: number) => formatMoney(amount).replace(/\s/g, ' '),
    mediaSrc: (url: string) => url,
    now: () => clock.now,
    uid: () => `n${++ids}`,
    render: () => undefined,
    can: () => true,
    hidden: () => false,
    currentShift: () => undefined,
    toast: (text: string, options?: { action?: { run(): unknown } }) => {
      notices.push(text)
      if (options?.action) undo = options.action.run
    },
    showModal: (title: string) => opened.push(title),
    closeModal: () => undefined,
  } as unknown as Client & { state: State }
  const reset = () => resetBasket(page)
  const basket = createBasketController(client, {
    ...STUB_DEPS.basket,
    // Answers true without running `go`: the action waits until the test calls approve. A second
    // request before that replaces the first.
    askManager: (go) => {
      approve = go
      notices.push('manager?')
      return true
    },
    orderType: () => ({}),
    soldLines: (lines) => lines,
    sellValue: ({ id }) => opened.push(id),
    editLine: (index, itemId) => opened.push([index, itemId]),
    scheduleCart: () => undefined,
    resetBasket: reset,
    pendingVoids: () => cooked,
  })
  // A copy for each till. The test gets this same object back and can replace a control without
  // changing ALL_THERE for other tills.
  const availability = { ...ALL_THERE }
  const screen = createPosUI(client, {
    panels: () => [],
    menuChip: () => null,
    aboutLine: () => null,
    moreTools: () => null,
    availability,
    document: undefined,
    tilesIn: () => undefined,
    orderTypeControl: () => null,
    basket,
    preferences: createTillPreferences({ preferences: undefined, viewport: undefined, native: () => false }),
    needsShift: () => false,
    shiftGate: () => false,
    scheduleCart: () => undefined,
  })
  const tap = (...ids: string[]) => {
    for (const id of ids) basket.addItem(id)
  }
  return {
    client,
    page,
    basket,
    screen,
    availability,
    notices,
    /** Dishes that the kitchen received and that were removed from the basket. */
    cooked,
    opened,
    clock,
    reset,
    tap,
    // Wrapped, because both variables are reassigned later. Returning them directly would hand out
    // the functions that do nothing.
    undo: () => undo(),
    approve: () => approve(),
  }
}
