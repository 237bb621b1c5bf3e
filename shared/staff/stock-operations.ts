import { fail } from '../core/errors.ts'
import { allowKeys } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import {
  answeredTask,
  authorOf,
  finishTask,
  newId,
  requireFeature,
  staffPhotos,
  staffStore,
  staffText,
  writeDocument,
} from './declaring.ts'
import { type LineInput, staffLines } from './lines.ts'

const KEYS = ['id', 'storeId', 'opType', 'lines', 'photos', 'reason', 'note', 'taskId'] as const
const MAX_REASON = 300

interface Removal {
  id?: string
  storeId: string
  /** One of the kinds that the office set up. */
  opType: string
  lines: LineInput[]
  photos?: string[]
  reason?: string | null
  note?: string | null
  taskId?: string | null
}

/** Goods that leave the shelf without a sale: broken, lost, expired. Each kind asks for proof of its own. */
export function submitStockOperation(state: State, command: Command<Removal>): void {
  const data = allowKeys(command.data, KEYS, 'data')
  requireFeature(state, 'stockOpsEnabled')
  const storeId = staffStore(state, data.storeId).id
  const { stockOpsTypes, stockOpsReasons } = state.staffConfig
  const kind = stockOpsTypes.find(({ code }) => code === data.opType)
  if (!kind) fail('UNKNOWN_STOCK_OPERATION', 'Choose a configured stock operation')
  const reason = kind.reason === 'hidden' ? '' : staffText(data.reason, 'reason', MAX_REASON)
  const note = kind.note === 'hidden' ? '' : staffText(data.note, 'note')
  if (kind.reason === 'required' && !reason) fail('REASON_REQUIRED', 'A reason is required')
  if (kind.note === 'required' && !note) fail('NOTE_REQUIRED', 'A note is required')
  const reasons = stockOpsReasons?.[kind.code] ?? []
  if (reason && reasons.length && !reasons.includes(reason)) {
    fail('UNKNOWN_REASON', 'Choose one of the configured reasons')
  }
  const photos =
    kind.photo === 'hidden' ? [] : staffPhotos(data.photos, 'photos', { required: kind.photo === 'required' })
  const lines = staffLines(state, command)
  const task = answeredTask(state, data.taskId, storeId, authorOf(state, command))
  writeDocument<'stock_op'>(state, command, {
    id: newId(state.staffDocuments, command),
    type: 'stock_op',
    storeId,
    lines,
    photos,
    note,
    taskId: task?.id ?? null,
    data: { opType: kind.code, opLabel: kind.label, reason },
  })
  if (task) finishTask(state, command, task.id)
}
