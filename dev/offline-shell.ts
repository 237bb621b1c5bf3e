import { createHash } from 'node:crypto'
import { build, type Plugin } from 'vite'
import { BROWSERS } from './browsers.ts'

const WORKER = 'web/device/updates/sw.ts'
/** Pages that links in mails lead to, and the pictures for whoever has no shop yet. */
const NEEDS_NETWORK = /^console\/|^assets\/till-.*\.webp$/
const DISPLAY = /^(display\.html|assets\/(display-.*|.*\.woff2))$/

interface Built {
  output: ReadonlyArray<{ type: string; code?: string }>
}

/** Adds the offline worker to the build, with the list of everything that was built: none can be forgotten. */
export function offlineShell(): Plugin {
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
      const files = names.filter((name) => !NEEDS_NETWORK.test(name))
      const release = {
        version: hash.digest('hex').slice(0, 12),
        files: files.map((name) => (name === 'index.html' ? '' : name)),
        display: files.filter((name) => DISPLAY.test(name)),
      }
      const worker = (await build({
        configFile: false,
        logLevel: 'silent',
        define: { RELEASE: JSON.stringify(release) },
        build: { write: false, target: BROWSERS, rollupOptions: { input: WORKER, output: { format: 'iife' } } },
      })) as Built
      const [chunk] = worker.output
      this.emitFile({ type: 'asset', fileName: 'sw.js', source: chunk?.code ?? '' })
    },
  }
}
