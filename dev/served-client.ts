import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build, preview } from 'vite'

export interface ServedClient {
  url: string
  ownerKey: string
  close(): Promise<void>
}

/** Builds the client and serves it as a shop would have it, with an empty shop that is gone afterwards. */
export async function serveClient(): Promise<ServedClient> {
  const folder = mkdtempSync(join(tmpdir(), 'till-'))
  process.env.SHOP_JOURNAL = join(folder, 'shop.jsonl')
  const log = console.log
  let ownerKey = ''
  console.log = (text: unknown) => {
    ownerKey ||= /once: (\S+)/.exec(String(text))?.[1] ?? ''
  }
  await build({ logLevel: 'error', build: { outDir: join(folder, 'dist') } })
  const server = await preview({
    logLevel: 'error',
    build: { outDir: join(folder, 'dist') },
    preview: { port: 0, host: 'localhost' },
  })
  console.log = log
  const address = server.httpServer.address()
  const port = typeof address === 'object' ? address?.port : undefined
  return {
    url: `http://localhost:${port}/`,
    ownerKey,
    async close() {
      await server.close()
      rmSync(folder, { recursive: true })
    },
  }
}
