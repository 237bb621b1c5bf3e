import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { resolve } from 'node:path'
import { Worker } from 'node:worker_threads'
import { build } from 'vite'
import type { Evening, Step } from './evening.ts'

/** Threads that play evenings. The program is one file there: what a till loads later comes at once, at every evening alike. */

/** A page that was closed leaves some of its memory behind. */
const FRESH = 8

export async function createPlayer() {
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
  /** Where `isPlain`, its evenings are at a shop server that somebody else wrote. */
  function thread(isPlain = false) {
    const options = { resourceLimits: { maxYoungGenerationSizeMb: 256 }, workerData: isPlain }
    const started = () => new Worker(resolve(folder, 'evening.js'), options)
    let worker = started()
    let played = 0
    async function play(seed: number, steps?: Step[]): Promise<Evening> {
      played += 1
      if (played % FRESH === 0) {
        await worker.terminate()
        worker = started()
      }
      worker.postMessage({ seed, steps })
      const [evening] = await once(worker, 'message')
      return evening
    }
    return { play, end: () => worker.terminate() }
  }
  return { thread, end: () => rmSync(folder, { recursive: true }) }
}
export type Player = ReturnType<Awaited<ReturnType<typeof createPlayer>>['thread']>
