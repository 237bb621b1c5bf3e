/*
 * Connects the worker's events to the offline logic, which gets the release and the browser's
 * caches, locks and network from here. Installing fills the cache, fetches are answered from it or
 * left to the browser, and messages from pages start work on the caches.
 */
import { type ClientRelease, createOfflineWorker } from './offline-worker.ts'

interface WorkerEvent extends Event {
  waitUntil(work: Promise<unknown>): void
  request: Request
  respondWith(answer: Promise<Response>): void
  data: { type?: unknown } | null
  ports: readonly MessagePort[]
}

/** TypeScript can't combine the types of workers and pages in one program. */
interface WorkerScope extends Pick<typeof globalThis, 'caches' | 'fetch' | 'location' | 'navigator'> {
  skipWaiting(): Promise<void>
  clients: { claim(): Promise<void> }
  addEventListener(type: 'install' | 'activate' | 'fetch' | 'message', listener: (event: WorkerEvent) => void): void
}

declare const self: WorkerScope
/** Defined by the build. */
declare const RELEASE: ClientRelease & { display: readonly string[] }

/** A customer display doesn't cache the whole till. */
const files = self.location.search === '?display' ? RELEASE.display : RELEASE.files

const worker = createOfflineWorker({
  root: new URL('./', self.location.href),
  release: { version: RELEASE.version, files },
  caches: self.caches,
  locks: self.navigator.locks,
  fetch: (request) => self.fetch(request),
})

// If a file is missing, the rejection makes the installation fail, and skipWaiting isn't reached.
self.addEventListener('install', (event) => event.waitUntil(worker.install().then(() => self.skipWaiting())))
// Open pages get this worker without a reload, and notice it by their controllerchange event.
self.addEventListener('activate', (event) => event.waitUntil(self.clients.claim()))
self.addEventListener('fetch', (event) => {
  const answer = worker.answer(event.request, (work) => event.waitUntil(work))
  // respondWith must be called before the listener returns, so answer gives null or a promise
  // synchronously.
  if (answer) event.respondWith(answer)
})
self.addEventListener('message', (event) => {
  const work = { 'media-cache-clear': worker.clearMedia, 'program-keep': worker.restoreProgram }[
    String(event.data?.type)
  ]
  if (work) event.waitUntil(work().then((answer) => event.ports[0]?.postMessage(answer)))
})
