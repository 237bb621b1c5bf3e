import { build } from 'vite'
import { afterAll, beforeAll, test } from 'vitest'
import { type ServedClient, serveClient } from '../dev/served-client.ts'
import { installed, useBrowser } from './browser.ts'
import { createOffice } from './shop.ts'
import { goTo } from './till.ts'

const open = useBrowser()
let client: ServedClient

beforeAll(async () => {
  client = await serveClient()
  await createOffice(client).order('settings.update', { onboarding: 'skipped' })
})
afterAll(() => client.close())

test('a till that was left open opens every page after a new release came, also without a network', async () => {
  const { page, context } = await open()
  await page.goto(client.url)
  await page.getByLabel('Workspace access key').fill(client.ownerKey)
  await page.getByRole('button', { name: 'Connect this device' }).click()
  await installed(page)

  // Written otherwise, every file has another name.
  await build({ logLevel: 'error', build: { outDir: client.build, emptyOutDir: true, minify: false } })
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
