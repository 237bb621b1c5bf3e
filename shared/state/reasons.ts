import { fail } from '../core/errors.ts'
import { allowKeys, assertId, assertString, findById, isPlainObject } from '../core/validate.ts'
import { DEFAULT_REASONS, type Reason, type ReasonType } from '../schemas/reasons.ts'
import type { State } from './model.ts'

/** A reason as a command freezes it: the label the operator saw, or the text they typed. */
export interface FrozenReason {
  reasonId: string | null
  reason: string
  note?: string
}

export const MAX_REASON_TEXT = 120
export const MAX_REASON_NOTE = 300

export function stateReasons(state: State): readonly Reason[] {
  return Array.isArray(state.reasons) ? state.reasons : DEFAULT_REASONS
}

/** What the till offers for one kind of question. */
export function reasonsOf(state: State, type: ReasonType): Reason[] {
  return stateReasons(state).filter((reason) => reason.type === type && reason.active !== false)
}

/**
 * Freezes the reason a command gives. An id that the list no longer holds passes, since a till may have worked with an
 * older list; the frozen text says enough.
 */
export function parseReason(
  state: State,
  spec: unknown,
  type: ReasonType,
  path: string,
  { required = true, note = true }: { required?: boolean; note?: boolean } = {},
): FrozenReason | null {
  if (spec === undefined || spec === null) {
    return required ? fail('REASON_REQUIRED', `${path}: a ${type} reason is required`) : null
  }
  if (!isPlainObject(spec)) fail('INVALID_REASON', `${path} must be { reasonId, reason, note }`)
  const data = allowKeys(spec, ['reasonId', 'reason', ...(note ? ['note'] : [])], path)
  const text = typeof data.reason === 'string' ? data.reason.trim() : data.reason
  if (text === undefined || text === null || text === '') {
    fail('REASON_REQUIRED', `${path}.reason: a ${type} reason is required`)
  }
  const reason = assertString(text, `${path}.reason`, { min: 1, max: MAX_REASON_TEXT })
  const reasonId = data.reasonId == null ? null : assertId(data.reasonId, `${path}.reasonId`)
  const row = findById(stateReasons(state), reasonId)
  if (row && row.type !== type) {
    fail('INVALID_REASON', `${path}.reasonId "${reasonId}" is a ${row.type} reason, not ${type}`)
  }
  if (data.note === undefined || data.note === null || data.note === '') return { reasonId, reason }
  return { reasonId, reason, note: assertString(data.note, `${path}.note`, { max: MAX_REASON_NOTE }) }
}

/** Which of the shop's reasons it was, where a command keeps the text by itself: that is then as short as those of the list. */
export function reasonIdOf(state: State, reasonId: unknown, reason: string, type: ReasonType): string | null {
  if (reasonId == null) return null
  return parseReason(state, { reasonId, reason }, type, 'data', { note: false })?.reasonId ?? null
}

/** A manual discount names its reason; points excuse the ticket discount that they pay through. */
export function assertDiscountReason(spec: unknown, path: string, { points = false }: { points?: boolean } = {}): void {
  if (typeof spec === 'number') {
    if (spec > 0 && !points) {
      fail('REASON_REQUIRED', `${path}: a manual discount needs a reason ({ type, value, name })`)
    }
    return
  }
  if (!isPlainObject(spec) || spec.id != null || typeof spec.value !== 'number' || spec.value === 0) return
  const comp = spec.comp === true
  if (points && !comp) return
  if (typeof spec.name !== 'string' || !spec.name.trim()) {
    fail('REASON_REQUIRED', `${path}.name: a ${comp ? 'comp' : 'discount'} reason is required`)
  }
}
