/*
 * Gives a demo shop two suppliers, links items to them and sets stock limits, then lists the steps
 * to the restocking pages. The suppliers are saved before the items that point to them, and the
 * rules come last. Longer scenes extend shorter ones, so a change to a shared step list reaches
 * the scenes built on it.
 */
import type { Client } from '../web/client/client.ts'

/** The restocking page of a shop that knows who sells its goods, and how much of each it wants. */

const page = ['[data-id="inventory"]', '.subnav [data-id="replenish"]']
const settings = ['[data-id="settings"]', 'tab:stores']
const tab = (id: string) => `rp-tab:${id}`
/**
 * Opens the order tab and then the supplier `sari`, an id that `addDemoSuppliers` creates and that
 * four of the five linked items use.
 */
const SUPPLIER = [...page, tab('toorder'), 'rp-supplier:sari']

/**
 * The purchase order scenes grow by one step at a time: make the order, submit the form, receive
 * the goods. Receiving comes after the submit because it needs an order to exist.
 */
export const RESTOCK_SCENES: Record<string, readonly string[]> = {
  'restock-order': SUPPLIER,
  'restock-po': [...SUPPLIER, 'rp-make-po'],
  'restock-orders': [...SUPPLIER, 'rp-make-po', '#modal-form [type="submit"]'],
  'restock-receive': [...SUPPLIER, 'rp-make-po', '#modal-form [type="submit"]', 'rp-receive'],
  'restock-dormant': [...page, tab('dormant')],
  'restock-store': [...settings, 'rp-store-edit'],
  'restock-supplier': [...settings, 'rp-supplier-edit'],
  'restock-elsewhere': ['[data-id="inventory"]', '.item-open', 'rp-ask-transfer'],
  labels: ['[data-id="catalog"]', '[data-label-item]', '[data-label-all]', 'labels-print'],
  'labels-generate': ['[data-id="catalog"]', 'labels-generate'],
  'restock-rules': [...page, tab('rules')],
}

export async function addDemoSuppliers({ state, page, command }: Client): Promise<void> {
  const suppliers = [
    { id: 'sari', name: 'UD Sari Tirta', phone: '081234567890', leadTimeDays: 3, orderNote: 'Minimum Rp 500.000' },
    { id: 'benang', name: 'Benang Bali', phone: '', leadTimeDays: 10 },
  ]
  for (const supplier of suppliers) await command('entity.upsert', supplier, { entity: 'suppliers' })
  const goods = { water: 'sari', coffee: 'sari', fruit: 'sari', cake: 'sari', tshirt: 'benang' }
  for (const [id, supplierId] of Object.entries(goods)) {
    // The whole item is sent back with only the supplier changed. If the shop lacks the item,
    // spreading `undefined` adds nothing and the command carries just the id and the supplier.
    const item = state.items.find((row) => row.id === id)
    await command('entity.upsert', { ...item, id, supplierId }, { entity: 'items' })
  }
  // Covers the five linked items plus `bowl`, which gets limits but no supplier here. Each has a
  // minimum of 50 and a maximum of 120.
  const rules = [...Object.keys(goods), 'bowl'].map((itemId) => ({ itemId, min: 50, max: 120 }))
  await command('stock.rules.set', { storeId: page.activeStore, rules })
}
