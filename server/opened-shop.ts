import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { earlierJournal } from './file/earlier-journal.ts'
import { checkLog, fileAt } from './file/file-place.ts'
import { type MakeOptions, makeFile, progress } from './file/made-file.ts'
import { repair } from './file/repair.ts'
import { openStore } from './file/store.ts'
import { createShopServer, type ShopServer } from './server.ts'

/** A shop that an earlier version kept in a journal of lines is made from that, once; the journal stays as it is. */
function takeOver(path: string, options: MakeOptions): void {
  const journal = path.replace(/\.db$/, '.jsonl')
  if (!existsSync(journal)) return
  const { report = console.error } = options
  report(`Making ${resolve(path)} from ${resolve(journal)}, once. A year of receipts takes some minutes.`)
  makeFile(path, { name: resolve(journal), rows: earlierJournal(journal, progress(report)) }, options)
}

/** Opens the shop in a file. */
export function openedShop(name: string, options: MakeOptions): ShopServer {
  const path = fileAt(name)
  checkLog(path, options.leaveOutDamaged)
  if (!existsSync(path)) takeOver(path, options)
  else if (options.leaveOutDamaged) repair(path, options)
  const open = () => {
    // While it was open, another file may have come in its place.
    checkLog(path, options.leaveOutDamaged)
    return openStore(path)
  }
  return createShopServer({ ...options, open })
}
