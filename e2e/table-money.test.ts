/*
 * Drives two tills against one shop and checks what happens when both take money for the same
 * ticket. `till` gives each cashier a page with an open shift, and `charge` brings a saved ticket
 * to the payment sheet. Terrace 1 is settled by Mila while Ana still holds a bank slip for it, so
 * Ana gives cash back. Terrace 2 is paid through the provider once Ana's page is closed, and then
 * again at Mila's till, so the provider's payment is refunded.
 */
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { createProviderClient } from './provider.ts'
import { IS_PLAIN, PIN, useShop } from './shop.ts'
import { confirm, connect, enrol, goTo, openShift, unlock, waitForNotice } from './till.ts'

/** Guests of one table pay at two tills, and one of these has no battery left. */

const shop = useShop()
const open = useBrowser(shop)
const provider = createProviderClient(shop)

beforeAll(async () => {
  await provider.connect()
  await shop.upsert('items', { id: 'soto', name: 'Soto', price: 50_000, active: true, trackStock: false })
  await shop.hire('Ana')
  await shop.hire('Mila', { role: 'manager' })
})

/** The first till is opened by the key that the server printed. Its cashier then takes over from the owner. */
async function openFirstTill(page: Page): Promise<void> {
  await connect(page, shop)
  await page.locator('[data-action="switch-staff"]').first().click()
}

/**
 * `start` has to leave the page at the choice of staff, where `unlock` picks a person. By default
 * that is done with a setup code; the first till passes `openFirstTill` instead.
 */
async function till(name: string, start = (page: Page) => enrol(page, shop)): Promise<Page> {
  const { page } = await open()
  await start(page)
  await unlock(page, name)
  await openShift(page, 100_000)
  return page
}

/**
 * The table is found by a part of its card's text, so no table's name may be contained in
 * another's. The dish is added before Charge is pressed, so that it counts in the amount.
 */
async function charge(page: Page, table: string, addedDish?: string): Promise<void> {
  await goTo(page, 'Tickets & tables')
  await page.getByRole('article').filter({ hasText: table }).getByRole('button', { name: 'Resume' }).click()
  if (addedDish) await page.locator('.item-card', { hasText: addedDish }).click()
  await page.getByRole('button', { name: /^Charge/ }).click()
}

test('money that two tills took for the same ticket is reported, and can be returned', async ({ skip }) => {
  skip(IS_PLAIN)
  const tables = ['Terrace 1', 'Terrace 2']
  for (const [id, name] of tables.entries()) {
    const lines = [{ id: `soto-${id}`, itemId: 'soto', quantity: 1 }]
    await shop.sendCommand('ticket.save', { id: `t${id}`, name, storeId: 'main', lines })
  }
  const [ana, mila] = await Promise.all([till('Ana', openFirstTill), till('Mila')])

  // The slip of the bank's own terminal, which nobody but its cashier knows of.
  await charge(ana, 'Terrace 1', 'Soto')
  await ana.locator('.method', { hasText: 'EDC BCA' }).click()
  await ana.locator('[data-edc]').fill('4711')
  // Ana's sheet stands at 2 × 50,000 = 100,000 and isn't confirmed yet. Mila pays the one Soto
  // that was saved with the ticket, so Ana's money is the surplus.
  await charge(mila, 'Terrace 1')
  await confirm(mila, 'Confirm payment')
  await confirm(mila, 'New sale')
  await confirm(ana, 'Give money back first')
  await waitForNotice(ana, /^Terrace 1 was already paid or closed at another till. Give Rp\s100.000 back · EDC BCA/)
  await ana.locator('[data-action="sync-status"]').first().click()
  await confirm(ana, /^Give Rp\s100.000 back in cash/)
  await confirm(ana, 'Cash out')
  await ana.getByText('Ana says that it came: EDC BCA 4711').waitFor()
  // The cash leaves Ana's till on the PIN of Mila, who was hired as a manager.
  await ana.locator('[data-pin-person="mila"]').click()
  for (const digit of PIN) await ana.getByRole('button', { name: digit, exact: true }).click()
  await ana.locator('[data-pin-confirm]').click()
  await waitForNotice(ana, 'Cash movement recorded')
  await confirm(ana, 'Close')
  // What was ordered since is still to be paid.
  await ana.getByRole('button', { name: /^Charge.*50\.000/ }).click()
  await confirm(ana, 'Confirm payment')
  await confirm(ana, 'New sale')

  await charge(ana, 'Terrace 2')
  await ana.locator('.method[data-id="terminal"]').click()
  await confirm(ana, 'Confirm payment')
  await ana.getByText('Waiting for the customer').waitFor()
  // The page goes before the customer pays, so it can't finish the sale when the money arrives.
  await ana.close()
  await provider.actAsCustomer('pay')
  await charge(mila, 'Terrace 2')
  await mila.getByText(/^This order has just been paid at another till: Rp\s50.000 · Card terminal · Ana/).waitFor()
  // The first press only brings up the warning. It takes the second one to record the payment.
  await confirm(mila, 'Confirm payment')
  await mila.getByText('Confirm again only if its guests pay once more').waitFor()
  await confirm(mila, 'Confirm payment')
  await waitForNotice(mila, /Terrace 2\. The bill was paid another way/)
  await confirm(mila, 'New sale')
  await mila.getByRole('button', { name: '1 payment to reconcile' }).click()
  await mila.getByRole('button', { name: /^Send Rp\s50.000 back to the guest/ }).click()
  await mila.getByText('No payment to reconcile').waitFor()
  expect((await provider.transactions())[0]).toMatchObject({ kind: 'refund', amount: 50_000, state: 'succeeded' })
})
