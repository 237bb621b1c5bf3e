import { fail } from '../core/errors.ts'
import { allowKeys, assertId, assertString, findById, isPlainObject } from '../core/validate.ts'
import { DEFAULT_REASONS, type Reason, type ReasonType } from '../schemas/reasons.ts'
import type { State } from './model.ts'

/** A reason as a command stores it: the label that the operator saw, or the text they typed. */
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

/** Active reasons of a type, as the till offers them. */
export function reasonsOf(state: State, type: ReasonType): Reason[] {
  return stateReasons(state).filter((reason) => reason.type === type && reason.active !== false)
}

/**
 * Validates the reason of a command. An id that the list no longer has is accepted, since the till may have had an
 * older list: the stored text is enough. `note` allows a note beside the reason.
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

/**
 * Validates the reason id of a command that stores the text itself. With an id, the text may only be as long as reasons
 * of the list.
 */
export function parseReasonId(state: State, reasonId: unknown, reason: string, type: ReasonType): string | null {
  if (reasonId == null) return null
  return parseReason(state, { reasonId, reason }, type, 'data', { note: false })?.reasonId ?? null
}

/**
 * Manual discounts need a reason. With `points`, a discount needs none, since it's how points pay; a comp still does.
 */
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
