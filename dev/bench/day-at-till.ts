import type { Browser, CDPSession, Page } from 'playwright-core'
import type { ServedShop } from '../served-client.ts'
import { type Figures, median } from './figures.ts'
import { createOffice, sale, setTables } from './office.ts'
import { clickToSight, connect, pause, SYNCED, slowDown, TABLET } from './tablet.ts'

/** A day at the till, piece by piece: what the cashier waits for on a slow tablet. */

const LINES = 20
const TAPS = 30
/** Of the items on the screen, the last ones are tapped. */
const SEEN = 8

declare const waits: number[]

/** A finger rests on the glass for a moment; the wait starts when it lifts. */
async function tapWait(page: Page, session: CDPSession): Promise<number> {
  // The tool that clicked so far goes on listening to every touch of the page that it clicked on, which no tablet has.
  await page.reload()
  await page.locator('.item-card').first().waitFor()
  await page.locator(SYNCED).waitFor()
  const names = await page.locator('.item-card').evaluateAll((cards) => cards.map((card) => card.dataset.id ?? ''))
  for (const name of names.slice(0, LINES)) {
    await page.locator(`.item-card[data-id="${name}"]`).evaluate((card: HTMLElement) => {
      card.scrollIntoView({ block: 'nearest' })
      card.click()
    })
    await pause(50)
  }
  await pause(1_000)
  await page.evaluate(() => waits.splice(0))
  // A tap beside every item would wait for nothing.
  const places = await page.locator('.item-card').evaluateAll((cards) => {
    const corners = cards.map((card) => {
      const { x, y } = card.getBoundingClientRect()
      return { card, x: x + 20, y: y + 20 }
    })
    const seen = corners.filter(({ card, x, y }) => card.contains(document.elementFromPoint(x, y)))
    return seen.map(({ x, y }) => ({ x, y }))
  })
  const last = places.slice(-SEEN)
  for (let count = 0; count < TAPS; count++) {
    const touchPoints = [last[count % last.length] as { x: number; y: number }]
    await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints })
    await pause(80)
    await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
    await pause(300)
  }
  const wait = median(await page.evaluate(() => waits))
  await page.locator('[data-action="clear-basket"]').click()
  await page.locator('#modal-form [type="submit"]').click()
  return wait
}

/** To the payment, and from Confirm to the receipt. */
async function sell(page: Page): Promise<[payment: number, receipt: number]> {
  await page.locator('.item-card').first().click()
  const payment = await clickToSight(page, '[data-action="checkout"]', '#modal-form [type="submit"]')
  await pause(300)
  const receipt = await clickToSight(page, '#modal-form [type="submit"]', '[data-action="new-sale"]')
  await page.locator('[data-action="new-sale"]').click()
  await page.locator(SYNCED).waitFor()
  return [payment, receipt]
}

export async function pageTime(page: Page, view: string): Promise<number> {
  const go = (key: string) =>
    page.evaluate((id) => {
      const button = document.getElementById('bench-go') ?? document.body.appendChild(document.createElement('button'))
      Object.assign(button, { id: 'bench-go' })
      Object.assign(button.dataset, { action: 'navigate', id })
    }, key)
  await go(view)
  const time = await clickToSight(page, '#bench-go', `[data-view="${view}"]`)
  await pause(200)
  await go('pos')
  await clickToSight(page, '#bench-go', '[data-view="pos"]')
  await pause(200)
  return time
}

/** The longest that a key waits while the news of another till's sales arrive, and what they weigh. */
async function newsWait(
  page: Page,
  { order }: ReturnType<typeof createOffice>,
): Promise<[wait: number, bytes: number]> {
  await page.locator('#search').focus()
  for (let count = 0; count < 3; count++) await order('sale.complete', sale())
  const answers: Array<Promise<number>> = []
  page.on('requestfinished', (request) => {
    const isPull = request.url().includes('/api/bootstrap')
    if (isPull) answers.push(request.sizes().then((size) => size.responseBodySize))
  })
  await page.evaluate(() => {
    waits.splice(0)
    dispatchEvent(new Event('online'))
  })
  for (let count = 0; count < 20; count++) {
    await page.keyboard.press(count % 2 ? 'Backspace' : '1')
    await pause(90)
  }
  await page.locator(SYNCED).waitFor()
  const bytes = (await Promise.all(answers)).reduce((sum, size) => sum + size, 0)
  page.removeAllListeners('requestfinished')
  const wait = Math.max(...(await page.evaluate(() => waits)))
  await page.locator('#search').fill('')
  return [wait, bytes]
}

/** A till that is signed in. What it is asked for is measured once. */
export async function openDay(browser: Browser, shop: ServedShop) {
  const office = createOffice(shop)
  await setTables(office)
  const context = await browser.newContext(TABLET)
  const page = await connect(context, shop)
  const session = await slowDown(page)
  const opening = (view: string) => async (): Promise<Figures> => ({ [view]: await pageTime(page, view) })
  const steps = {
    tap: async (): Promise<Figures> => ({ tap: await tapWait(page, session) }),
    async sale(): Promise<Figures> {
      const [payment, receipt] = await sell(page)
      return { payment, receipt }
    },
    sales: opening('sales'),
    tickets: opening('tickets'),
    floor: opening('floor'),
    kitchen: opening('kitchen'),
    async news(): Promise<Figures> {
      const [key, bytes] = await newsWait(page, office)
      return { key, news: bytes / 1_000 }
    },
  }
  return { steps, close: () => context.close() }
}
