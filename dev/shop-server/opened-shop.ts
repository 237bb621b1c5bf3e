import { existsSync, renameSync, rmSync } from 'node:fs'
import { type Journal, rowsInFile } from './journal.ts'
import { createShopServer, type ShopServer } from './server.ts'
import { openShop, type ShopOptions, tidy } from './shop.ts'
import { isDamaged, journalIn } from './shop-file.ts'
import { openStore } from './store.ts'

type Options = Omit<ShopOptions, 'open' | 'from'>

/** Makes a shop's file from a journal: it is there whole or not at all. */
export function makeFile(path: string, rows: Journal['rows'], options: Options): void {
  const next = `${path}-next`
  rmSync(next, { force: true })
  const shop = openShop({ ...options, open: () => openStore(next), from: rows })
  tidy(shop)
  shop.store?.close()
  renameSync(next, path)
  rmSync(`${next}-open`, { force: true })
}

/** Opens the shop in a file. One that an earlier version kept in a journal of lines is made from that, once. */
export function openedShop(path: string, options: Options): ShopServer {
  const before = path.replace(/\.db$/, '.jsonl')
  if (!existsSync(path) && existsSync(before)) makeFile(path, rowsInFile(before), options)
  else if (options.leaveOutDamaged && existsSync(path) && isDamaged(path)) {
    const damaged = `${path}.${new Date().toISOString().replaceAll(':', '-')}`
    makeFile(path, journalIn(path, damaged), options)
    const { report = console.error } = options
    report(`All that was there is in ${damaged}`)
  }
  return createShopServer({ ...options, open: () => openStore(path) })
}
