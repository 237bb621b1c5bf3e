import { appRoot } from '../app-root.ts'

const DISPLAY_ONLY = '?display'

/** Lets this page open without a network. The build makes the worker: it knows the files of the release. */
export function registerWorker(): void {
  if (!import.meta.env.PROD || !('serviceWorker' in navigator)) return
  // As long as this window is open, the worker keeps the files of its release.
  void navigator.locks.request(import.meta.url, { mode: 'shared' }, () => new Promise(() => undefined))
  const root = appRoot()
  navigator.serviceWorker.register(`${root}sw.js`, { scope: root }).catch(() => undefined)
}

/** For the customer's display alone, unless this device is a till as well. */
export async function registerDisplayWorker(): Promise<void> {
  if (!import.meta.env.PROD || !('serviceWorker' in navigator)) return
  const root = appRoot()
  const known = await navigator.serviceWorker.getRegistration(root)
  if (known?.active && !known.active.scriptURL.endsWith(DISPLAY_ONLY)) return
  await navigator.serviceWorker.register(`${root}sw.js${DISPLAY_ONLY}`, { scope: root })
}
