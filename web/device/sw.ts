/// <reference lib="webworker" />
import { createOfflineWorker, type Release } from './offline-worker.ts'

declare const self: ServiceWorkerGlobalScope
/** Put in by the build, which knows the files. */
declare const RELEASE: Release

const worker = createOfflineWorker({
  root: new URL('./', self.location.href),
  release: RELEASE,
  caches: self.caches,
  fetch: (request) => self.fetch(request),
})

// The browser discards a worker whose install rejects and keeps the previous one, so skipWaiting
// runs only once the install has succeeded.
self.addEventListener('install', (event) => event.waitUntil(worker.install().then(() => self.skipWaiting())))
self.addEventListener('activate', (event) => event.waitUntil(worker.activate().then(() => self.clients.claim())))
self.addEventListener('fetch', (event) => {
  const answer = worker.answer(event.request, (work) => event.waitUntil(work))
  // respondWith has to be called while the event is being dispatched, so the answer isn't awaited
  // here. Without an answer, the browser makes the request itself.
  if (answer) event.respondWith(answer)
})
self.addEventListener('message', (event) => {
  if (event.data?.type !== 'media-cache-clear') return
  event.waitUntil(worker.clearMedia().then(() => event.ports[0]?.postMessage('cleared')))
})
