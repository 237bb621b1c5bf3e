import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build, preview } from 'vite'
import { writtenInfo } from '../dev/build-info.ts'

/** Serves the gallery in few files: it opens several times as fast as from its source. */
export async function serveGallery(): Promise<{ url: string; close(): Promise<void> }> {
  const outDir = mkdtempSync(join(tmpdir(), 'gallery-'))
  const own = { configFile: false, logLevel: 'error' } as const
  const output = { outDir, emptyOutDir: true, minify: false, rollupOptions: { input: 'dev/gallery.html' } }
  await build({ ...own, base: './', define: { BUILD_INFO: JSON.stringify(writtenInfo()) }, build: output })
  const server = await preview({ ...own, build: { outDir }, preview: { port: 0 } })
  return {
    url: `${server.resolvedUrls?.local[0]}dev/gallery.html`,
    async close() {
      await server.close()
      rmSync(outDir, { recursive: true })
    },
  }
}
