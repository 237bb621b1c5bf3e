/*
 * Runs planItem on form entries and checks the planned item, the stock changes and the faults.
 * Most cases override parts of one plain entry. planItem fails in two ways, and each has its
 * helper: errors() turns the returned row and group errors into texts, and fault() does so for a
 * thrown Fault. storedItem() goes one step further and saves the changed fields, so that a test
 * sees the resulting row.
 */
import { describe, expect, test } from 'vitest'
import { Fault } from '../core/errors.ts'
import { changedFields } from '../schemas/changes.ts'
import { ITEM_FIELDS, type Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { savedRow, upsert } from '../testing/entities.ts'
import { command, item, run, shop } from '../testing/shop.ts'
import { type ItemEntry, type ItemErrors, type ItemPlan, planItem } from './item-draft.ts'
import type { VariantCells } from './item-rows.ts'

/**
 * The defaults make a valid row, named after its id in capitals, so a test sets only the cells it
 * is about.
 */
const variant = (id: string, overrides: Partial<VariantCells> = {}): VariantCells => ({
  id,
  name: id.toUpperCase(),
  price: '30000',
  cost: '',
  sku: '',
  barcode: '',
  active: true,
  stock: [],
  ...overrides,
})
/**
 * A blank shown suits a new item, for which planStock ignores it.
 */
const count = (value: string, shown = '', storeId = 'main') => ({ storeId, value, shown })

const plain: ItemEntry = {
  fields: { name: 'Kaos', price: 30_000, sku: '', barcode: '', soldByWeight: false },
  trackStock: true,
  openingStock: 0,
  variants: [],
  modifiers: [],
  groups: [],
  recipe: null,
  selling: { maxPercent: null, stores: [], startTime: '', endTime: '', menu: null },
  value: null,
}
/**
 * plan() merges only the top level of an entry, so the other selling cells have to be filled in
 * here.
 */
const selling = (overrides: Partial<ItemEntry['selling']>) => ({ selling: { ...plain.selling, ...overrides } })

const options = { id: 'shirt', stored: undefined, storeId: 'main' }
/**
 * The cast hides ItemErrors: if a row is invalid, the result has no item. errors() widens the type
 * again to tell the two apart by count.
 */
const plan = (entry: Partial<ItemEntry>, stored?: Item, state: State = shop()) =>
  planItem(state, { ...plain, ...entry }, { ...options, stored }) as ItemPlan
const errors = (entry: Partial<ItemEntry>, stored?: Item, state?: State) => {
  const result = plan(entry, stored, state) as ItemPlan | ItemErrors
  if (!('count' in result)) return []
  const { variants, modifiers, groups } = result
  const rows = [...variants, ...modifiers, ...groups.flatMap((group) => group.rows)]
  const texts = [...rows, ...groups].map(({ id, faults }) =>
    [id, ...faults.flatMap(({ key, values }) => [key.replace('item.row.', ''), ...Object.values(values)])].join(' '),
  )
  // An entry without faults of its own is just its id, without a space, and drops out. That
  // includes a group whose only faults are in its rows.
  return texts.filter((text) => text.includes(' '))
}
/**
 * Sees only what is thrown: row errors are returned by planItem, so they give null here too.
 */
const fault = (entry: Partial<ItemEntry>, stored?: Item, state?: State) => {
  try {
    plan(entry, stored, state)
    return null
  } catch (error) {
    return error instanceof Fault ? [error.key, ...Object.values(error.values)].join(' ') : error
  }
}
/** The item as the engine stores what the form changes of it. */
function storedItem(entry: Partial<ItemEntry>, stored?: Item, state: State = shop()) {
  const { item: row } = plan(entry, stored, state)
  return savedRow(state, 'items', changedFields(ITEM_FIELDS, stored, row)) as unknown as Item
}

describe('stock in the item form', () => {
  test('is taken from the variants of a new item, or from the item’s own field', () => {
    expect(storedItem({ openingStock: 12 }).stockByStore).toEqual({ main: 12 })
    // The third row is blank and is skipped. The variant m has no count but still gets 0, because
    // planStock first sets each variant of a new item to 0 in the active store.
    const variants = [variant('s', { stock: [count('4')] }), variant('m'), variant('', { name: '', price: '' })]
    expect(storedItem({ variants, openingStock: 12 }).stockByStore).toEqual({ main: { s: 4, m: 0 } })
    expect(storedItem({ trackStock: false, openingStock: 12 }).stockByStore).toEqual({ main: 0 })
  })

  test('changes by the difference between the typed and the shown quantity', () => {
    const shirt = item('shirt', 30_000, { variants: [{ id: 's', name: 'S', price: 30_000 }] })
    // Two were sold since the form opened.
    const state = shop({ items: [{ ...shirt, trackStock: true, stockByStore: { main: { s: 8 } } }] })
    // Typed 12 minus shown 10 is an adjustment of 2. Added to the current 8 it gives 10, whereas
    // storing the typed 12 would bring back the two that were sold.
    const { item: row, adjustments } = plan({ variants: [variant('s', { stock: [count('12', '10')] })] }, shirt, state)
    expect(row).not.toHaveProperty('stockByStore')
    const adjusted = run(
      state,
      upsert('items', changedFields(ITEM_FIELDS, shirt, row)),
      ...adjustments.map((change) => command('stock.adjust', { itemId: 'shirt', reason: 'counted', ...change })),
    )
    expect(adjusted.items[0]?.stockByStore).toEqual({ main: { s: 10 } })
  })
})

describe('rows of the item form', () => {
  test('report each invalid value and each code that is already used', () => {
    const other = item('cap', 1, { sku: 'CAP', variants: [{ id: 'r', name: 'Merah', price: 1, barcode: '899' }] })
    const state = shop({ items: [other] })
    // Names are compared trimmed and in lower case, so b repeats a. The first row with a code
    // isn't at fault, only the later one, which names the owner. Row e passes: a price of 0 is
    // allowed, and a negative count is accepted while it equals the shown one.
    const variants = [
      variant('a', { name: ' Besar ', sku: 'A' }),
      variant('b', { name: 'besar', sku: 'A', price: '1.5' }),
      variant('c', { name: '', sku: 'CAP', barcode: '899', cost: '-1' }),
      variant('d', { stock: [count('2.5')] }),
      variant('e', { stock: [count('-3', '-3')], price: '0' }),
    ]
    expect(errors({ variants }, undefined, state)).toEqual([
      'b nameDuplicate priceInvalid skuDuplicate Besar',
      'c nameRequired costInvalid skuDuplicate cap barcodeDuplicate cap · Merah',
      'd stockWhole',
    ])
  })

  test('accept two variants that are already stored with the same SKU', () => {
    // Each row keeps the SKU it was stored with, so neither is checked for another owner.
    const variants = ['a', 'b'].map((id) => ({ id, name: id, price: 1, sku: 'X' }))
    expect(
      errors({ variants: variants.map(({ id }) => variant(id, { sku: 'X' })) }, item('shirt', 1, { variants })),
    ).toEqual([])
  })

  test('keep the ingredient of an option, which the form doesn’t show', () => {
    const milk = { id: 'oat', name: 'Oat', price: 5_000, cost: 900, ingredient: { itemId: 'tea', quantity: 1 } }
    const group = { id: 'milk', name: 'Susu', options: [milk] }
    const card = { id: 'milk', name: 'Susu', selection: 'single', min: '1', max: '' }
    const state = shop({ modifierGroups: [group] })
    const options = [{ id: 'oat', name: 'Oat', price: '6000', cost: '' }]
    // The blank cost cell removes the stored cost of 900, while the ingredient, which has no cell,
    // stays.
    const { cost: _cost, ...free } = milk
    expect(plan({ groups: [{ ...card, options }] }, undefined, state).groups).toEqual([
      { ...group, selection: 'single', min: 1, max: 1, options: [{ ...free, price: 6_000 }] },
    ])
  })

  test.each([
    [{ name: ' ' }, 'group.nameRequired'],
    [{ options: 0 }, 'group.optionsRequired'],
    [{ min: '4' }, 'group.minInvalid'],
    [{ selection: 'single', min: '2' }, 'group.singleMin'],
    [{ min: '2', max: '1' }, 'group.maxInvalid'],
    [{ min: '2', max: '0' }, undefined],
  ])('report an option group with %j as %s', (change, key) => {
    // Here options is a number of options, 3 by default, which is why a min of 4 is too high. A
    // blank min or max is read as 0.
    const { options: size = 3, ...card } = {
      name: 'Susu',
      selection: 'multiple',
      min: '',
      max: '',
      ...change,
    } as never as {
      options?: number
    } & Record<'name' | 'selection' | 'min' | 'max', string>
    const options = ['a', 'b', 'c'].slice(0, size).map((id) => ({ id, name: id, price: '0', cost: '' }))
    expect(errors({ groups: [{ ...card, id: 'milk', options }] })).toEqual(key ? [`milk ${key}`] : [])
  })

  test('count the problems of a blank option group as one', () => {
    // Both the name and the options are missing, but planItem counts only the first fault of a
    // card.
    const blank = { id: 'milk', name: '', selection: 'multiple', min: '0', max: '0', options: [] }
    expect(plan({ groups: [blank] })).toMatchObject({ count: 1, groups: [{ faults: [{}, {}] }] })
  })
})

describe('a recipe in the item form', () => {
  const flour = item('flour', 0, {
    cost: 12_000,
    trackStock: true,
    variants: [{ id: 'fine', name: 'Halus', price: 0, cost: 15_000 }],
  })
  const state = shop({ items: [flour, item('shirt', 1), item('old', 1, { active: false })] })

  test('determines the item’s cost, and turns its stock off', () => {
    const recipe = [{ itemId: 'flour', variantId: 'fine', quantity: 0.25 }]
    // The cost comes from the variant: 0.25 × 15,000 = 3,750. The flour item's own 12,000 would
    // give 3,000.
    expect(storedItem({ recipe, openingStock: 3 }, undefined, { ...state, items: [flour] })).toMatchObject({
      cost: 3_750,
      trackStock: false,
      components: recipe,
    })
  })

  // The line with quantity 0 lacks a variant as well, so its case also shows that the quantity is
  // refused first.
  test.each([
    [[], 'recipe.required'],
    [[{ itemId: 'flour', quantity: 0 }], 'recipe.lineInvalid'],
    [[{ itemId: 'old', quantity: 1 }], 'recipe.unavailableIngredient'],
    [[{ itemId: 'flour', quantity: 1 }], 'recipe.variantRequired'],
  ])('with the ingredients %j is refused with %s', (recipe, key) =>
    expect(fault({ recipe }, undefined, state)).toBe(key),
  )

  test('can’t be added while the item has stock', () => {
    const recipe = [{ itemId: 'flour', variantId: 'fine', quantity: 1 }]
    expect(fault({ recipe }, item('shirt', 1, { stockByStore: { main: 2 } }), state)).toBe('recipe.finishedStock')
    // The stock is the same 2 as above, but this item already has components, so the recipe isn't
    // being added.
    const cooked = item('shirt', 1, { components: recipe, stockByStore: { main: 2 } })
    expect(fault({ recipe }, cooked, state)).toBeNull()
  })
})

describe('selling rules in the item form', () => {
  const shops = (...on: boolean[]) => on.map((one, at) => ({ id: `s${at}`, on: one }))

  test('apply to the ticked stores, and keep the weekdays, which the form doesn’t show', () => {
    const stored = item('shirt', 1, { availability: { days: [1], startTime: '07:00', endTime: '09:00' } })
    const rules = (overrides: object) => plan(selling(overrides), stored).item.availability
    // The stored hours disappear because the time cells are blank. With all stores ticked, as in
    // the next case, storeIds is left out.
    expect(rules({ stores: shops(true, false, true) })).toEqual({ storeIds: ['s0', 's2'], days: [1] })
    expect(rules({ stores: shops(true, true) })).toEqual({ days: [1] })
    expect(plan(selling({ stores: shops(false, false) })).item.availability).toBeNull()
  })

  // Without choices the step gets one for tea, so two empty objects make a duplicate. The
  // overrides come last and win.
  const step = (overrides = {}, ...choices: object[]) => ({
    id: 'drink',
    name: 'Minum',
    min: '',
    max: '',
    choices: (choices.length ? choices : [{}]).map((one) => ({
      itemId: 'tea',
      variantId: '',
      supplement: '',
      isDefault: false,
      ...one,
    })),
    ...overrides,
  })
  const menu = (...steps: object[]) => selling({ menu: { allocation: '', steps: steps as never } })

  test('create a set menu that the engine accepts', () => {
    // The choice without an item is dropped: toMatchObject compares array lengths, and two choices
    // are expected. Blank limits become 1 and 1, and the blank allocation becomes list.
    const entry = menu(step({}, { isDefault: true }, { itemId: 'coffee', supplement: '5000' }, { itemId: '' }))
    expect(storedItem({ ...entry, openingStock: 5 })).toMatchObject({
      trackStock: false,
      menu: {
        allocation: 'list',
        steps: [{ id: 'drink', min: 1, max: 1, choices: [{ itemId: 'tea', isDefault: true }, { supplement: 5_000 }] }],
      },
    })
  })

  // Text after the key is the fault's value: the step's name, or its position, 2, if the name is
  // blank.
  test.each<[Partial<ItemEntry>, string]>([
    [selling({ maxPercent: '91' }), 'price.negotiableInvalid'],
    [selling({ startTime: '10:00' }), 'availability.hoursInvalid'],
    [{ ...menu(step()), variants: [variant('s')] }, 'menu.editor.noRecipe'],
    [menu(), 'menu.editor.stepsRequired'],
    [menu(step(), step({ name: ' ' })), 'menu.editor.stepNameRequired 2'],
    [menu(step({ min: '2' })), 'menu.editor.stepRuleInvalid Minum'],
    [menu(step({}, { itemId: '' })), 'menu.editor.choicesRequired Minum'],
    [menu(step({}, {}, {})), 'menu.editor.choiceDuplicate Minum'],
    [menu(step({}, { supplement: '-1' })), 'menu.editor.supplementInvalid Minum'],
    [menu(step({}, { isDefault: true }, { itemId: 'coffee', isDefault: true })), 'menu.editor.defaultsOver Minum'],
  ])('are refused with $1', (entry, key) => expect(fault(entry)).toBe(key))
})

describe('prepaid value in the item form', () => {
  const cells = { type: 'stored', free: false, price: '50000', units: '10', target: '', validity: '', min: '', max: '' }
  const value = (overrides: object) => ({ value: { ...cells, ...overrides } as NonNullable<ItemEntry['value']> })

  test('has no variants or taxes, and becomes a normal item if it is switched off', () => {
    const state = shop({ categories: [{ id: 'yoga', name: 'Yoga' }] })
    // The variant s is read and validated like any other, then replaced by the empty list of
    // CLEARED_FOR_VALUE.
    const card = storedItem(
      { ...value({ type: 'units', free: true, target: 'yoga' }), variants: [variant('s')] },
      undefined,
      state,
    )
    expect(card).toMatchObject({ kind: 'value', price: 50_000, variants: [], taxIds: [], value: { units: 10 } })
    expect(card.value?.targets).toEqual({ itemIds: [], categoryIds: ['yoga'], tags: [] })
    // For a stored value item, planItem sets kind and value to null, and saving removes both
    // fields. Leaving them out of the plan wouldn't show up as a change to null.
    const again = storedItem({}, card, { ...state, items: [card] })
    expect(again).not.toHaveProperty('kind')
    expect(again).not.toHaveProperty('value')
  })

  // In the invalid cases the second key is a value of the fault and tells which cell is wrong. A
  // validity of 0 is refused, although a blank one passes.
  test.each([
    [{ free: true }, null],
    [{ free: true, min: '50000', max: '20000' }, 'prepaid.item.minMax'],
    [{ type: 'units', units: '' }, 'prepaid.item.invalid prepaid.item.units'],
    [{ price: '0' }, 'prepaid.item.invalid prepaid.item.amount'],
    [{ validity: '0' }, 'prepaid.item.invalid prepaid.item.validity'],
  ])('with %j reports %s', (overrides, key) => expect(fault(value(overrides))).toBe(key))
})
