import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { IS_PLAIN, useShop } from './shop.ts'
import { confirm, enrol, goTo, openShift, receiptText, tapItem, unlock, waitForNotice } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

beforeAll(async () => {
  const { upsert, hire } = shop
  for (const [id, price] of Object.entries({ rawon: 45_000, bir: 42_000 }))
    await upsert('items', { id, name: id, price, trackStock: false })
  await hire('Ana')
  await hire('Budi')
})

test('dishes added offline stay open, and removed ones are listed, if another till charged their ticket', async ({
  skip,
}) => {
  skip(IS_PLAIN)
  const till = async (name: string) => {
    const opened = await open({ viewport: { width: 1280, height: 800 } })
    await enrol(opened.page, shop)
    await unlock(opened.page, name)
    await openShift(opened.page, 0)
    return opened
  }
  const [{ page: ana, context: network }, { page: budi }] = [await till('Ana'), await till('Budi')]
  const resume = async (page: Page) => {
    await goTo(page, 'Tickets & tables')
    await page.getByRole('button', { name: 'Resume' }).click()
  }
  const save = async () => {
    await ana.getByRole('button', { name: 'Save', exact: true }).click()
    await ana.getByRole('dialog').getByLabel('Name').fill('Table 1')
    await confirm(ana, /^Save/)
    await ana.getByRole('dialog').waitFor({ state: 'hidden' })
  }
  const tables = async () =>
    (await shop.state()).tickets.map(({ lines }) => lines.map(({ itemId }) => itemId).join(' '))
  for (const dish of ['rawon', 'bir']) await tapItem(ana, dish)
  await save()
  await expect.poll(tables).toEqual(['rawon bir'])

  // The guests send the soup back and have another beer, while the other till takes their money for the first round.
  await network.setOffline(true)
  await resume(ana)
  await ana.locator('[data-action="decrease"]').first().click()
  await save()
  await resume(ana)
  await tapItem(ana, 'bir')
  await save()
  await resume(budi)
  await budi.getByRole('button', { name: /^Charge/ }).click()
  await confirm(budi, 'Confirm payment')
  await expect.poll(tables).toEqual([])
  await network.setOffline(false)
  await waitForNotice(ana, 'Table 1: paid at another till')
  await expect.poll(tables).toEqual(['bir'])

  await ana.locator('[data-action="sync-status"]').click()
  const row = ana.getByRole('article').filter({ hasText: 'Taken off: 1 × rawon' })
  await row.getByRole('button', { name: 'Open the receipt' }).click()
  expect(await receiptText(ana)).toContain('rawon')
})
