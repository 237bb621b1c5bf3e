import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'
import { fail } from '../core/errors.ts'
import { editRow } from '../core/row-index.ts'
import {
  allowKeys,
  assertArray,
  assertBoolean,
  assertEnum,
  assertId,
  assertString,
  assertUnique,
  findById,
  type PlainObject,
} from '../core/validate.ts'
import { runsShop } from '../schemas/role-rights.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import {
  answeredTask,
  assigneeOf,
  authorOf,
  finishTask,
  isTaskOver,
  managerOf,
  newId,
  requireFeature,
  staffPhotos,
  staffStore,
  staffText,
  writeDocument,
} from './declaring.ts'
import { type LineInput, staffLines } from './lines.ts'
import type { Author, CountSession, Task } from './rows.ts'

/** Counting the shelves: a manager opens a session, and whoever has a hand free counts into it. */

const SESSION_KEYS = [
  'id',
  'storeId',
  'title',
  'scope',
  'recount',
  'excludeStaffId',
  'assigneeId',
  'note',
  'mode',
] as const
const COUNT_KEYS = ['id', 'storeId', 'lines', 'sessionId', 'taskId', 'area', 'note', 'photos'] as const
const MAX_SCOPE = 1000
const MAX_AREA = 120

/** Tells a member apart without naming them. */
export const staffExclusionHash = (sessionId: string, staffId: string): string =>
  bytesToHex(sha256(utf8ToBytes(`${sessionId}:${staffId}`)))

/** Whether somebody counted first, and must not count again. */
export function isCountExcluded(session: Pick<CountSession, 'id' | 'excludeProfileHash'>, staffId: string): boolean {
  return Boolean(session.excludeProfileHash) && session.excludeProfileHash === staffExclusionHash(session.id, staffId)
}

function scopeOf(state: State, value: unknown): CountSession['scope'] {
  const scope = allowKeys(value ?? {}, ['itemIds', 'categoryIds'], 'scope')
  const rowsOf = { itemIds: state.items, categoryIds: state.categories }
  for (const key of ['itemIds', 'categoryIds'] as const) {
    if (!scope[key]) continue
    const ids = assertUnique(assertArray(scope[key], `scope.${key}`, { max: MAX_SCOPE }), key)
    for (const id of ids) {
      if (!findById<{ id: string }>(rowsOf[key], assertId(id, key))) {
        fail('UNKNOWN_SCOPE', 'Unknown item or category in count scope')
      }
    }
  }
  return scope as CountSession['scope']
}

function memberId(state: State, value: unknown, path: string, missing: string): string | null {
  if (value === undefined || value === null || value === '') return null
  return findById(state.staff, assertId(value, path))?.id ?? fail('UNKNOWN_STAFF', missing)
}

interface CountOpening {
  id?: string
  storeId: string
  title: string
  scope?: CountSession['scope'] | null
  recount?: boolean | null
  excludeStaffId?: string | null
  assigneeId?: string | null
  note?: string | null
  mode?: 'partial' | 'full' | null
}

export function openCountSession(state: State, command: Command<CountOpening>): void {
  const data = allowKeys(command.data, SESSION_KEYS, 'data')
  managerOf(state, command)
  const storeId = staffStore(state, data.storeId).id
  const mode = data.mode == null ? undefined : assertEnum(data.mode, ['partial', 'full'], 'mode')
  const id = newId(state.staffSessions, command)
  const scope = scopeOf(state, data.scope)
  const recount = data.recount != null && assertBoolean(data.recount, 'recount')
  requireFeature(state, 'inventoryEnabled')
  if (recount) requireFeature(state, 'recountEnabled')
  if (data.excludeStaffId && !recount) fail('RECOUNT_REQUIRED', 'Only a recount can exclude the original counter')
  const excluded = memberId(state, data.excludeStaffId, 'excludeStaffId', 'Unknown original counter')
  const assigneeId = memberId(state, data.assigneeId, 'assigneeId', 'Unknown task assignee')
  if (excluded && excluded === assigneeId) {
    fail('RECOUNT_OTHER_STAFF', 'Assign the recount to someone other than the original counter')
  }
  if (findById(state.tasks, id)) fail('TASK_EXISTS', 'A task with this session id already exists')
  const title = assertString(data.title, 'title', { min: 1 })
  const note = staffText(data.note, 'note')
  const { at: createdAt, actor } = command
  state.staffSessions.push({
    id,
    storeId,
    title,
    scope,
    recount,
    excludeProfileHash: excluded ? staffExclusionHash(id, excluded) : null,
    assigneeId,
    taskId: id,
    status: 'open',
    note,
    createdAt,
    actor,
    ...(mode && { mode }),
  })
  state.tasks.push({
    id,
    type: recount ? 'recount' : 'inventory',
    storeId,
    title,
    description: note,
    refId: id,
    assigneeId,
    assignedTo: assigneeId,
    status: 'pending',
    createdAt,
  })
}

const taskOf = ({ tasks }: Pick<State, 'tasks'>, { id, taskId }: CountSession): Task | undefined =>
  findById(tasks, taskId || id)

/** Who is to count; nobody in particular where the whole team may. */
export function sessionAssignee(state: Pick<State, 'tasks'>, session: CountSession): string | null {
  return session.assigneeId || assigneeOf(taskOf(state, session) ?? {})
}

function sessionFor(state: State, { sessionId }: PlainObject, storeId: string, author: Author): CountSession | null {
  if (sessionId == null) {
    requireFeature(state, 'freeCountEnabled')
    return null
  }
  const session = findById(state.staffSessions, assertId(sessionId, 'sessionId'))
  if (session?.status !== 'open' || session.storeId !== storeId) {
    return fail('COUNT_SESSION_UNAVAILABLE', 'Count session is closed or belongs to another store')
  }
  if (session.recount) requireFeature(state, 'recountEnabled')
  if (session.recount && isCountExcluded(session, author.id)) {
    fail('RECOUNT_OTHER_STAFF', 'Another person must do this recount')
  }
  const assignee = sessionAssignee(state, session)
  if (assignee && assignee !== author.id && !runsShop(author.role)) {
    fail('TASK_OTHER_STAFF', 'This count is assigned to another colleague')
  }
  return session
}

interface CountReport {
  id?: string
  storeId: string
  lines: LineInput[]
  sessionId?: string | null
  taskId?: string | null
  area?: string | null
  note?: string | null
  photos?: string[]
}

export function submitCount(state: State, command: Command<CountReport>): void {
  const data = allowKeys(command.data, COUNT_KEYS, 'data')
  requireFeature(state, 'inventoryEnabled')
  const storeId = staffStore(state, data.storeId).id
  const author = authorOf(state, command)
  const session = sessionFor(state, data, storeId, author)
  const lines = staffLines(state, command, { zero: true, ...(session && { scope: session.scope }) })
  const own = session && taskOf(state, session)
  const other = data.taskId === own?.id ? null : answeredTask(state, data.taskId, storeId, author)
  const { id } = writeDocument<'inventory_count'>(state, command, {
    id: newId(state.staffDocuments, command),
    type: 'inventory_count',
    storeId,
    lines,
    photos: staffPhotos(data.photos, 'photos'),
    note: staffText(data.note, 'note'),
    taskId: other?.id ?? own?.id ?? null,
    data: {
      sessionId: session?.id ?? null,
      area: staffText(data.area, 'area', MAX_AREA),
      recount: session?.recount ?? false,
    },
  })
  if (session) {
    const counted = editRow(state.staffSessions, session)
    counted.documentIds = [...(counted.documentIds ?? []), id]
    counted.lastCountAt = command.at
    if (own && !isTaskOver(own)) finishTask(state, command, own.id)
  }
  if (other) finishTask(state, command, other.id)
}
