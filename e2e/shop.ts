import { inject } from 'vitest'
import type { PlainObject } from '../shared/core/validate.ts'
import type { State } from '../shared/state/model.ts'
import { hashPin } from '../web/access/pin-crypto.ts'

/** What the owner does at the shop's server, where no page of the client does it yet. */

export const PIN = '4711'

async function ask(method: 'GET' | 'POST', path: string, body?: object): Promise<PlainObject> {
  const response = await fetch(new URL(path, inject('client')), {
    method,
    headers: { authorization: `Bearer ${inject('ownerKey')}` },
    ...(body && { body: JSON.stringify(body) }),
  })
  const answer = await response.json()
  if (!response.ok) throw new Error(`${path}: ${JSON.stringify(answer)}`)
  return answer
}

export async function upsert(entity: string, data: object): Promise<void> {
  const [id, at] = [crypto.randomUUID(), new Date().toISOString()]
  const command = { id, type: 'entity.upsert', entity, data, actor: 'owner', deviceId: 'office', at }
  await ask('POST', 'api/commands', { commands: [command], deviceId: 'office' })
}

/** A cashier whose PIN is the usual one. */
export async function hire(name: string, more = {}): Promise<void> {
  const pin = await hashPin(PIN)
  await upsert('staff', { id: name.toLowerCase(), name, role: 'cashier', active: true, ...pin, ...more })
}

export async function setupCode(): Promise<string> {
  const { code } = await ask('POST', 'api/devices/enroll-code', { storeId: 'main' })
  return String(code)
}

/** Numbers of the receipts that the server holds, with one entry for each time it holds them. */
export async function receiptNumbers(): Promise<string[]> {
  const { state } = await ask('GET', 'api/bootstrap')
  return (state as State).sales.flatMap((sale) => (sale.type === 'SALE' && sale.number ? [sale.number] : []))
}

/** What the shop asked of a supplier, as the server holds it. */
export async function ordersOf(supplierId: string) {
  const { state } = await ask('GET', 'api/bootstrap')
  return (state as State).documents.filter((row) => row.type === 'purchase_order' && row.supplierId === supplierId)
}
