/*
 * Checks that a sale is charged at the catalogue its basket was priced with, while stock and the
 * current catalogue stay those of the live state. The first groups cover the parts: building a
 * snapshot, its version, and the pricing state that joins it with live rows. The last group sends
 * whole commands through `applyWithCatalog`, with the shop changed between snapshot and sale. Many
 * inputs are frozen deeply, so code that writes to them fails the test.
 */
import { describe, expect, it } from 'vitest'
import type { Item } from '../schemas/items.ts'
import { command, deepFreeze, item, refusal, run, shop } from '../testing/shop.ts'
import type { ClientCommand } from './command.ts'
import type { State } from './model.ts'
import {
  applyWithCatalog,
  buildCatalogSnapshot,
  type CatalogSnapshot,
  carryStock,
  localCatalogVersion,
  pricingState,
  stateWithCatalog,
} from './snapshot.ts'

const stocked = (price: number, main: number) => item('coffee', price, { trackStock: true, stockByStore: { main } })

describe('a catalogue snapshot', () => {
  it('contains only fields that pricing needs, without stock and pictures', () => {
    const state = shop({
      items: [item('coffee', 1, { stockByStore: { main: 3 }, imageUrl: 'x', updatedAt: 'x', tags: ['hot'] })],
      priceLists: [],
    })
    const snapshot = buildCatalogSnapshot(deepFreeze(state))
    // Compares the keys in order, so a new field of the state doesn't slip into the snapshot
    // unnoticed.
    expect(Object.keys(snapshot)).toEqual([
      'items',
      'categories',
      'taxes',
      'discounts',
      'promotions',
      'paymentMethods',
      'stores',
      'modifierGroups',
      'priceLists',
      'settings',
    ])
    // The stock, the picture and the time of the update are gone, while the tags stay.
    expect(snapshot.items).toEqual([
      {
        id: 'coffee',
        name: 'coffee',
        price: 1,
        cost: 0,
        categoryId: null,
        active: true,
        trackStock: false,
        tags: ['hot'],
      },
    ])
    expect(snapshot.paymentMethods?.some((method) => 'qrImage' in method)).toBe(false)
  })

  // Pins the exact version texts, for no snapshot and for that of an empty state. A change in how
  // versions are computed shows up here.
  it.each([
    [null, 'local:77074ba4554b1b934'],
    [buildCatalogSnapshot({} as State), 'local:737280da8c44f92888'],
  ])('of %j has the version %s', (snapshot, expected) => {
    expect(localCatalogVersion(snapshot)).toBe(expected)
  })
})

describe('the pricing state', () => {
  const live = deepFreeze(
    shop({
      settings: { ...shop().settings, allowNegativeStock: true, loyaltyRate: 5 },
      items: [stocked(30_000, 4), item('new', 1)],
      promotions: [{ id: 'p', name: 'P', type: 'percent', value: 10 }],
      priceLists: [{ id: 'l', name: 'L' }],
      taxes: [{ id: 'ppn', name: 'PPN', rate: 11 }],
    }),
  )
  // Differs from the live shop in each way that matters: one item is gone since, one has another
  // price, one is missing, and there are no promotions or price lists at all.
  const snapshot = deepFreeze<CatalogSnapshot>({
    items: [item('gone', 5), item('coffee', 25_000)],
    taxes: [],
    settings: { ...live.settings, allowNegativeStock: false, loyaltyRate: 1 },
  })

  it('has the prices of the snapshot and the current stock', () => {
    const view = pricingState(live, snapshot)
    // Items of the snapshot come first, with their old price and the live stock: coffee costs
    // 25,000, not 30,000, and has 4 left. A deleted item gets an empty stock, and an item that is
    // new since follows unchanged.
    expect(view.items.map(({ id, price, stockByStore }) => [id, price, stockByStore])).toEqual([
      ['gone', 5, {}],
      ['coffee', 25_000, { main: 4 }],
      ['new', 1, undefined],
    ])
    // Lists that the snapshot lacks become empty instead of falling back to the live ones.
    // Otherwise the live promotion of 10 percent would apply to a basket that was priced without
    // it.
    expect(view).toMatchObject({ taxes: [], promotions: [], priceLists: [], sales: live.sales })
    expect(view.orderTypes).toBeUndefined()
    // Settings are mixed: whether stock may go negative comes from the live shop, but the loyalty
    // rate from the snapshot.
    expect(view.settings).toMatchObject({ allowNegativeStock: true, loyaltyRate: 1 })
  })

  it('is built only once for each state and snapshot', () => {
    const view = pricingState(live, snapshot)
    expect(pricingState(live, snapshot)).toBe(view)
    // The cache goes by identity, so a copy of the state with equal contents gets a view of its
    // own.
    expect(pricingState({ ...live }, snapshot)).not.toBe(view)
    expect(pricingState(live)).toBe(live)
    const copy = stateWithCatalog(live, snapshot)
    expect(copy).toEqual(view)
    // `stateWithCatalog` makes new item rows, so a write to this one wouldn't reach the cached
    // view.
    expect(copy.items[0]).not.toBe(view.items[0])
  })

  it('takes the stock of an item from its current row', () => {
    // Stock on the definition is dropped even if there is no current row to take it from.
    const definition = item('coffee', 1, { stockByStore: { main: 9 }, stock: 9 })
    expect(carryStock(definition, item('coffee', 2, { stock: 3 }))).toEqual(item('coffee', 1, { stock: 3 }))
    expect(carryStock(definition)).toEqual(item('coffee', 1, { stockByStore: {} }))
  })
})

describe('applying a sale with the catalogue of its basket', () => {
  const sale = (itemId: string, amount: number): ClientCommand => {
    const data = { lines: [{ itemId, quantity: 1 }], payments: [{ methodId: 'cash', amount }] }
    return command('sale.complete', data, { grant: 'secret', catalogVersion: 'v1' })
  }
  const apply = (state: State, record: unknown) => run(state, record)
  const before = shop({ items: [stocked(25_000, 4), item('milk', 1, { trackStock: true, stockByStore: { main: 9 } })] })
  const snapshot = deepFreeze(buildCatalogSnapshot(before))

  it('charges the prices that the till showed, and keeps the current catalogue', () => {
    const live = deepFreeze({ ...before, items: [stocked(30_000, 4)] })
    // The payment of 25,000 matches the old price, not the live 30,000. Stock goes from 4 to 3 on
    // the live row, which keeps its new price.
    const next = applyWithCatalog(live, sale('coffee', 25_000), snapshot, apply)
    expect(next.sales[0]?.total).toBe(25_000)
    expect(next.items).toEqual([stocked(30_000, 3)])
    expect(next.settings).toEqual(live.settings)
    // The view for pricing has an empty list of price lists, which must not remain in the state
    // that is kept.
    expect(next).not.toHaveProperty('priceLists')
    expect(applyWithCatalog(live, sale('coffee', 30_000), null, apply).sales[0]?.total).toBe(30_000)
  })

  it.each<[string, Partial<Item>]>([
    ['a restriction to another store', { availability: { storeIds: ['annex'] } }],
    ['sizes', { variants: [{ id: 's', name: 'S', price: 1 }] }],
    ['a tax class', { taxClass: 'food_beverage' }],
    ['menu steps', { menu: { allocation: 'list', steps: [{ id: 's', name: 'S', min: 1, max: 1, choices: [] }] } }],
  ])('ignores %s that the item got meanwhile', (_what, since) => {
    // The tax exists in the snapshot too, but the frozen item has no tax class. Only the live item
    // got one, so the total must stay at 25,000.
    const taxes: State['taxes'] = [{ id: 'pb1', name: 'PB1', rate: 10, kind: 'pb1', taxClass: 'food_beverage' }]
    const frozen = deepFreeze(buildCatalogSnapshot({ ...before, taxes }))
    const live = deepFreeze({ ...before, taxes, items: [{ ...stocked(25_000, 4), ...since }] })
    expect(applyWithCatalog(live, sale('coffee', 25_000), frozen, apply).sales[0]?.total).toBe(25_000)
  })

  it.each<[string, Partial<Item>]>([
    ['size', { variants: [{ id: 's', name: 'S', price: 1 }], stockByStore: { main: { s: 5 } } }],
    ['ingredient', { components: [{ itemId: 'milk', quantity: 1 }], stockByStore: { main: 0 } }],
  ])('doesn’t change the stock of an item that is now counted by %s', (_what, since) => {
    const live = deepFreeze({
      ...before,
      items: before.items.map((row) => (row.id === 'coffee' ? { ...row, ...since } : row)),
    })
    // The old basket names neither a size nor an ingredient, so there is no right count to lower:
    // size "s" stays at 5 and milk at 9.
    const next = applyWithCatalog(live, sale('coffee', 25_000), snapshot, apply)
    expect([next.sales[0]?.total, next.items]).toEqual([25_000, live.items])
  })

  it('restores a deleted size as inactive, with its stock', () => {
    const sizes = ['s', 'l'].map((id) => ({ id, name: id, price: 1 }))
    // The live stock has no entry for the deleted size, so selling one takes it to -1, which the
    // shop must allow.
    const settings = { ...before.settings, allowNegativeStock: true }
    const hat = item('hat', 1, { trackStock: true, variants: sizes, stockByStore: { main: { l: 2 } } })
    const live = { ...before, settings, items: [{ ...hat, variants: sizes.slice(1) }] }
    const data = {
      lines: [{ itemId: 'hat', variantId: 's', quantity: 1 }],
      payments: [{ methodId: 'cash', amount: 1 }],
    }
    const next = applyWithCatalog(
      live,
      command('sale.complete', data),
      buildCatalogSnapshot({ ...before, items: [hat] }),
      apply,
    )
    // The restored size comes after the one that is still there, and being inactive it isn't put
    // back on sale.
    expect(next.items[0]).toMatchObject({
      stockByStore: { main: { l: 2, s: -1 } },
      variants: [sizes[1], { ...sizes[0], active: false }],
    })
  })

  it('restores a deleted item as inactive', () => {
    const live = deepFreeze({ ...before, items: [], settings: { ...before.settings, allowNegativeStock: true } })
    const next = applyWithCatalog(live, sale('coffee', 25_000), snapshot, apply)
    // With no live row, the stock starts from nothing, and the sale of one leaves -1.
    expect(next.items).toMatchObject([{ id: 'coffee', active: false, stockByStore: { main: -1 } }])
  })

  it('refuses malformed lines, and items that are missing in the catalogue', () => {
    const complete = (data: object) => () =>
      applyWithCatalog(before, command('sale.complete', { ...data }), snapshot, apply)
    // Lines are checked against the snapshot, so an item that it lacks is refused with a code of
    // its own.
    expect(complete({ lines: [{ itemId: 'new' }] })).toThrow(
      expect.objectContaining({
        code: 'CATALOG_ITEM_MISSING',
        message: 'An item is missing from the sale catalogue snapshot',
      }),
    )
    expect(refusal(complete({ lines: [null] }))).toBe('INVALID_TYPE: data.lines[0] must be an object')
    expect(refusal(complete({ lines: 'x' }))).toBe('INVALID_TYPE: data.lines must be an array')
  })

  it('removes grant and catalogVersion from the command', () => {
    const seen: unknown[] = []
    // Takes the place of `apply` and records the command as it is passed on.
    const note = (state: State, record: unknown) => {
      seen.push(record)
      return state
    }
    const record = { grant: 'secret', catalogVersion: 'v1' }
    // Both fields are removed even without a snapshot, here null.
    applyWithCatalog(before, command('settings.update', {}, record), null, note)
    expect(Object.keys(seen[0] as object)).toEqual(['id', 'type', 'data', 'actor', 'deviceId', 'at'])
  })
})
