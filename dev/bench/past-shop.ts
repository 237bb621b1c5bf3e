import { cpSync, existsSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { makeShopFile } from '../../server/file/make-file.ts'
import type { JournalRow } from '../../server/records.ts'
import { programVersion } from '../../server/versions.ts'
import { shiftDay } from '../../shared/core/business-day.ts'
import { localDay } from '../../shared/core/time.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { ITEMS, opening, pastDay } from './past.ts'

/** A shop that has sold 200 receipts a day for so many days, as its server keeps it. */

function* daysOf(days: number, items: number, customers: number): Generator<JournalRow> {
  const today = localDay(Date.now())
  const rowOf = (command: ClientCommand): JournalRow => ({ kind: 'command', command })
  const setup = opening(shiftDay(today, -days), items, customers)
  yield* setup.map(rowOf)
  // Its tills sell with the catalogue that the last change made.
  const catalogVersion = `command:${setup.at(-1)?.id}`
  const priced = (command: ClientCommand) =>
    command.type === 'sale.complete' ? { ...command, catalogVersion } : command
  for (let day = days; day > 0; day--) yield* pastDay(shiftDay(today, -day)).map(priced).map(rowOf)
}

/** Gives the file of such a shop in a folder. Making a year of it takes a minute, so it is made once a day. */
export function pastShop(days: number, folder: string, items = ITEMS, customers = 0): string {
  const made = join(
    tmpdir(),
    `bench-${programVersion().slice(0, 12)}-${localDay(Date.now())}-${days}-${items}-${customers}`,
  )
  if (!existsSync(made)) {
    console.log(`Making a shop of ${days} days, once…`)
    const work = `${made}.next`
    rmSync(work, { recursive: true, force: true })
    mkdirSync(work)
    const past = { name: 'its past', rows: daysOf(days, items, customers) }
    makeShopFile(join(work, 'shop.db'), past, { mail: () => undefined })
    renameSync(work, made)
  }
  cpSync(made, folder, { recursive: true })
  return join(folder, 'shop.db')
}
