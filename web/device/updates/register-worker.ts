import { appRoot } from '../app-root.ts'

const DISPLAY_ONLY = '?display'

/**
 * Lets this page open without a network. The build makes the worker: it knows the files of the release. A browser refuses
 * it at an address that it doesn't trust, also where somebody tapped past the warning.
 */
export function registerWorker(refused: () => void): void {
  if (!import.meta.env.PROD) return
  if (!('serviceWorker' in navigator)) {
    refused()
    return
  }
  // As long as this window is open, the worker keeps the files of its release.
  void navigator.locks.request(import.meta.url, { mode: 'shared' }, () => new Promise(() => undefined))
  const root = appRoot()
  const register = () =>
    navigator.serviceWorker.register(`${root}sw.js`, { scope: root }).catch(async (error: Error) => {
      // Anything else is the network's doing.
      if (error.name !== 'SecurityError') addEventListener('online', register, { once: true })
      else if (!(await navigator.serviceWorker.getRegistration(root))?.active) refused()
    })
  void register()
}

/** For the customer's display alone, unless this device is a till as well. */
export async function registerDisplayWorker(): Promise<void> {
  if (!import.meta.env.PROD || !('serviceWorker' in navigator)) return
  const root = appRoot()
  const known = await navigator.serviceWorker.getRegistration(root)
  if (known?.active && !known.active.scriptURL.endsWith(DISPLAY_ONLY)) return
  await navigator.serviceWorker.register(`${root}sw.js${DISPLAY_ONLY}`, { scope: root })
}
