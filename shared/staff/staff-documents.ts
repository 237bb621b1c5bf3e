/*
 * Shared steps for the staff commands: identify who acts, refuse what a role or setting forbids,
 * tidy the input and append a row to `state.staffDocuments`. Every refusal goes through `fail`,
 * which ends the command, so callers run their checks before they change the state. A command that
 * ends a task vets it with `optionalTask`, then calls `writeDocument` and lastly `finishTask`,
 * which itself checks neither rights nor shop.
 */
import { DEPLOYMENT_OWNER } from '../access/owner-key.ts'
import { fail } from '../core/errors.ts'
import { proofPhotos } from '../core/photos.ts'
import { editRow } from '../core/row-index.ts'
import { assertId, findById, optionalText } from '../core/validate.ts'
import { runsShop } from '../schemas/role-rights.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { requireAnyStore } from '../state/require-row.ts'
import type { StaffConfig } from './config.ts'
import type { Author, StaffDocument, Task } from './rows.ts'

/** Checks that all staff documents share: author, shop, proof photos and task. */

const MAX_PHOTOS = 20
const MAX_TEXT_LENGTH = 1000

/**
 * Maps each on/off setting to its own name and the others to `never`, then reads out the union. A
 * misspelt name, or a list such as `transferRoutes`, therefore doesn't compile as a flag.
 */
type Flag = { [Key in keyof StaffConfig]: StaffConfig[Key] extends boolean ? Key : never }[keyof StaffConfig]

/**
 * The deployment owner needs no row in `state.staff` and gets a fixed name and role. Everyone else
 * needs a row, and a row without an `active` field counts as active, since only an exact `false`
 * blocks it.
 */
export function requireAuthor(state: State, { actor }: Command): Author {
  if (actor === DEPLOYMENT_OWNER) return { id: actor, name: 'Administrator', role: 'owner' }
  const member = findById(state.staff, actor)
  if (!member || member.active === false) fail('STAFF_PROFILE_REQUIRED', 'An active staff profile is required')
  return { id: member.id, name: member.name, role: member.role }
}

/**
 * Goes by the role that `requireAuthor` returns and takes no shop into account, unlike
 * `canManageStore` for transfers.
 */
export function requireManager(state: State, command: Command): Author {
  const author = requireAuthor(state, command)
  return runsShop(author.role) ? author : fail('STAFF_MANAGER_REQUIRED', 'Manager access required')
}

/**
 * Anything but an exact `true` counts as switched off, a missing setting included.
 */
export function requireFeature({ staffConfig }: State, flag: Flag): void {
  if (staffConfig[flag] !== true) fail('STAFF_FEATURE_DISABLED', 'This staff feature is disabled for this store')
}

/**
 * Text made of spaces ends up as an empty string, so callers can test for a required text with
 * `!reason`.
 */
export const trimmedText = (value: unknown, path: string, max = MAX_TEXT_LENGTH): string =>
  optionalText(value, path, { max }).trim()

/** The id in the command's data, or else that of the command. Fails if a row has it already. */
export function newId(rows: ReadonlyArray<{ id: string }>, { id, data }: Command): string {
  // Just `undefined` and `null` fall back to the command's id. An empty string goes on to
  // `assertId`.
  const newRowId = data.id === undefined || data.id === null ? id : assertId(data.id, 'data.id')
  if (findById(rows, newRowId)) fail('STAFF_DOCUMENT_EXISTS', 'This document has already been submitted')
  return newRowId
}

export function parseProofPhotos(value: unknown, path: string, { required = false } = {}): string[] {
  const photos = proofPhotos(value, path, MAX_PHOTOS)
  if (required && !photos.length) fail('PHOTO_REQUIRED', 'Take at least one proof photo')
  return photos
}

// ---------- tasks ----------

export const assigneeOf = ({ assigneeId, assignedTo }: Pick<Task, 'assigneeId' | 'assignedTo'>): string | null =>
  assigneeId || assignedTo || null

export const isTaskOver = ({ status }: Pick<Task, 'status'>): boolean =>
  status === 'completed' || status === 'cancelled'

/** The open task that a document completes, or null if it names none. Fails if the author may not complete it. */
export function optionalTask(state: State, value: unknown, storeId: string, author: Author): Task | null {
  if (value === undefined || value === null || value === '') return null
  const task = findById(state.tasks, assertId(value, 'taskId'))
  if (!task || isTaskOver(task)) return fail('TASK_UNAVAILABLE', 'This task is no longer open')
  // A task without a shop can be completed from whichever shop reports it.
  if (task.storeId && task.storeId !== storeId) fail('TASK_STORE_MISMATCH', 'Task belongs to another store')
  const assignee = assigneeOf(task)
  // Unassigned tasks are open to all staff. One assigned to `ana` is refused to `budi`, unless his
  // role runs a shop.
  if (assignee && assignee !== author.id && !runsShop(author.role)) {
    fail('TASK_OTHER_STAFF', 'This task is assigned to another colleague')
  }
  return task
}

export function finishTask(state: State, { at, actor }: Command, id: string): void {
  const task = findById(state.tasks, id)
  if (!task) return
  Object.assign(editRow(state.tasks, task), { status: 'completed', completedAt: at, updatedAt: at, completedBy: actor })
}

// ---------- documents ----------

type DocumentOfType<Type extends StaffDocument['type']> = Extract<StaffDocument, { type: Type }>
/**
 * What callers pass for a document of one type. The optional fields get their defaults in
 * `writeDocument`.
 */
type DocumentFields<Type extends StaffDocument['type']> = Pick<
  DocumentOfType<Type>,
  'id' | 'type' | 'storeId' | 'data'
> &
  Partial<Pick<DocumentOfType<Type>, 'status' | 'lines' | 'photos' | 'note' | 'taskId' | 'stockApplied'>>

/**
 * Doesn't check that the id is free, so callers must do that first, with `newId` or a lookup of
 * their own.
 */
export function writeDocument<Type extends StaffDocument['type']>(
  state: State,
  command: Command,
  fields: DocumentFields<Type>,
): DocumentOfType<Type> {
  const { id, type, status = 'submitted', storeId, data } = fields
  const { lines = [], photos = [], note = '', taskId = null, stockApplied = false } = fields
  const author = requireAuthor(state, command)
  const store = requireAnyStore(state, storeId)
  // The shop's name and the author are stored with the document, so it can be read without looking
  // them up. The cast turns off checking here: the compiler won't report a field that is missing
  // or wrong.
  const document = {
    id,
    type,
    status,
    storeId,
    storeName: store.name,
    actor: author.id,
    author,
    deviceId: command.deviceId,
    createdAt: command.at,
    submittedAt: command.at,
    lines,
    photos,
    note,
    taskId,
    data,
    review: null,
    stockApplied,
  } as unknown as DocumentOfType<Type>
  state.staffDocuments.push(document)
  return document
}
