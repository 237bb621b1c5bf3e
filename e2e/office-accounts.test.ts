import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { codeAt, stepAt } from '../server/subjects/access/totp.ts'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, connect, goTo } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)
const PASSWORD = 'five words of my own'

const lastLink = () =>
  readFileSync(shop.mails, 'utf8')
    .match(/http\S+/g)
    ?.at(-1) ?? ''

async function signIn(page: Page, account: string): Promise<void> {
  await page.getByLabel('Account (e-mail, phone or ID)').fill(account)
  await page.getByLabel('Password', { exact: true }).fill(PASSWORD)
  await page.getByRole('button', { name: 'Sign in →' }).click()
}

const menu = async (page: Page, entry: string) => {
  await page.getByRole('button', { name: 'Menu of Komang' }).click()
  await page.getByRole('menuitem', { name: entry }).click()
}

test('an invited manager can set a password, turn on two-factor sign-in, and use a recovery code', async () => {
  const office = await open()
  await connect(office.page, shop, 'console')
  await goTo(office.page, 'Settings')
  await office.page.getByRole('button', { name: 'Invite an account' }).click()
  await office.page.getByLabel('Name', { exact: true }).fill('Komang')
  await office.page.getByLabel('E-mail', { exact: true }).fill('komang@shop.example')
  await office.page.getByLabel('E-mail language').selectOption('English')
  await confirm(office.page, 'Send')
  await office.page.getByText('Invitation sent to komang@shop.example.').waitFor()

  const { page } = await open()
  // The token is gone from the address by then: a page that has to be loaded again would call the link dead.
  await page.route('**/api/accounts/link', (route) => route.abort(), { times: 1 })
  await page.goto(lastLink())
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByLabel('New password').fill(PASSWORD)
  await page.getByLabel('Confirm the password').fill(PASSWORD)
  expect(page.url()).not.toContain('t=')
  await page.getByRole('button', { name: 'Validate my account' }).click()
  await page.getByRole('link', { name: 'Go to sign-in' }).click()
  await signIn(page, 'komang@shop.example')

  await menu(page, 'Security')
  await page.getByRole('button', { name: 'Turn on 2FA' }).click()
  await page.getByLabel('Current password').fill(PASSWORD)
  await confirm(page, 'Continue')
  const key = (await page.locator('[data-setup-key]').innerText()).replaceAll(' ', '')
  await page.getByLabel('Code', { exact: true }).fill(codeAt(key, stepAt(Date.now())))
  await confirm(page, 'Verify')
  const spare = await page
    .getByText(/^\w{5}-\w{5}$/)
    .first()
    .innerText()
  await confirm(page, 'I saved them')
  await page.getByText('10 recovery codes left').waitFor()
  await page.keyboard.press('Escape')

  await menu(page, 'Sign out')
  await confirm(page, 'Disconnect')
  await signIn(page, 'komang@shop.example')
  await page.getByLabel('Code', { exact: true }).fill(spare)
  await confirm(page, 'Verify')
  await page.getByRole('button', { name: 'Menu of Komang' }).waitFor()
})
