/*
 * Replaces the client under running tills with a second build and checks that they keep working
 * and move on to it at the right moment. The client is served from a temporary copy that can be
 * rebuilt freely. An unlocked till has to open further pages after the release, even offline; a
 * locked one loads the new program and keeps its basket; a customer display reloads unasked. The
 * tills must hold the whole old program before the build starts, hence the calls to
 * `waitForProgram`.
 */
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { afterAll, expect, inject, test } from 'vitest'
import { KEEPS_PROGRAM, useBrowser, waitForProgram } from './browser.ts'
import { useShop } from './shop.ts'
import { connect, enrol, goTo, tapItem, unlock } from './till.ts'

/** A client of its own, which the story replaces. */
const outDir = mkdtempSync(join(tmpdir(), 'till-'))
// The build below empties its output directory, so it must not work on the build handed to the
// tests.
cpSync(inject('build'), outDir, { recursive: true })
afterAll(() => rmSync(outDir, { recursive: true }))
const shop = useShop({ client: outDir })
const open = useBrowser()

test('an open till can open every page after a new release, and loads the release when it is locked', async () => {
  const { page, context } = await open(KEEPS_PROGRAM)
  await connect(page, shop)
  await waitForProgram(page)
  await shop.sendCommand('settings.update', { requireShift: false })
  await shop.upsert('items', { id: 'kopi', name: 'Kopi', price: 15_000, trackStock: false })
  await shop.hire('Made')
  const { page: till } = await open(KEEPS_PROGRAM)
  await till.goto(shop.url)
  await enrol(till, shop)
  await unlock(till, 'Made')
  await tapItem(till, 'Kopi')
  await waitForProgram(till)
  const { page: display } = await open(KEEPS_PROGRAM)
  await display.goto(`${shop.url}?mode=display`)
  await waitForProgram(display)
  // Listened for before the release exists, so that an early reload isn't missed. A timeout of 0
  // lifts the limit, as the event is awaited at the very end.
  const displayLoaded = display.waitForEvent('load', { timeout: 0 })

  // Written otherwise, every file has another name.
  await build({ mode: 'test', logLevel: 'error', build: { outDir, emptyOutDir: true, minify: false } })
  await shop.restart()
  for (const opened of [page, till]) {
    await opened.evaluate(async () => {
      // The listener is added before `update()`, because the new worker could otherwise take over
      // unnoticed and leave this promise waiting.
      const replaced = new Promise((resolve) => navigator.serviceWorker.addEventListener('controllerchange', resolve))
      await (await navigator.serviceWorker.ready).update()
      await replaced
    })
  }
  // It may be loaded again at once.
  await display.evaluate(async () => (await navigator.serviceWorker.ready).update()).catch(() => undefined)
  await goTo(page, 'Prints to check')
  await page.getByText('Nothing to check').waitFor()
  await context.setOffline(true)
  await goTo(page, 'This device')
  await page.getByRole('button', { name: 'Training mode' }).waitFor()

  // Nobody works at the other till: it takes the new page, and keeps its basket.
  const program = () => till.locator('script[src*="assets/"]').first().getAttribute('src')
  // The two builds name their files differently, so the address of the script tells which one the
  // page runs.
  const before = await program()
  await till.getByRole('button', { name: 'Lock' }).first().click()
  await expect.poll(program).not.toBe(before)
  await unlock(till, 'Made')
  await till.getByRole('button', { name: /^Charge Rp.*15/ }).waitFor()
  // Nobody locks a customer display.
  await displayLoaded
})
