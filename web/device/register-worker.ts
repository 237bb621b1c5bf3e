import { appRoot } from './app-root.ts'

/** Lets this page open without a network. The build makes the worker: it knows the files of the release. */
export function registerWorker(): void {
  if (!import.meta.env.PROD || !('serviceWorker' in navigator)) return
  // As long as this window is open, the worker keeps the files of its release.
  void navigator.locks.request(import.meta.url, { mode: 'shared' }, () => new Promise(() => undefined))
  const root = appRoot()
  navigator.serviceWorker.register(`${root}sw.js`, { scope: root }).catch(() => undefined)
}
