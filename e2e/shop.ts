import { afterAll, beforeAll, inject } from 'vitest'
import { openDoor } from '../dev/plain-shop.ts'
import { type ServedShop, serveShop } from '../dev/served-client.ts'
import type { PlainObject } from '../shared/core/validate.ts'
import type { State } from '../shared/state/model.ts'
import { hashPin } from '../web/device/pin-crypto.ts'

export const PIN = '4711'

/**
 * Every story is told at a shop server that somebody else wrote. Those leave it out that need ours: it puts together what tills
 * changed at once, tells each of the other's money, and takes what was done at an earlier time or price.
 */
export const IS_PLAIN = Boolean(process.env.PLAIN_SHOP)

/** What the owner does at the shop's server, where no story needs to see it. */
function createOffice({ url, ownerKey }: ServedShop) {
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
    const { accepted, rejected } = await ask('POST', 'api/commands', { commands: [command], deviceId: 'office' })
    if (!(accepted as string[]).includes(id)) throw new Error(`${type}: ${JSON.stringify(rejected)}`)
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

  /** Numbers of the receipts that the server holds, with one entry for each time it holds them. */
  async function receiptNumbers(): Promise<string[]> {
    const { sales } = await state()
    return sales.flatMap((sale) => (sale.type === 'SALE' && sale.number ? [sale.number] : []))
  }

  /** What the shop asked of a supplier. */
  async function ordersOf(supplierId: string) {
    const { documents } = await state()
    return documents.filter((row) => row.type === 'purchase_order' && row.supplierId === supplierId)
  }

  return { ask, order, upsert, hire, setupCode, state, receiptNumbers, ordersOf }
}

export type Shop = ServedShop & ReturnType<typeof createOffice>

interface ShopOptions {
  /** The folder of its built client. */
  client?: string
  /** Its owner has taken the first steps already. */
  settled?: boolean
  /** Where other devices find it. */
  address?: string
}

/**
 * A shop for the stories of one file. Files run at the same time: in a shared shop each would see what the others sell
 * and receive.
 */
export function useShop({ client = inject('build'), settled = true, address }: ShopOptions = {}): Shop {
  const shop = {} as Shop
  let door: Awaited<ReturnType<typeof openDoor>> | undefined
  beforeAll(async () => {
    const served = await serveShop(client, undefined, address)
    if (IS_PLAIN) door = await openDoor(served.url)
    Object.assign(shop, served, createOffice(served), door && { url: door.url })
    if (settled) await shop.order('settings.update', { onboarding: 'skipped' })
  })
  afterAll(() => {
    door?.close()
    return shop.close()
  })
  return shop
}
