import { createRequire } from 'node:module'
import type { AxeResults } from 'axe-core'
import type { Page } from 'playwright-core'
import { afterAll, expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { serveGallery } from './gallery.ts'
import { tapItem } from './till.ts'

/** What stops somebody who works by keyboard or by ear, on every page and in the sheets that all shops open. */

const open = useBrowser()
const AXE = createRequire(import.meta.url).resolve('axe-core')

/** `EVERYWHERE=390,820,1280` looks at each scene of the gallery, as wide as a phone, a tablet and a counter: some minutes. */
const { EVERYWHERE } = process.env
const WIDTHS = (EVERYWHERE ?? '820').split(',').map(Number)
const SHEETS = ['line', 'checkout', 'receipt', 'customer', 'stock-item']
/** The till, and the office. */
const SIDES = ['pos', 'dashboard']
const AT_ONCE = 4
/** In the middle of a week: the gallery tells of the days before. */
const NOW = '2026-03-04T14:00:00+08:00'

const gallery = await serveGallery()
afterAll(gallery.close)

const placesByFault = new Map<string, Set<string>>()
const note = (fault: string, name: string) =>
  placesByFault.set(fault, (placesByFault.get(fault) ?? new Set()).add(name))

async function checkPage(page: Page, name: string): Promise<void> {
  const { violations } = await page.evaluate<AxeResults>(
    "axe.run(document, { resultTypes: ['violations'], preload: false })",
  )
  for (const { id, nodes } of violations) {
    for (const { html } of nodes) note(`${id}: ${html.slice(0, 200)}`, name)
  }
}

async function openScene(page: Page, scene: string): Promise<void> {
  await page.goto(`${gallery.url}?show=${scene}&lang=en`)
  await page.waitForFunction(() => document.documentElement.dataset.opened !== undefined)
  await page.addScriptTag({ path: AXE })
}

/** As a button of the menu, or a tab, would. */
async function pressAction(page: Page, action: string, id: string): Promise<void> {
  await page.evaluate(
    (dataset) => {
      const button = document.createElement('button')
      Object.assign(button.dataset, dataset)
      document.body.append(button)
      button.click()
      button.remove()
    },
    { action, id },
  )
  // Some wait for a server, which the gallery hasn't.
  const drawn = () => !document.querySelector('.main .skeleton')
  await page.waitForFunction(drawn, null, { timeout: 1_000 }).catch(() => undefined)
}

/** All pages of one side are looked at without opening it again. */
async function checkAllPages(page: Page, side: string, width: number): Promise<void> {
  await openScene(page, side)
  const views = await page.locator('.nav-button').evaluateAll((all) => all.flatMap((one) => one.dataset.pages ?? []))
  for (const view of views.flatMap((pages) => pages.split(' '))) {
    await pressAction(page, 'navigate', view)
    await checkPage(page, `${view}@${width}`)
    const ids = await page.locator('.main [data-action="tab"]').evaluateAll((all) => all.map((one) => one.dataset.id))
    for (const id of new Set(ids)) {
      if (!id) continue
      await pressAction(page, 'tab', id)
      await checkPage(page, `${view}/${id}@${width}`)
    }
  }
}

async function scenes(): Promise<string[]> {
  if (!EVERYWHERE) return SHEETS
  const { page } = await open()
  await page.goto(gallery.url)
  await page.locator('nav.chips').first().waitFor()
  return page.locator('nav.chips a').allTextContents()
}

test('axe finds no accessibility faults on any page or in common sheets', async () => {
  const names = await scenes()
  const jobs = WIDTHS.flatMap((width) => [
    ...SIDES.map((side) => ({ width, name: side, run: (page: Page) => checkAllPages(page, side, width) })),
    ...names.map((name) => ({
      width,
      name,
      run: async (page: Page) => {
        await openScene(page, name)
        await checkPage(page, `${name}@${width}`)
      },
    })),
  ])
  const worker = async () => {
    const { page } = await open()
    await page.clock.setFixedTime(NOW)
    for (let job = jobs.shift(); job; job = jobs.shift()) {
      await page.setViewportSize({ width: job.width, height: 900 })
      await job.run(page).catch((error) => note(`${job.name} doesn't open: ${error.message}`, `${job.width}`))
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, worker))
  expect([...placesByFault].map(([fault, places]) => `${fault}\n  ${[...places].slice(0, 4).join(', ')}`)).toEqual([])
}, 3_600_000)

test('the till focuses its search, announces each new total, and has a link to skip the menu', async () => {
  const { page } = await open()
  await openScene(page, 'pos')
  const holdsKeys = (selector: string) => page.locator(`${selector}:focus`).waitFor()
  await holdsKeys('#search')
  await tapItem(page, 'Mineral water')
  await page
    .getByRole('status')
    .getByText(/^Total Rp\s?[1-9]/)
    .waitFor()
  await page.getByRole('link', { name: 'Skip the menu' }).press('Enter')
  await holdsKeys('.main')
})
