import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { mailPath } from '../server/mail.ts'
import { openShopFile } from '../server/opened-shop.ts'
import { serve } from '../server/serve.ts'
import { OUTSIDE } from './outside/outside.ts'

export interface ServedShop {
  url: string
  ownerKey: string
  /** The file of the mails that its server sends. */
  mails: string
  /** Its server starts anew, with the client that stands there now. */
  restart(): Promise<void>
  close(): Promise<void>
}

/** Serves a built client as a shop would have it. The shop is empty unless it gets a past, and gone afterwards. */
export async function serveShop(
  outDir: string,
  past: (folder: string) => unknown = () => null,
  address?: string,
): Promise<ServedShop> {
  const folder = mkdtempSync(join(tmpdir(), 'shop-'))
  const file = join(folder, 'shop.db')
  past(folder)
  const first = openShopFile(file, { mail: () => undefined })
  const ownerKey = first.newOwnerKey()
  first.close()
  const open = (port = 0) => serve({ file, client: outDir, port, address, services: OUTSIDE })
  let server = await open()
  const url = server.localUrl
  return {
    url,
    ownerKey,
    mails: mailPath(file),
    async restart() {
      await server.close()
      server = await open(Number(new URL(url).port))
    },
    async close() {
      await server.close()
      rmSync(folder, { recursive: true })
    },
  }
}

/** Gives the folder of the built client. The mode `test` spares what only a slow network needs. */
export async function buildClient(mode = 'production'): Promise<string> {
  const outDir = mkdtempSync(join(tmpdir(), 'till-'))
  await build({ mode, logLevel: 'error', build: { outDir, emptyOutDir: true } })
  return outDir
}
