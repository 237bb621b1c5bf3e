/*
 * Acts as a second device of the shop, which sends commands over HTTP with the owner's key.
 * `sendCommand` wraps one command in a batch and hands it to `post`, which throws on a refusal, so
 * a failed preparation stops the measurement.
 */
import type { ClientCommand } from '../../shared/state/command.ts'
import type { ServedShop } from '../served-client.ts'

/** Sends the commands of others in the shop while a till is measured. */

export function createOffice({ url, ownerKey }: ServedShop) {
  async function post(path: string, body: object) {
    const headers = { authorization: `Bearer ${ownerKey}` }
    // Address and path are joined as they are, so `url` must end with a slash.
    const response = await fetch(`${url}${path}`, { method: 'POST', headers, body: JSON.stringify(body) })
    const answer = await response.json()
    if (!response.ok) throw new Error(`${path}: ${JSON.stringify(answer)}`)
    return answer
  }
  const sendCommand = (type: string, data: object, fields: Partial<ClientCommand> = {}) => {
    const [id, at] = [crypto.randomUUID(), new Date().toISOString()]
    // `fields` comes last: it adds what a type needs, such as `entity`, and can also replace the
    // actor or the time.
    const command = { id, type, data, actor: 'owner', deviceId: 'office', at, ...fields }
    return post('api/commands', { deviceId: 'office', commands: [command] })
  }
  return { post, sendCommand }
}

/** A sale that another till sends during the measurement. */
export const createSale = () => ({
  lines: [0, 1, 2].map((line) => ({ id: `${line}`, itemId: `i${line * 4}`, quantity: 1 })),
  payments: [{ methodId: 'cash', amount: 1_000_000 }],
})

/**
 * Each command is awaited because later ones build on it: plugins before their commands, the zone
 * before its tables, a ticket before it goes to the kitchen.
 */
export async function createOpenTables({ sendCommand }: ReturnType<typeof createOffice>): Promise<void> {
  await sendCommand('settings.update', { onboarding: 'skipped' })
  for (const id of ['production', 'restaurant']) await sendCommand('plugins.enable', { id })
  await sendCommand('restaurant.zone.save', { id: 'hall', name: 'Hall' })
  for (let table = 0; table < 24; table++) {
    await sendCommand('restaurant.table.save', {
      id: `table${table}`,
      zoneId: 'hall',
      name: `Table ${table}`,
      capacity: 4,
    })
    // Table 5 orders `i5`, `i6` and `i7`.
    const lines = [0, 1, 2].map((line) => ({ id: `${line}`, itemId: `i${table + line}`, quantity: 1 }))
    const ext = { restaurant: { tableId: `table${table}`, covers: 2 } }
    await sendCommand('ticket.save', { id: `open${table}`, name: `Table ${table}`, lines, ext })
    await sendCommand('kitchen.send', { ticketId: `open${table}`, stationId: 'kitchen' })
  }
}
