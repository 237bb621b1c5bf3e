/*
 * Turns the problems reported with a delivery into checked rows. An entry needs a type from
 * `staffConfig.anomalyTypes`, which also decides whether photos are required. The goods it
 * concerns are optional and are looked up in `state.items`. One invalid entry rejects the whole
 * list.
 */
import { fail } from '../core/errors.ts'
import { allowKeys, assertArray, assertId, assertQuantity, findById, type PlainObject } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import type { DeliveryProblem } from './rows.ts'
import { parseProofPhotos, trimmedText } from './staff-documents.ts'

/** Problems of a delivery. They move no stock: a manager reads them. */

const PROBLEM_KEYS = ['id', 'type', 'itemId', 'variantId', 'quantity', 'note', 'photos'] as const
const MAX_PROBLEMS = 100

export type ProblemInput = Pick<DeliveryProblem, 'type'> & Partial<DeliveryProblem>

/**
 * Zero and `false` count as given.
 */
const isGiven = (value: unknown) => value !== undefined && value !== null && value !== ''

function parseProblemGoods(
  state: State,
  { itemId, variantId }: PlainObject,
): Pick<DeliveryProblem, 'itemId' | 'variantId'> {
  if (!isGiven(itemId)) {
    // Variants are looked up inside their item, so one sent alone can't be resolved and is refused
    // instead of dropped.
    if (isGiven(variantId)) fail('UNKNOWN_ITEM', 'Select an anomaly item before its variant')
    return {}
  }
  const item = findById(state.items, assertId(itemId, 'anomaly.itemId'))
  if (!item) return fail('UNKNOWN_ITEM', 'Unknown anomaly item')
  if (!isGiven(variantId)) return { itemId: item.id }
  const variant = findById(item.variants, assertId(variantId, 'anomaly.variantId'))
  return variant ? { itemId: item.id, variantId: variant.id } : fail('UNKNOWN_VARIANT', 'Unknown anomaly variant')
}

export function parseDeliveryProblems(state: State, value: unknown): DeliveryProblem[] {
  return assertArray(value ?? [], 'anomalies', { max: MAX_PROBLEMS }).map((entry, index) => {
    const data = allowKeys(entry, PROBLEM_KEYS, 'anomalies[]')
    const type = state.staffConfig.anomalyTypes.find(({ code }) => code === data.type)
    if (!type) return fail('UNKNOWN_ANOMALY', 'Choose a configured delivery problem')
    // The fallback id is the position counted from one: a second entry without an id becomes
    // `problem-2`.
    const id = isGiven(data.id) ? assertId(data.id, 'anomaly.id') : `problem-${index + 1}`
    const note = trimmedText(data.note, 'anomaly.note')
    const photos = parseProofPhotos(data.photos, 'anomaly.photos', { required: type.photo === 'required' })
    // Zero is kept as a stated quantity. Undefined and null both mean that none was stated, and
    // the row then has no `quantity` key.
    const quantity =
      data.quantity == null ? null : assertQuantity(data.quantity, 'anomaly.quantity', { allowZero: true })
    return {
      id,
      type: type.code,
      note,
      photos,
      ...(quantity !== null && { quantity }),
      ...parseProblemGoods(state, data),
    }
  })
}
