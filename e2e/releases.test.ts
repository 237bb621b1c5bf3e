import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { afterAll, inject, test } from 'vitest'
import { installed, KEEPS_PROGRAM, useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { connect, goTo } from './till.ts'

/** A client of its own, which the story replaces. */
const outDir = mkdtempSync(join(tmpdir(), 'till-'))
cpSync(inject('build'), outDir, { recursive: true })
afterAll(() => rmSync(outDir, { recursive: true }))
const shop = useShop({ client: outDir })
const open = useBrowser(shop)

test('a till that was left open opens every page after a new release came, also without a network', async () => {
  const { page, context } = await open(KEEPS_PROGRAM)
  await connect(page, shop)
  await installed(page)

  // Written otherwise, every file has another name.
  await build({ mode: 'test', logLevel: 'error', build: { outDir, emptyOutDir: true, minify: false } })
  await shop.restart()
  await page.evaluate(async () => {
    const replaced = new Promise((resolve) => navigator.serviceWorker.addEventListener('controllerchange', resolve))
    await (await navigator.serviceWorker.ready).update()
    await replaced
  })
  await goTo(page, 'Prints to check')
  await page.getByText('Nothing to check').waitFor()
  await context.setOffline(true)
  await goTo(page, 'This device')
  await page.getByRole('button', { name: 'Training mode' }).waitFor()
})
