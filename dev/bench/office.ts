import type { ClientCommand } from '../../shared/state/command.ts'
import type { ServedShop } from '../served-client.ts'

/** What the shop does while somebody works at the till that is measured. */

export function createOffice({ url, ownerKey }: ServedShop) {
  async function ask(path: string, body: object) {
    const headers = { authorization: `Bearer ${ownerKey}` }
    const response = await fetch(`${url}${path}`, { method: 'POST', headers, body: JSON.stringify(body) })
    const answer = await response.json()
    if (!response.ok) throw new Error(`${path}: ${JSON.stringify(answer)}`)
    return answer
  }
  const order = (type: string, data: object, more: Partial<ClientCommand> = {}) => {
    const [id, at] = [crypto.randomUUID(), new Date().toISOString()]
    const command = { id, type, data, actor: 'owner', deviceId: 'office', at, ...more }
    return ask('api/commands', { deviceId: 'office', commands: [command] })
  }
  return { ask, order }
}

/** What the other till sells while somebody types. */
export const sale = () => ({
  lines: [0, 1, 2].map((line) => ({ id: `${line}`, itemId: `i${line * 4}`, quantity: 1 })),
  payments: [{ methodId: 'cash', amount: 1_000_000 }],
})

export async function setTables({ order }: ReturnType<typeof createOffice>): Promise<void> {
  await order('settings.update', { onboarding: 'skipped' })
  for (const id of ['production', 'restaurant']) await order('plugins.enable', { id })
  await order('restaurant.zone.save', { id: 'hall', name: 'Hall' })
  for (let table = 0; table < 24; table++) {
    await order('restaurant.table.save', { id: `table${table}`, zoneId: 'hall', name: `Table ${table}`, capacity: 4 })
    const lines = [0, 1, 2].map((line) => ({ id: `${line}`, itemId: `i${table + line}`, quantity: 1 }))
    const ext = { restaurant: { tableId: `table${table}`, covers: 2 } }
    await order('ticket.save', { id: `open${table}`, name: `Table ${table}`, lines, ext })
    await order('kitchen.send', { ticketId: `open${table}`, stationId: 'kitchen' })
  }
}
