import { writeFileSync } from 'node:fs'
import type { Browser, Page } from 'playwright-core'
import { createServer } from 'vite'
import { LANGUAGES } from '../web/i18n.ts'
import { createBuildInfo } from './build-info.ts'
import { launchChromium } from './chromium.ts'

/** Takes the pictures of the till for the first page and the README. Needs a machine with emoji fonts. */

const SHAPES = {
  wide: { viewport: { width: 1366, height: 768 }, deviceScaleFactor: 1 },
  phone: { viewport: { width: 390, height: 480 }, deviceScaleFactor: 2, hasTouch: true },
}
/** Fixed, so that the pictures are the same at any hour. */
const MORNING = '2026-03-02T10:24:00+08:00'
const BASKET = ['coffee', 'water', 'water', 'cake', 'bowl']

/** Converts with the browser, so that no other tool is needed. */
async function convertToWebp(page: Page, picture: Buffer): Promise<Buffer> {
  const url = await page.evaluate(
    async (png) => {
      const image = await createImageBitmap(await (await fetch(png)).blob())
      const canvas = Object.assign(document.createElement('canvas'), { width: image.width, height: image.height })
      canvas.getContext('2d')?.drawImage(image, 0, 0)
      return canvas.toDataURL('image/webp', 0.82)
    },
    `data:image/png;base64,${picture.toString('base64')}`,
  )
  return Buffer.from(url.slice(url.indexOf(',') + 1), 'base64')
}

async function takePicture(
  browser: Browser,
  gallery: string,
  language: string,
  shape: keyof typeof SHAPES,
): Promise<void> {
  const context = await browser.newContext({ ...SHAPES[shape], reducedMotion: 'reduce', timezoneId: 'Asia/Makassar' })
  const page = await context.newPage()
  await page.clock.setFixedTime(MORNING)
  await page.goto(`${gallery}?show=pos&lang=${language}`)
  for (const id of BASKET) {
    await page.locator(`.item-card[data-id="${id}"], .item-card [data-id="${id}"]`).first().click()
    if (id === 'coffee') await page.locator('#modal-form [type="submit"]').click()
  }
  await page.evaluate(() => {
    for (const box of document.querySelectorAll('html, .main, .catalog-pane')) box.scrollTop = 0
  })
  // So that nothing is hovered.
  await page.mouse.move(0, 0)
  // The line that was added last is highlighted for a moment.
  await page.locator('.basket-line.touched').first().waitFor({ state: 'detached' })
  const picture = await page.screenshot()
  writeFileSync(`web/ui/styles/till-${shape}-${language}.webp`, await convertToWebp(page, picture))
  if (shape === 'wide' && language === 'en') writeFileSync('docs/till.png', picture)
  await context.close()
}

export async function takePictures(): Promise<void> {
  const server = await createServer({
    configFile: false,
    logLevel: 'error',
    define: { BUILD_INFO: JSON.stringify(createBuildInfo()) },
    server: { port: 0 },
  })
  await server.listen()
  const gallery = `${server.resolvedUrls?.local[0]}dev/gallery.html`
  const browser = await launchChromium()
  for (const language of LANGUAGES) {
    for (const shape of ['wide', 'phone'] as const) {
      await takePicture(browser, gallery, language, shape)
    }
  }
  await browser.close()
  await server.close()
}
