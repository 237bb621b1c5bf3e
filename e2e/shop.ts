import { afterAll, beforeAll, inject } from 'vitest'
import { type ServedShop, serveShop } from '../dev/served-client.ts'
import type { PlainObject } from '../shared/core/validate.ts'
import type { State } from '../shared/state/model.ts'
import { hashPin } from '../web/device/pin-crypto.ts'

/** What the owner does at the shop's server, where no page of the client does it yet. */

export const PIN = '4711'

/** What the owner of a shop does in the office. */
export function createOffice({ url, ownerKey }: Pick<ServedShop, 'url' | 'ownerKey'>) {
  async function ask(method: 'GET' | 'POST', path: string, body?: object): Promise<PlainObject> {
    const response = await fetch(new URL(path, url), {
      method,
      headers: { authorization: `Bearer ${ownerKey}` },
      ...(body && { body: JSON.stringify(body) }),
    })
    const answer = await response.json()
    if (!response.ok) throw new Error(`${path}: ${JSON.stringify(answer)}`)
    return answer
  }

  async function order(type: string, data: object, more = {}): Promise<void> {
    const [id, at] = [crypto.randomUUID(), new Date().toISOString()]
    const command = { id, type, data, actor: 'owner', deviceId: 'office', at, ...more }
    await ask('POST', 'api/commands', { commands: [command], deviceId: 'office' })
  }

  const upsert = (entity: string, data: object): Promise<void> => order('entity.upsert', data, { entity })

  /** A cashier whose PIN is the usual one. */
  async function hire(name: string, more = {}): Promise<void> {
    const pin = await hashPin(PIN)
    await upsert('staff', { id: name.toLowerCase(), name, role: 'cashier', active: true, ...pin, ...more })
  }

  async function setupCode(): Promise<string> {
    const { code } = await ask('POST', 'api/devices/enroll-code', { storeId: 'main' })
    return String(code)
  }

  /** The shop as its server holds it. */
  const state = async (): Promise<State> => (await ask('GET', 'api/bootstrap')).state as State

  return { order, upsert, hire, setupCode, state }
}

/**
 * A shop for the stories of one file. Whoever sells as the owner or a manager needs it: in a shared shop they work in
 * whatever shift somebody else has open.
 */
export function useShop(): ServedShop & ReturnType<typeof createOffice> {
  const shop = {} as ServedShop & ReturnType<typeof createOffice>
  beforeAll(async () => {
    const served = await serveShop(inject('build'))
    Object.assign(shop, served, createOffice(served))
    await shop.order('settings.update', { onboarding: 'skipped' })
  })
  afterAll(() => shop.close())
  return shop
}

/** The shop that most stories share. */
const office = createOffice({ url: inject('client'), ownerKey: inject('ownerKey') })
export const { upsert, hire, setupCode } = office

/** Numbers of the receipts that the server holds, with one entry for each time it holds them. */
export async function receiptNumbers(): Promise<string[]> {
  const { sales } = await office.state()
  return sales.flatMap((sale) => (sale.type === 'SALE' && sale.number ? [sale.number] : []))
}

/** What the shop asked of a supplier, as the server holds it. */
export async function ordersOf(supplierId: string) {
  const { documents } = await office.state()
  return documents.filter((row) => row.type === 'purchase_order' && row.supplierId === supplierId)
}
