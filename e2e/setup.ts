import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build, preview } from 'vite'
import type { TestProject } from 'vitest/node'

declare module 'vitest' {
  interface ProvidedContext {
    /** Address of the client with a shop server of its own. */
    client: string
    ownerKey: string
  }
}

/** Builds the client once and serves it as a shop would have it, with an empty shop. */
export default async function setup(project: TestProject) {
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
  project.provide('client', `http://localhost:${port}/`)
  project.provide('ownerKey', ownerKey)
  return async () => {
    await server.close()
    rmSync(folder, { recursive: true })
  }
}
