import { randomUUID } from 'node:crypto'
import { roleList } from '../shared/access/roles.ts'
import { applyWithCatalog, buildCatalogSnapshot, freezesPrices, pricingState } from '../shared/catalogue/snapshot.ts'
import { rowById } from '../shared/core/row-index.ts'
import { applyCommand, growState, replayCommand } from '../shared/engine/apply.ts'
import { createState } from '../shared/engine/state.ts'
import type { ClientCommand, Command } from '../shared/state/command.ts'
import { growthOf, workingCopy } from '../shared/state/copies.ts'
import { HISTORY_DAYS } from '../shared/state/lists.ts'
import type { State } from '../shared/state/model.ts'
import { changesCatalog, mergedVersion } from '../shared/wire/catalogue-changes.ts'
import { leavesNoTrace } from '../shared/wire/passing.ts'
import { type Routes, textOf } from './call.ts'
import { type Catalogue, type Catalogues, createCatalogues } from './catalogues.ts'
import { LEAVE_OUT, OwnerError } from './file/file-fault.ts'
import type { Figures, Memory, Store } from './file/store.ts'
import { type Journal, memoryJournal } from './journal.ts'
import type { SendMail } from './mail.ts'
import type { Provider } from './provider.ts'
import type {
  Address,
  Device,
  Invitation,
  JournalRow,
  LoggedRefusal,
  Password,
  Secret,
  TwoFactor,
  TwoFactorPolicy,
} from './records.ts'
import { stepByStep } from './steps.ts'
import { hasPhotos, type Photos, referToPhotos, withReferences } from './subjects/media.ts'

/** The shop server's whole memory. Every change of it is a row of the journal, so a restart makes it again. */
export interface Shop {
  journal: Journal
  /** Where it stands, but for a shop that lives as long as this program. */
  store?: Store
  now(): number
  report(failure: unknown): void
  id: string
  state: State
  /** Takes back what the last command added to the history, until it is written down. */
  takeBack(): void
  /** Device of each accepted command, so that one sent twice counts once. */
  accepted: Pick<Map<string, string>, 'get' | 'has'>
  refusals: Map<string, LoggedRefusal>
  /** Refused since the start without a trace: the other tills of its room needn't wait for it. */
  lapsed: Set<string>
  /** By the id of the command that made them. */
  catalogues: Catalogues
  catalogVersion: string
  devices: Map<string, Device>
  prefixes: Map<string, string>
  secrets: Map<string, Secret>
  passwords: Map<string, Password>
  addresses: Map<string, Address>
  twoFactors: Map<string, TwoFactor>
  policy: TwoFactorPolicy
  invitations: Map<string, Invitation>
  /** What subjects keep for themselves: rows by id, by the name of their list. */
  lists: Map<string, Map<string, object>>
  /** When each sign-in was last used, since the start. */
  lastSeen: Map<string, number>
  mail: SendMail
  outside?: Outside
  photos: Photos
  /** How many days of receipts devices hold. */
  historyDays: number
  /** Rows that a device can see in the state it gets. */
  changes: number
  /** The sign-in that sent a change, by its number, where that device shows it already. */
  makers: Map<number, string>
  /** The sums of what left the tills, as they stood when the shop was opened. */
  figuresBefore?: Figures
  /** Reads some at a time what figures of years are found by: whoever asks for them waits, and no till does. */
  readAhead?: () => Promise<void>
  /** A journal put back from a copy counts the same changes again: this tells them from those it lost. */
  lastCommand: string
}

/** What lies outside this system and answers it: whoever starts the server hands it over. */
export interface Outside {
  provider(shop: Shop): Provider
  /** The card that stands on these photos, as a service transcribes it. */
  readMenu(pages: ReadonlyArray<{ bytes: number }>): object
  /** What it asks of the shop, or shows people. */
  routes(shop: Shop): Routes
}

/** All that happened to a shop before it has a database, and where that is told. */
export interface Past {
  name: string
  rows: Iterable<JournalRow>
}

export interface ShopOptions {
  /** For a shop that lives as long as this program. */
  journal?: Journal
  /** Opens the database of one that stays. */
  open?: () => Store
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

const FIRST_CATALOGUE = 'start'

function freezeCatalogue(shop: Shop, version: string): void {
  shop.catalogues.add(version, { snapshot: buildCatalogSnapshot(shop.state), caps: roleList(shop.state) })
  shop.catalogVersion = version
}

const versionOf = ({ catalogVersion }: ClientCommand) => textOf(catalogVersion).replace(/^(command|shop):/, '')

/** A till names the catalogue after its own change `command:<id>`, until the server's name for it arrives. */
export const catalogueOf = (shop: Shop, command: ClientCommand): Catalogue | undefined =>
  freezesPrices(command.type) ? shop.catalogues.get(versionOf(command)) : undefined

/**
 * Keeps the catalogue after a change of it. Where others changed it too since its till last heard of them, that till sells at
 * prices that the shop never had: the change names these, and the shop's own get another name.
 */
function catalogueChanged(shop: Shop, before: State, command: ClientCommand): void {
  const base = versionOf(command)
  const isMerged = base !== '' && base !== shop.catalogVersion
  const seen = isMerged && shop.catalogues.get(base)
  if (seen) {
    try {
      // The log of a shop that grows in place names the command already.
      const priced = { ...pricingState(before, seen.snapshot), audit: [] }
      const snapshot = buildCatalogSnapshot(applyWithCatalog(priced, command, null, applyCommand))
      shop.catalogues.add(command.id, { snapshot, caps: seen.caps })
    } catch {
      // What was sold since is refused, and goes again where it costs the same today.
    }
  }
  freezeCatalogue(shop, isMerged ? mergedVersion(command) : command.id)
}

/** The state with one command more; it raises the engine's refusal. */
export function applied(shop: Shop, command: ClientCommand, apply = growState): State {
  // What an earlier one added counts only once it was written down.
  shop.takeBack()
  shop.takeBack = growthOf(shop.state)
  try {
    return applyWithCatalog(shop.state, command, catalogueOf(shop, command)?.snapshot, apply)
  } catch (error) {
    shop.takeBack()
    throw error
  }
}

/** Keeps one member of a map, or drops it. */
function put<T>(rows: Map<string, T>, id: string, row: T | null): void {
  if (row === null) rows.delete(id)
  else rows.set(id, row)
}

/** What the shop is after a row, with the state that a command makes. */
function take(shop: Shop, row: JournalRow, stateAfter: (command: ClientCommand) => State): void {
  if (row.kind === 'damaged') throw new Error('it can no longer be read')
  if (row.kind === 'shop') shop.id = row.id
  // Earlier versions kept the others too.
  if (row.kind === 'refused' && !leavesNoTrace(row.row, row.row.code)) shop.refusals.set(row.row.commandId, row.row)
  if (row.kind === 'prefix') shop.prefixes.set(row.prefix, row.deviceId)
  if (row.kind === 'device') shop.devices.set(row.device.id, row.device)
  if (row.kind === 'password') shop.passwords.set(row.staffId, row)
  if (row.kind === 'secret') put(shop.secrets, row.name, row.secret)
  if (row.kind === 'address') shop.addresses.set(row.staffId, row)
  if (row.kind === 'twoFactor') put(shop.twoFactors, row.staffId, row.twoFactor)
  if (row.kind === 'policy') shop.policy = row.policy
  if (row.kind === 'invitation') put(shop.invitations, row.staffId, row.invitation)
  if (row.kind === 'row') {
    const list = shop.lists.get(row.list) ?? new Map<string, object>()
    shop.lists.set(row.list, list)
    put(list, row.id, row.row)
  }
  if (row.kind === 'command') {
    const { command } = row
    const before = shop.state
    shop.state = stateAfter(command)
    shop.takeBack = () => undefined
    shop.lastCommand = command.id
    const text = JSON.stringify(command.data)
    if (hasPhotos(text)) {
      // A till sends an item back with the reference of its photo: the photo itself must stay.
      withReferences(shop.photos, text)
      referToPhotos(shop.photos, before, shop.state)
    }
    if (changesCatalog(command) || command.entity === 'roles') catalogueChanged(shop, before, command)
  }
  if (row.kind === 'command' || row.kind === 'device' || row.kind === 'prefix') shop.changes += 1
}

/** Leaves to the database what happened months ago, and tells it the sums of that. */
export function tidy(shop: Shop, figures?: () => Figures): void {
  const { store, state } = shop
  if (!store) return
  const last = Date.parse(state.audit.at(-1)?.at ?? '') || 0
  shop.takeBack()
  const next = store.putAway(state, Math.min(last, shop.now()))
  if (next !== state) Object.assign(shop, { state: next, takeBack: () => undefined })
  if (figures) store.keepFigures(figures())
}

/** Whatever changes the shop is a row of its journal, which is written before anybody is told. */
export function keep(shop: Shop, row: JournalRow, state?: State): void {
  try {
    shop.journal.append(row)
  } catch (error) {
    // Sent again, a command that is in no journal must not pass for one that was taken.
    shop.takeBack()
    throw error
  }
  take(shop, row, (command) => state ?? applied(shop, command))
}

/** A change that the server itself makes of the shop's data. */
export function write(shop: Shop, entity: string, data: Command['data']): void {
  const at = new Date(shop.now()).toISOString()
  const command = { id: randomUUID(), type: 'entity.upsert', entity, data, actor: 'owner', deviceId: 'server', at }
  keep(shop, { kind: 'command', command }, applied(shop, command))
}

/** Rows after which a shop that is made from years of them leaves the old ones to its database. */
const SOME_LINES = 20_000

/** Makes the shop from a journal. It never starts with less than that held, unless somebody says so. */
function readJournal(shop: Shop, { name, rows }: Past, leaveOutDamaged: boolean): void {
  const { store, report } = shop
  // What is refused halfway must leave nothing behind, where the shop goes on without it.
  const apply = leaveOutDamaged ? growState : replayCommand
  shop.state = workingCopy(shop.state)
  let line = 0
  for (const row of rows) {
    line += 1
    if (line % SOME_LINES === 0) tidy(shop)
    try {
      take(shop, row, (command) => applied(shop, command, apply))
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

const MOST_NAMED = 20

/** Tells of damage before somebody meets it. */
export async function checkStore({ store, report }: Shop): Promise<void> {
  const found = (await store?.damaged()) ?? []
  if (!found.length) return
  report(
    `${store?.name} is damaged: ${found.slice(0, MOST_NAMED).join('; ')}. Its disk may be failing: stop this server, ` +
      `copy the folder of that file elsewhere, and repair it: npm start -- ${LEAVE_OUT}`,
  )
}

function remember(shop: Shop, { catalogues, ...memory }: Memory, facts: Iterable<JournalRow>): void {
  for (const row of facts) take(shop, row, () => shop.state)
  shop.catalogues = createCatalogues(catalogues)
  shop.catalogVersion = catalogues.at(-1)?.version ?? FIRST_CATALOGUE
  Object.assign(shop, memory)
}

/** Reads the shop as it was written last, or makes a new one. */
function openFrom(shop: Shop, { from, leaveOutDamaged = false }: ShopOptions): void {
  const { store, journal } = shop
  store?.follow(() => {
    // What was tried and never kept is no part of it.
    shop.takeBack()
    return { ...shop, catalogues: shop.catalogues.rows }
  })
  const found = store?.read()
  if (found) {
    remember(shop, found.memory, found.facts)
    if (found.figures) shop.figuresBefore = found.figures
  } else {
    freezeCatalogue(shop, FIRST_CATALOGUE)
    readJournal(shop, from ?? { name: 'the journal', rows: store ? [] : journal.rows }, leaveOutDamaged)
  }
  if (!shop.id) keep(shop, { kind: 'shop', id: randomUUID() })
  journal.flush()
}

const tell = (failure: unknown) => console.error(failure instanceof OwnerError ? failure.message : failure)

export function openShop(options: ShopOptions): Shop {
  const { mail, outside, firstState = createState, now = Date.now, report = tell } = options
  const store = options.open?.()
  const journal = store ?? options.journal ?? memoryJournal()
  const shop: Shop = {
    journal,
    mail,
    now,
    report,
    id: '',
    state: firstState(),
    takeBack: () => undefined,
    ...(store && { store }),
    ...(outside && { outside }),
    accepted: {
      get: (id) => rowById(shop.state.audit, id)?.deviceId,
      has: (id) => rowById(shop.state.audit, id) !== undefined,
    },
    refusals: new Map(),
    lapsed: new Set(),
    catalogues: createCatalogues(),
    catalogVersion: FIRST_CATALOGUE,
    devices: new Map(),
    prefixes: new Map(),
    secrets: new Map(),
    passwords: new Map(),
    addresses: new Map(),
    twoFactors: new Map(),
    policy: 'off',
    invitations: new Map(),
    lists: new Map(),
    lastSeen: new Map(),
    photos: store?.photos ?? new Map(),
    historyDays: options.historyDays ?? HISTORY_DAYS,
    changes: 0,
    makers: new Map(),
    lastCommand: '',
  }
  try {
    openFrom(shop, options)
  } catch (error) {
    store?.close()
    throw error
  }
  if (store) {
    let ahead: Promise<void> | undefined
    shop.readAhead = () => {
      ahead ??= stepByStep(shop.catalogues.readAhead()).then(store.readAhead).catch(report)
      return ahead
    }
  }
  return shop
}
