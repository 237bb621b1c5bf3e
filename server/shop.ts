import { randomUUID } from 'node:crypto'
import { rowById } from '../shared/core/row-index.ts'
import { growState, replayCommand, replayIfSound } from '../shared/engine/apply.ts'
import { createState } from '../shared/setup/new-shop.ts'
import type { ClientCommand, Command } from '../shared/state/command.ts'
import { growthOf, workingCopy } from '../shared/state/copies.ts'
import { HISTORY_DAYS } from '../shared/state/lists.ts'
import type { State } from '../shared/state/model.ts'
import { applyWithCatalog } from '../shared/state/snapshot.ts'
import type { Routes } from './call.ts'
import { createCatalogueVersions } from './catalogue-versions.ts'
import type { Catalogue } from './catalogues.ts'
import { createFacts, type Facts } from './facts.ts'
import { LEAVE_OUT, OwnerError } from './file/file-fault.ts'
import type { FileStore } from './file/store.ts'
import { type Journal, memoryJournal } from './journal.ts'
import type { SendMail } from './mail.ts'
import type { Provider } from './provider.ts'
import type { Fact, JournalRow } from './records.ts'
import { runInSteps } from './steps.ts'
import { hasPhotos, type Photo, type Photos, referToPhotos, withReferences } from './subjects/media.ts'
import { lastWorked } from './worked-days.ts'

/**
 * The shop server's whole memory, for everybody to read. Only `keep`, and what calls it, changes anything: every change is a row
 * of the journal, from which a restart builds the same shop.
 */
export interface Shop extends Facts {
  readonly state: State
  /** Device of each accepted command, so that one sent twice counts once. */
  readonly accepted: Pick<ReadonlyMap<string, string>, 'get' | 'has'>
  /** Rows that a device can see in the state it gets. */
  readonly changes: number
  /** Names what the shop is now. A shop that was put back from a copy counts the same changes again, and gets another name. */
  readonly version: string
  readonly catalogVersion: string
  /** What a command was priced with, as far as it freezes prices. */
  catalogueOf(command: ClientCommand): Catalogue | undefined

  /**
   * Writes a row to the journal, and makes its change. Where the engine refuses its command, that is thrown and nothing written.
   */
  keep(row: JournalRow): void
  /** Tries a command: throws its refusal, or gives a function that keeps it as `written`. */
  tried(command: ClientCommand): (written: ClientCommand) => void
  /** A change of the shop's data that the server makes for somebody. */
  write(entity: string, data: Command['data'], actor: string): void
  /** Leaves to the database what happened months ago. */
  tidy(): void

  readonly journal: Pick<Journal, 'flush'>
  readonly photos: Photos
  /** Reads ahead, some at a time, the indexes for figures of years: only whoever asks for such figures waits. */
  readAhead(): Promise<void>
  /** What a disk has damaged of the shop's file, as the owner is told. */
  damage(): Promise<string | undefined>

  /** How many days of receipts devices hold. */
  readonly historyDays: number
  readonly mail: SendMail
  readonly outside?: Outside
  now(): number
  report(failure: unknown): void
}

/** What lies outside this system and answers it: whoever starts the server hands it over. */
export interface Outside {
  provider(shop: Shop): Provider
  /** The card that stands on these photos, as a service transcribes it. */
  readMenu(pages: ReadonlyArray<{ bytes: number }>): object
  /** Routes by which the outside asks something of the shop, or shows people something. */
  routes(shop: Shop): Routes
}

/** All that happened to a shop before it has a database, and where that is told. */
export interface Past {
  name: string
  rows: Iterable<JournalRow>
}

export interface ShopOptions {
  /** The journal of a shop that lives as long as this program. */
  journal?: Journal
  /** The database of a shop that stays. Whoever opened it closes it. */
  store?: FileStore | undefined
  /** What a new database begins with. */
  from?: Past
  mail: SendMail
  outside?: Outside
  /** What a new shop starts from; the same at every start, for the journal holds changes only. */
  firstState?: () => State
  now?: () => number
  historyDays?: number
  /** Goes on without the lines of the journal that are of no use any more. */
  leaveOutDamaged?: boolean
  /** Hears of failures that are no refusal. */
  report?: (failure: unknown) => void
}

const tell = (failure: unknown) => console.error(failure instanceof OwnerError ? failure.message : failure)
const nothing = (): void => undefined

/** Rows after which a shop that is made from years of them leaves the old ones to its database. */
const SOME_LINES = 20_000

/** Reads the shop as it was written last, or makes a new one. */
export function openShop(options: ShopOptions): Shop {
  const { store, mail, outside, firstState = createState, now = Date.now, report = tell } = options
  const journal = store ?? options.journal ?? memoryJournal()
  const photos = store?.photos ?? new Map<string, Photo>()
  const facts = createFacts()
  const found = store?.read()
  for (const row of found?.facts ?? []) facts.take(row)
  let { state, changes, lastCommand } = found?.memory ?? { state: firstState(), changes: 0, lastCommand: '' }
  const catalogues = createCatalogueVersions(state, found?.memory.catalogues)
  /** Takes out of the history what a command added that was only tried. */
  let shrink = nothing

  function takeBack(): void {
    shrink()
    shrink = nothing
  }

  /** The state with one command more; it raises the engine's refusal. */
  function applied(command: ClientCommand, apply = growState): State {
    // What an earlier command added counts only once it was written down.
    takeBack()
    shrink = growthOf(state)
    try {
      return applyWithCatalog(state, command, catalogues.of(command)?.snapshot, apply)
    } catch (error) {
      takeBack()
      throw error
    }
  }

  /** The shop goes on with the state that a command made. */
  function goOn(command: ClientCommand, next: State): void {
    const before = state
    state = next
    shrink = nothing
    lastCommand = command.id
    const text = JSON.stringify(command.data)
    if (hasPhotos(text)) {
      // A till sends an item back with the reference of its photo: the photo itself must stay.
      withReferences(photos, text, state.settings)
      referToPhotos(photos, before, state)
    }
    catalogues.follow(command, before, state)
    changes += 1
  }

  function take(row: Fact): void {
    facts.take(row)
    if (row.kind === 'device' || row.kind === 'prefix') changes += 1
  }

  /** Writes a row down, before anybody is told of it. */
  function append(row: JournalRow): void {
    try {
      journal.append(row)
    } catch (error) {
      // Sent again, a command that is in no journal must not pass for one that was taken.
      takeBack()
      throw error
    }
  }

  function tried(command: ClientCommand) {
    const next = applied(command)
    const added = shrink
    return (written: ClientCommand) => {
      if (shrink !== added) throw new Error(`${command.id} was taken back before it was kept`)
      append({ kind: 'command', command: written })
      goOn(written, next)
    }
  }

  function keep(row: JournalRow): void {
    if (row.kind === 'command') tried(row.command)(row.command)
    else {
      append(row)
      take(row)
    }
  }

  function write(entity: string, data: Command['data'], actor: string): void {
    const at = new Date(now()).toISOString()
    const command = { id: randomUUID(), type: 'entity.upsert', entity, data, actor, deviceId: 'server', at }
    keep({ kind: 'command', command })
  }

  function tidy(): void {
    if (!store) return
    const last = Date.parse(state.audit.at(-1)?.at ?? '') || 0
    takeBack()
    state = store.putAway(state, Math.min(last, lastWorked({ state, now })))
  }

  /** Makes the shop from a journal, and stops where a row can't be read, unless somebody wants to go on without it. */
  function readJournal({ name, rows }: Past, leaveOutDamaged = false): void {
    // What is refused halfway must leave nothing behind, where the shop goes on without it.
    const apply = leaveOutDamaged ? replayIfSound : replayCommand
    state = workingCopy(state)
    let line = 0
    for (const row of rows) {
      line += 1
      if (line % SOME_LINES === 0) tidy()
      try {
        if (row.kind === 'command') goOn(row.command, applied(row.command, apply))
        else take(row)
        store?.append(row)
      } catch (error) {
        const command = row.kind === 'command' ? ` (${row.command.type} ${row.command.id})` : ''
        const fault = `Line ${line} of ${name}${command} is of no use: ${(error as Error).message}.`
        if (!leaveOutDamaged) {
          throw new OwnerError(
            `${fault} The shop has not started, and nothing was changed. Put a copy of that file in its place; ` +
              `or go on without what is damaged: npm start -- ${LEAVE_OUT}`,
          )
        }
        report(fault)
      }
    }
  }

  store?.follow(() => {
    // What was tried and never kept is no part of the shop.
    takeBack()
    return { state, changes, lastCommand, catalogues: catalogues.rows }
  })
  if (!found)
    readJournal(options.from ?? { name: 'the journal', rows: options.journal?.rows ?? [] }, options.leaveOutDamaged)
  if (!facts.known.id) keep({ kind: 'shop', id: randomUUID() })
  journal.flush()

  let ahead: Promise<void> | undefined
  async function readAhead(): Promise<void> {
    if (!store) return
    ahead ??= runInSteps(catalogues.readAhead()).then(store.readAhead).catch(report)
    await ahead
  }

  const own: Omit<Shop, keyof Facts> = {
    get state() {
      return state
    },
    accepted: {
      get: (id) => rowById(state.audit, id)?.deviceId,
      has: (id) => rowById(state.audit, id) !== undefined,
    },
    get changes() {
      return changes
    },
    get version() {
      return `${changes}.${lastCommand}`
    },
    get catalogVersion() {
      return catalogues.current()
    },
    catalogueOf: catalogues.of,
    keep,
    tried,
    write,
    tidy,
    journal,
    photos,
    readAhead,
    damage: async () => store?.damage(),
    historyDays: options.historyDays ?? HISTORY_DAYS,
    mail,
    ...(outside && { outside }),
    now,
    report,
  }
  // A spread would tell for ever what its members were now.
  return Object.defineProperties(facts.known, Object.getOwnPropertyDescriptors(own)) as Shop
}
