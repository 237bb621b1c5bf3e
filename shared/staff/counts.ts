/*
 * Opens count sessions and records the counts made for them, or made freely. Opening a session
 * writes two rows under one id, the session and its task, and the two point at each other through
 * taskId and refId. A submitted count first resolves its session, because that decides who may
 * count and which scope the lines are parsed against. Only then is the document written, and after
 * it the session and tasks are updated. Nothing here closes a session, so it keeps taking counts
 * after its task is finished.
 */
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
import { requireOpenStore } from '../state/require-row.ts'
import { type LineInput, parseLines } from './lines.ts'
import type { Author, CountSession, Task } from './rows.ts'
import {
  assigneeOf,
  finishTask,
  isTaskOver,
  newId,
  optionalTask,
  parseProofPhotos,
  requireAuthor,
  requireFeature,
  requireManager,
  trimmedText,
  writeDocument,
} from './staff-documents.ts'

/** Stock counts by the staff: a manager opens a session, and several people may count for it. */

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
/**
 * A field added to CountReport needs its key here too, since allowKeys gets this list.
 */
const COUNT_KEYS = ['id', 'storeId', 'lines', 'sessionId', 'taskId', 'area', 'note', 'photos'] as const
/**
 * Applies to each list on its own, so a scope can name up to 1000 items and another 1000
 * categories.
 */
const MAX_SCOPE_IDS = 1000
const MAX_AREA_LENGTH = 120

/** Identifies a staff member without naming them. */
export const staffExclusionHash = (sessionId: string, staffId: string): string =>
  bytesToHex(sha256(utf8ToBytes(`${sessionId}:${staffId}`)))

/** True for the person who counted first, and may not do the recount. */
export function isCountExcluded(session: Pick<CountSession, 'id' | 'excludeProfileHash'>, staffId: string): boolean {
  // The hash covers the session id as well, so one person gets a different value in each session
  // and the match must be computed again. A session without an exclusion holds null and excludes
  // nobody.
  return Boolean(session.excludeProfileHash) && session.excludeProfileHash === staffExclusionHash(session.id, staffId)
}

/**
 * A missing or null scope becomes an empty object. Ids are looked up one by one, so a single
 * unknown item or category refuses the whole session.
 */
function parseScope(state: State, value: unknown): CountSession['scope'] {
  const scope = allowKeys(value ?? {}, ['itemIds', 'categoryIds'], 'scope')
  const rowsByKey = { itemIds: state.items, categoryIds: state.categories }
  for (const key of ['itemIds', 'categoryIds'] as const) {
    if (!scope[key]) continue
    const ids = assertUnique(assertArray(scope[key], `scope.${key}`, { max: MAX_SCOPE_IDS }), key)
    for (const id of ids) {
      if (!findById<{ id: string }>(rowsByKey[key], assertId(id, key))) {
        fail('UNKNOWN_SCOPE', 'Unknown item or category in count scope')
      }
    }
  }
  return scope as CountSession['scope']
}

/**
 * Undefined, null and the empty string mean that nobody was chosen and give null. Any other value
 * must be the id of an existing staff row.
 */
function optionalStaffId(state: State, value: unknown, path: string, errorText: string): string | null {
  if (value === undefined || value === null || value === '') return null
  return findById(state.staff, assertId(value, path))?.id ?? fail('UNKNOWN_STAFF', errorText)
}

/**
 * For scope, recount, mode and both staff ids, null means the same as leaving the field out.
 */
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

/**
 * Runs every check before the first push, so a refused command leaves neither a session without
 * its task nor a task without its session.
 */
export function openCountSession(state: State, command: Command<CountOpening>): void {
  const data = allowKeys(command.data, SESSION_KEYS, 'data')
  requireManager(state, command)
  const storeId = requireOpenStore(state, data.storeId).id
  // An absent mode stays undefined, and the spread at the end of the session row then adds no mode
  // key at all.
  const mode = data.mode == null ? undefined : assertEnum(data.mode, ['partial', 'full'], 'mode')
  const id = newId(state.staffSessions, command)
  const scope = parseScope(state, data.scope)
  const recount = data.recount != null && assertBoolean(data.recount, 'recount')
  requireFeature(state, 'inventoryEnabled')
  if (recount) requireFeature(state, 'recountEnabled')
  // Must come before the staff lookups: an exclusion on a normal count would be stored but never
  // enforced, since resolveSession tests it for recounts only.
  if (data.excludeStaffId && !recount) fail('RECOUNT_REQUIRED', 'Only a recount can exclude the original counter')
  const excludedId = optionalStaffId(state, data.excludeStaffId, 'excludeStaffId', 'Unknown original counter')
  const assigneeId = optionalStaffId(state, data.assigneeId, 'assigneeId', 'Unknown task assignee')
  // Without this check the task would go to the one person whom resolveSession turns away. Two
  // nulls don't count as a match.
  if (excludedId && excludedId === assigneeId) {
    fail('RECOUNT_OTHER_STAFF', 'Assign the recount to someone other than the original counter')
  }
  // The task reuses the session id, so that id must be free among the tasks as well as among the
  // sessions.
  if (findById(state.tasks, id)) fail('TASK_EXISTS', 'A task with this session id already exists')
  const title = assertString(data.title, 'title', { min: 1 })
  const note = trimmedText(data.note, 'note')
  const { at: createdAt, actor } = command
  state.staffSessions.push({
    id,
    storeId,
    title,
    scope,
    recount,
    excludeProfileHash: excludedId ? staffExclusionHash(id, excludedId) : null,
    assigneeId,
    taskId: id,
    status: 'open',
    note,
    createdAt,
    actor,
    ...(mode && { mode }),
  })
  // The assignee goes into both assigneeId and assignedTo, and refId leads back to the session.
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

/**
 * A session without a taskId falls back to its own id, which is also the id that openCountSession
 * gives the task.
 */
const findSessionTask = ({ tasks }: Pick<State, 'tasks'>, { id, taskId }: CountSession): Task | undefined =>
  findById(tasks, taskId || id)

/** Null if the whole team may count. */
export function sessionAssignee(state: Pick<State, 'tasks'>, session: CountSession): string | null {
  // The session's own assignee wins. If it has none, the task decides, so a session open to the
  // team becomes personal once its task is assigned to somebody.
  return session.assigneeId || assigneeOf(findSessionTask(state, session) ?? {})
}

/** The open session that a count is for. Null for a free count. Fails if the author may not count for it. */
function resolveSession(
  state: State,
  { sessionId }: PlainObject,
  storeId: string,
  author: Author,
): CountSession | null {
  // A free count has no session whose rules could apply, so its own feature switch is the only
  // check made here.
  if (sessionId == null) {
    requireFeature(state, 'freeCountEnabled')
    return null
  }
  const session = findById(state.staffSessions, assertId(sessionId, 'sessionId'))
  // An unknown session has no status and so fails the same test as a closed one.
  if (session?.status !== 'open' || session.storeId !== storeId) {
    return fail('COUNT_SESSION_UNAVAILABLE', 'Count session is closed or belongs to another store')
  }
  // Checked again on each count, as the setting may have changed since the session was opened.
  if (session.recount) requireFeature(state, 'recountEnabled')
  // Stands before the assignee check and has no exception for managers: whoever counted first
  // can't do the recount, whatever their role.
  if (session.recount && isCountExcluded(session, author.id)) {
    fail('RECOUNT_OTHER_STAFF', 'Another person must do this recount')
  }
  const assignee = sessionAssignee(state, session)
  if (assignee && assignee !== author.id && !runsShop(author.role)) {
    fail('TASK_OTHER_STAFF', 'This count is assigned to another colleague')
  }
  return session
}

/**
 * A report without a sessionId, or with null, is a free count. The taskId may name the task of the
 * session or a different one.
 */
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
  const storeId = requireOpenStore(state, data.storeId).id
  const author = requireAuthor(state, command)
  const session = resolveSession(state, data, storeId, author)
  // Zero is a valid result of a count. The scope is passed only with a session, so a free count
  // carries no such limit.
  const lines = parseLines(state, command, { allowZero: true, ...(session && { scope: session.scope }) })
  const sessionTask = session && findSessionTask(state, session)
  // Naming the session's own task is not a second task, so it is dropped here and handled with the
  // session below. Without a session or a taskId both sides are undefined, which also gives null.
  const otherTask = data.taskId === sessionTask?.id ? null : optionalTask(state, data.taskId, storeId, author)
  const { id } = writeDocument<'inventory_count'>(state, command, {
    id: newId(state.staffDocuments, command),
    type: 'inventory_count',
    storeId,
    lines,
    photos: parseProofPhotos(data.photos, 'photos'),
    note: trimmedText(data.note, 'note'),
    taskId: otherTask?.id ?? sessionTask?.id ?? null,
    data: {
      sessionId: session?.id ?? null,
      area: trimmedText(data.area, 'area', MAX_AREA_LENGTH),
      recount: session?.recount ?? false,
    },
  })
  // The document id is added to a fresh array, so ['a'] becomes ['a', 'b'] and the earlier array
  // stays as it was.
  if (session) {
    const updatedSession = editRow(state.staffSessions, session)
    updatedSession.documentIds = [...(updatedSession.documentIds ?? []), id]
    updatedSession.lastCountAt = command.at
    // The first count finishes the task. Later counts for the same open session skip this, which
    // keeps the original time and person of completion.
    if (sessionTask && !isTaskOver(sessionTask)) finishTask(state, command, sessionTask.id)
  }
  if (otherTask) finishTask(state, command, otherTask.id)
}
