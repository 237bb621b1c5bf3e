import { readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, constants } from 'node:zlib'
import type { Plugin } from 'vite'

const compress = promisify(brotliCompress)
const TYPES: Readonly<Record<string, string>> = { js: 'text/javascript', css: 'text/css' }
const WORTH_IT = 1_000
/** Takes a moment. A test waits for its client, and fetches it from its own machine. */
const FAST = 4

/** Scripts and styles as small as they get: a café that opens its first till on a phone's network waits for them. */
export function compressedFiles(): Plugin {
  let quality = constants.BROTLI_MAX_QUALITY
  return {
    name: 'compressed-files',
    configResolved({ mode }) {
      if (mode === 'test') quality = FAST
    },
    async writeBundle({ dir = '' }, bundle) {
      const files = Object.keys(bundle).filter(
        (name) => name.startsWith('assets/') && TYPES[name.split('.').at(-1) ?? ''],
      )
      await Promise.all(
        files.map(async (name) => {
          const bytes = readFileSync(join(dir, name))
          if (bytes.length < WORTH_IT) return
          const params = { [constants.BROTLI_PARAM_SIZE_HINT]: bytes.length, [constants.BROTLI_PARAM_QUALITY]: quality }
          writeFileSync(join(dir, `${name}.br`), await compress(bytes, { params }))
        }),
      )
    },
    configurePreviewServer({ middlewares, config }) {
      middlewares.use((request, response, next) => {
        // The application may stand in a folder of its own.
        const [, name = '', type = ''] = /\/(assets\/[\w-]+\.(js|css))(?:\?|$)/.exec(request.url ?? '') ?? []
        if (request.method !== 'GET' || !name || !/\bbr\b/.test(String(request.headers['accept-encoding'])))
          return next()
        try {
          const bytes = readFileSync(resolve(config.root, config.build.outDir, `${name}.br`))
          const headers = { 'content-encoding': 'br', 'content-length': bytes.length, vary: 'accept-encoding' }
          // The name changes with the content.
          const kept = { 'cache-control': 'max-age=31536000, immutable', 'x-content-type-options': 'nosniff' }
          response.writeHead(200, { 'content-type': `${TYPES[type]}; charset=utf-8`, ...headers, ...kept }).end(bytes)
        } catch {
          next()
        }
      })
    },
  }
}
