import { afterAll, beforeAll, inject } from 'vitest'
import { openPlainProxy } from '../dev/plain-shop.ts'
import { type ServedShop, serveShop } from '../dev/served-client.ts'
import type { PlainObject } from '../shared/core/validate.ts'
import type { State } from '../shared/state/model.ts'
import { hashPin } from '../web/device/pin-crypto.ts'

export const PIN = '4711'

/**
 * With `PLAIN_SHOP`, all stories run at a simulated third-party server. Stories are skipped if they need ours: it
 * merges simultaneous changes of tills, tells each of the others' money, and accepts commands of an earlier time or
 * price.
 */
export const IS_PLAIN = Boolean(process.env.PLAIN_SHOP)

/** Sends the owner's requests and commands to the shop's server, for what no story needs to see. */
function createOffice({ url, ownerKey }: ServedShop) {
  async function request(method: 'GET' | 'POST', path: string, body?: object): Promise<PlainObject> {
    const response = await fetch(new URL(path, url), {
      method,
      headers: { authorization: `Bearer ${ownerKey}` },
      ...(body && { body: JSON.stringify(body) }),
    })
    const answer = await response.json()
    if (!response.ok) throw new Error(`${path}: ${JSON.stringify(answer)}`)
    return answer
  }

  async function sendCommand(type: string, data: object, fields = {}): Promise<void> {
    const [id, at] = [crypto.randomUUID(), new Date().toISOString()]
    const command = { id, type, data, actor: 'owner', deviceId: 'office', at, ...fields }
    const { accepted, rejected } = await request('POST', 'api/commands', { commands: [command], deviceId: 'office' })
    if (!(accepted as string[]).includes(id)) throw new Error(`${type}: ${JSON.stringify(rejected)}`)
  }

  const upsert = (entity: string, data: object): Promise<void> => sendCommand('entity.upsert', data, { entity })

  /** Adds a cashier with `PIN`. */
  async function hire(name: string, fields = {}): Promise<void> {
    const pin = await hashPin(PIN)
    await upsert('staff', { id: name.toLowerCase(), name, role: 'cashier', active: true, ...pin, ...fields })
  }

  async function setupCode(): Promise<string> {
    const { code } = await request('POST', 'api/devices/enroll-code', { storeId: 'main' })
    return String(code)
  }

  /** The server's current state. */
  const state = async (): Promise<State> => (await request('GET', 'api/bootstrap')).state as State

  /** Numbers of all receipts on the server. A receipt that is there twice is listed twice. */
  async function receiptNumbers(): Promise<string[]> {
    const { sales } = await state()
    return sales.flatMap((sale) => (sale.type === 'SALE' && sale.number ? [sale.number] : []))
  }

  async function purchaseOrders(supplierId: string) {
    const { documents } = await state()
    return documents.filter((row) => row.type === 'purchase_order' && row.supplierId === supplierId)
  }

  return { request, sendCommand, upsert, hire, setupCode, state, receiptNumbers, purchaseOrders }
}

export type Shop = ServedShop & ReturnType<typeof createOffice>

interface ShopOptions {
  /** The folder of its built client. */
  client?: string
  skipOnboarding?: boolean
  /** The address for other devices. */
  address?: string
}

/**
 * Opens a shop for the stories of one file. Files run at the same time, and would see each other's sales in a shared
 * shop.
 */
export function useShop({ client = inject('build'), skipOnboarding = true, address }: ShopOptions = {}): Shop {
  const shop = {} as Shop
  let proxy: Awaited<ReturnType<typeof openPlainProxy>> | undefined
  beforeAll(async () => {
    const served = await serveShop(client, undefined, { address, thirdParty: IS_PLAIN })
    if (IS_PLAIN) proxy = await openPlainProxy(served.url)
    Object.assign(shop, served, createOffice(served), proxy && { url: proxy.url })
    if (skipOnboarding) await shop.sendCommand('settings.update', { onboarding: 'skipped' })
  })
  afterAll(() => {
    proxy?.close()
    return shop.close()
  })
  return shop
}
