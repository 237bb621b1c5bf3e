import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, constants } from 'node:zlib'
import type { Plugin } from 'vite'

const compress = promisify(brotliCompress)
const TEXT = /^assets\/.*\.(js|css)$/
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
      const files = Object.keys(bundle).filter((name) => TEXT.test(name))
      await Promise.all(
        files.map(async (name) => {
          const bytes = readFileSync(join(dir, name))
          if (bytes.length < WORTH_IT) return
          const params = { [constants.BROTLI_PARAM_SIZE_HINT]: bytes.length, [constants.BROTLI_PARAM_QUALITY]: quality }
          writeFileSync(join(dir, `${name}.br`), await compress(bytes, { params }))
        }),
      )
    },
  }
}
