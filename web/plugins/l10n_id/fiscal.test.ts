/*
 * Runs the tax screen against a fake client and checks the rendered text and the list of paths it
 * asked for. One completed sale feeds the recap that the fake client returns, and each page test
 * changes a single condition: a refused path, the shop's taxes, the connection or the clock.
 * Nothing redraws by itself here, so a test calls `shown` again whenever it wants the page to
 * react. The last two tests call `closingPanel` and `outageHours` directly.
 */
import { expect, test } from 'vitest'
import { fiscalRecap } from '../../../shared/plugins/l10n_id/recap.ts'
import '../../../shared/plugins/index.ts'
import type { Item } from '../../../shared/schemas/items.ts'
import type { State } from '../../../shared/state/model.ts'
import { command, NOON, run, shop } from '../../../shared/testing/shop.ts'
import type { Client } from '../../client/client.ts'
import { createFiscalUI } from './fiscal.ts'
import { closingPanel } from './month.ts'
import { outageHours } from './notices.ts'

const HOUR = 3_600_000
/**
 * The payment of 27 500 is 25 000 plus 10 % tax, which gives the "Rp 2500" that the page tests
 * look for.
 */
const sold = run(
  shop({
    taxes: [{ id: 'pb1', name: 'PB1', rate: 10, kind: 'order' }],
    settings: { plugins: { l10n_id: { enabled: true, config: {} } } } as unknown as State['settings'],
  }),
  { ...command('entity.upsert', { id: 'coffee', taxIds: ['pb1'] }), entity: 'items' },
  command('sale.complete', {
    lines: [{ itemId: 'coffee', quantity: 1 }],
    payments: [{ methodId: 'cash', amount: 27_500 }],
  }),
)

/** The page in April, where a part of what it asks for is refused. */
function taxPage(refused: string, status = 502, state = sold) {
  // Keeps the paths in the order of the requests, so tests can check both which came first and how
  // often one was sent.
  const asked: string[] = []
  let down = false
  let now = '2026-04-02T04:00:00.000Z'
  const client = {
    state,
    envelope: { demo: false },
    page: { activeStore: 'main', view: 'fiscal' },
    now: () => now,
    money: (amount: number) => `Rp ${amount}`,
    networkDown: () => down,
    errorText: (error: Error) => error.message,
    render: () => undefined,
    request: async (_method: string, path: string) => {
      asked.push(path)
      // Matches by substring, so '/auditors' refuses '/auditors/log' as well. With status 0,
      // `Object.assign` has nothing to copy and the error has no `status`, which the page takes
      // for a request without an answer.
      if (path.includes(refused)) throw Object.assign(new Error('Server error (502).'), status && { status })
      // Computed from `sold` even if the test passes another `state`: that one changes only what
      // the page reads from the client.
      const recap = fiscalRecap(sold, { storeId: 'main', month: '2026-03' })
      if (path.includes('/monthly')) return { status: 'open', recap: { ...recap, documents: 1 } }
      return path.includes('/gaps') ? { gaps: [], justified: 0, unexplained: 0 } : {}
    },
  } as unknown as Client
  const document = { querySelector: () => null } as unknown as Document
  const screen = createFiscalUI(client, { document, bridge: { native: () => false, bridgeCall: () => undefined } })
  // The first call starts the load. The timer fires after the pending promises have settled, and
  // the second call then draws what was loaded.
  const shown = async () => {
    screen.pages.fiscal()
    await new Promise((resolve) => setTimeout(resolve))
    return String(screen.pages.fiscal())
  }
  const network = (on: boolean) => {
    down = !on
  }
  const setTime = (at: string) => {
    now = at
  }
  return { shown, asked, network, setTime, press: () => screen.actions['fiscal-reload']?.({} as HTMLElement) }
}

test('the tax page shows the amount to pay though another part fails to load', async () => {
  expect(sold.sales[0]?.at).toBe(NOON)
  for (const refused of ['/gaps', '/periods', '/auditors/log', '/auditors']) {
    const page = await taxPage(refused).shown()
    expect([refused, page.includes('Rp 2500'), page.includes('Server error (502).')]).toEqual([refused, true, true])
  }
  const { shown, asked } = taxPage('/monthly')
  // Only the monthly figures are refused here, so the gaps must still appear. They are also the
  // first request, and a clock in April makes them ask for March.
  expect(await shown()).toContain('No gap in the numbering')
  expect(asked[0]).toContain('month=2026-03')
})

test('the tax page names the categories that are sold untaxed since they lack a tax class or its tax, or with two taxes', async () => {
  // Only "sweet" has neither a class nor a tax. "Minuman" has no class either, but one of its two
  // items carries pb1, and the expected text has no room for its name.
  const state: State = {
    ...sold,
    taxes: [{ id: 'pb1', name: 'PB1', rate: 10, kind: 'order', taxClass: 'food_beverage' }],
    categories: [
      { id: 'food', name: 'Makanan', taxClass: 'food_beverage' },
      { id: 'sweet', name: 'Dessert' },
      { id: 'drinks', name: 'Minuman' },
    ],
    items: ['food', 'sweet', 'drinks', 'mug'].map((id) => ({
      ...(sold.items[1] as Item),
      id,
      categoryId: id === 'mug' ? 'drinks' : id,
      taxIds: id === 'drinks' ? ['pb1'] : [],
    })),
  }
  expect(await taxPage('none', 502, state).shown()).toContain('no tax class: Dessert.')
  // With a class that no tax covers, Dessert moves from the first notice to the second.
  const categories = state.categories.map((row) =>
    row.id === 'sweet' ? { ...row, taxClass: 'activity' as const } : row,
  )
  expect(await taxPage('none', 502, { ...state, categories }).shown()).toContain('their tax class has none: Dessert.')
  // This tax has no class. Only Makanan has a class with a tax of its own, so only there does ppn
  // come on top of another tax.
  const ppn = { id: 'ppn', name: 'PPN', rate: 11 }
  const items = state.items.map((row) => ({ ...row, taxIds: ['ppn'] }))
  const page = await taxPage('none', 502, { ...state, taxes: [...state.taxes, ppn], items }).shown()
  expect(page).toContain('regional tax and another one: Makanan.')
})

test('the tax page requests a part without an answer once, and again with its button', async () => {
  const { shown, asked, press } = taxPage('/auditors/log', 0)
  const page = await shown()
  expect([page.includes('Rp 2500'), page.includes('fiscal-reload')]).toEqual([true, true])
  // The clock stands still, so the failed part counts as fresh and another draw must not ask
  // again.
  await shown()
  const times = () => asked.filter((path) => path.includes('/monthly')).length
  expect(times()).toBe(1)
  await press()
  expect(times()).toBe(2)
})

test('the tax page keeps its figures without a connection, and reloads them with it', async () => {
  const { shown, asked, network } = taxPage('nothing')
  // Goes through the three cases in turn: offline with nothing loaded, offline with older figures,
  // and online again, where a reload is due although the figures are less than a minute old.
  network(false)
  expect(await shown()).toContain('A connection is required')
  network(true)
  await shown()
  network(false)
  expect(await shown()).toMatch(/No connection.*Rp 2500/s)
  const before = asked.length
  network(true)
  await shown()
  expect(asked.length).toBeGreaterThan(before)
})

test('a tax page that stays open goes on to the next month to declare', async () => {
  const { shown, asked, setTime } = taxPage('nothing')
  await shown()
  setTime('2026-05-02T04:00:00.000Z')
  await shown()
  const months = asked.filter((path) => path.includes('/monthly')).map((path) => /month=([\d-]+)/.exec(path)?.[1])
  expect(months).toEqual(['2026-03', '2026-04'])
})

test('a month can’t be closed if the shop began with a later one', () => {
  // With February closed, January comes before a closed month and gets no button, while March
  // does.
  const periods = [{ month: '2026-02', closedAt: NOON, documents: 1 }]
  const panelOf = (month: string) => String(closingPanel(month, { closed: false, running: false, periods }, String))
  expect(['2026-01', '2026-03'].map((month) => panelOf(month).includes('fiscal-close'))).toEqual([false, true])
})

// One millisecond short of 20 hours still counts as 19, and a clock that is behind the last
// contact gives 0 instead of a negative number.
test.each([
  [20 * HOUR - 1, 19],
  [20 * HOUR, 20],
  [-HOUR, 0],
])('outageHours after %i ms without the server is %i', (since, hours) => {
  expect(outageHours(NOON, Date.parse(NOON) + since)).toBe(hours)
  expect(outageHours(null, since)).toBe(0)
})
