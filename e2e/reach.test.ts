/*
 * Drives the till in a real browser at several screen sizes and checks that buttons can be hit and
 * that messages don't push them aside. `covered` asks the page what lies at the middle of its
 * controls, `places` notes where they stand, and `stays` joins the two around an action. The tests
 * take the till through a sale with refused input, a lost network, a scan over an open payment
 * sheet, and a shop with long names and high amounts. They share one shop, so what a test stores
 * there remains for the next.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { connect, createScanner, enrol, goTo, openShift, tapItem, unlock } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

/** What a finger would hit in place of each control, once that is scrolled to. Only what lies on top can be tapped. */
function covered(page: Page): Promise<string[]> {
  // The callback runs inside the page, so it can use nothing from this module. It gives back one
  // text per blocked control, and an empty list means that none was found.
  return page.evaluate(() => {
    // The order is a ranking: the first layer that exists is the one examined. With a sheet open,
    // the page behind it is meant to be out of reach, so its buttons aren't counted; `#app` is
    // what remains when nothing lies above.
    const layers = ['#qris-screen', '#modal-root .modal', '.basket.expanded', '#app']
    const top = layers.map((layer) => document.querySelector(layer)).find((layer) => layer !== null) as Element
    return [...top.querySelectorAll<HTMLElement>('button, a[href], select, textarea, input')].flatMap((control) => {
      // A tap on a label also works its field, so the whole label counts as the target of a
      // checkbox or input inside it.
      const target = control.closest('label') ?? control
      target.scrollIntoView({ block: 'center', inline: 'center' })
      // Measured after the scroll, since that moves the control. A target at left 100 with width
      // 40 is probed at 120.
      const { left, top, width, height } = target.getBoundingClientRect()
      // `elementFromPoint` gives null for a point outside the viewport, and a target that isn't
      // visible gives false; both are skipped below.
      const hit = target.checkVisibility() && document.elementFromPoint(left + width / 2, top + height / 2)
      // Not drawn, or in a drawer that is closed.
      if (!hit || target.contains(hit)) return []
      // Something else on top is still fine if a tap there does the same: its nearest
      // `data-action` must match the control in both action and id. If nothing around the hit has
      // an action, the control is reported.
      const action = hit.closest<HTMLElement>('[data-action]')?.dataset
      const does = action && action.action === control.dataset.action && action.id === control.dataset.id
      return does ? [] : [`${control.outerHTML.slice(0, 80)} lies under ${hit.outerHTML.slice(0, 80)}`]
    })
  })
}

/** Where everything stands that a finger may be on its way to; the end of a long list is drawn later. */
const places = (page: Page) =>
  page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('.main button, .main input, .modal button, .modal input')].flatMap(
      (control) => {
        // Positions are relative to the viewport, so a scroll between two calls shows up as a move
        // just as a shifted layout does.
        const { x, y } = control.getBoundingClientRect()
        if (y > innerHeight) return []
        // The action or field name with its id tells controls apart, so one that appears, vanishes
        // or changes its order also makes the lists differ.
        return `${control.dataset.action ?? control.getAttribute('name')} ${control.dataset.id ?? ''} ${x} ${y}`
      },
    ),
  )

/**
 * Positions are compared before `covered` runs, because that scrolls the page and would itself
 * move things. The comparison is made once, without polling.
 */
async function stays(page: Page, shows: () => Promise<unknown>): Promise<void> {
  const before = await places(page)
  await shows()
  expect(await places(page)).toEqual(before)
  expect(await covered(page)).toEqual([])
}

/**
 * Apart from `name`, the fields of a row go to `open` as they are, so a new screen needs only a
 * row here.
 */
const SCREENS = [
  { name: 'a counter', viewport: { width: 1280, height: 800 } },
  { name: 'a tablet', viewport: { width: 820, height: 1180 }, hasTouch: true },
  { name: 'a phone', viewport: { width: 390, height: 844 }, hasTouch: true },
  { name: 'a phone on its side', viewport: { width: 740, height: 360 }, hasTouch: true },
]

test.each(SCREENS)('no button is covered, or moved by a message, on $name', async ({ name, ...device }) => {
  const { page } = await open(device)
  const sheet = page.getByRole('dialog')
  // The same action can occur more than once in the page, for instance in a part hidden at this
  // size, hence the filter for visible ones.
  const action = (key: string) => page.locator(`[data-action="${key}"]:visible`).first()
  const close = () => sheet.locator('.modal-head button').first().click()
  const submit = () => sheet.locator('[type="submit"]').click()
  await page.getByRole('button', { name: 'Explore the demo' }).click()
  await tapItem(page, 'Mineral water')
  await tapItem(page, 'Fresh juice')

  await tapItem(page, 'Fruit by weight')
  // Zero is below the least weight of 0,001, so the sheet stays open and shows its alert, which is
  // the message that mustn't move anything.
  await sheet.getByLabel('Quantity / weight').fill('0')
  await stays(page, submit)
  await sheet.getByRole('alert').getByText('at least 0,001').waitFor()
  // The decimal comma has to be understood: 0,85 at Rp 40.000 makes the Rp 34.000 on the button
  // below.
  await sheet.getByLabel('Quantity / weight').fill('0,85')
  await sheet.getByRole('alert').waitFor({ state: 'hidden' })
  await sheet.getByRole('button', { name: 'Add to ticket Rp 34.000' }).click()

  // On the upright phone the basket has to be unfolded before its lines can be tapped; `covered`
  // then examines the unfolded basket instead of the page.
  if (name === 'a phone') await action('expand-basket').click()
  // The page opens again once the closed sheet was seen.
  await expect.poll(() => covered(page)).toEqual([])
  // Whoever rings up sees what they did.
  expect(await page.locator('.basket-lines').evaluate((list) => list.clientHeight)).toBeGreaterThan(60)
  await page.locator('.line-content').first().click()
  await action('remove-line').click()
  // The notice with Undo must be on screen before the check, or there would be nothing that could
  // cover a button.
  await page.getByRole('button', { name: 'Undo' }).waitFor()
  expect(await covered(page)).toEqual([])
  await action('ticket-discount').click()
  expect(await covered(page)).toEqual([])
  await close()

  await action('checkout').click()
  // Rp 1.000 doesn't pay for this basket, so submitting leaves the sheet open with an alert.
  // Paying the exact amount clears it further down.
  await sheet.getByLabel('Amount received').fill('1.000')
  await stays(page, submit)
  await action('add-payment').click()
  expect(await covered(page)).toEqual([])
  await action('pay-exact').click()
  await sheet.getByRole('alert').waitFor({ state: 'hidden' })
  await submit()
  // Enter presses whatever has the focus, so the test waits until that is the button for the next
  // sale.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe('New sale')
  expect(await covered(page)).toEqual([])
  await page.keyboard.press('Enter')

  for (const title of ['Tickets & tables', 'Receipts & refunds', 'Shifts']) {
    await goTo(page, title)
    expect(await covered(page)).toEqual([])
  }
  await action('close-shift').click()
  expect(await covered(page)).toEqual([])
})

// `name` is taken out under another variable so that it isn't passed to `open` among the device
// options.
test.each(SCREENS)('no button moves on $name if the network is lost', async ({ name: _, ...device }) => {
  const { page, context } = await open(device)
  await connect(page, shop)
  await page.locator('.topbar').waitFor()
  await goTo(page, 'Receipts & refunds')
  await stays(page, async () => {
    await context.setOffline(true)
    await page.locator('.offline-bar').waitFor()
  })
  // Its words fit in the bar beside the longest title.
  const height = (part: string) => page.locator(part).evaluate((element) => element.clientHeight)
  expect(await height('.offline-bar')).toBeLessThanOrEqual(await height('.topbar'))
})

test('a long message on a small phone repeats the title that it covers, and leaves the amount visible', async () => {
  const { page } = await open({ viewport: { width: 360, height: 640 }, hasTouch: true, locale: 'id-ID' })
  await page.getByRole('button', { name: 'Coba demo' }).click()
  await page.locator('.item-card', { hasText: 'Air mineral' }).click()
  await page.locator('[data-action="checkout"]:visible').click()
  // Measured before the scan, while no message lies on the sheet.
  const amount = await page.getByRole('dialog').getByText('Rp 15.000').first().boundingBox()
  await page.evaluate(() => (document.activeElement as HTMLElement | null)?.blur())
  await (await createScanner(page))('5901234123457')
  const text = page.locator('.toast-text').last()
  const box = await text.boundingBox()
  // The lower edge of the message must be above the upper edge of the amount: a box at 20 that is
  // 60 high ends at 80. An amount that isn't drawn counts as 0 and fails the test.
  expect((box?.y ?? 0) + (box?.height ?? 0)).toBeLessThan(amount?.y ?? 0)
  // The repeated title is generated by the style sheet and isn't part of the element's text, so it
  // is read from the computed style.
  expect(await text.evaluate((said) => getComputedStyle(said, '::before').content)).toContain('Bayar pesanan')
})

test('long names, large text, high amounts and many notices cut off or cover no button on a tablet', async () => {
  // The id of the existing store is reused, so the upsert renames that store instead of adding a
  // second one.
  const [store] = (await shop.state()).stores
  await shop.upsert('stores', { id: store?.id, name: 'Warung Makan Bu Haji Siti Khodijah Cabang Kebayoran Baru' })
  const items = ['Oven', 'Mixer', 'Kulkas', 'Kompor']
  // Four of these make a total of Rp 50.000.000, which the charge button has to show in full.
  for (const name of items) await shop.upsert('items', { id: name, name, price: 12_500_000, trackStock: false })
  const { page, context } = await open({ viewport: { width: 1024, height: 768 }, hasTouch: true })
  await shop.hire('Ana')
  await enrol(page, shop)
  await unlock(page, 'Ana')
  await openShift(page, 0)
  for (const name of items) await tapItem(page, name)
  const cut = () =>
    page.evaluate(() =>
      [...document.querySelectorAll('.topbar button, .charge .amount')].flatMap((part) => {
        // A part is cut off if its right edge lies beyond that of the bar or button around it. The
        // result holds its markup, so a failure names it.
        const right = (element: Element | null) => element?.getBoundingClientRect().right ?? 0
        return right(part) > right(part.closest('.topbar, .charge')) ? [part.outerHTML] : []
      }),
    )
  expect(await cut()).toEqual([])
  // The default font size of the browser is set through the DevTools protocol, which needs
  // Chromium. 24 instead of 16 makes text that follows it half as large again.
  const letters = await context.newCDPSession(page)
  await letters.send('Page.setFontSizes', { fontSizes: { standard: 24 } })
  expect(await cut()).toEqual([])
  await letters.send('Page.setFontSizes', { fontSizes: { standard: 16 } })
  // Three of the four lines are removed, which raises a notice each time and leaves one item in
  // the basket.
  for (const _ of items.slice(1)) {
    await page.locator('.line-content').first().click()
    await page.getByRole('button', { name: 'Remove item' }).click()
  }
  await page.getByRole('button', { name: 'Undo' }).first().waitFor()
  expect(await covered(page)).toEqual([])
})
