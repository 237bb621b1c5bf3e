import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build, preview } from 'vite'
import { mailsOf } from '../server/mail.ts'
import { openedShop } from '../server/opened-shop.ts'
import { served } from './served.ts'

export interface ServedShop {
  url: string
  ownerKey: string
  /** The file of the mails that its server sends. */
  mails: string
  close(): Promise<void>
}

/** Where to look for a free port: below those that the system gives to connections, which take one between look and use. */
export const somePort = (): number => 20_000 + Math.floor(Math.random() * 10_000)

/** Serves a built client as a shop would have it. The shop is empty unless it gets a past, and gone afterwards. */
export async function serveShop(outDir: string, past: (folder: string) => unknown = () => null): Promise<ServedShop> {
  const folder = mkdtempSync(join(tmpdir(), 'shop-'))
  const file = join(folder, 'shop.db')
  past(folder)
  // The server that `preview` starts opens this shop again, and with it the key that was made here.
  const first = openedShop(file, { mail: () => undefined })
  const ownerKey = first.newOwnerKey()
  first.close()
  const { preview: how, plugins } = served(file)
  const server = await preview({
    // Reading the configuration anew for each shop takes longer than opening it.
    configFile: false,
    logLevel: 'error',
    build: { outDir },
    preview: { ...how, port: somePort() },
    plugins,
  })
  const address = server.httpServer.address()
  const port = typeof address === 'object' ? address?.port : undefined
  return {
    url: `http://localhost:${port}/`,
    ownerKey,
    mails: mailsOf(file),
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
