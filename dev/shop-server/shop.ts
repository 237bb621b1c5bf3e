import { randomUUID } from 'node:crypto'
import { roleList } from '../../shared/access/roles.ts'
import { applyWithCatalog, buildCatalogSnapshot, freezesPrices } from '../../shared/catalogue/snapshot.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { growState, replayCommand } from '../../shared/engine/apply.ts'
import { createState } from '../../shared/engine/state.ts'
import type { ClientCommand, Command } from '../../shared/state/command.ts'
import { growthOf, workingCopy } from '../../shared/state/copies.ts'
import { HISTORY_DAYS } from '../../shared/state/lists.ts'
import type { State } from '../../shared/state/model.ts'
import { changesCatalog } from '../../web/device/enqueue.ts'
import { stepByStep } from '../../web/device/steps.ts'
import type { SendMail } from '../mail.ts'
import { textOf } from './call.ts'
import { type Catalogue, type Catalogues, createCatalogues } from './catalogues.ts'
import type { FileJournal, Journal, Mark } from './journal.ts'
import type { Grants, KeptState, Memory } from './kept-state.ts'
import { hasPhotos, type Photos, referToPhotos, withReferences } from './media.ts'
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
import { DamagedCopy } from './row-file.ts'

/** The shop server's whole memory. Every change of it is a row of the journal, so a restart makes it again. */
export interface Shop {
  journal: Journal & Partial<FileJournal>
  now(): number
  report(failure: unknown): void
  id: string
  state: State
  /** Takes back what the last command added to the history, until it is written down. */
  takeBack(): void
  /** Device of each accepted command, so that one sent twice counts once. */
  accepted: Pick<Map<string, string>, 'get' | 'has'>
  /** The rows of the journal but the commands, which the state tells: the last one about each thing. */
  rows: Map<string, JournalRow>
  refusals: Map<string, LoggedRefusal>
  /** By the id of the command that made them. */
  catalogues: Catalogues
  catalogVersion: string
  devices: Map<string, Device>
  prefixes: Map<string, string>
  secrets: Map<string, Secret>
  grants: Grants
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
  photos: Photos
  /** How many days of receipts devices hold. */
  historyDays: number
  /** Rows that a device can see in the state it gets. */
  changes: number
  /** The sign-in that sent a change, by its number, where that device shows it already. */
  makers: Map<number, string>
  /** Rows since the state was last kept beside the journal. */
  sinceKept: number
  /** What was kept last. */
  memory?: Memory
  /** What tills hold now, to be kept as well. */
  window?: () => Pick<Memory, 'held' | 'past' | 'isOlder'>
  /** Reads some at a time what figures of years are found by: whoever asks for them waits, and no till does. */
  readAhead?: () => Promise<void>
  /** Adds those figures up again after a change of the program. */
  renewFigures?: () => Promise<void>
  /** Keeps it again where more than so many rows came since. */
  keepState(most?: number): void
  /** A journal put back from a copy counts the same changes again: this tells them from those it lost. */
  lastCommand: string
}

export interface ShopOptions {
  journal: Journal & Partial<FileJournal>
  mail: SendMail
  /** What a new shop starts from; the same at every start, for the journal holds changes only. */
  firstState?: () => State
  now?: () => number
  historyDays?: number
  /** The state beside the journal, for a quick start. */
  kept?: KeptState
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

/** A till names the catalogue after its own change `command:<id>`, until the server's name for it arrives. */
export function catalogueOf(shop: Shop, { type, catalogVersion }: ClientCommand): Catalogue | undefined {
  return freezesPrices(type) ? shop.catalogues.get(textOf(catalogVersion).replace(/^(command|shop):/, '')) : undefined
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

/** What a row tells of, to forget what an earlier one did. */
function subjectOf(row: JournalRow): string {
  if (row.kind === 'row') return `row ${row.list} ${row.id}`
  if (row.kind === 'secret') return `secret ${row.name}`
  if (row.kind === 'refused') return `refused ${row.row.commandId}`
  if (row.kind === 'device') return `device ${row.device.id}`
  if (row.kind === 'prefix') return `prefix ${row.prefix}`
  return 'staffId' in row ? `${row.kind} ${row.staffId}` : row.kind
}

/** Whether a row tells that something is no more. */
function isGone(row: JournalRow): boolean {
  if (row.kind === 'row') return row.row === null
  if (row.kind === 'secret') return row.secret === null
  if (row.kind === 'twoFactor') return row.twoFactor === null
  return row.kind === 'invitation' && row.invitation === null
}

/** What the shop is after a row, with the state that a command makes. */
function take(shop: Shop, row: JournalRow, stateAfter: (command: ClientCommand) => State): void {
  if (row.kind === 'damaged') throw new Error('it can no longer be read')
  const grant = row.kind === 'secret' && row.secret?.kind === 'grant' ? row.secret : null
  if (row.kind !== 'command' && !grant) put(shop.rows, subjectOf(row), isGone(row) ? null : row)
  shop.sinceKept += 1
  if (row.kind === 'shop') shop.id = row.id
  if (row.kind === 'refused') shop.refusals.set(row.row.commandId, row.row)
  if (row.kind === 'prefix') shop.prefixes.set(row.prefix, row.deviceId)
  if (row.kind === 'device') shop.devices.set(row.device.id, row.device)
  if (row.kind === 'password') shop.passwords.set(row.staffId, row)
  if (row.kind === 'secret' && grant) shop.grants.set(row.name, grant)
  else if (row.kind === 'secret') put(shop.secrets, row.name, row.secret)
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
    if (changesCatalog(command) || command.entity === 'roles') freezeCatalogue(shop, command.id)
  }
  if (row.kind === 'command' || row.kind === 'device' || row.kind === 'prefix') shop.changes += 1
}

/** Leaves the memory what happened months ago. */
function putAway(shop: Shop, kept: KeptState | undefined): void {
  const last = Date.parse(shop.state.audit.at(-1)?.at ?? '') || 0
  const state = kept?.close(shop.state, Math.min(last, shop.now())) ?? shop.state
  if (state !== shop.state) Object.assign(shop, { state, takeBack: () => undefined })
}

/** Writes a row down before anything else knows of it. */
export function keep(shop: Shop, row: JournalRow, state?: State): void {
  try {
    shop.journal.append(row)
  } catch (error) {
    // The disk is full: what was not written down never happened.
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

/** How people go on after a fault of the journal. */
export const LEAVE_OUT = '--leave-out-damaged'
const UNTOUCHED = 'The shop has not started, and nothing was changed.'

/** Commands that a start after a crash may have to read again: seconds of work. */
export const MOST_SINCE_KEPT = 1_000
/** Lines after which a start that reads years puts away what is old. */
const SOME_LINES = 20_000

/** Makes the shop from its journal, or from a line of it on. It never starts with less than it held, unless somebody says so. */
function readJournal(shop: Shop, { kept, leaveOutDamaged = false }: ShopOptions, from?: Mark): void {
  const { journal, report } = shop
  const left: number[] = []
  // What is refused halfway must leave nothing behind, where the shop goes on without it.
  const apply = leaveOutDamaged || from ? growState : replayCommand
  if (!from) shop.state = workingCopy(shop.state)
  let line = from?.line ?? 0
  for (const row of (from && journal.after?.(from)) ?? journal.rows) {
    line += 1
    if (line % SOME_LINES === 0) putAway(shop, kept)
    try {
      take(shop, row, (command) => applied(shop, command, apply))
    } catch (error) {
      if (error instanceof DamagedCopy) throw error
      const command = row.kind === 'command' ? ` (${row.command.type} ${row.command.id})` : ''
      const fault = `Line ${line} of ${journal.name ?? 'the journal'}${command} is of no use: ${(error as Error).message}.`
      if (leaveOutDamaged) {
        report(fault)
        left.push(line)
        continue
      }
      throw new Error(
        `${fault} ${UNTOUCHED} Put back a copy of this file; or go on without ` +
          `what is damaged: npm start -- ${LEAVE_OUT}`,
      )
    }
  }
  if (left.length) report(`Left out ${left.length} lines. All that the journal held is in ${journal.leaveOut?.(left)}`)
}

const MOST_NAMED = 20

/** Tells of damage that hurts nobody yet: it would be met when the state beside the journal is lost too. */
export async function checkJournal({ journal, report }: Shop): Promise<void> {
  const lines = (await journal.damaged?.()) ?? []
  if (!lines.length) return
  report(
    `Damaged lines of ${journal.name}: ${lines.slice(0, MOST_NAMED).join(', ')}. The shop goes on, for what they did is ` +
      'kept beside this file. Its disk may be failing: copy the whole folder to another one.',
  )
}

/** All that a start would make of the journal. */
function memoryOf(shop: Shop): Memory {
  const { state, changes, lastCommand } = shop
  return {
    state,
    rows: [...shop.rows.values()],
    catalogues: shop.catalogues.rows,
    changes,
    lastCommand,
    ...shop.window?.(),
  }
}

function remember(shop: Shop, memory: Memory): void {
  const { state, rows, photos = [], catalogues, changes, lastCommand } = memory
  for (const row of rows) take(shop, row, () => shop.state)
  for (const { id, type, data } of photos) shop.photos.set(id, { type, bytes: Buffer.from(data, 'base64') })
  shop.catalogues = createCatalogues(catalogues)
  shop.catalogVersion = catalogues.at(-1)?.version ?? FIRST_CATALOGUE
  Object.assign(shop, { memory, state, changes, lastCommand, sinceKept: 0 })
}

/** Where the shop goes on in a journal that isn't as its state was kept with. */
function recovered({ journal, report }: Shop, lost: Mark): Mark {
  const mark = journal.recover?.(lost)
  if (!mark) {
    const what = `${journal.name} has lost lines: this shop wrote ${lost.line} of them, and the last isn't there.`
    throw new Error(
      `${what} ${UNTOUCHED} Put back the whole file; or go on with what this one holds: npm start -- ${LEAVE_OUT}`,
    )
  }
  report(`${journal.name} lacked lines. What they did was kept beside it, and the shop has all of it.`)
  return mark
}

/** Each came with a command. */
function findPhotos({ journal, photos }: Shop): void {
  for (const row of journal.rows) if (row.kind === 'command') withReferences(photos, JSON.stringify(row.command.data))
}

/** Makes the shop as it was: from the state kept beside its journal and what came since, or from the whole journal. */
function makeShop(shop: Shop, options: ShopOptions): void {
  const { journal } = shop
  const found = options.kept?.read()
  let mark = found && journal.holds?.(found.mark) ? found.mark : undefined
  if (found && !options.leaveOutDamaged) mark ??= recovered(shop, found.mark)
  if (found && mark) {
    if (found.lacksPhotos) findPhotos(shop)
    remember(shop, found.memory)
  } else {
    options.kept?.forget()
    freezeCatalogue(shop, FIRST_CATALOGUE)
  }
  readJournal(shop, options, mark)
}

/** What a damaged copy of its state can't tell, the journal does. */
export function madeAnew(options: ShopOptions, error: unknown): Shop {
  if (!(error instanceof DamagedCopy)) throw error
  const { report = console.error } = options
  report(`${error.message}, which may take some minutes.`)
  return madeShop(options)
}

export function openShop(options: ShopOptions): Shop {
  try {
    return madeShop(options)
  } catch (error) {
    return madeAnew(options, error)
  }
}

function madeShop(options: ShopOptions): Shop {
  const { journal, mail, firstState = createState, now = Date.now, report = console.error, kept } = options
  const shop: Shop = {
    ...{ journal, mail, now, report, id: '', state: firstState(), takeBack: () => undefined },
    accepted: {
      get: (id) => rowById(shop.state.audit, id)?.deviceId,
      has: (id) => rowById(shop.state.audit, id) !== undefined,
    },
    rows: new Map(),
    refusals: new Map(),
    catalogues: createCatalogues(),
    catalogVersion: FIRST_CATALOGUE,
    devices: new Map(),
    prefixes: new Map(),
    secrets: new Map(),
    grants: kept?.grants ?? new Map(),
    passwords: new Map(),
    addresses: new Map(),
    twoFactors: new Map(),
    policy: 'off',
    invitations: new Map(),
    lists: new Map(),
    lastSeen: new Map(),
    photos: kept?.photos ?? new Map(),
    historyDays: options.historyDays ?? HISTORY_DAYS,
    changes: 0,
    makers: new Map(),
    lastCommand: '',
    sinceKept: 0,
    keepState: () => undefined,
  }
  makeShop(shop, options)
  if (!shop.id) keep(shop, { kind: 'shop', id: randomUUID() })
  // A server that was killed may have left lines that a power cut would still undo.
  journal.flush()
  if (kept) {
    let ahead: Promise<void> | undefined
    shop.readAhead = () => {
      ahead ??= stepByStep(shop.catalogues.readAhead())
        .then(() => kept.readAhead())
        .catch(report)
      return ahead
    }
    shop.keepState = (most = 0) => {
      if (shop.sinceKept <= most) return
      shop.takeBack()
      try {
        // What is kept must never know of more than the journal does after a power cut.
        journal.flush()
        putAway(shop, kept)
        shop.memory = memoryOf(shop)
      } catch (error) {
        report(error)
        return
      }
      if (journal.mark) kept.write(shop.memory, journal.mark())
      shop.sinceKept = 0
    }
  }
  return shop
}
