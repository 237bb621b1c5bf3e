/*
 * Prepares a store's staff pages with work that is still open: a counting session, an expected
 * delivery, submitted papers, a task and a transfer. Small helpers build the selectors from which
 * the scenes are put together. `addDemoStaffWork` books everything for the active store and leaves
 * the transfer for last, because that needs a second store.
 */
import type { Client } from '../web/client/client.ts'

/** The staff's pages on a busy morning: a count and a delivery wait, and papers wait for the manager. */

const pageSteps = (page: string) => [`[data-action="navigate"][data-pages*="${page}"]`, `navigate:${page}`]
const staffAction = (action: string) => `[data-staff-action="${action}"]`
/**
 * A position is named once per press. `plusButtons(1, 1, 1, 2, 4, 4)` gives six steps: three on
 * the first row, one on the second and two on the fourth. Positions count from 1, as `:nth-child`
 * does.
 */
const plusButtons = (...positions: number[]) =>
  positions.map((position) => `.list-group > :nth-child(${position}) [data-staff-action="qty-step"][data-step="1"]`)
const REVIEW = [...pageSteps('staff-activity'), staffAction('review-queue')]

/**
 * The submit step comes after the plus buttons, so the form is sent with the quantities already
 * entered. The bare `staff-count` and `staff-receive` scenes stop before that, with the form still
 * open.
 */
export const STAFF_SCENES: Record<string, readonly string[]> = {
  'staff-count': [...pageSteps('staff-counts'), `${staffAction('count')}.list-row`, ...plusButtons(1, 1, 1, 2, 4, 4)],
  'staff-count-send': [
    ...pageSteps('staff-counts'),
    `${staffAction('count')}.list-row`,
    ...plusButtons(1, 2),
    '#modal-form [type="submit"]',
  ],
  'staff-receive': [
    ...pageSteps('staff-deliveries'),
    `${staffAction('delivery')}.list-row`,
    ...plusButtons(1, 1, 2),
    staffAction('add-anomaly'),
  ],
  'staff-receive-refused': [
    ...pageSteps('staff-deliveries'),
    `${staffAction('delivery')}.list-row`,
    ...plusButtons(1, 2, 3),
    '#modal-form [type="submit"]',
  ],
  'staff-report': [...pageSteps('staff-stockops'), `${staffAction('stockop')}.primary`],
  'staff-review': REVIEW,
  'staff-review-count': [...REVIEW, staffAction('review-open')],
  'staff-review-apply': [...REVIEW, staffAction('quick-apply')],
  'staff-transfer': [...pageSteps('staff-transfers'), staffAction('transfer-ship')],
  'staff-session': [...pageSteps('staff-counts'), staffAction('new-session')],
  'staff-expect': [...pageSteps('staff-deliveries'), staffAction('expect-delivery')],
  'staff-rules': [...pageSteps('staff-activity'), staffAction('config')],
}

/**
 * An image held in the code as a data URL, so the delivery and the breakage report can carry a
 * photo without loading a file.
 */
const PHOTO = `data:image/png;base64,${'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='}`

export async function addDemoStaffWork({ page, command, state }: Client): Promise<void> {
  const storeId = page.activeStore
  const title = 'Gudang kering'
  await command('staff.count.session', { id: 'dry', storeId, title, note: 'Hitung semua rak, kiri ke kanan' })
  const ordered = ['coffee', 'water', 'fruit', 'cake'].map((itemId) => ({ itemId }))
  // Exactly 24 hours ahead by the device's clock. It is kept as an object so that it can be spread
  // into the delivery, and its date is used again for the task.
  const dueTomorrow = { dueAt: new Date(Date.now() + 86_400_000).toISOString() }
  await command('staff.delivery.expect', {
    storeId,
    supplierName: 'UD Segara Fresh',
    reference: 'PO-0231',
    lines: ordered,
    ...dueTomorrow,
  })
  // Leaves out items with variants or components and those with tracking switched off. An item
  // that doesn't state `trackStock` is counted, because only an explicit `false` excludes it.
  const countedItems = state.items.filter(
    (item) => item.trackStock !== false && !item.variants?.length && !item.components?.length,
  )
  // Quantities fall by 7 per item: 40, 33, 26, 19, 12, 5. The seventh would be -2, and `Math.max`
  // keeps it and the ones after it at 0.
  const lines = countedItems.map(({ id }, index) => ({ itemId: id, quantity: Math.max(40 - index * 7, 0) }))
  await command('staff.count.submit', { storeId, lines, area: 'Bar' })
  // `as const` is needed on these two values because the object is stored in a variable first,
  // where they would otherwise widen to string.
  const delivery = {
    source: 'free' as const,
    origin: 'supplier' as const,
    supplierName: 'UD Sari',
    lines: [{ itemId: 'water', quantity: 24 }],
  }
  await command('staff.delivery.submit', { storeId, ...delivery, photos: [PHOTO] })
  const breakage = { opType: 'breakage', lines: [{ itemId: 'cake', quantity: 2 }], reason: 'Jatuh', photos: [PHOTO] }
  await command('staff.stockop.submit', { storeId, ...breakage })
  // The first ten characters of an ISO timestamp are its date in UTC: `2026-12-22T01:00:00.000Z`
  // gives `2026-12-22`.
  await command('task.save', { title: 'Bersihkan chiller 2', storeId, dueDate: dueTomorrow.dueAt.slice(0, 10) })
  // Takes the first store other than the active one. With a single store there is nowhere to send
  // goods, so the function ends here and the transfer is left out.
  const otherStoreId = state.stores.find(({ id }) => id !== storeId)?.id
  if (!otherStoreId) return
  // The goods leave the active store, which is the source, and go to the other one.
  const transfer = {
    storeId: otherStoreId,
    sourceStoreId: storeId,
    lines: [{ itemId: 'water', quantity: 12 }],
    origin: 'replenish' as const,
  }
  await command('staff.transfer.request', { id: 'asked', ...transfer })
}
