import type { Page } from 'playwright-core'
import type { ServedShop } from '../dev/served-client.ts'
import { PIN, type Shop } from './shop.ts'

/** Steps that people take at the till, by what they see on it. */

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name })
const sheet = (page: Page) => page.getByRole('dialog')

/** Presses a button of the open sheet. */
export const confirm = (page: Page, name: string | RegExp) => sheet(page).getByRole('button', { name }).click()

/** Waits until a notice exists: the next one may hide it at once on a small screen. */
export const waitForNotice = (page: Page, text: string | RegExp) =>
  page.locator('#toasts').getByText(text).first().waitFor({ state: 'attached' })

/** Signs in with the owner's key; `console` opens the office. */
export async function connect(page: Page, { url, ownerKey }: ServedShop, path: '' | 'console' = ''): Promise<void> {
  await page.goto(`${url}${path}`)
  await page.locator('#field-token').fill(ownerKey)
  await page.locator('#login-form [type="submit"]').click()
}

/** Makes the device a till, with a code from the office. */
export async function enrol(page: Page, shop: Shop): Promise<void> {
  await button(page, 'Enter the setup code').click()
  await page.getByLabel('Setup code').fill(await shop.setupCode())
  await confirm(page, 'Set up the till')
}

export async function unlock(page: Page, name: string): Promise<void> {
  const person = page.getByRole('radio').filter({ has: page.getByText(name, { exact: true }) })
  await person.click()
  for (const digit of PIN) await page.getByRole('button', { name: digit, exact: true }).click()
  await button(page, 'Open my workspace').click()
}

export async function openShift(page: Page, cash: number): Promise<void> {
  await page.getByLabel('Opening cash').fill(String(cash))
  await button(page, 'Open the till').click()
}

export const tapItem = (page: Page, name: string) =>
  page.getByRole('main').locator('.item-card', { hasText: name }).click()

/** Returns a function that types a code as fast as a scanner, however busy this machine is. */
export async function createScanner(page: Page) {
  const device = await page.context().newCDPSession(page)
  return (code: string) => {
    const keys = [...[...code].map((key) => ({ key, text: key })), { key: 'Enter', text: '\r' }]
    const timestamp = Date.now() / 1_000
    return Promise.all(keys.map((key) => device.send('Input.dispatchKeyEvent', { type: 'keyDown', timestamp, ...key })))
  }
}

/** Opens a page by the menu, which a phone hides behind its button. */
export async function goTo(page: Page, name: string): Promise<void> {
  const menu = button(page, 'Menu').and(page.locator('.mobile-toggle'))
  // The program may be about to open: only its page tells whether its menu is folded.
  await page.locator('.workspace').waitFor()
  if (await menu.isVisible()) await menu.click()
  await page.getByRole('navigation', { name: 'Main navigation' }).getByRole('button', { name }).click()
}

/** The open receipt's text, in one line. */
export async function receiptText(page: Page): Promise<string> {
  const text = await sheet(page).getByRole('article').innerText()
  return text.split(/\s+/).join(' ')
}

/** Takes exactly the amount due in cash; gives the number on the receipt. */
export async function payCash(page: Page): Promise<string> {
  await button(page, /^Charge/).click()
  await confirm(page, 'Confirm payment')
  const [, number = ''] = /#(\S+)/.exec(await receiptText(page)) ?? []
  await confirm(page, 'New sale')
  return number
}
