import { type Browser, type BrowserContext, chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, inject } from 'vitest'

/** A real browser on the built client. */

const CHROMIUM = process.env.CHROMIUM ?? '/usr/bin/chromium'

export interface Till {
  context: BrowserContext
  page: Page
  /** What the page reported as an error. */
  errors: string[]
}

/** Gives a function that opens a device of its own: nothing is shared between two. */
export function useBrowser(): (viewport?: { width: number; height: number }) => Promise<Till> {
  let browser: Browser
  beforeAll(async () => {
    browser = await chromium.launch({ executablePath: CHROMIUM, args: ['--no-sandbox'] })
  })
  afterAll(() => browser.close())

  return async (viewport = { width: 1280, height: 800 }) => {
    const context = await browser.newContext({ viewport, locale: 'en-GB', serviceWorkers: 'allow' })
    const page = await context.newPage()
    const errors: string[] = []
    page.on('pageerror', (error) => errors.push(error.message))
    await page.goto(inject('client'))
    return { context, page, errors }
  }
}

/** The element that starts an action, as the person at the till would tap it. */
export const action = (page: Page, name: string, id?: string) =>
  page.locator(`[data-action="${name}"]${id === undefined ? '' : `[data-id="${id}"]`}`).first()
