import { existsSync } from 'node:fs'
import { assertComplete, realFilePath } from './file/file-place.ts'
import type { MakeOptions } from './file/make-file.ts'
import { repairFile } from './file/repair.ts'
import { openStore } from './file/store.ts'
import { createShopServer, type ShopServer } from './server.ts'

/** Opens the server of a shop's file. With `leaveOutDamaged`, repairs the file first. */
export function openShopFile(name: string, options: MakeOptions): ShopServer {
  const path = realFilePath(name)
  assertComplete(path, options.leaveOutDamaged)
  if (options.leaveOutDamaged && existsSync(path)) repairFile(path, options)
  const open = () => {
    // Checked at each reopening, since the file may have been replaced meanwhile.
    assertComplete(path, options.leaveOutDamaged)
    return openStore(path)
  }
  return createShopServer({ ...options, open })
}
