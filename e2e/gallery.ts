import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build, preview } from 'vite'
import { createBuildInfo } from '../dev/build-info.ts'

/** Serves the gallery as a build, which opens several times as fast as its source. */
export async function serveGallery(): Promise<{ url: string; close(): Promise<void> }> {
  const outDir = mkdtempSync(join(tmpdir(), 'gallery-'))
  const options = { configFile: false, logLevel: 'error' } as const
  const output = { outDir, emptyOutDir: true, minify: false, rollupOptions: { input: 'dev/gallery.html' } }
  await build({ ...options, base: './', define: { BUILD_INFO: JSON.stringify(createBuildInfo()) }, build: output })
  const server = await preview({ ...options, build: { outDir }, preview: { port: 0 } })
  return {
    url: `${server.resolvedUrls?.local[0]}dev/gallery.html`,
    async close() {
      await server.close()
      rmSync(outDir, { recursive: true })
    },
  }
}
