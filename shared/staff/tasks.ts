/*
 * Creates, edits and completes the tasks in `state.tasks`. Saving merges the input into the stored
 * task and then validates the result as a whole. A task can be completed in two ways:
 * `completeTask` marks it with an optional photo and note, while `reportTask` also files a
 * `task_done` document. Both leave the final status change to `finishTask`.
 */
import { fail } from '../core/errors.ts'
import { editRow } from '../core/row-index.ts'
import {
  allowKeys,
  assertEnum,
  assertId,
  assertISODate,
  assertString,
  findById,
  MAX_PHOTO_LENGTH,
  optionalText,
  type PlainObject,
} from '../core/validate.ts'
import { runsShop } from '../schemas/role-rights.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { requireOpenStore } from '../state/require-row.ts'
import type { Task } from './rows.ts'
import {
  assigneeOf,
  finishTask,
  optionalTask,
  parseProofPhotos,
  requireAuthor,
  requireFeature,
  trimmedText,
  writeDocument,
} from './staff-documents.ts'

/** The staff's to-do list. */

const TASK_KEYS = [
  'id',
  'title',
  'description',
  'assignedTo',
  'assigneeId',
  'dueAt',
  'dueDate',
  'photo',
  'storeId',
  'status',
  'note',
] as const
const MAX_DESCRIPTION_LENGTH = 3000
const MAX_NOTE_LENGTH = 1000
/**
 * `2026-3-9` fails because month and day need two digits each, and a date followed by a time fails
 * because the pattern covers the whole text.
 */
const DATE_PATTERN = /^\d{4}-\d{2}-\d{2}$/

/**
 * No assignee is valid and gives null. A given one must be in the staff list and not be inactive.
 */
function parseAssignee(state: State, task: PlainObject): string | null {
  const id = assigneeOf(task)
  if (!id) return null
  const member = findById(state.staff, assertId(id, 'staffId'))
  return member && member.active !== false ? member.id : fail('UNKNOWN_STAFF', 'Unknown or inactive staff member')
}

function assertDueDate(value: unknown): void {
  if (typeof value !== 'string' || !DATE_PATTERN.test(value)) fail('INVALID_DATE', 'dueDate must be YYYY-MM-DD')
}

/**
 * Leaves out `completed` on purpose of the type: a task gets that status through `finishTask`,
 * which also records when and by whom.
 */
interface TaskSaving
  extends Pick<
    Task,
    'title' | 'description' | 'assignedTo' | 'assigneeId' | 'dueAt' | 'dueDate' | 'photo' | 'storeId' | 'note'
  > {
  id?: string
  status?: 'pending' | 'in_progress'
}

export function saveTask(state: State, command: Command<TaskSaving>): void {
  const data = allowKeys(command.data, TASK_KEYS, 'data')
  const id = assertId(data.id ?? command.id, 'data.id')
  const stored = findById(state.tasks, id)
  if (stored?.status === 'completed') fail('TASK_COMPLETED', 'Completed task cannot be edited')
  // Input wins over stored values, and `id` comes last so that neither can replace it. The checks
  // below see the merged task, so stored values are checked again: an edit of the title also fails
  // if the assignee has become inactive since.
  const merged: PlainObject = { ...stored, ...data, id }
  const title = assertString(merged.title, 'data.title', { min: 1 })
  const description = optionalText(merged.description, 'data.description', { max: MAX_DESCRIPTION_LENGTH })
  const assigneeId = parseAssignee(state, merged)
  if (merged.storeId) requireOpenStore(state, merged.storeId)
  // An empty or null date skips its check, which lets a save clear it.
  if (merged.dueAt) assertISODate(merged.dueAt, 'data.dueAt')
  if (merged.dueDate) assertDueDate(merged.dueDate)
  if (merged.photo != null) assertString(merged.photo, 'data.photo', { max: MAX_PHOTO_LENGTH })
  if (merged.note != null) assertString(merged.note, 'data.note', { max: MAX_NOTE_LENGTH })
  // Both assignee fields get the same id, so readers of either agree. A stored `cancelled` isn't
  // among the allowed statuses, so saving such a task takes a new status in the input.
  const task = {
    ...merged,
    title,
    description,
    assigneeId,
    assignedTo: assigneeId,
    status: assertEnum(merged.status || 'pending', ['pending', 'in_progress'], 'data.status'),
    createdAt: stored?.createdAt ?? command.at,
    updatedAt: command.at,
  } as unknown as Task
  // An edited task keeps its place in the list.
  if (stored) state.tasks[state.tasks.indexOf(stored)] = task
  else state.tasks.push(task)
}

interface TaskDone {
  id: string
  note?: string | null
  photo?: string | null
}

export function completeTask(state: State, command: Command<TaskDone>): void {
  const data = allowKeys(command.data, ['id', 'note', 'photo'], 'data')
  const task = findById(state.tasks, assertId(data.id, 'data.id'))
  if (!task) fail('UNKNOWN_TASK', 'Unknown task')
  if (task.status === 'completed') fail('TASK_COMPLETED', 'Task already completed')
  const photo = data.photo == null ? undefined : assertString(data.photo, 'data.photo', { max: MAX_PHOTO_LENGTH })
  const completionNote = optionalText(data.note, 'data.note', { max: MAX_NOTE_LENGTH })
  // Spreading `false` adds nothing, so without a new photo the task keeps the one it has. The text
  // goes to `completionNote` and leaves the task's own `note` alone.
  Object.assign(editRow(state.tasks, task), { ...(photo !== undefined && { photo }), completionNote })
  finishTask(state, command, task.id)
}

interface TaskReport {
  id: string
  storeId: string
  note?: string | null
  photos?: string[]
}

/**
 * Completes a task with a report. Tasks that ask for a count or a delivery need that instead, unless a manager ends
 * them.
 */
export function reportTask(state: State, command: Command<TaskReport>): void {
  const data = allowKeys(command.data, ['id', 'storeId', 'note', 'photos'], 'data')
  requireFeature(state, 'activityEnabled')
  const storeId = requireOpenStore(state, data.storeId).id
  const author = requireAuthor(state, command)
  const task = optionalTask(state, data.id, storeId, author)
  // `optionalTask` returns null for an empty id, which is fine for other documents but not for a
  // report about a task.
  if (!task) fail('TASK_UNAVAILABLE', 'Choose the task to complete')
  // Both are needed: a task of type `recount` without a `refId` can be reported directly.
  const needsSubmission = task.refId && ['inventory', 'recount', 'delivery'].includes(task.type ?? '')
  if (needsSubmission && !runsShop(author.role)) {
    fail('TASK_REQUIRES_SUBMISSION', 'Submit the count or reception to finish this task')
  }
  // `newId` doesn't fit here, because `data.id` names the task and not the document. The document
  // takes the command's id.
  if (findById(state.staffDocuments, command.id)) {
    fail('STAFF_DOCUMENT_EXISTS', 'This document has already been submitted')
  }
  // Photos and note are parsed before the call, so invalid ones are refused before a document is
  // added.
  writeDocument<'task_done'>(state, command, {
    id: command.id,
    type: 'task_done',
    status: 'applied',
    storeId,
    photos: parseProofPhotos(data.photos, 'photos'),
    note: trimmedText(data.note, 'note'),
    taskId: task.id,
    data: { taskTitle: task.title ?? task.name ?? '' },
  })
  finishTask(state, command, task.id)
}
