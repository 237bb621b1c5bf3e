import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { goTo, tapItem } from './till.ts'

const open = useBrowser(useShop())
const MOVES = { reducedMotion: 'no-preference' } as const
const PHONE = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true }

/** Movements take a hundred times as long, so that a finger is always faster. */
async function slowDown(page: Page): Promise<void> {
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Animation.enable')
  await devtools.send('Animation.setPlaybackRate', { playbackRate: 0.01 })
}

const countMovements = (page: Page) =>
  page.evaluate(
    () => document.getAnimations().filter((one) => one.playState === 'running' && !('animationName' in one)).length,
  )

test('a sheet can be tapped at its final place while it opens, and blocks no taps while it closes', async () => {
  const { page } = await open({ ...PHONE, ...MOVES })
  await page.getByRole('button', { name: 'Explore the demo' }).tap()
  await tapItem(page, 'Mineral water')
  const charge = page.locator('[data-action="checkout"]:visible')
  await charge.tap()
  const still = () => expect.poll(() => countMovements(page)).toBe(0)
  await still()
  const cancel = page.getByRole('dialog').locator('.modal-head button').first()
  const place = await cancel.boundingBox()
  const tapCancel = () => page.touchscreen.tap((place?.x ?? 0) + 20, (place?.y ?? 0) + 20)
  await tapCancel()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await still()

  await slowDown(page)
  const chargeAt = await charge.boundingBox()
  const tapCharge = () => page.touchscreen.tap((chargeAt?.x ?? 0) + 60, (chargeAt?.y ?? 0) + 20)
  for (let time = 0; time < 2; time++) {
    await tapCharge()
    expect(await countMovements(page)).toBeGreaterThan(0)
    await page.getByRole('dialog').waitFor()
    await tapCancel()
    await page.getByRole('dialog').waitFor({ state: 'detached' })
  }
})

test('a page that is drawn again continues its entry animation instead of restarting it', async () => {
  const { page, context } = await open(MOVES)
  await page.getByRole('button', { name: 'Explore the demo' }).click()
  await slowDown(page)
  const entry = () =>
    page.evaluate(() =>
      document
        .querySelector('#app .main')
        ?.getAnimations()
        .map(({ currentTime }) => Number(currentTime)),
    )
  await goTo(page, 'Shifts')
  await page.waitForTimeout(1000)
  const [before = 0] = (await entry()) ?? []
  expect(before).toBeGreaterThan(0)
  await context.setOffline(true)
  await page.locator('#app .main').evaluate((main) => main.replaceWith(main.cloneNode(true)))
  await context.setOffline(false)
  await expect.poll(async () => (await entry())?.[0] ?? 0).toBeGreaterThan(before)
})

test('a page becomes visible even if it is drawn again before its first frame', async () => {
  const { page } = await open(MOVES)
  await page.getByRole('button', { name: 'Explore the demo' }).click()
  await page.evaluate(async () => {
    document.querySelector<HTMLElement>('[data-action="navigate"][data-id="shifts"]')?.click()
    for (let moment = 0; moment < 20; moment++) await null
    const main = document.querySelector('#app .main')
    main?.replaceWith(main.cloneNode(true))
    dispatchEvent(new Event('offline'))
  })
  const seen = () => page.locator('#app .main').evaluate((main) => getComputedStyle(main).opacity)
  await expect.poll(seen).toBe('1')
})

test('nothing is animated if the device asks for reduced motion', async () => {
  const { page } = await open(PHONE)
  await page.getByRole('button', { name: 'Explore the demo' }).tap()
  await slowDown(page)
  await goTo(page, 'Shifts')
  await page.locator('[data-action="close-shift"]').tap()
  await page.getByRole('dialog').waitFor()
  expect(await countMovements(page)).toBe(0)
})
