import { closeSync, cpSync, existsSync, mkdirSync, openSync, renameSync, rmSync, writeSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { shiftDay } from '../../shared/core/business-day.ts'
import { localDay } from '../../shared/core/time.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { fileJournal } from '../shop-server/journal.ts'
import { keptState, programVersion } from '../shop-server/kept-state.ts'
import { createShopServer } from '../shop-server/server.ts'
import { ITEMS, opening, pastDay } from './past.ts'

/** A shop that has sold 200 receipts a day for so many days, as its server keeps it. */

function writeDays(path: string, days: number, items: number, customers: number): void {
  const file = openSync(path, 'w')
  const today = localDay(Date.now())
  const put = (commands: readonly ClientCommand[]) =>
    writeSync(file, commands.map((command) => `${JSON.stringify({ kind: 'command', command })}\n`).join(''))
  const setup = opening(shiftDay(today, -days), items, customers)
  put(setup)
  // Its tills sell with the catalogue that the last change made.
  const catalogVersion = `command:${setup.at(-1)?.id}`
  const priced = (command: ClientCommand) =>
    command.type === 'sale.complete' ? { ...command, catalogVersion } : command
  for (let day = days; day > 0; day--) put(pastDay(shiftDay(today, -day)).map(priced))
  closeSync(file)
}

/** Gives the journal of such a shop in a folder. Making a year of it takes a minute, so it is made once a day. */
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
    const path = join(work, 'shop.jsonl')
    writeDays(path, days, items, customers)
    createShopServer({ journal: fileJournal(path), mail: () => undefined, kept: keptState(path) }).shop.keepState()
    renameSync(work, made)
  }
  // With all that its server keeps beside it, but for the lock.
  cpSync(made, folder, { recursive: true, filter: (name) => !name.endsWith('.lock') })
  return join(folder, 'shop.jsonl')
}
