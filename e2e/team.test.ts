/*
 * Tests the time clock from three sides: a till in the middle of a sale, a locked till, and the
 * office's timesheet. A punch is put together from `choose`, then `selfie` where the shop requires
 * one, then `typePin`, which also records it. The server's `timeEntries` are read to confirm what
 * the screen says. The first test follows one forgotten entry through its corrections; the second
 * clocks the same person in and out on two devices.
 */
import type { Page, Route } from 'playwright-core'
import { expect, test } from 'vitest'
import { witaInput, witaTime } from '../shared/plugins/team/wita.ts'
import { useBrowser } from './browser.ts'
import { IS_PLAIN, PIN, useShop } from './shop.ts'
import { confirm, connect, enrol, goTo, openShift, payCash, tapItem, unlock, waitForNotice } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)
/**
 * The tests count on `hire` giving each person the name in lower case as id, such as `budi`.
 */
const CREW = ['Ana', 'Budi', 'Citra', 'Dewi', 'Eka', 'Fajar']

/** A square with a colour, as good as a face. */
const FACE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

async function typePin(page: Page): Promise<void> {
  for (const digit of PIN) await page.getByRole('dialog').getByRole('button', { name: digit, exact: true }).click()
  await confirm(page, 'Record punch')
}

/**
 * The exact match goes on the name inside the radio, since the radio itself may hold more text.
 */
const choose = (page: Page, name: string) =>
  page
    .getByRole('dialog')
    .getByRole('radio')
    .filter({ has: page.getByText(name, { exact: true }) })
    .click()

async function selfie(page: Page): Promise<void> {
  const chosen = page.waitForEvent('filechooser')
  await confirm(page, 'Take a selfie')
  await (await chosen).setFiles({ name: 'face.png', mimeType: 'image/png', buffer: FACE })
  // The picture has to be on the sheet before the PIN is typed and the punch is sent.
  await page.getByRole('img', { name: 'Clock-in selfie' }).waitFor()
}

test('staff can clock in at a till during a sale, and a missed clock-out can be corrected', async ({ skip }) => {
  skip(IS_PLAIN)
  await shop.upsert('items', {
    id: 'coffee',
    name: 'Coffee',
    price: 25_000,
    categoryId: null,
    active: true,
    trackStock: false,
  })
  for (const name of CREW) await shop.hire(name)
  await shop.hire('Mila', { role: 'manager' })
  await shop.sendCommand('staff.clock.config', { selfie: { main: 'required' } })
  // Hours before now: Budi came 30 hours ago, first says that he left 23 hours ago, and the office
  // later makes that 24.
  const [clockIn, left, alarm] = [30, 23, 24].map((hours) => new Date(Date.now() - hours * 3_600_000).toISOString())
  const forgotten = { id: 'late', staffId: 'budi', storeId: 'main', clockIn, clockOut: null, reason: 'Book' }
  await shop.sendCommand('staff.clock.correct', forgotten)

  const { page } = await open()
  await enrol(page, shop)
  await unlock(page, 'Ana')
  await openShift(page, 100_000)
  await tapItem(page, 'Coffee')
  for (const name of CREW) {
    await page.getByRole('button', { name: 'Clock in / break / clock out' }).click()
    await choose(page, name)
    // Only Budi has an entry that is still open, so only he is asked when he left.
    if (name === 'Budi') await page.getByLabel('Left at').fill(witaTime(left))
    await selfie(page)
    await typePin(page)
    await waitForNotice(page, `${name} · clocked in at`)
  }
  // The basket is where it was, and so is its cashier.
  await page.getByRole('button', { name: 'Menu of Ana' }).waitFor()
  await payCash(page)
  // Six punches of the crew and the entry that was booked for Budi make seven.
  await expect.poll(async () => (await shop.state()).timeEntries).toHaveLength(7)

  // From the locked till too, which stays locked. A PIN that is checked after its sheet was closed records nothing.
  await page.getByRole('button', { name: 'Lock', exact: true }).first().click()
  const punch = async (name: string, kind: string) => {
    await page.getByRole('button', { name: 'Clock in / break / clock out' }).click()
    await choose(page, name)
    await page.getByRole('dialog').getByText(kind, { exact: true }).click()
    await typePin(page)
  }
  const checked = page.waitForResponse('**/api/staff/grant')
  // Holds back the PIN check until the sheet is closed, and only then lets it go to the server.
  // With `times: 1` this happens to Dewi's punch alone, and Citra's goes through as usual.
  const closeFirst = async (route: Route) => {
    await page.getByRole('dialog').getByRole('button', { name: 'Close' }).click()
    await route.continue()
  }
  await page.route('**/api/staff/grant', closeFirst, { times: 1 })
  await punch('Dewi', 'Clock out')
  // The answer to Dewi's check must be in before Citra's punch begins, or the late case wouldn't
  // have been played out.
  await checked
  await punch('Citra', 'Start break')
  await waitForNotice(page, 'Citra · break started at')
  await page.getByRole('heading', { name: 'Your turn.' }).waitFor()
  const entryOf = async (id: string) => (await shop.state()).timeEntries?.findLast(({ staffId }) => staffId === id)
  await expect.poll(async () => (await entryOf('citra'))?.breaks).toHaveLength(1)
  // Citra's later break has reached the state by now, so a clock-out of Dewi's would have had its
  // time to arrive too.
  expect((await entryOf('dewi'))?.clockOut).toBeNull()

  const office = (await open()).page
  await connect(office, shop, 'console')
  await goTo(office, 'Timesheet')
  // Budi also has today's entry. The word Corrected singles out the old one.
  const evening = office.getByRole('row', { name: /^.* Budi .* Corrected/ })
  await evening.getByRole('button', { name: 'Correct' }).click()
  const clockOut = office.getByLabel('Clock out')
  expect(await clockOut.inputValue()).toBe(witaInput(left))
  await clockOut.fill(witaInput(alarm))
  await office.getByLabel('Reason for the correction').fill('The alarm was on by then')
  await confirm(office, 'Save correction')
  await waitForNotice(office, 'Correction saved')
  const found = async () => (await shop.state()).timeEntries?.find(({ id }) => id === 'late')
  // Three steps have corrected this entry: the booking by command, Budi's own time of leaving, and
  // the office's change.
  await expect.poll(async () => (await found())?.corrections.length).toBe(3)
  // Both sides go through `witaInput`, because the field was filled with that form and not with
  // the full timestamp.
  expect(witaInput((await found())?.clockOut)).toBe(witaInput(alarm))
})

test('staff can clock in at one till, and clock out at another', async () => {
  await shop.hire('Gita', { role: 'waiter' })
  await shop.sendCommand('staff.clock.config', { selfie: { main: 'off' } })
  const [first, second] = [(await open()).page, (await open()).page]
  for (const page of [first, second]) await enrol(page, shop)
  const offer = async (page: Page) => {
    await page.getByRole('button', { name: 'Clock in / break / clock out' }).click()
    await choose(page, 'Gita')
  }
  await offer(first)
  await typePin(first)
  await waitForNotice(first, 'Gita · clocked in at')
  // The second till can only offer a clock-out once the first one's punch is known to the server.
  await expect.poll(async () => (await shop.state()).timeEntries?.some(({ staffId }) => staffId === 'gita')).toBe(true)
  await offer(second)
  await second.getByRole('dialog').getByText('Clock out', { exact: true }).click()
  await typePin(second)
  await waitForNotice(second, 'Gita · clocked out at')
})
