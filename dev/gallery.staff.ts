import type { Client } from '../web/client/client.ts'

/** The staff's pages on a busy morning: a count and a delivery wait, and papers wait for the manager. */

const go = (page: string) => [`[data-action="navigate"][data-pages*="${page}"]`, `navigate:${page}`]
const staff = (action: string) => `[data-staff-action="${action}"]`
const lines = (...places: number[]) =>
  places.map((place) => `.list-group > :nth-child(${place}) [data-staff-action="qty-step"][data-step="1"]`)
const REVIEW = [...go('staff-activity'), staff('review-queue')]

export const STAFF_SCENES: Record<string, readonly string[]> = {
  'staff-count': [...go('staff-counts'), `${staff('count')}.list-row`, ...lines(1, 1, 1, 2, 4, 4)],
  'staff-count-send': [
    ...go('staff-counts'),
    `${staff('count')}.list-row`,
    ...lines(1, 2),
    '#modal-form [type="submit"]',
  ],
  'staff-receive': [
    ...go('staff-deliveries'),
    `${staff('delivery')}.list-row`,
    ...lines(1, 1, 2),
    staff('add-anomaly'),
  ],
  'staff-receive-refused': [
    ...go('staff-deliveries'),
    `${staff('delivery')}.list-row`,
    ...lines(1, 2, 3),
    '#modal-form [type="submit"]',
  ],
  'staff-report': [...go('staff-stockops'), `${staff('stockop')}.primary`],
  'staff-review': REVIEW,
  'staff-review-count': [...REVIEW, staff('review-open')],
  'staff-review-apply': [...REVIEW, staff('quick-apply')],
  'staff-transfer': [...go('staff-transfers'), staff('transfer-ship')],
  'staff-session': [...go('staff-counts'), staff('new-session')],
  'staff-expect': [...go('staff-deliveries'), staff('expect-delivery')],
  'staff-rules': [...go('staff-activity'), staff('config')],
}

const PHOTO = `data:image/png;base64,${'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='}`

export async function openStoreRoom({ page, command, state }: Client): Promise<void> {
  const storeId = page.activeStore
  const title = 'Gudang kering'
  await command('staff.count.session', { id: 'dry', storeId, title, note: 'Hitung semua rak, kiri ke kanan' })
  const ordered = ['coffee', 'water', 'fruit', 'cake'].map((itemId) => ({ itemId }))
  const due = { dueAt: new Date(Date.now() + 86_400_000).toISOString() }
  await command('staff.delivery.expect', {
    storeId,
    supplierName: 'UD Segara Fresh',
    reference: 'PO-0231',
    lines: ordered,
    ...due,
  })
  const counted = state.items.filter(
    (item) => item.trackStock !== false && !item.variants?.length && !item.components?.length,
  )
  const lines = counted.map(({ id }, at) => ({ itemId: id, quantity: Math.max(40 - at * 7, 0) }))
  await command('staff.count.submit', { storeId, lines, area: 'Bar' })
  const came = {
    source: 'free' as const,
    origin: 'supplier' as const,
    supplierName: 'UD Sari',
    lines: [{ itemId: 'water', quantity: 24 }],
  }
  await command('staff.delivery.submit', { storeId, ...came, photos: [PHOTO] })
  const lost = { opType: 'breakage', lines: [{ itemId: 'cake', quantity: 2 }], reason: 'Jatuh', photos: [PHOTO] }
  await command('staff.stockop.submit', { storeId, ...lost })
  await command('task.save', { title: 'Bersihkan chiller 2', storeId, dueDate: due.dueAt.slice(0, 10) })
  const other = state.stores.find(({ id }) => id !== storeId)?.id
  if (!other) return
  const wanted = {
    storeId: other,
    sourceStoreId: storeId,
    lines: [{ itemId: 'water', quantity: 12 }],
    origin: 'replenish' as const,
  }
  await command('staff.transfer.request', { id: 'asked', ...wanted })
}
