import { existsSync } from 'node:fs'
import { checkLog, fileAt } from './file/file-place.ts'
import type { MakeOptions } from './file/made-file.ts'
import { repair } from './file/repair.ts'
import { openStore } from './file/store.ts'
import { createShopServer, type ShopServer } from './server.ts'

/** Opens the shop in a file. */
export function openedShop(name: string, options: MakeOptions): ShopServer {
  const path = fileAt(name)
  checkLog(path, options.leaveOutDamaged)
  if (options.leaveOutDamaged && existsSync(path)) repair(path, options)
  const open = () => {
    // While it was open, another file may have come in its place.
    checkLog(path, options.leaveOutDamaged)
    return openStore(path)
  }
  return createShopServer({ ...options, open })
}
