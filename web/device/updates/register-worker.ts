import { FIELD_SELECTOR, type FieldElement, isEdited } from '../../ui/typed-fields.ts'
import { appRoot } from '../app-root.ts'
import { askWorker } from './ask-worker.ts'

const DISPLAY_ONLY = '?display'

/** Enough to download all files on a slow network. */
const INSTALL_TIMEOUT_MS = 120_000
const RETRY_MS = 60_000

/** Without a reload, browsers check for a new worker at most once a day. */
const UPDATE_CHECK_MS = 1_800_000
/** Somebody who locked the till may return, and their last sale is still being stored and printed. */
const IDLE_MS = 10_000

/**
 * Registers the worker with which this page opens offline. The build creates it, with the files of the release.
 * Browsers refuse it at untrusted addresses, even if the user ignored the warning.
 */
export function createOffline() {
  let register = async (): Promise<void> => undefined
  const workers = globalThis.navigator?.serviceWorker
  /** The worker of this page's release. It is replaced once a newer release is downloaded. */
  let ownWorker = workers?.controller
  // On the first visit, the page loads before the worker.
  const setOwnWorker = () => {
    ownWorker ??= workers.controller
  }
  workers?.addEventListener('controllerchange', setOwnWorker, { once: true })
  let checkedAt = 0
  let idleTimer: ReturnType<typeof setInterval> | undefined

  /** Reloads the page if a newer release is downloaded, and otherwise checks for one. */
  function updatePage(): void {
    if (ownWorker && workers.controller && workers.controller !== ownWorker) {
      if ([...document.querySelectorAll<FieldElement>(FIELD_SELECTOR)].some(isEdited)) return
      clearInterval(idleTimer)
      location.reload()
    } else if (Date.now() - checkedAt > UPDATE_CHECK_MS) {
      checkedAt = Date.now()
      workers
        ?.getRegistration(appRoot())
        .then((registration) => registration?.update())
        .catch(() => undefined)
    }
  }

  /**
   * Called after each rendering. An idle page updates itself if that loses nothing. A till that is locked overnight
   * isn't rendered, so a timer checks it.
   */
  function afterRender(isAtRest: false | (() => boolean)): void {
    if (isAtRest) idleTimer ??= setInterval(() => isAtRest() && updatePage(), IDLE_MS)
    else {
      clearInterval(idleTimer)
      idleTimer = undefined
    }
  }

  /** `onResult` gets whether the page would open offline. */
  function registerWorker(onResult: (isKept: boolean) => void): void {
    if (!import.meta.env.PROD) return
    if (!('serviceWorker' in navigator)) {
      onResult(false)
      return
    }
    // While this window is open, the worker keeps the files of its release.
    void navigator.locks.request(import.meta.url, { mode: 'shared' }, () => new Promise(() => undefined))
    const root = appRoot()
    register = async () => {
      try {
        const registration = await navigator.serviceWorker.register(`${root}sw.js`, { scope: root })
        // After a reload with Shift, a page has no worker until the next release.
        ownWorker ??= registration.active
        const isKept = registration.active && (await askWorker(registration.active, 'program-keep', INSTALL_TIMEOUT_MS))
        if (typeof isKept !== 'boolean') return
        onResult(isKept)
        if (isKept) return
        setTimeout(register, RETRY_MS)
        // The server may only have the files of a newer release.
        await registration.update()
      } catch (error) {
        // Other errors are caused by the network.
        if ((error as Error).name !== 'SecurityError') addEventListener('online', register, { once: true })
        else if (!(await navigator.serviceWorker.getRegistration(root))?.active) onResult(false)
      }
    }
    void register()
  }

  /** Asks the browser not to delete queued sales and the program if it runs out of space. */
  function protectStorage(): void {
    globalThis.navigator?.storage?.persist?.().catch(console.error)
    void register()
  }

  return { registerWorker, protectStorage, afterRender }
}

/** For customer displays. Does nothing if this device is also a till. */
export async function registerDisplayWorker(): Promise<void> {
  if (!import.meta.env.PROD || !('serviceWorker' in navigator)) return
  const root = appRoot()
  const registration = await navigator.serviceWorker.getRegistration(root)
  if (registration?.active && !registration.active.scriptURL.endsWith(DISPLAY_ONLY)) return
  await navigator.serviceWorker.register(`${root}sw.js${DISPLAY_ONLY}`, { scope: root })
}
