import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { mailPath } from '../server/mail.ts'
import { openShopFile } from '../server/opened-shop.ts'
import { serve } from '../server/serve.ts'
import { createState } from '../shared/setup/new-shop.ts'
import { EXTERNAL_SERVICES } from './outside/external-services.ts'

export interface ServedShop {
  url: string
  ownerKey: string
  /** The file of the mails that its server sends. */
  mails: string
  /** Restarts the server, with the client that is built by then. */
  restart(): Promise<void>
  close(): Promise<void>
}

/**
 * Serves a built client with a new shop, which is deleted on close. `prepare` may put a shop's file into the folder
 * first. With `thirdParty`, the shop follows the rules of third-party servers.
 */
export async function serveShop(
  outDir: string,
  prepare: (folder: string) => unknown = () => null,
  { address, thirdParty }: { address?: string | undefined; thirdParty?: boolean } = {},
): Promise<ServedShop> {
  const folder = mkdtempSync(join(tmpdir(), 'shop-'))
  const file = join(folder, 'shop.db')
  prepare(folder)
  const firstState = () => ({ ...createState(), ...(thirdParty && { thirdParty }) })
  const first = openShopFile(file, { mail: () => undefined, firstState })
  const ownerKey = first.newOwnerKey()
  first.close()
  const open = (port = 0) => serve({ file, client: outDir, port, address, services: EXTERNAL_SERVICES })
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

/** Returns the folder of the built client. The mode `test` leaves out what only slow networks need. */
export async function buildClient(mode = 'production'): Promise<string> {
  const outDir = mkdtempSync(join(tmpdir(), 'till-'))
  await build({ mode, logLevel: 'error', build: { outDir, emptyOutDir: true } })
  return outDir
}
