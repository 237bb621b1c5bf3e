/*
 * Holds the checks and writers that staff papers share. The checks turn raw command values into an
 * author, a store, an id, photos or a task, and call fail when a rule is broken. Only finishTask
 * and writeDocument change the state, so a caller should run its checks first and write last. Who
 * may act on a task rests on authorOf for the person and runsShop for the exception made for
 * managers.
 */
import { DEPLOYMENT_OWNER } from '../access/owner-key.ts'
import { fail } from '../core/errors.ts'
import { proofPhotos } from '../core/photos.ts'
import { editRow } from '../core/row-index.ts'
import { assertId, findById, optionalText } from '../core/validate.ts'
import { runsShop } from '../schemas/role-rights.ts'
import type { Store } from '../schemas/stores.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { StaffConfig } from './config.ts'
import type { Author, StaffDocument, Task } from './rows.ts'

/** What every paper of the staff is judged by: who writes it, for which shop, with which proof and for which task. */

const MAX_PHOTOS = 20
/**
 * The default limit for staffText, which a caller can replace for shorter fields.
 */
const MAX_TEXT = 1000

/**
 * Maps each boolean setting to its own name and the others to never, which drops out of the union.
 * Naming a numeric or text setting as a feature is therefore a type error.
 */
type Flag = { [Key in keyof StaffConfig]: StaffConfig[Key] extends boolean ? Key : never }[keyof StaffConfig]

export function authorOf(state: State, { actor }: Command): Author {
  // The deployment owner is answered before the staff lookup, so this actor needs no staff row.
  if (actor === DEPLOYMENT_OWNER) return { id: actor, name: 'Administrator', role: 'owner' }
  const member = findById(state.staff, actor)
  // Only an explicit false makes a member inactive. A row without the field still counts as
  // active.
  if (!member || member.active === false) fail('STAFF_PROFILE_REQUIRED', 'An active staff profile is required')
  return { id: member.id, name: member.name, role: member.role }
}

export function managerOf(state: State, command: Command): Author {
  const author = authorOf(state, command)
  return runsShop(author.role) ? author : fail('STAFF_MANAGER_REQUIRED', 'Manager access required')
}

/**
 * Inactive stores are refused unless the caller sets closed, as writeDocument does.
 */
export function staffStore(state: State, value: unknown, { closed = false } = {}): Store {
  const store = findById(state.stores, assertId(value, 'storeId'))
  return store && (closed || store.active !== false) ? store : fail('UNKNOWN_STORE', 'Unknown or inactive store')
}

export function requireFeature({ staffConfig }: State, flag: Flag): void {
  // Only true switches a feature on, so a missing setting counts as disabled.
  if (staffConfig[flag] !== true) fail('STAFF_FEATURE_DISABLED', 'This staff feature is disabled for this store')
}

export const staffText = (value: unknown, path: string, max = MAX_TEXT): string =>
  optionalText(value, path, { max }).trim()

/** The id that a new row gets: one of its own, else that of its command. */
export function newId(rows: ReadonlyArray<{ id: string }>, { id, data }: Command): string {
  const own = data.id === undefined || data.id === null ? id : assertId(data.id, 'data.id')
  // Sending the same id twice is refused here, which keeps a repeated command from storing its
  // paper again.
  if (findById(rows, own)) fail('STAFF_DOCUMENT_EXISTS', 'This document has already been submitted')
  return own
}

export function staffPhotos(value: unknown, path: string, { required = false } = {}): string[] {
  const photos = proofPhotos(value, path, MAX_PHOTOS)
  if (required && !photos.length) fail('PHOTO_REQUIRED', 'Take at least one proof photo')
  return photos
}

// ---------- tasks ----------

export const assigneeOf = ({ assigneeId, assignedTo }: Pick<Task, 'assigneeId' | 'assignedTo'>): string | null =>
  assigneeId || assignedTo || null

export const isTaskOver = ({ status }: Pick<Task, 'status'>): boolean =>
  status === 'completed' || status === 'cancelled'

/** The open task that a paper answers, if its author may. */
export function answeredTask(state: State, value: unknown, storeId: string, author: Author): Task | null {
  // No task is a normal case and gives null, while an id that is unknown, completed or cancelled
  // is refused.
  if (value === undefined || value === null || value === '') return null
  const task = findById(state.tasks, assertId(value, 'taskId'))
  if (!task || isTaskOver(task)) return fail('TASK_UNAVAILABLE', 'This task is no longer open')
  // A task without a store may be answered from any store.
  if (task.storeId && task.storeId !== storeId) fail('TASK_STORE_MISMATCH', 'Task belongs to another store')
  const assignee = assigneeOf(task)
  // An unassigned task is open to every author, and whoever runs the shop may answer a
  // colleague's.
  if (assignee && assignee !== author.id && !runsShop(author.role)) {
    fail('TASK_OTHER_STAFF', 'This task is assigned to another colleague')
  }
  return task
}

/**
 * A missing task is ignored. The status isn't checked, so finishing a task twice replaces its
 * completion time and person.
 */
export function finishTask(state: State, { at, actor }: Command, id: string): void {
  const task = findById(state.tasks, id)
  if (!task) return
  Object.assign(editRow(state.tasks, task), { status: 'completed', completedAt: at, updatedAt: at, completedBy: actor })
}

// ---------- documents ----------

type Written<Type extends StaffDocument['type']> = Extract<StaffDocument, { type: Type }>
/**
 * The id, type, store and data must come from the caller. The other fields have defaults in
 * writeDocument, which apply to undefined but not to null.
 */
type Own<Type extends StaffDocument['type']> = Pick<Written<Type>, 'id' | 'type' | 'storeId' | 'data'> &
  Partial<Pick<Written<Type>, 'status' | 'lines' | 'photos' | 'note' | 'taskId' | 'stockApplied'>>

/**
 * Doesn't look for a duplicate id, so the caller must get the id from newId first.
 */
export function writeDocument<Type extends StaffDocument['type']>(
  state: State,
  command: Command,
  own: Own<Type>,
): Written<Type> {
  const { id, type, status = 'submitted', storeId, data } = own
  const { lines = [], photos = [], note = '', taskId = null, stockApplied = false } = own
  const author = authorOf(state, command)
  const store = staffStore(state, storeId, { closed: true })
  // The store name and the author's name and role are copied in, so the paper keeps them as they
  // were when it was written.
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
  } as unknown as Written<Type>
  state.staffDocuments.push(document)
  return document
}
