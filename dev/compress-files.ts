import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, constants } from 'node:zlib'
import type { Plugin } from 'vite'

const compress = promisify(brotliCompress)
const TEXT_FILES = /^assets\/.*\.(js|css)$/
const MIN_BYTES = 1_000
/** For tests, which wait for the build and load it from the same machine. */
const FAST_QUALITY = 4

/** Compresses scripts and styles as far as possible, for cafés that open their first till on a phone's network. */
export function compressFiles(): Plugin {
  let quality = constants.BROTLI_MAX_QUALITY
  return {
    name: 'compressed-files',
    configResolved({ mode }) {
      if (mode === 'test') quality = FAST_QUALITY
    },
    async writeBundle({ dir = '' }, bundle) {
      const files = Object.keys(bundle).filter((name) => TEXT_FILES.test(name))
      await Promise.all(
        files.map(async (name) => {
          const bytes = readFileSync(join(dir, name))
          if (bytes.length < MIN_BYTES) return
          const params = { [constants.BROTLI_PARAM_SIZE_HINT]: bytes.length, [constants.BROTLI_PARAM_QUALITY]: quality }
          writeFileSync(join(dir, `${name}.br`), await compress(bytes, { params }))
        }),
      )
    },
  }
}
