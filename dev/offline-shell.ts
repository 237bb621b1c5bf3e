import { createHash } from 'node:crypto'
import { build, type Plugin } from 'vite'
import { BROWSERS } from './browsers.ts'

const WORKER_MODULE = 'web/device/updates/sw.ts'
/** Not stored on devices: pages that mails link to, and the pictures for people without a shop. */
const ONLINE_FILES = /^console\/|^assets\/till-.*\.webp$/
const DISPLAY_FILES = /^(display\.html|assets\/(display-.*|.*\.woff2))$/

interface BuildResult {
  output: ReadonlyArray<{ type: string; code?: string }>
}

/** Adds the offline worker to the build, with the list of all built files. */
export function addOfflineWorker(): Plugin {
  return {
    name: 'offline-shell',
    apply: 'build',
    enforce: 'post',
    async generateBundle(_options, bundle) {
      const hash = createHash('sha256')
      const names = Object.keys(bundle).sort()
      for (const name of names) {
        const file = bundle[name]
        hash.update(name).update((file?.type === 'chunk' ? file.code : file?.source) ?? '')
      }
      const files = names.filter((name) => !ONLINE_FILES.test(name))
      const release = {
        version: hash.digest('hex').slice(0, 12),
        files: files.map((name) => (name === 'index.html' ? '' : name)),
        display: files.filter((name) => DISPLAY_FILES.test(name)),
      }
      const worker = (await build({
        configFile: false,
        logLevel: 'silent',
        define: { RELEASE: JSON.stringify(release) },
        build: { write: false, target: BROWSERS, rollupOptions: { input: WORKER_MODULE, output: { format: 'iife' } } },
      })) as BuildResult
      const [chunk] = worker.output
      this.emitFile({ type: 'asset', fileName: 'sw.js', source: chunk?.code ?? '' })
    },
  }
}
