/*
 * Checks a report of lost goods against its configured type and files it as a `stock_op` document.
 * The type decides for reason, note and photo whether each is hidden, optional or required, and
 * the settings may also limit the reasons to a list. No stock is booked here: the document keeps
 * the default status `submitted` and `stockApplied: false`. If the report names a task, that task
 * is vetted before the document is written and finished after it.
 */
import { fail } from '../core/errors.ts'
import { allowKeys } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { requireOpenStore } from '../state/require-row.ts'
import { type LineInput, parseLines } from './lines.ts'
import {
  finishTask,
  newId,
  optionalTask,
  parseProofPhotos,
  requireAuthor,
  requireFeature,
  trimmedText,
  writeDocument,
} from './staff-documents.ts'

const OPERATION_KEYS = ['id', 'storeId', 'opType', 'lines', 'photos', 'reason', 'note', 'taskId'] as const
const MAX_REASON_LENGTH = 300

interface Removal {
  id?: string
  storeId: string
  /** The code of a configured type. */
  opType: string
  lines: LineInput[]
  photos?: string[]
  reason?: string | null
  note?: string | null
  taskId?: string | null
}

/**
 * Reports goods that leave the stock without a sale: broken, lost, expired. The settings say which proof each type
 * needs.
 */
export function submitStockOperation(state: State, command: Command<Removal>): void {
  const data = allowKeys(command.data, OPERATION_KEYS, 'data')
  requireFeature(state, 'stockOpsEnabled')
  const storeId = requireOpenStore(state, data.storeId).id
  const { stockOpsTypes, stockOpsReasons } = state.staffConfig
  const operationType = stockOpsTypes.find(({ code }) => code === data.opType)
  if (!operationType) fail('UNKNOWN_STOCK_OPERATION', 'Choose a configured stock operation')
  // Input for a hidden field is dropped, not refused, so a form that still sends it keeps working.
  const reason = operationType.reason === 'hidden' ? '' : trimmedText(data.reason, 'reason', MAX_REASON_LENGTH)
  const note = operationType.note === 'hidden' ? '' : trimmedText(data.note, 'note')
  if (operationType.reason === 'required' && !reason) fail('REASON_REQUIRED', 'A reason is required')
  if (operationType.note === 'required' && !note) fail('NOTE_REQUIRED', 'A note is required')
  // A type without a list, or with an empty one, takes any reason. With the list `['Fell']`, the
  // reason `Wind` is refused.
  const reasons = stockOpsReasons?.[operationType.code] ?? []
  if (reason && reasons.length && !reasons.includes(reason)) {
    fail('UNKNOWN_REASON', 'Choose one of the configured reasons')
  }
  const photos =
    operationType.photo === 'hidden'
      ? []
      : parseProofPhotos(data.photos, 'photos', { required: operationType.photo === 'required' })
  const lines = parseLines(state, command)
  const task = optionalTask(state, data.taskId, storeId, requireAuthor(state, command))
  writeDocument<'stock_op'>(state, command, {
    id: newId(state.staffDocuments, command),
    type: 'stock_op',
    storeId,
    lines,
    photos,
    note,
    taskId: task?.id ?? null,
    data: { opType: operationType.code, opLabel: operationType.label, reason },
  })
  // Comes last, so a report that is refused leaves its task open.
  if (task) finishTask(state, command, task.id)
}
