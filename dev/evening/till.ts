import { GlobalWindow, HTMLSelectElement, PropertySymbol } from 'happy-dom'

import { createApp } from '../../web/app/wiring.ts'
import { createBridge } from '../../web/device/hardware/bridge.ts'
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
  const { localStorage } = new GlobalWindow({ url: 'http://shop/' })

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

  function open() {
    const window = new GlobalWindow({ width: 1280, height: 800, url: 'http://shop/' })
    Object.assign(window, clock.timers, { print: () => undefined })
    window.document.body.innerHTML = BODY
    // As in browsers, where no button was tapped, none is named.
    const unnamed = (event: Event) =>
      event.target === Reflect.get(event, 'submitter') && Reflect.set(event, 'submitter', null)
    window.document.addEventListener('submit', unnamed as never, true)
    const document = window.document as unknown as Document
    const page = { isAlive: true, window }
    const bridge = createBridge({})
    return pages.run(page, () => {
      const app = createApp(
        {
          page: document,
          host: 'app',
          bridge,
          storage: disk(),
          transport: createTransport({ bridge, events: window as unknown as EventTarget, fetch: line.fetch }),
          apiUrl: () => '',
          online: line.isOn,
          preferences: localStorage as unknown as Storage,
          channel: null,
        },
        { query: new URLSearchParams(), opened: () => undefined, registerWorker: () => undefined },
      )
      void app.start()
      return Object.assign(page, { document, client: app.client })
    })
  }
  return { open, line }
}
export type TillPage = ReturnType<ReturnType<typeof createTill>['open']>
