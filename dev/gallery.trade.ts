/*
 * Fills the demo shop with a wholesaler's goods, buyers and unpaid sales, and lists the taps that
 * lead to each of its screens. The data has to be added before the taps run, because the screens
 * show what the sales left owing. Sales refer to goods, buyers and the payment method by id, so
 * those are saved first.
 */
import type { Client } from '../web/client/client.ts'

/** A wholesaler in Denpasar on a Friday: warungs that buy rice and sugar on their nota, and pay what they can. */

const HOME = ['navigate:pos']

export const TRADE_SCENES: Readonly<Record<string, readonly string[]>> = {
  trade: ['navigate:dashboard'],
  'trade-home': HOME,
  'trade-sell': [...HOME, 'next-sale'],
  'trade-debtors': [...HOME, 'trade-collect'],
  'trade-collect': [...HOME, 'trade-collect', 'trade-collect-customer'],
  'trade-count': ['navigate:dashboard', 'trade-count'],
  'trade-costs': ['navigate:dashboard', 'trade-costs'],
}

const GOODS = [
  ['beras', 'Beras C4 premium', 'sak', 135_000, 212],
  ['minyak', 'Minyak goreng 2 L', 'dus', 214_000, 38],
  ['gula', 'Gula pasir', 'kg', 17_000, 45],
  ['telur', 'Telur ayam', 'krat', 50_000, 9],
  ['tepung', 'Tepung terigu 1 kg', 'dus', 108_000, 26],
] as const

const BUYERS = [
  ['dewi', 'Toko Dewi Sri'],
  ['ayu', 'Katering Ibu Ayu'],
  ['komang', 'Warung Bu Komang'],
  ['ketut', 'Depot Pak Ketut'],
] as const

/** Stock and costs are marked as ready, except for the scenes that show how that is done. */
export async function addDemoTrade(client: Client, scene: string): Promise<void> {
  const { command } = client
  const storeId = client.page.activeStore
  // Has to run before the goods are added, or it would switch them off as well.
  for (const item of client.state.items)
    await command('entity.upsert', { id: item.id, active: false }, { entity: 'items' })
  for (const [id, name, unit, price, stock] of GOODS) {
    // Costs are 85% of the price: 135,000 gives 114,750.
    const cost = Math.round(price * 0.85)
    await command('entity.upsert', { id, name, unit, price, cost, trackStock: true }, { entity: 'items' })
    await command('stock.adjust', { itemId: id, storeId, quantity: stock, reason: 'Opening' })
  }
  if (!client.currentShift()) await command('shift.open', { storeId, staffId: client.actor(), startingCash: 0 })
  await command('settings.update', { businessName: 'UD Sumber Rejeki' })
  await command(
    'entity.upsert',
    { id: 'tempo', name: 'Tempo', type: 'account', active: true },
    { entity: 'paymentMethods' },
  )
  for (const [id, name] of BUYERS) await command('entity.upsert', { id, name }, { entity: 'customers' })
  // Going through the buyers twice gives eight sales, two for each.
  for (const [index, [customerId]] of [...BUYERS, ...BUYERS].entries()) {
    // The goods wrap around after five, so the sixth sale is rice again.
    const [itemId, , , price] = GOODS[index % GOODS.length] ?? GOODS[0]
    const quantity = 2 + index
    // The whole sale goes on account. At index 6, Warung Bu Komang takes 8 of the oil at 214,000,
    // which is 1,712,000.
    const payments = [{ methodId: 'tempo', amount: quantity * price }]
    await command('sale.complete', { storeId, customerId, lines: [{ itemId, quantity }], payments })
  }
  // Either of the two scenes leaves both marks off.
  const isReady = !['trade-count', 'trade-costs'].includes(scene)
  await command('plugins.enable', { id: 'trade' })
  await command('plugins.configure', { id: 'trade', storeId, config: { inventoryReady: isReady, costsReady: isReady } })
}
