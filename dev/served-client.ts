import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build, preview } from 'vite'
import { mailsOf } from './mail.ts'
import { fileJournal } from './shop-server/journal.ts'
import { createShopServer } from './shop-server/server.ts'

export interface ServedClient {
  url: string
  ownerKey: string
  /** The file of the mails that its server sends. */
  mails: string
  close(): Promise<void>
}

/** Builds the client and serves it as a shop would have it, with an empty shop that is gone afterwards. */
export async function serveClient(): Promise<ServedClient> {
  const folder = mkdtempSync(join(tmpdir(), 'till-'))
  const journal = join(folder, 'shop.jsonl')
  // The server that `preview` starts reads this journal, and with it the key that was made here.
  const ownerKey = createShopServer({ journal: fileJournal(journal), mail: () => undefined }).newOwnerKey()
  process.env.SHOP_JOURNAL = journal
  const outDir = join(folder, 'dist')
  await build({ logLevel: 'error', build: { outDir } })
  const server = await preview({ logLevel: 'error', build: { outDir }, preview: { port: 0, host: 'localhost' } })
  const address = server.httpServer.address()
  const port = typeof address === 'object' ? address?.port : undefined
  return {
    url: `http://localhost:${port}/`,
    ownerKey,
    mails: mailsOf(journal),
    async close() {
      await server.close()
      rmSync(folder, { recursive: true })
    },
  }
}
