import { expect, test } from 'vitest'
import { OPENING_REASON } from '../../../shared/stock/counts.ts'
import { command, item, run, shop } from '../../../shared/testing/shop.ts'
import type { SubmitHandler } from '../../client/client.ts'
import { openOpeningCount } from './opening-count.ts'

test('an opening count that two people enter counts once, less what was sold meanwhile', async () => {
  const variants = ['M', 'L', 'XL'].map((id) => ({ id, name: id, price: 1, active: id === 'M' }))
  const shirt = item('shirt', 100, { trackStock: true, variants, stockByStore: { main: { M: 4, L: 2, XL: 0 } } })
  const adjust = (itemId: string, quantity: number) =>
    command('stock.adjust', { itemId, quantity, reason: OPENING_REASON })
  // Orders the events: the typing at minute 1, the colleague's count at 2, the sale at 3.
  const minutesLater = (minutes: number) => new Date(Date.parse(adjust('nails', 1).at) + minutes * 60_000).toISOString()
  let state = run(
    shop({ items: [...['cement', 'nails'].map((id) => item(id, 100, { trackStock: true })), shirt] }),
    adjust('nails', 3),
  )
  let submit: SubmitHandler | null = null
  let type = (_field: HTMLInputElement): unknown => undefined
  const client = {
    // A getter, because `run` returns a new state and the sheet must see it after the sync.
    get state() {
      return state
    },
    page: { activeStore: 'main' },
    networkDown: () => false,
    now: () => minutesLater(1),
    // The other one has sent the same shelf meanwhile, and two went over the counter.
    sync: async () => {
      const sold = { lines: [{ itemId: 'cement', quantity: 2 }], payments: [{ methodId: 'cash', amount: 200 }] }
      state = run(state, { ...adjust('cement', 40), at: minutesLater(2) })
      state = run(state, command('sale.complete', sold, { at: minutesLater(3) }))
    },
    command: async (type: string, data: object) => {
      state = run(state, command(type as 'stock.adjust', data as never))
    },
    showModal: (
      _title: string,
      _body: unknown,
      handler: SubmitHandler,
      { input }: { input: Array<{ run: typeof type }> },
    ) => {
      submit = handler
      // The last input handler is that of the quantity fields; the one before it serves the
      // search.
      type = input.at(-1)?.run ?? type
    },
    closeModal: () => undefined,
    render: () => undefined,
  }
  openOpeningCount(client as never, { document: {} as Document, finish: async () => undefined })
  const confirm = () => (submit as unknown as SubmitHandler)({} as HTMLFormElement)
  // Nobody has said yet how much of it there is.
  await expect(confirm()).rejects.toThrow('cement: ')
  type({ name: 'slot0', value: '40' } as HTMLInputElement)
  // The size isn't sold any more, but some are left.
  type({ name: 'slot3', value: '1' } as HTMLInputElement)
  await confirm()
  // Cement: 40 typed, less 2 sold, is the 38 already in stock, so nothing is added. L goes from 2
  // to 1; nails and M were never typed and stay.
  expect(state.items.map(({ stockByStore }) => stockByStore?.main)).toEqual([38, 3, { M: 4, L: 1, XL: 0 }])
})
