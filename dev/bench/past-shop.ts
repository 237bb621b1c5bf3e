import { cpSync, existsSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { makeShopFile } from '../../server/file/make-file.ts'
import type { JournalRow } from '../../server/records.ts'
import { programVersion } from '../../server/versions.ts'
import { shiftDay } from '../../shared/core/business-day.ts'
import { localDay } from '../../shared/core/time.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { createDay, createSetup, ITEMS } from './past-commands.ts'

/** Creates the file of a shop that has sold 200 receipts a day. */

function* journalRows(days: number, items: number, customers: number): Generator<JournalRow> {
  const today = localDay(Date.now())
  const createRow = (command: ClientCommand): JournalRow => ({ kind: 'command', command })
  const setup = createSetup(shiftDay(today, -days), items, customers)
  yield* setup.map(createRow)
  // Tills sell with the catalogue of the last setup command.
  const catalogVersion = `command:${setup.at(-1)?.id}`
  const addCatalogVersion = (command: ClientCommand) =>
    command.type === 'sale.complete' ? { ...command, catalogVersion } : command
  for (let day = days; day > 0; day--) yield* createDay(shiftDay(today, -day)).map(addCatalogVersion).map(createRow)
}

/**
 * Puts such a shop into the folder and returns its file. A year takes a minute to make, so each shop is made once a day
 * and copied.
 */
export function copyPastShop(days: number, folder: string, items = ITEMS, customers = 0): string {
  const cachedFolder = join(
    tmpdir(),
    `bench-${programVersion().slice(0, 12)}-${localDay(Date.now())}-${days}-${items}-${customers}`,
  )
  if (!existsSync(cachedFolder)) {
    console.log(`Making a shop of ${days} days, once…`)
    const unfinishedFolder = `${cachedFolder}.next`
    rmSync(unfinishedFolder, { recursive: true, force: true })
    mkdirSync(unfinishedFolder)
    const past = { name: 'its past', rows: journalRows(days, items, customers) }
    makeShopFile(join(unfinishedFolder, 'shop.db'), past, { mail: () => undefined })
    renameSync(unfinishedFolder, cachedFolder)
  }
  cpSync(cachedFolder, folder, { recursive: true })
  return join(folder, 'shop.db')
}
