/*
 * Runs the real client app in a happy-dom window, on the simulated clock and a given connection.
 * On load, the module replaces some globals with getters that look up the page in whose context
 * the code runs, so several tills can share one thread. What outlasts a page, its databases and
 * local storage, belongs to createTill; each open builds a new window and app on top of them.
 */
import { GlobalWindow, HTMLSelectElement, PropertySymbol } from 'happy-dom'

import { createApp } from '../../web/app/wiring.ts'
import { createBridge } from '../../web/device/hardware/bridge.ts'
import { createMemoryDatabases } from '../../web/device/store/memory-storage.ts'
import { createStorage, type EnvelopeStorage } from '../../web/device/store/storage.ts'
import { createTransport } from '../../web/device/transport.ts'
import { type Clock, pageContext } from './clock.ts'
import type { Connection } from './network.ts'

/** Runs a till without a browser. It can crash at any moment, and keeps what was on its disk. */

/** Globals that the client reads. Each page gets its own. */
const PAGE_GLOBALS = [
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
for (const name of PAGE_GLOBALS) {
  // Read before the getter replaces it, because the getter would otherwise call itself. This value
  // serves code that runs outside a page.
  const original: unknown = Reflect.get(globalThis, name)
  const getFromPage = () => Reflect.get(pageContext.getStore()?.window ?? {}, name) ?? original
  // Assignments to these globals are dropped without an error, so one page can't change what the
  // others see.
  Object.defineProperty(globalThis, name, { configurable: true, get: getFromPage, set: () => undefined })
}

/**
 * Keeps the option that the page marks as selected, as browsers do: of three or more, the simulated page selects the
 * second.
 */
const updateSelectedness = Reflect.get(HTMLSelectElement.prototype, PropertySymbol.updateSelectedness)
/**
 * With three options of which the last is marked, the original method gets that last one. If none
 * is marked, it gets undefined and decides by itself. An option that the caller passes takes
 * precedence.
 */
function selectMarkedOption(this: HTMLSelectElement, option?: (typeof this.options)[number]): void {
  updateSelectedness.call(this, option ?? [...this.options].findLast(({ selected }) => selected))
}
Reflect.set(HTMLSelectElement.prototype, PropertySymbol.updateSelectedness, selectMarkedOption)

const WRITE_MS = 5
const BODY = '<div id="app"></div><div id="modal-root"></div><div id="toasts" aria-live="polite"></div>'

export function createTill(clock: Clock, connection: Connection) {
  const databases = createMemoryDatabases()
  const { localStorage } = new GlobalWindow({ url: 'http://shop/' })

  /** Writing takes a moment, in which the till may crash. */
  function createDisk(): EnvelopeStorage {
    const storage = createStorage({ bridge: createBridge({}), databases })
    // The write is done before the pause starts, so a crash within these 5 ms can leave data on
    // the disk that the page never saw confirmed. A failed write skips the pause.
    const delayWrite = async <T>(result: T) => {
      await clock.pause(WRITE_MS)
      return result
    }
    return {
      ...storage,
      save: (envelope) => storage.save(envelope).then(delayWrite),
      update: (...args) => storage.update(...args).then(delayWrite),
    }
  }

  function open() {
    const window = new GlobalWindow({ width: 1280, height: 800, url: 'http://shop/' })
    // Must come before the app is created, or the app could set timers that don't follow the
    // simulated clock.
    Object.assign(window, clock.timers, { print: () => undefined })
    window.document.body.innerHTML = BODY
    // Browsers name no submitter if no button was tapped.
    const clearSubmitter = (event: Event) =>
      event.target === Reflect.get(event, 'submitter') && Reflect.set(event, 'submitter', null)
    window.document.addEventListener('submit', clearSubmitter as never, true)
    const document = window.document as unknown as Document
    const page = { isAlive: true, window }
    const bridge = createBridge({})
    return pageContext.run(page, () => {
      const app = createApp(
        {
          page: document,
          host: 'app',
          bridge,
          storage: createDisk(),
          transport: createTransport({ bridge, events: window as unknown as EventTarget, fetch: connection.fetch }),
          apiUrl: () => '',
          online: connection.isOn,
          preferences: localStorage as unknown as Storage,
          channel: null,
        },
        { query: new URLSearchParams(), opened: () => undefined, registerWorker: () => undefined },
      )
      void app.start()
      // Extends the object that the context already holds, so setting isAlive to false on the
      // result also reaches code that runs in this page's context.
      return Object.assign(page, { document, client: app.client })
    })
  }
  return { open, connection }
}
export type TillPage = ReturnType<ReturnType<typeof createTill>['open']>
