import { FIELDS, type FieldElement, isTyped } from '../../ui/typed-fields.ts'
import { appRoot } from '../app-root.ts'
import { askWorker } from './ask-worker.ts'

const DISPLAY_ONLY = '?display'

/** A worker that lacks files fetches them all, on any network. */
const FETCHED_MS = 120_000
const TRY_AGAIN = 60_000

/** A browser that nobody reloads asks for a newer release once a day at best. */
const LOOK_EVERY = 1_800_000
/** Whoever has just locked the till may come back, and what they did is stored and printed meanwhile. */
const QUIET = 10_000

/**
 * Lets this page open without a network. The build makes the worker: it knows the files of the release. A browser refuses
 * it at an address that it doesn't trust, also where somebody tapped past the warning.
 */
export function createOffline() {
  let look = async (): Promise<void> => undefined
  const workers = globalThis.navigator?.serviceWorker
  /** The worker of this page's release. Another one answers as soon as all files of a newer release are here. */
  let own = workers?.controller
  // On the very first page it comes after the page.
  const noteOwn = () => {
    own ??= workers.controller
  }
  workers?.addEventListener('controllerchange', noteOwn, { once: true })
  let lookedAt = 0
  let leaving: ReturnType<typeof setInterval> | undefined

  /** The newer page is there without a network too. Where none has come, this one stays. */
  function leave(): void {
    if (own && workers.controller && workers.controller !== own) {
      if ([...document.querySelectorAll<FieldElement>(FIELDS)].some(isTyped)) return
      clearInterval(leaving)
      location.reload()
    } else if (Date.now() - lookedAt > LOOK_EVERY) {
      lookedAt = Date.now()
      workers
        ?.getRegistration(appRoot())
        .then((registration) => registration?.update())
        .catch(() => undefined)
    }
  }

  /**
   * After each drawing: a page at which nobody works makes room for a newer one where it loses nothing. A till that is locked
   * overnight is drawn no more, and looks by itself.
   */
  function drawn(isAtRest: false | (() => boolean)): void {
    if (isAtRest) leaving ??= setInterval(() => isAtRest() && leave(), QUIET)
    else {
      clearInterval(leaving)
      leaving = undefined
    }
  }

  /** `tell` hears whether the page would open. */
  function registerWorker(tell: (isKept: boolean) => void): void {
    if (!import.meta.env.PROD) return
    if (!('serviceWorker' in navigator)) {
      tell(false)
      return
    }
    // As long as this window is open, the worker keeps the files of its release.
    void navigator.locks.request(import.meta.url, { mode: 'shared' }, () => new Promise(() => undefined))
    const root = appRoot()
    look = async () => {
      try {
        const registration = await navigator.serviceWorker.register(`${root}sw.js`, { scope: root })
        // A page that was reloaded with Shift has no worker until that of the next release takes it over.
        own ??= registration.active
        const isKept = registration.active && (await askWorker(registration.active, 'program-keep', FETCHED_MS))
        if (typeof isKept !== 'boolean') return
        tell(isKept)
        if (isKept) return
        setTimeout(look, TRY_AGAIN)
        // The server may have the files of a newer release only.
        await registration.update()
      } catch (error) {
        // Anything else is the network's doing.
        if ((error as Error).name !== 'SecurityError') addEventListener('online', look, { once: true })
        else if (!(await navigator.serviceWorker.getRegistration(root))?.active) tell(false)
      }
    }
    void look()
  }

  /** A browser that runs out of space empties what it may: the sales that still wait, and the program. */
  function spare(): void {
    globalThis.navigator?.storage?.persist?.().catch(console.error)
    void look()
  }

  return { registerWorker, spare, drawn }
}

/** For the customer's display alone, unless this device is a till as well. */
export async function registerDisplayWorker(): Promise<void> {
  if (!import.meta.env.PROD || !('serviceWorker' in navigator)) return
  const root = appRoot()
  const known = await navigator.serviceWorker.getRegistration(root)
  if (known?.active && !known.active.scriptURL.endsWith(DISPLAY_ONLY)) return
  await navigator.serviceWorker.register(`${root}sw.js${DISPLAY_ONLY}`, { scope: root })
}
