/*
 * Follows debts from the moment they arise to their payment: a guest's folio, a company's overdue
 * account and a customer's tab. `beforeAll` creates the accounts with their opening debts, and
 * `owed` reads a balance from the server's state, so the pages are checked against the books and
 * not just against their own display. Each test works on accounts of its own. Tills opened through
 * `till` are enrolled, unlocked and given a shift, while the receivables are handled in the
 * console.
 */
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { receivableBalance } from '../shared/value/ledger.ts'
import { useBrowser } from './browser.ts'
import { IS_PLAIN, useShop } from './shop.ts'
import { confirm, connect, enrol, goTo, openShift, tapItem, unlock, waitForNotice } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

/**
 * 45 days ago, as an ISO date: a due date in the past makes the debts posted with it overdue.
 */
const LATE = new Date(Date.now() - 45 * 86_400_000).toISOString()

beforeAll(async () => {
  const { sendCommand, upsert, hire } = shop
  await upsert('items', { id: 'rawon', name: 'Rawon', price: 45_000, trackStock: false })
  await upsert('paymentMethods', { id: 'room', name: 'Room charge', type: 'account', active: true })
  await sendCommand('account.open', { id: 'wisata', kind: 'agent', label: 'PT Wisata' })
  for (const [id, label, amount] of [
    ['warung', 'Warung Made', 900_000],
    ['kantor', 'Kantor Desa', 350_000],
  ] as const) {
    await sendCommand('account.open', { id, kind: 'company', label })
    await sendCommand('account.post', { accountId: id, amount, reference: `${id}-1`, dueAt: LATE })
  }
  await upsert('customers', { id: 'nyoman', name: 'Nyoman Arta', phone: '0821 4471 3308' })
  // No `account.open` comes before this: a customer's account is addressed by `cust:` and the
  // customer's id.
  await sendCommand('account.post', { accountId: 'cust:nyoman', amount: 85_000, reference: 'tab' })
  await hire('Dewi', { role: 'manager' })
  for (const name of ['Ana', 'Bayu']) await hire(name)
})

async function till(name: string, width: number, height: number) {
  const opened = await open({ viewport: { width, height }, hasTouch: width < 1000 })
  await enrol(opened.page, shop)
  await unlock(opened.page, name)
  // Each till starts its shift with 100.000, so that it can take cash and give change.
  await openShift(opened.page, 100_000)
  return opened
}

/**
 * Reads the state afresh on each call, which makes it fit for polling.
 */
const owed = async (id: string) => receivableBalance(await shop.state(), id)
const sheet = (page: Page) => page.getByRole('dialog')

test('a folio can be charged offline, signed and partly paid, and its rest moved to an agency', async () => {
  const { page } = await till('Dewi', 1280, 800)
  const { page: cafe, context: inCafe } = await till('Ana', 390, 844)

  await goTo(page, 'Folios')
  await page.getByRole('button', { name: 'New folio' }).click()
  await page.getByLabel('Name or unit').fill('Villa 3 · Weber')
  await confirm(page, 'Create folio')
  await waitForNotice(page, /Villa 3 · Weber/)
  await sheet(page).getByRole('button', { name: 'Close' }).click()
  // The agent, two companies and the new folio. The customer's tab is not counted among these
  // accounts.
  await expect.poll(async () => (await shop.state()).accounts?.length).toBe(4)

  // The café has the folio by now, and loses its network before breakfast.
  await cafe.reload()
  // The reload locks the till again. Opening the list of folios afterwards makes sure that the new
  // one is there before the network goes.
  await unlock(cafe, 'Ana')
  await cafe.getByText('Rawon').waitFor()
  await goTo(cafe, 'Folios')
  await cafe.getByText('Villa 3 · Weber').waitFor()
  await inCafe.setOffline(true)
  await goTo(cafe, 'Till')
  for (const dish of ['Rawon', 'Rawon']) await tapItem(cafe, dish)
  await cafe.getByRole('button', { name: /^Charge/ }).click()
  await sheet(cafe).getByRole('button', { name: 'Room charge' }).click()
  // Lower case on purpose: the search has to find Weber anyway, and offline.
  await cafe.getByPlaceholder('Search a folio or a customer').fill('weber')
  await cafe.getByRole('button', { name: /^Villa 3 · Weber/ }).click()
  await cafe.getByRole('button', { name: 'Charge to Villa 3 · Weber' }).click()
  await confirm(cafe, /^Confirm payment/)
  await sheet(cafe).getByText('New sale').waitFor()
  await inCafe.setOffline(false)
  // The page chose the folio's id, so the test looks it up by kind; there is only one folio. Had
  // it been missing, the empty id would make the next check fail.
  const folio = (await shop.state()).accounts?.find((row) => row.kind === 'folio')?.id ?? ''
  // Two Rawon of 45.000, charged without a connection, reach the folio once the café is online.
  await expect.poll(() => owed(folio)).toBe(90_000)

  // The reception sees it as soon as it opens the folio. The guest reads, and signs.
  await page.getByRole('button', { name: /^Villa 3 · Weber/ }).click()
  await sheet(page).getByText('90.000').first().waitFor()
  await confirm(page, 'Check-out')
  await sheet(page).getByText('Statement · Villa 3 · Weber').waitFor()
  await confirm(page, 'Customer signature')
  const pad = page.locator('canvas')
  // A single click on the canvas is enough of a stroke to be confirmed.
  await pad.click({ position: { x: 40, y: 60 } })
  await page.getByRole('button', { name: 'Confirm the signature' }).click()
  await waitForNotice(page, 'Signature kept on this till')

  // Half of it in cash; the agency pays the rest in thirty days.
  await confirm(page, /^Settle/)
  await page.getByLabel('Amount to settle').fill('50000')
  await confirm(page, /^Settle/)
  // 90.000 less the 50.000 paid in cash.
  await sheet(page).getByText('40.000').first().waitFor()
  await confirm(page, /^Move to receivables/)
  // An option is chosen by its whole label, which joins the account's name and its kind.
  await page.getByLabel('Move to', { exact: true }).selectOption({ label: 'PT Wisata · Agent' })
  await page.getByLabel('Reason').fill('On their bill')
  await confirm(page, 'Move to receivables')
  await waitForNotice(page, /closed/)
  // Both balances are read together: what leaves the folio must turn up at the agency, neither
  // lost nor counted twice.
  await expect.poll(() => Promise.all([owed(folio), owed('wisata')])).toEqual([0, 40_000])
  const { valueEntries = [] } = await shop.state()
  const due = valueEntries.find((row) => row.accountId === 'wisata') as { dueAt?: string; at: string } | undefined
  // The term is measured from the entry's own time, so it is thirty days to the millisecond. If
  // the entry or its due date were missing, `Date.parse` would give NaN and the check would fail.
  expect(Date.parse(due?.dueAt ?? '') - Date.parse(due?.at ?? '')).toBe(30 * 86_400_000)
})

test('an overdue account can be reminded, and its partial settlement corrected', async () => {
  const { page } = await open({ viewport: { width: 1280, height: 800 } })
  await connect(page, shop, 'console')
  await goTo(page, 'Accounts & balances')
  await page.getByRole('button', { name: 'Receivables' }).click()
  const rows = page.getByRole('row')
  await rows.filter({ hasText: 'Warung Made' }).waitFor()
  // Row 0 holds the headings. Both companies are equally late, and the one that owes 900.000 has
  // to stand first.
  expect(await rows.nth(1).innerText()).toContain('Warung Made')
  await rows.filter({ hasText: 'Warung Made' }).getByRole('button', { name: 'Remind' }).click()
  await sheet(page)
    .getByText(/Warung Made owes Rp\s900\.000/)
    .waitFor()
  await sheet(page).getByRole('button', { name: 'Close' }).click()

  await page.getByRole('button', { name: 'Warung Made' }).click()
  await confirm(page, /^Settle/)
  await page.getByLabel('Amount to settle').fill('400000')
  await confirm(page, /^Settle/)
  await waitForNotice(page, /400\.000/)
  // 900.000 less the 400.000 just settled.
  await expect.poll(() => owed('warung')).toBe(500_000)

  if (!IS_PLAIN) await correct(page)

  // Its bookkeeper asks for the month.
  await sheet(page).getByRole('button', { name: 'Close' }).click()
  await page.getByRole('button', { name: 'Warung Made' }).click()
  await sheet(page).getByRole('button', { name: 'Statement' }).click()
  await sheet(page).getByLabel('Period').selectOption({ index: 1 })
  // `[\s\S]*` runs across line breaks, from the heading with the period down to the settlement,
  // which the statement must still list at its full 400.000.
  await sheet(page)
    .getByText(/Period: 01 \w+ \d{4} → \d\d \w+ \d{4}[\s\S]*400\.000/)
    .waitFor()
})

/** Half as much had come, and the reception has put most of that right a moment ago. */
async function correct(page: Page): Promise<void> {
  await confirm(page, 'Correct a settlement')
  // Typed before the correction below is sent, so the form is filled in against the full
  // settlement of 400.000.
  await page.getByLabel('Amount to take back').fill('200000')
  await page.getByLabel('Reason').fill('Typed too high')
  // The latest settlement, which is the one this test has just made.
  const saleId = (await shop.state()).valueReceipts?.findLast(({ type }) => type === 'SETTLEMENT')?.id
  // Sent past the page, as if from another device. Of the 400.000 only 150.000 can still be taken
  // back, so the 200.000 in the form is now too much.
  await shop.sendCommand('account.unsettle', { saleId, amount: 250_000, reason: 'Typed too high' })
  await confirm(page, /^Take it back/)
  await sheet(page)
    .getByText(/At most Rp\s150\.000/)
    .waitFor()
  // The form stays open after the refusal and accepts a smaller amount.
  await page.getByLabel('Amount to take back').fill('50000')
  await confirm(page, /^Take it back/)
  // What was taken back is owed again: 500.000, then 250.000 and 50.000 more.
  await expect.poll(() => owed('warung')).toBe(800_000)
}

test('a cashier finds a customer by the last digits of their phone, and settles their debt', async () => {
  const { page } = await till('Bayu', 390, 844)
  await goTo(page, 'Customers')
  // The number is stored with spaces, and its last group is enough to find it.
  await page.getByPlaceholder('Name, phone, email…').fill('3308')
  await page.getByRole('row').filter({ hasText: 'Nyoman Arta' }).getByRole('button').click()
  await confirm(page, 'Take a settlement')
  // More than the debt on purpose: 85.000 is settled and the other 15.000 is change, not a credit
  // on the account.
  await page.getByLabel('Amount received').fill('100000')
  await confirm(page, /^Record settlement/)
  await waitForNotice(page, /change: Rp\s15\.000/)
  await sheet(page).getByText('Account settlement').waitFor()
  await expect.poll(() => owed('cust:nyoman')).toBe(0)
})
