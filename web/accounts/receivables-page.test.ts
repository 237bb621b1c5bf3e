/*
 * Checks when the receivables page asks for its report and what it shows meanwhile. Rendering the
 * page is what starts a request, so the tests call `pages.receivables()` themselves and give the
 * client a `render` that does nothing. Where the answer matters, they poll until a later rendering
 * shows it. The clock stands still at `NOON`, so no report here gets old enough to be loaded again
 * for its age.
 */
import { expect, test, vi } from 'vitest'
import { receivablesReport } from '../../shared/accounts/statement.ts'
import { command, NOON, run, shop } from '../../shared/testing/shop.ts'
import { html } from '../ui/html.ts'
import { createReceivables } from './receivables-page.ts'

test('the receivables page reloads its report after a payment', async () => {
  const debt = command('account.post', { accountId: 'cust:sari', amount: 45_000, reference: 'tab' })
  const client = {
    state: run(shop({ customers: [{ id: 'sari', name: 'Sari' }] }), debt),
    page: { view: 'receivables', listLimit: 10 },
    can: () => true,
    money: String,
    now: () => NOON,
    render() {},
  }
  // Reads `client.state` at each call, so the second request sees the payment made below.
  const served = { receivables: async () => receivablesReport(client.state, { at: NOON }) }
  const deps = { served, storeAllowed: () => true } as unknown as Parameters<typeof createReceivables>[1]
  const { pages } = createReceivables(client as unknown as Parameters<typeof createReceivables>[0], deps)
  const list = () => html`${pages.receivables()}`.text
  await expect.poll(list).toContain('Sari')
  const payments = [{ methodId: 'cash', amount: 45_000 }]
  // The payment lengthens the lists of moves that the page counts in its key, which is what makes
  // the next rendering load again.
  client.state = run(client.state, command('account.settle', { customerId: 'sari', amount: 45_000, payments }))
  await expect.poll(list).not.toContain('Sari')
})

test('the receivables page repeats a failed request once the connection is back', async () => {
  const served = { receivables: vi.fn(() => Promise.reject(new Error('No answer'))) }
  const page = { view: 'receivables', listLimit: 10, reconnects: 0 }
  const client = { state: shop(), page, can: () => true, now: () => NOON, errorText: String, render() {} }
  const deps = { served, storeAllowed: () => true } as unknown as Parameters<typeof createReceivables>[1]
  const { pages } = createReceivables(client as unknown as Parameters<typeof createReceivables>[0], deps)
  await expect.poll(() => html`${pages.receivables()}`.text).toContain('No answer')
  // Polling may render the page several times, yet the failed request isn't sent again while its
  // key stays the same.
  expect(served.receivables).toHaveBeenCalledOnce()
  page.reconnects++
  pages.receivables()
  // No waiting is needed: `load` calls the server before its first `await`, within the rendering
  // itself.
  expect(served.receivables).toHaveBeenCalledTimes(2)
})

test('the receivables page shows another store if the next member doesn’t manage the chosen one', () => {
  const stores = ['main', 'ubud'].map((id) => ({ id, name: id }))
  const client = {
    state: shop({ stores }),
    page: { view: 'receivables' },
    can: () => true,
    now: () => NOON,
    render() {},
  }
  const served = { receivables: vi.fn(async () => null) }
  const storeAllowed = vi.fn((_id: string) => true)
  const deps = { served, storeAllowed } as unknown as Parameters<typeof createReceivables>[1]
  const page = createReceivables(client as unknown as Parameters<typeof createReceivables>[0], deps)
  page.actions['receivables-store']?.({ dataset: { id: 'ubud' } } as unknown as HTMLElement)
  // From here on the user may see only `main`, while the page still remembers `ubud`.
  storeAllowed.mockImplementation((id) => id === 'main')
  page.pages.receivables()
  expect(served.receivables).toHaveBeenLastCalledWith({ at: NOON, storeId: 'main' })
})

test('the receivables page of a shop that can’t sell on account yet offers to allow it', () => {
  // The report stays null, so the offer has to appear without any figures.
  const client = { state: shop(), page: { view: '' }, can: () => true, now: () => NOON, render() {} }
  const deps = { served: { receivables: async () => null }, storeAllowed: () => true }
  const { pages } = createReceivables(client as never, deps as never)
  expect(html`${pages.receivables()}`.text).toContain('allow-charges')
})
