import { expect, test } from 'vitest'
import { action, useBrowser } from './browser.ts'

const open = useBrowser()

test('a day at the till, from the opening cash to a drawer that agrees', async () => {
  const { page, context, errors } = await open()
  await action(page, 'start-demo').click()

  await page.fill('[name="shiftCash"]', '200000')
  await page.click('#shift-open-form [type="submit"]')
  await page.waitForSelector('.item-card')

  // The network goes: nobody at the till notices.
  await context.setOffline(true)
  await page.click('.item-card:has-text("water")')
  await page.click('.item-card:has-text("water")')
  await expect.poll(() => page.textContent('.basket-line')).toContain('2')

  await action(page, 'checkout').click()
  await page.waitForSelector('#payment-rows')
  await page.click('#modal-form [type="submit"]')
  await page.waitForSelector('article.receipt')
  await action(page, 'new-sale').click()
  expect(await page.locator('.basket-line').count()).toBe(0)

  await action(page, 'navigate', 'sales').click()
  await page.waitForSelector('[data-action="receipt"]')
  await page.reload()
  await page.waitForSelector('.layout')
  expect(errors).toEqual([])
})
