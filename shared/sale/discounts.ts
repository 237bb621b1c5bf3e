/*
 * Turns the discount that a till sends into the detail stored on a sale, and finds the tax class
 * of a sold line. `parseDiscount` sorts the input into a bare amount, a comp, a preset or a manual
 * discount; the last two yield terms, which it then applies to the base, while a comp is finished
 * on its own. Wrong input is refused through `fail` with the path of the field.
 */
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
import { isOrderTax, itemTaxClass, orderTaxClass } from '../receipts/charges.ts'
import { DISCOUNT_KINDS, DISCOUNT_TYPES } from '../schemas/discount-kinds.ts'
import { TAX_CLASSES, type TaxClass } from '../schemas/validators.ts'
import type { State } from '../state/model.ts'
import { assertDiscountReason, parseReason } from '../state/reasons.ts'
import type { DiscountDetail, SaleLine } from './rows.ts'

const SPEC_KEYS = ['id', 'type', 'value', 'name', 'reasonId', 'comp', 'note'] as const

/** A discount before it is applied to an amount. */
type Terms = Pick<DiscountDetail, 'type' | 'value' | 'id' | 'name' | 'reasonId'>

/** A comp takes off the whole amount and has a reason. Reports count comps apart from discounts. */
function parseComp(spec: PlainObject, base: number, state: State, path: string): DiscountDetail {
  if (spec.id !== undefined) fail('INVALID_DISCOUNT', `${path}: a comp is not a preset discount`)
  // Type and value may be left out or repeat what a comp is, but 50 % is refused and not raised to
  // 100 %.
  if ((spec.type ?? 'percent') !== 'percent' || (spec.value ?? 100) !== 100) {
    fail('INVALID_DISCOUNT', `${path}: a comp is a 100 % discount`)
  }
  const reasonSpec = { reasonId: spec.reasonId ?? null, reason: spec.name, note: spec.note }
  const frozen = parseReason(state, reasonSpec, 'comp', path)
  // A comp on a base of 0 is still stored, with amount 0, since it returns before the check that
  // drops discounts of value 0.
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
  // Only an explicit `false` switches a preset off; one without the field counts as active.
  if (!preset || preset.active === false) {
    return fail('UNKNOWN_DISCOUNT', `${path}.id references an unknown or inactive discount`)
  }
  const { id, name, type, value } = preset
  // Type and value come from the shop's preset, so whatever the till sent beside the id has no
  // effect.
  return { type, value, id, ...(name && { name }) }
}

function manualTerms(spec: PlainObject, state: State, path: string): Terms {
  const type = assertEnum(spec.type, DISCOUNT_TYPES, `${path}.type`)
  const value = DISCOUNT_KINDS[type].assertTillValue(spec.value, `${path}.value`)
  const name = optionalText(spec.name, `${path}.name`, { max: 120 })
  // The note is checked for its length but is not part of the terms, so it isn't stored.
  if (spec.note != null) assertString(spec.note, `${path}.note`, { max: 300 })
  // Without a `reasonId` there is nothing to look up, and the name alone is kept. With one, a
  // missing name is filled by a question mark that never reaches the stored terms.
  const reasonSpec = spec.reasonId == null ? null : { reasonId: spec.reasonId, reason: name || '?' }
  const frozen = parseReason(state, reasonSpec, 'discount', path, { required: false })
  return { type, value, ...(name && { name }), ...(frozen?.reasonId && { reasonId: frozen.reasonId }) }
}

/** Parses a discount and applies it to `base`. Returns null if it takes nothing off. */
export function parseDiscount(spec: unknown, base: number, state: State, path: string): DiscountDetail | null {
  if (spec === undefined || spec === null) return null
  if (typeof spec !== 'number' && !isPlainObject(spec)) {
    fail('INVALID_DISCOUNT', `${path} must be an amount, { type, value } or { id }`)
  }
  let terms: Terms
  if (typeof spec === 'number') {
    terms = { type: 'fixed', value: assertMoney(spec, path) }
  } else {
    const data = allowKeys(spec, SPEC_KEYS, path)
    // `comp: false` is valid and goes on as a preset or manual discount.
    if (data.comp !== undefined && assertBoolean(data.comp, `${path}.comp`)) {
      return parseComp(data, base, state, path)
    }
    terms = data.id === undefined ? manualTerms(data, state, path) : presetTerms(data, state, path)
  }
  const { type, value, ...labels } = terms
  if (value === 0) return null
  const amount = DISCOUNT_KINDS[type].amountOf(base, value)
  // The whole base may be taken off, but no more: 5,000 on 5,000 passes, and 10,001 on 10,000 is
  // refused, not cut down.
  if (amount > base) fail('DISCOUNT_EXCEEDS_AMOUNT', `${path} (${amount}) exceeds the discountable amount (${base})`)
  return { type, value, amount, ...labels }
}

/**
 * The fiscal class under which a sold line is declared: that of the order tax it paid (food and drinks if that has
 * none), else that of its item.
 */
export function lineTaxClass(
  state: State,
  line: Pick<SaleLine, 'itemId' | 'categoryId' | 'taxDetails'>,
): TaxClass | 'unclassified' {
  // If a line paid several order taxes, the first one decides.
  const orderTax = line.taxDetails.find(isOrderTax)
  const taxClass = orderTax
    ? orderTaxClass(findById(state.taxes, orderTax.taxId))
    : itemTaxClass(state, findById(state.items, line.itemId) ?? { categoryId: line.categoryId })
  // A class that is not in the list of known ones, or none at all, is declared as unclassified.
  return TAX_CLASSES.find((candidate) => candidate === taxClass) ?? 'unclassified'
}

/** Manual discounts need a reason, except a ticket discount through which loyalty points pay. */
export function assertSaleReasons(data: unknown): void {
  if (!isPlainObject(data)) return
  const lines = Array.isArray(data.lines) ? data.lines : []
  // Entries may be null here, as the payload is still unchecked data; the index goes into the path
  // so that the till can point to the line.
  for (const [index, line] of lines.entries()) assertDiscountReason(line?.discount, `data.lines[${index}].discount`)
  assertDiscountReason(data.discount, 'data.discount', { points: Number(data.redeemedPoints) > 0 })
}
