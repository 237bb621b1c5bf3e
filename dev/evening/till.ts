import { GlobalWindow, HTMLSelectElement, PropertySymbol } from 'happy-dom'

import { createApp } from '../../web/app/wiring.ts'
import { createBridge } from '../../web/device/hardware/bridge.ts'
import { STORAGE_KEY, type StoredAttempt } from '../../web/device/store/attempt-store.ts'
import { createMemoryDatabases } from '../../web/device/store/memory-storage.ts'
import { createStorage, type EnvelopeStorage } from '../../web/device/store/storage.ts'
import { createTransport } from '../../web/device/transport.ts'
import { type Clock, pages } from './clock.ts'
import type { Line } from './network.ts'

/** A till whose page stands in no browser. It can die at any moment, and keeps what was on its disk. */

/** What the client asks of the page around it by name. */
const OF_PAGE = [
  'CSS',
  'document',
  'navigator',
  'location',
  'localStorage',
  'Event',
  'CustomEvent',
  'FormData',
  'MutationObserver',
  'HTMLElement',
  'HTMLFormElement',
  'HTMLInputElement',
  'HTMLSelectElement',
]
for (const name of OF_PAGE) {
  const own: unknown = Reflect.get(globalThis, name)
  const get = () => Reflect.get(pages.getStore()?.window ?? {}, name) ?? own
  Object.defineProperty(globalThis, name, { configurable: true, get, set: () => undefined })
}

/** As in browsers, a choice opens on the option that its page names. Of three or more, the second one had taken its place. */
const choose = Reflect.get(HTMLSelectElement.prototype, PropertySymbol.updateSelectedness)
function chooseNamed(this: HTMLSelectElement, option?: (typeof this.options)[number]): void {
  choose.call(this, option ?? [...this.options].findLast(({ selected }) => selected))
}
Reflect.set(HTMLSelectElement.prototype, PropertySymbol.updateSelectedness, chooseNamed)

const WRITE_MS = 5
const BODY = '<div id="app"></div><div id="modal-root"></div><div id="toasts" aria-live="polite"></div>'

export function createTill(clock: Clock, line: Line) {
  const databases = createMemoryDatabases()
  const { localStorage: notes } = new GlobalWindow({ url: 'http://shop/' })
  /** Each payment that it ever kept, by its id, and its sale. */
  const payments = new Map<string, string>()
  const preferences = {
    getItem: (key: string) => notes.getItem(key),
    removeItem: (key: string) => notes.removeItem(key),
    setItem(key: string, text: string) {
      notes.setItem(key, text)
      if (key !== STORAGE_KEY) return
      const kept = JSON.parse(text) as Record<string, StoredAttempt>
      for (const [id, { body }] of Object.entries(kept)) payments.set(id, body.saleId ?? id)
    },
  }

  /** It takes a moment, in which the till may die. */
  function disk(): EnvelopeStorage {
    const storage = createStorage({ bridge: createBridge({}), databases })
    const written = async <T>(done: T) => {
      await clock.pause(WRITE_MS)
      return done
    }
    return {
      ...storage,
      save: (envelope) => storage.save(envelope).then(written),
      update: (...given) => storage.update(...given).then(written),
    }
  }

  /** The till, or the pages for those who run the shop, in the same browser. */
  function open(host: 'app' | 'console' = 'app') {
    const window = new GlobalWindow({ width: 1280, height: 800, url: 'http://shop/' })
    Object.assign(window, clock.timers, { print: () => undefined })
    window.document.body.innerHTML = BODY
    // As in browsers, where no button was tapped, none is named.
    const unnamed = (event: Event) =>
      event.target === Reflect.get(event, 'submitter') && Reflect.set(event, 'submitter', null)
    window.document.addEventListener('submit', unnamed as never, true)
    const document = window.document as unknown as Document
    /** What was saved there, the latest last: where each file can be read. */
    const files: string[] = []
    const link = window.HTMLAnchorElement.prototype
    const { click } = link
    link.click = function () {
      if (this.download) files.push(this.href)
      else click.call(this)
    }
    const page = { isAlive: true, window, files }
    const bridge = createBridge({})
    return pages.run(page, () => {
      const app = createApp(
        {
          page: document,
          host,
          bridge,
          storage: disk(),
          transport: createTransport({ bridge, events: window as unknown as EventTarget, fetch: line.fetch }),
          apiUrl: () => '',
          online: line.isOn,
          preferences: preferences as unknown as Storage,
          channel: null,
        },
        { asked: new URLSearchParams({ mode: host }), opened: () => undefined, registerWorker: () => undefined },
      )
      void app.start()
      const kept = () => notes.getItem(STORAGE_KEY) ?? ''
      return Object.assign(page, { document, client: app.client, kept, payments })
    })
  }
  return { open, line }
}
export type TillPage = ReturnType<ReturnType<typeof createTill>['open']>
