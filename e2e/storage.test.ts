/*
 * Lets several real browser windows write to one device's storage at the same time, and kills one
 * of them in the middle. A Vite server delivers `storage.page.ts` to each window, which then
 * offers its engine as the global `till`. Functions given to `evaluate` run in the window, not
 * here, so values from the test have to be passed as arguments. The steps build on each other: the
 * final counts include sales from all three windows.
 */
import type { Page } from 'playwright-core'
import { createServer, type ViteDevServer } from 'vite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CartSnapshot, Envelope } from '../web/device/envelope.ts'
import { crashPage, useBrowser } from './browser.ts'
import type { StoredTill } from './storage.page.ts'

/** The store of the browser itself: only there does a transaction end too early, or two windows meet. */

declare const till: StoredTill

const openDevice = useBrowser()
let server: ViteDevServer

beforeAll(async () => {
  // Port 0 takes a free port, so the address is known only after `listen()`, from `resolvedUrls`.
  server = await createServer({ configFile: false, logLevel: 'error', server: { host: 'localhost', port: 0 } })
  await server.listen()
})
afterAll(() => server.close())

async function openWindow(page: Page): Promise<Page> {
  // A plain file is enough to give the window the server's origin, and with it the shared storage,
  // without starting the app.
  await page.goto(`${server.resolvedUrls?.local[0]}package.json`)
  await page.addScriptTag({ type: 'module', url: '/e2e/storage.page.ts' })
  await page.waitForFunction(() => 'till' in globalThis)
  return page
}

test('two windows can store sales at once, and one that crashes leaves no half-stored sale', async () => {
  const { context, page } = await openDevice()
  const one = await openWindow(page)
  const workspace = { version: 1, state: { items: [], sales: [], audit: [] }, outbox: [], deviceId: 'till-1' }
  // Must be stored before the second window opens, because a window loads the envelope once, at
  // its start.
  await one.evaluate((first) => till.engine.persist(first), workspace as unknown as Envelope)
  const other = await openWindow(await context.newPage())
  await Promise.all([one.evaluate(() => till.sell('a', 20)), other.evaluate(() => till.sell('b', 20))])

  // A window that dies while it sells leaves each sale whole, or nothing of it.
  const dying = await openWindow(await context.newPage())
  // Not awaited, as the crash has to come in between. The `catch` is attached at once, because the
  // call fails when its window dies.
  const sold = dying.evaluate(() => till.sell('c', 500)).catch(() => undefined)
  // More than the 40 sales of the other two windows, so at least 21 of its own are in when it
  // crashes.
  await dying.waitForFunction(() => (till.getEnvelope()?.outbox.length ?? 0) > 60)
  await crashPage(dying)
  await sold
  await one.evaluate(() => till.engine.refresh())

  // The basket alone is written without the state and its frozen catalogue, and all are there after a reload.
  const same = await one.evaluate(async () => {
    const catalogues = [{ version: 'a' }, { version: 'b' }, null] as unknown as CartSnapshot['basketCatalog'][]
    const compared: boolean[] = []
    // Each catalogue comes twice in a row, once changed and once the same, which makes six rounds:
    // a, a, b, b, null, null. The basket's id differs in each.
    for (const basketCatalog of catalogues.flatMap((catalogue) => [catalogue, catalogue])) {
      const cart = { basket: [{ id: String(compared.length), itemId: 'tea', quantity: 1 }], basketCatalog }
      await till.engine.persist((envelope) => ({ ...envelope, cart: cart as CartSnapshot }))
      const stored = await till.storage.load()
      compared.push(JSON.stringify(stored?.cart) === JSON.stringify(cart))
    }
    return compared
  })
  expect(same).toEqual(Array(6).fill(true))
  await one.evaluate(() => till.engine.persist((envelope) => ({ ...envelope, currentStaff: 'ana' })))
  // Loads the page again, so that what is in memory now comes from the storage.
  await openWindow(one)
  const [known, stored] = await one.evaluate(async () => {
    // A change that throws must leave both the memory and the storage as they were.
    const failing = till.engine.persist(() => {
      throw new Error('Refused')
    })
    await failing.catch(() => undefined)
    return [till.getEnvelope() as Envelope, (await till.storage.load()) as Envelope] as const
  })
  expect(stored).toEqual(known)
  expect(known.currentStaff).toBe('ana')
  const sales = known.outbox.length
  expect(sales).toBeGreaterThan(60)
  // 20 + 20 + 500 would be 540: fewer means that the crash did interrupt the selling.
  expect(sales).toBeLessThan(540)
  expect(new Set(known.outbox.map((sale) => sale.data.number)).size).toBe(sales)
  // A sale stored by half would be in one list and not in the other.
  expect(known.state.audit.map(({ id }) => id)).toEqual(known.outbox.map(({ id }) => id))

  // The other window still has the old envelope in memory; its late sale must not bring the
  // removed workspace back.
  await one.evaluate(() => till.engine.persist(null))
  const comesBack = await other.evaluate(async () => {
    await till.sell('late', 1).catch(() => undefined)
    return till.storage.load()
  })
  expect(comesBack).toBeNull()
})
