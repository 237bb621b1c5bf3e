import { fail } from '../core/errors.ts'
import {
  allowKeys,
  assertBoolean,
  assertEnum,
  assertId,
  assertMoney,
  assertString,
  findById,
  isPlainObject,
  optionalText,
  type PlainObject,
} from '../core/validate.ts'
import { isOrderTax, itemTaxClass } from '../receipts/charges.ts'
import { DISCOUNT_KINDS, DISCOUNT_TYPES } from '../schemas/discount-kinds.ts'
import { TAX_CLASSES, type TaxClass } from '../schemas/validators.ts'
import type { State } from '../state/model.ts'
import { assertDiscountReason, parseReason } from '../state/reasons.ts'
import type { DiscountDetail, SaleLine } from './rows.ts'

const SPEC_KEYS = ['id', 'type', 'value', 'name', 'reasonId', 'comp', 'note'] as const

/** What a discount takes off, before it meets an amount. */
type Terms = Pick<DiscountDetail, 'type' | 'value' | 'id' | 'name' | 'reasonId'>

/** Given away: the whole amount off, with a reason, so that reports count it apart from discounts. */
function parseComp(spec: PlainObject, base: number, state: State, path: string): DiscountDetail {
  if (spec.id !== undefined) fail('INVALID_DISCOUNT', `${path}: a comp is not a preset discount`)
  if ((spec.type ?? 'percent') !== 'percent' || (spec.value ?? 100) !== 100) {
    fail('INVALID_DISCOUNT', `${path}: a comp is a 100 % discount`)
  }
  const given = { reasonId: spec.reasonId ?? null, reason: spec.name, note: spec.note }
  const frozen = parseReason(state, given, 'comp', path)
  return {
    type: 'percent',
    value: 100,
    amount: base,
    comp: true,
    ...(frozen && { name: frozen.reason }),
    ...(frozen?.reasonId && { reasonId: frozen.reasonId }),
    ...(frozen?.note && { note: frozen.note }),
  }
}

function presetTerms(spec: PlainObject, state: State, path: string): Terms {
  const preset = findById(state.discounts, assertId(spec.id, `${path}.id`))
  if (!preset || preset.active === false) {
    return fail('UNKNOWN_DISCOUNT', `${path}.id references an unknown or inactive discount`)
  }
  const { id, name, type, value } = preset
  return { type, value, id, ...(name && { name }) }
}

function manualTerms(spec: PlainObject, state: State, path: string): Terms {
  const type = assertEnum(spec.type, DISCOUNT_TYPES, `${path}.type`)
  const value = DISCOUNT_KINDS[type].given(spec.value, `${path}.value`)
  const name = optionalText(spec.name, `${path}.name`, { max: 120 })
  if (spec.note != null) assertString(spec.note, `${path}.note`, { max: 300 })
  const given = spec.reasonId == null ? null : { reasonId: spec.reasonId, reason: name || '?' }
  const frozen = parseReason(state, given, 'discount', path, { required: false })
  return { type, value, ...(name && { name }), ...(frozen?.reasonId && { reasonId: frozen.reasonId }) }
}

/** Reads a discount as a payload gives it, and what it takes off `base`; null when it takes nothing. */
export function parseDiscount(spec: unknown, base: number, state: State, path: string): DiscountDetail | null {
  if (spec === undefined || spec === null) return null
  if (typeof spec !== 'number' && !isPlainObject(spec)) {
    fail('INVALID_DISCOUNT', `${path} must be an amount, { type, value } or { id }`)
  }
  let terms: Terms
  if (typeof spec === 'number') {
    terms = { type: 'fixed', value: assertMoney(spec, path) }
  } else {
    const given = allowKeys(spec, SPEC_KEYS, path)
    if (given.comp !== undefined && assertBoolean(given.comp, `${path}.comp`)) {
      return parseComp(given, base, state, path)
    }
    terms = given.id === undefined ? manualTerms(given, state, path) : presetTerms(given, state, path)
  }
  const { type, value, ...labels } = terms
  if (value === 0) return null
  const amount = DISCOUNT_KINDS[type].amountOf(base, value)
  if (amount > base) fail('DISCOUNT_EXCEEDS_AMOUNT', `${path} (${amount}) exceeds the discountable amount (${base})`)
  return { type, value, amount, ...labels }
}

/** The fiscal class under which a sold line is declared: that of the order tax it paid, else the item's own. */
export function lineTaxClass(
  state: State,
  line: Pick<SaleLine, 'itemId' | 'categoryId' | 'taxDetails'>,
): TaxClass | 'unclassified' {
  const paid = line.taxDetails.find(isOrderTax)
  const taxClass = paid
    ? findById(state.taxes, paid.taxId)?.taxClass || 'food_beverage'
    : itemTaxClass(state, findById(state.items, line.itemId) ?? { categoryId: line.categoryId })
  return TAX_CLASSES.find((known) => known === taxClass) ?? 'unclassified'
}

/** Every manual discount of a sale or ticket says why; loyalty points excuse the ticket discount they pay through. */
export function assertSaleReasons(data: unknown): void {
  if (!isPlainObject(data)) return
  const lines = Array.isArray(data.lines) ? data.lines : []
  for (const [index, line] of lines.entries()) assertDiscountReason(line?.discount, `data.lines[${index}].discount`)
  assertDiscountReason(data.discount, 'data.discount', { points: Number(data.redeemedPoints) > 0 })
}
