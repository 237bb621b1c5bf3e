import type { Browser, CDPSession, Page } from 'playwright-core'
import type { ServedShop } from '../served-client.ts'
import { type Figures, median } from './figures.ts'
import { createOffice, createOpenTables, createSale } from './office.ts'
import { connect, measureClick, pause, SYNCED, slowDown, TABLET } from './tablet.ts'

/** Measures the steps of a cashier's day on a slow tablet. */

const LINE_COUNT = 20
const TAP_COUNT = 30
/** The last ones on the screen. */
const TAPPED_ITEMS = 8

declare const waits: number[]

/** Median wait after a tap, from the moment when the finger lifts. */
async function measureTaps(page: Page, session: CDPSession): Promise<number> {
  // After its clicks, Playwright listens to every touch of the page, which no tablet does: a new page is free of that.
  await page.reload()
  await page.locator('.item-card').first().waitFor()
  await page.locator(SYNCED).waitFor()
  const names = await page.locator('.item-card').evaluateAll((cards) => cards.map((card) => card.dataset.id ?? ''))
  for (const name of names.slice(0, LINE_COUNT)) {
    await page.locator(`.item-card[data-id="${name}"]`).evaluate((card: HTMLElement) => {
      card.scrollIntoView({ block: 'nearest' })
      card.click()
    })
    await pause(50)
  }
  await pause(1_000)
  await page.evaluate(() => waits.splice(0))
  // Covered items are left out: a tap there does nothing.
  const places = await page.locator('.item-card').evaluateAll((cards) => {
    const corners = cards.map((card) => {
      const { x, y } = card.getBoundingClientRect()
      return { card, x: x + 20, y: y + 20 }
    })
    const visible = corners.filter(({ card, x, y }) => card.contains(document.elementFromPoint(x, y)))
    return visible.map(({ x, y }) => ({ x, y }))
  })
  const targets = places.slice(-TAPPED_ITEMS)
  for (let count = 0; count < TAP_COUNT; count++) {
    const touchPoints = [targets[count % targets.length] as { x: number; y: number }]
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

/** Times until the payment opens, and from Confirm to the receipt. */
async function measureSale(page: Page): Promise<[payment: number, receipt: number]> {
  await page.locator('.item-card').first().click()
  const payment = await measureClick(page, '[data-action="checkout"]', '#modal-form [type="submit"]')
  await pause(300)
  const receipt = await measureClick(page, '#modal-form [type="submit"]', '[data-action="new-sale"]')
  await page.locator('[data-action="new-sale"]').click()
  await page.locator(SYNCED).waitFor()
  return [payment, receipt]
}

export async function measurePage(page: Page, view: string): Promise<number> {
  const prepareButton = (key: string) =>
    page.evaluate((id) => {
      const button = document.getElementById('bench-go') ?? document.body.appendChild(document.createElement('button'))
      Object.assign(button, { id: 'bench-go' })
      Object.assign(button.dataset, { action: 'navigate', id })
    }, key)
  await prepareButton(view)
  const time = await measureClick(page, '#bench-go', `[data-view="${view}"]`)
  await pause(200)
  await prepareButton('pos')
  await measureClick(page, '#bench-go', '[data-view="pos"]')
  await pause(200)
  return time
}

/** The longest wait for a key while another till's sales are downloaded, and the size of that download. */
async function measureSync(
  page: Page,
  { sendCommand }: ReturnType<typeof createOffice>,
): Promise<[wait: number, bytes: number]> {
  await page.locator('#search').focus()
  for (let count = 0; count < 3; count++) await sendCommand('sale.complete', createSale())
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

/** Signs in at a till. Each step measures its part of the day once. */
export async function openDaySteps(browser: Browser, shop: ServedShop) {
  const office = createOffice(shop)
  await createOpenTables(office)
  const context = await browser.newContext(TABLET)
  const page = await connect(context, shop)
  const session = await slowDown(page)
  const pageStep = (view: string) => async (): Promise<Figures> => ({ [view]: await measurePage(page, view) })
  const steps = {
    tap: async (): Promise<Figures> => ({ tap: await measureTaps(page, session) }),
    async sale(): Promise<Figures> {
      const [payment, receipt] = await measureSale(page)
      return { payment, receipt }
    },
    sales: pageStep('sales'),
    tickets: pageStep('tickets'),
    floor: pageStep('floor'),
    kitchen: pageStep('kitchen'),
    async news(): Promise<Figures> {
      const [key, bytes] = await measureSync(page, office)
      return { key, news: bytes / 1_000 }
    },
  }
  return { steps, close: () => context.close() }
}
