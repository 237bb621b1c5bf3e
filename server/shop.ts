import { randomUUID } from 'node:crypto'
import { rowById } from '../shared/core/row-index.ts'
import { applyInPlace, replayAtomically, replayCommand } from '../shared/engine/apply.ts'
import { createState } from '../shared/setup/new-shop.ts'
import type { ClientCommand, Command } from '../shared/state/command.ts'
import { createAppendUndo, workingCopy } from '../shared/state/copies.ts'
import { HISTORY_DAYS } from '../shared/state/lists.ts'
import type { State } from '../shared/state/model.ts'
import { applyWithCatalog } from '../shared/state/snapshot.ts'
import type { Routes } from './call.ts'
import { createCatalogueVersions } from './catalogue-versions.ts'
import type { Catalogue } from './catalogues.ts'
import { createFacts, type Facts } from './facts.ts'
import { LEAVE_OUT_FLAG, OwnerError } from './file/file-errors.ts'
import type { FileStore } from './file/store.ts'
import { type Journal, memoryJournal } from './journal.ts'
import type { SendMail } from './mail.ts'
import type { Provider } from './provider.ts'
import type { Fact, JournalRow } from './records.ts'
import { runInSteps } from './steps.ts'
import { hasPhotos, type Photo, type Photos, replaceNewPhotos, withPhotoReferences } from './subjects/media.ts'
import { lastSaleTime } from './trusted-time.ts'

/**
 * The whole shop in memory. Only `record`, `tryCommand` and functions that call them change anything. Each change is a
 * row of the journal, so that a restart builds the same shop.
 */
export interface Shop extends Facts {
  readonly state: State
  /** Device ids by accepted command, so that a command sent twice counts once. */
  readonly accepted: Pick<ReadonlyMap<string, string>, 'get' | 'has'>
  /** Counts changes that devices can see. */
  readonly changes: number
  /** Identifies the current state. After a restore from a backup, `changes` repeats but this doesn't. */
  readonly version: string
  readonly catalogVersion: string
  /**
   * The catalogue that a sale or an order was priced with. Undefined for other commands, and if the version is unknown.
   */
  catalogueOf(command: ClientCommand): Catalogue | undefined

  /** Writes a row to the journal and applies it. If the engine refuses its command, throws and writes nothing. */
  record(row: JournalRow): void
  /** Applies a command without saving it. The returned function saves it, as `written`. */
  tryCommand(command: ClientCommand): (written: ClientCommand) => void
  /** Saves a record of the state on behalf of `actor`. */
  saveEntity(entity: string, data: Command['data'], actor: string): void
  /** Moves old rows from memory to the database. */
  unloadOldRows(): void

  readonly journal: Pick<Journal, 'flush'>
  readonly photos: Photos
  /** Builds the indexes for reports in small steps. Only reports wait for it. */
  readAhead(): Promise<void>
  /** Returns a message for the owner. */
  findDamage(): Promise<string | undefined>

  /** Days of receipts that devices hold. */
  readonly historyDays: number
  readonly mail: SendMail
  readonly services?: ExternalServices
  now(): number
  report(failure: unknown): void
}

/** Services outside this system. The program that starts the server provides them. */
export interface ExternalServices {
  provider(shop: Shop): Provider
  /** Transcribes photos of a menu. */
  readMenu(pages: ReadonlyArray<{ bytes: number }>): object
  /** Routes for the services themselves, such as webhooks. */
  routes(shop: Shop): Routes
}

/** The journal that a new database is built from. `name` is for error messages. */
export interface JournalSource {
  name: string
  rows: Iterable<JournalRow>
}

export interface ShopOptions {
  /** For a shop in memory only. */
  journal?: Journal
  /** The shop's database. The caller closes it. */
  store?: FileStore | undefined
  source?: JournalSource
  mail: SendMail
  services?: ExternalServices
  /** The state before the first command. Must be the same at every start, since the journal has only changes. */
  firstState?: () => State
  now?: () => number
  historyDays?: number
  /** Skips lines of the journal that are damaged, or that the engine refuses. */
  leaveOutDamaged?: boolean
  /** Receives errors, but no refusals. */
  report?: (failure: unknown) => void
}

const printError = (failure: unknown) => console.error(failure instanceof OwnerError ? failure.message : failure)
const doNothing = (): void => undefined

/** While a shop is built from its journal, old rows leave memory after this many lines. */
const UNLOAD_INTERVAL_ROWS = 20_000

/** Opens a saved shop, or creates one. */
export function openShop(options: ShopOptions): Shop {
  const { store, mail, services, firstState = createState, now = Date.now, report = printError } = options
  const journal = store ?? options.journal ?? memoryJournal()
  const photos = store?.photos ?? new Map<string, Photo>()
  const facts = createFacts()
  const saved = store?.read()
  for (const row of saved?.facts ?? []) facts.apply(row)
  if (saved) facts.setLongLists(saved.memory.longLists)
  let { state, changes, lastCommand } = saved?.memory ?? { state: firstState(), changes: 0, lastCommand: '' }
  const catalogues = createCatalogueVersions(state, saved?.memory.catalogues)
  /** Removes the rows that an unsaved command added to shared lists. */
  let undoAppends = doNothing

  function discardUnsaved(): void {
    undoAppends()
    undoAppends = doNothing
  }

  /** Returns the next state, or throws the engine's refusal. */
  function stateAfter(command: ClientCommand, apply = applyInPlace): State {
    // An earlier command that was tried and not saved must leave nothing behind.
    discardUnsaved()
    undoAppends = createAppendUndo(state)
    try {
      return applyWithCatalog(state, command, catalogues.catalogueFor(command)?.snapshot, apply)
    } catch (error) {
      discardUnsaved()
      throw error
    }
  }

  function adoptState(command: ClientCommand, next: State): void {
    const previous = state
    state = next
    undoAppends = doNothing
    lastCommand = command.id
    const text = JSON.stringify(command.data)
    if (hasPhotos(text)) {
      // Tills send back only a photo's reference, so the photo itself must be stored.
      withPhotoReferences(photos, text, state.settings)
      replaceNewPhotos(photos, previous, state)
    }
    catalogues.addChange(command, previous, state)
    changes += 1
  }

  function applyFact(row: Fact): void {
    facts.apply(row)
    if (row.kind === 'device' || row.kind === 'prefix') changes += 1
  }

  function append(row: JournalRow): void {
    try {
      journal.append(row)
    } catch (error) {
      // Otherwise a command that wasn't written would count as accepted when it is sent again.
      discardUnsaved()
      throw error
    }
  }

  function tryCommand(command: ClientCommand) {
    const next = stateAfter(command)
    const ownUndo = undoAppends
    return (written: ClientCommand) => {
      if (undoAppends !== ownUndo) throw new Error(`${command.id} was taken back before it was kept`)
      append({ kind: 'command', command: written })
      adoptState(written, next)
    }
  }

  function record(row: JournalRow): void {
    if (row.kind === 'command') tryCommand(row.command)(row.command)
    else {
      append(row)
      applyFact(row)
    }
  }

  function saveEntity(entity: string, data: Command['data'], actor: string): void {
    const at = new Date(now()).toISOString()
    const command = { id: randomUUID(), type: 'entity.upsert', entity, data, actor, deviceId: 'server', at }
    record({ kind: 'command', command })
  }

  function unloadOldRows(): void {
    if (!store) return
    const lastChange = Date.parse(state.audit.at(-1)?.at ?? '') || 0
    discardUnsaved()
    const time = Math.min(lastChange, lastSaleTime({ state, now }))
    state = store.unloadOldRows(state, time)
    // Payments have the time of this server's clock, which may be years behind that of the sales.
    facts.setLongLists(store.unloadOldRows(facts.current.longLists, Math.min(time, now())))
  }

  /**
   * Builds the shop from a journal. Throws at a line that is damaged or that the engine refuses, unless
   * `leaveOutDamaged` is set.
   */
  function readJournal({ name, rows }: JournalSource, leaveOutDamaged = false): void {
    // If refused commands are skipped, they must leave no partial changes.
    const apply = leaveOutDamaged ? replayAtomically : replayCommand
    state = workingCopy(state)
    let line = 0
    for (const row of rows) {
      line += 1
      if (line % UNLOAD_INTERVAL_ROWS === 0) unloadOldRows()
      try {
        if (row.kind === 'command') adoptState(row.command, stateAfter(row.command, apply))
        else applyFact(row)
        store?.append(row)
      } catch (error) {
        const command = row.kind === 'command' ? ` (${row.command.type} ${row.command.id})` : ''
        const fault = `Line ${line} of ${name}${command} is of no use: ${(error as Error).message}.`
        if (!leaveOutDamaged) {
          throw new OwnerError(
            `${fault} The shop has not started, and nothing was changed. Put a copy of that file in its place; ` +
              `or go on without what is damaged: npm start -- ${LEAVE_OUT_FLAG}`,
          )
        }
        report(fault)
      }
    }
  }

  store?.setMemorySource(() => {
    // Unsaved commands don't belong to the shop.
    discardUnsaved()
    const { longLists } = facts.current
    return { state, longLists, changes, lastCommand, catalogues: catalogues.rows }
  })
  if (!saved)
    readJournal(options.source ?? { name: 'the journal', rows: options.journal?.rows ?? [] }, options.leaveOutDamaged)
  if (!facts.current.id) record({ kind: 'shop', id: randomUUID() })
  journal.flush()

  let readingAhead: Promise<void> | undefined
  async function readAhead(): Promise<void> {
    if (!store) return
    readingAhead ??= runInSteps(catalogues.readAhead()).then(store.readAhead).catch(report)
    await readingAhead
  }

  const members: Omit<Shop, keyof Facts> = {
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
    catalogueOf: catalogues.catalogueFor,
    record,
    tryCommand,
    saveEntity,
    unloadOldRows,
    journal,
    photos,
    readAhead,
    findDamage: async () => store?.findDamage(),
    historyDays: options.historyDays ?? HISTORY_DAYS,
    // A line break in a name would begin another header, such as a second address.
    mail: ({ subject, ...letter }) => mail({ ...letter, subject: subject.replace(/\s+/g, ' ') }),
    ...(services && { services }),
    now,
    report,
  }
  // Copies the getters themselves. A spread would copy their current values.
  return Object.defineProperties(facts.current, Object.getOwnPropertyDescriptors(members)) as Shop
}
