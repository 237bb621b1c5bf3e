import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { resolve } from 'node:path'
import { Worker } from 'node:worker_threads'
import { build } from 'vite'
import type { Evening, Step } from './evening.ts'

/**
 * Builds the program into one file, and plays evenings with it in threads. Parts that a till loads later come at once
 * there, so that every evening is alike.
 */

/** Closed pages leave memory behind, so that a new worker starts after some evenings. */
const EVENINGS_PER_WORKER = 8

export async function buildPlayers() {
  mkdirSync('node_modules/.vite', { recursive: true })
  const folder = mkdtempSync('node_modules/.vite/evening-')
  await build({
    configFile: false,
    logLevel: 'error',
    define: { BUILD_INFO: '{}' },
    build: {
      ssr: 'dev/evening/worker.ts',
      outDir: folder,
      target: 'node20',
      rollupOptions: { output: { entryFileNames: 'evening.js', codeSplitting: false } },
    },
  })
  /** With `isPlain`, its evenings are at a third-party shop server. */
  function startPlayer(isPlain = false) {
    const options = { resourceLimits: { maxYoungGenerationSizeMb: 256 }, workerData: isPlain }
    const startWorker = () => new Worker(resolve(folder, 'evening.js'), options)
    let worker = startWorker()
    let playedCount = 0
    async function play(seed: number, steps?: Step[]): Promise<Evening> {
      playedCount += 1
      if (playedCount % EVENINGS_PER_WORKER === 0) {
        await worker.terminate()
        worker = startWorker()
      }
      worker.postMessage({ seed, steps })
      const [evening] = await once(worker, 'message')
      return evening
    }
    return { play, end: () => worker.terminate() }
  }
  return { startPlayer, end: () => rmSync(folder, { recursive: true }) }
}
export type Player = ReturnType<Awaited<ReturnType<typeof buildPlayers>>['startPlayer']>
