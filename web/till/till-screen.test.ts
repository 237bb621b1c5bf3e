/*
 * Checks what the till draws, by matching patterns in the markup of its `pos` page, and what the
 * basket then charges. Each test builds its own till with `fakeTill`, changes the page or the
 * state, and draws again. State is replaced by a changed copy and not edited in place, as rows are
 * mapped into new objects. Where a test is about changes during a sale, `offerChanges` is called
 * after the swap and before the result is read.
 */
import { expect, test } from 'vitest'
import { item } from '../../shared/testing/shop.ts'
import { raiseListLimit } from '../client/on-screen.ts'
import { plainText } from '../ui/html.ts'
import { fakeTill } from './fake-till.ts'

const many = (count: number) => Array.from({ length: count }, (_, at) => item(`i${at}`, 100, { name: `Thing ${at}` }))

/** The first match in the till's markup. */
function piece(till: ReturnType<typeof fakeTill>, pattern: RegExp): string {
  // Draws the page again at each call, so a helper built on this sees the latest state. No match
  // gives '', which the tests use as "isn't shown".
  return pattern.exec(till.screen.pages.pos().text)?.[0] ?? ''
}
/**
 * Finds a tile only while a tap on it adds the item: when tiles are being arranged their action is
 * another one, and this returns ''. The id goes into the pattern as it is, so it must not contain
 * characters with a meaning there.
 */
const tile = (till: ReturnType<typeof fakeTill>, id: string) =>
  piece(till, new RegExp(`<button [^>]*data-action="add-item" data-id="${id}".*?</button>`, 's'))

test('an item’s tile shows its current price, its stock and its quantity in the basket', () => {
  const till = fakeTill({
    items: [item('tea', 15_000), item('cake', 20_000, { trackStock: true, stockByStore: { main: 2 } })],
    priceLists: [{ id: 'sunday', name: 'Sunday', active: true, entries: [{ itemId: 'tea', price: 12_000 }] }] as never,
  })
  expect(tile(till, 'tea')).toContain('<s>Rp 15.000</s> Rp 12.000')
  // Two taps on the same item end in one count of 2 on its tile.
  till.tap('tea', 'tea')
  expect(tile(till, 'tea')).toContain('<span class="item-count">2</span>')
  expect(tile(till, 'cake')).toContain('<span class="item-note low">2 in stock</span>')

  const { state } = till.client
  // Only the cake's row is replaced, so its note changes from 2 in stock to out of stock.
  const items = state.items.map((row) => (row.id === 'cake' ? { ...row, stockByStore: { main: 0 } } : row))
  till.client.state = { ...state, items }
  expect(tile(till, 'cake')).toContain('<span class="item-note out">Out of stock</span>')
})

test('the tile of a gift card or an open price shows no promotion', () => {
  const card = { kind: 'value', value: { type: 'giftcard', amountMode: 'fixed' } } as const
  const till = fakeTill({
    items: [
      item('cut', 75_000, { tags: ['salon'] }),
      item('card', 200_000, { tags: ['salon'], ...card }),
      item('colour', 0, { tags: ['salon'], variablePrice: true }),
    ],
    promotions: [{ id: 'p', name: 'Birthday', type: 'percent', value: 20, tags: ['salon'] }] as never,
  })
  // All three items carry the promoted tag, so the tag alone doesn't decide: only the haircut with
  // a fixed price gets the badge.
  expect(['cut', 'card', 'colour'].map((id) => tile(till, id).includes('Birthday'))).toEqual([true, false, false])
})

test('a long catalogue is shown in pages, and can be searched by code', () => {
  const till = fakeTill({
    items: [...many(121), item('x', 1, { variants: [{ id: 'v', name: 'V', price: 1, sku: 'AB9' }] })],
  })
  // Counts tiles by their action, so the result is the number drawn and not the number found.
  const drawn = () => till.screen.pages.pos().text.match(/data-action="add-item"/g)?.length ?? 0
  // 121 generated items and the one with a variant make 122. The first page holds 120, which
  // leaves 2 for the button.
  expect([drawn(), plainText(till.screen.pages.pos())]).toEqual([120, expect.stringContaining('Show 2 more')])
  raiseListLimit(till.page, 240)
  expect(drawn()).toBe(122)
  // The code belongs to a variant and is written in capitals, so this covers both the search in
  // variants and the ignored case.
  till.page.search = 'ab9'
  expect(drawn()).toBe(1)
})

test('a search without a match in its category shows matches from the others', () => {
  const till = fakeTill({
    items: [item('tea', 1, { categoryId: 'drinks' }), item('rice', 1, { categoryId: 'food' })],
    categories: [{ id: 'drinks', name: 'Drinks' }],
  })
  // 'ric' matches only the rice, which is outside the chosen category. The later 'te' matches the
  // tea inside it, so the hint has to go.
  Object.assign(till.page, { category: 'drinks', search: 'ric' })
  expect(tile(till, 'rice')).not.toBe('')
  expect(plainText(till.screen.pages.pos())).toContain('Nothing like this in the chosen category.')
  till.page.search = 'te'
  expect(plainText(till.screen.pages.pos())).not.toContain('Nothing like this')
})

test('the till shows all items if the chosen category was deleted', () => {
  const till = fakeTill({ items: [item('tea', 1)] })
  till.page.category = 'gone'
  expect(tile(till, 'tea')).not.toBe('')
})

test('a new item can be added to the basket, unless another one got a new price meanwhile', () => {
  const till = fakeTill()
  till.tap('tea')
  const { state } = till.client
  // Both calls start from the state captured above, so the second one undoes the tea's new price
  // and isn't built on the first.
  const isOffered = (price: number) => {
    const items = state.items.map((row) => (row.id === 'tea' ? { ...row, price } : row))
    till.client.state = { ...state, items: [...items, item('new', 1)] }
    // With the tea in the basket, a changed price for it holds back the whole update, including
    // the unrelated new item.
    till.basket.offerChanges()
    return tile(till, 'new') !== ''
  }
  const { price = 0 } = state.items.find(({ id }) => id === 'tea') ?? {}
  // The refused price must come first: once the new item is offered, its tile would be there
  // already and prove nothing.
  expect([isOffered(price + 1), isOffered(price)]).toEqual([false, true])
})

test('an item that has just got a barcode can be scanned for the customer who waits', () => {
  const till = fakeTill()
  till.tap('tea')
  const { state } = till.client
  // A barcode doesn't change what the waiting customer pays, so unlike a new price it gets through
  // with the tea in the basket.
  const items = state.items.map((row) => (row.id === 'coffee' ? { ...row, barcode: '8991' } : row))
  till.client.state = { ...state, items }
  till.basket.offerChanges()
  expect(till.basket.addByCode('8991')).toBe(true)
})

test('an item whose price was corrected costs that once it is removed from the basket and added again', () => {
  const till = fakeTill()
  till.tap('coffee', 'tea')
  const { state } = till.client
  const items = state.items.map((row) => (row.id === 'coffee' ? { ...row, price: 2_000 } : row))
  till.client.state = { ...state, items }
  till.tap('tea')
  // The coffee line keeps its old price: 25,000 and two teas at 15,000 make 55,000.
  expect(till.basket.safeSale().total).toBe(55_000)
  till.basket.actions['remove-line']?.({ dataset: { id: '0' } } as never)
  till.tap('coffee')
  // The coffee comes back at its corrected price: 2 × 15,000 + 2,000 = 32,000.
  expect(till.basket.safeSale().total).toBe(32_000)
})

test('items that are created or renamed while arranging the tiles show it there, whatever is in the basket', () => {
  const till = fakeTill()
  till.tap('tea')
  const { state } = till.client
  const items = state.items.map((row) => (row.id === 'coffee' ? { ...row, name: 'Kopi' } : row))
  till.client.state = { ...state, items: [...items, item('new', 1)] }
  // While arranging, the tiles follow the current state even though `offerChanges` wasn't called.
  Object.assign(till.availability, { editing: true })
  const { text } = till.screen.pages.pos()
  // Keeps the parts that are missing, so a failure names them.
  expect(['Kopi', 'data-id="new"'].filter((part) => !text.includes(part))).toEqual([])
})

test('an empty basket can’t be saved, paid or cleared, and sums of 0 are hidden', () => {
  const till = fakeTill()
  // Looks from the action to the end of the tag, so the attribute must follow the action. A button
  // that isn't drawn counts as enabled, which makes the first expectation fail for it.
  const disabled = (action: string) => piece(till, new RegExp(`data-action="${action}"[^>]*>`)).includes('disabled')
  expect(['save-ticket', 'checkout', 'clear-basket'].map(disabled)).toEqual([true, true, true])
  till.tap('tea')
  expect(disabled('checkout')).toBe(false)
  expect(piece(till, /<div class="basket-summary.*?basket-bar/s)).not.toMatch(/Subtotal|Taxes|Discount/)
})

test('the first order can be saved also in shops that see the page of open orders only while there is one', () => {
  const till = fakeTill()
  // Hides the page of open orders, whatever kind is asked for. The button to save must not depend
  // on it.
  till.client.hidden = (_kind, id) => id === 'tickets'
  till.tap('tea')
  expect(piece(till, /data-action="save-ticket"/)).not.toBe('')
})

test('an item without its open price isn’t shown as free in the basket', () => {
  const till = fakeTill({ items: [item('buffet', 0, { variablePrice: true })] })
  till.page.basket = [{ id: 'a', itemId: 'buffet', quantity: 2 }]
  // A function, since the basket is replaced between the expectations and the line must be drawn
  // again.
  const line = () => plainText(piece(till, /<li class="basket-line".*?<\/li>/s))
  expect(line()).toMatch(/Open price/)
  expect(line()).not.toMatch(/Rp/)
  // A price of 0 that was entered is a real price and is shown. Only a missing one reads as open.
  till.page.basket = [{ id: 'a', itemId: 'buffet', quantity: 2, price: 0 }]
  expect(line()).toMatch(/Rp.0/)
})

test('a set menu in the basket lists each choice with its size', () => {
  // The id doubles as the name, so the expected text can be read from the ids.
  const variants = ['small', 'large'].map((id) => ({ id, name: id, price: 1 }))
  const choices = variants.map(({ id }) => ({ itemId: 'juice', variantId: id, supplement: 0 }))
  const menu = { allocation: 'list' as const, steps: [{ id: 'drink', name: 'Drink', min: 1, max: 2, choices }] }
  const till = fakeTill({ items: [item('juice', 1, { name: 'Juice', variants }), item('set', 9, { menu })] })
  // Two picks in one step are valid here, as the step allows up to 2. They differ only in the
  // variant, so the text must name it.
  const picks = variants.map(({ id }) => ({ stepId: 'drink', itemId: 'juice', variantId: id }))
  till.page.basket = [{ id: 'line', itemId: 'set', quantity: 1, choices: picks }]
  expect(plainText(till.screen.pages.pos())).toContain('Juice small · Juice large')
})
