// The client with a shop of its own, in memory: to look at, and to measure a tap on. `?items=2000` takes a large catalogue.
import '../../web/ui/styles/index.css'
import { resetBasket } from '../../web/app/page-memory.ts'
import { createApp } from '../../web/app/wiring.ts'
import { createBridge } from '../../web/device/bridge.ts'
import type { Envelope } from '../../web/device/envelope.ts'
import { createMemoryStorage } from '../../web/device/memory-storage.ts'
import type { Transport } from '../../web/device/transport.ts'
import { saveDeviceLanguage } from '../../web/i18n.ts'
import { cafe, warehouse } from './till-shop.ts'

const asked = new URLSearchParams(location.search)
const count = Number(asked.get('items'))
const lines = Array.from({ length: Number(asked.get('lines')) }, (_, at) => {
  return { id: `line${at}`, itemId: `i${at}`, quantity: 1, modifierIds: [] }
})
const envelope: Envelope = {
  version: 1,
  state: count ? warehouse(count) : cafe(),
  outbox: [],
  deviceId: 'bench',
  demo: true,
  catalogVersion: 'bench',
}
const noServer: Pick<Transport, 'request'> = { request: () => Promise.reject(new Error('no server')) }

saveDeviceLanguage(asked.get('lang') ?? 'en')
const app = createApp(
  {
    page: document,
    host: 'app',
    bridge: createBridge({}),
    storage: createMemoryStorage(envelope),
    transport: noServer as Transport,
    apiUrl: () => '',
    online: () => true,
    preferences: localStorage,
  },
  { asked, registerWorker: () => undefined },
)
const { client } = app

/** As after a payment: the state is another one, and the basket empty. */
async function newSale(): Promise<void> {
  await client.persist((latest) => ({ ...latest, state: { ...latest.state } }))
  resetBasket(client.page)
  client.render()
}

await app.start()
client.page.basket.push(...lines)
client.render()
Object.assign(window, { till: { client, newSale } })
