import { fail } from '../core/errors.ts'
import { editRow } from '../core/row-index.ts'
import { allowKeys, assertArray, assertId, assertString, findById } from '../core/validate.ts'
import type { Item, Variant } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { ean13CheckDigit, isEan13 } from './ean13.ts'

/**
 * Codes that a shop prints for goods that came without one. They are planned on the device, shown, and sent whole: what
 * is printed on a label never changes later, so a code that somebody else took meanwhile refuses the whole plan.
 */

/** The range from 20 to 29 is every shop's own; no brand ever gets it. */
export const INTERNAL_PREFIX = '20'
const MAX_ASSIGNMENTS = 5000

export interface BarcodeTarget {
  itemId: string
  variantId?: string | null
}

export interface Coded {
  barcode?: string
  sku?: string
}

export function isInternalBarcode(code: unknown): boolean {
  return isEan13(code) && code.startsWith('2')
}

/** All that an item can be found by, from its smallest part up; a part without a unit is sold in the base one. */
function codedParts(item: Item): Array<{ coded: Coded; variantId: string | null; unitId: string | null }> {
  const variants = item.variants ?? []
  const only = variants.length === 1 ? (variants[0]?.id ?? null) : null
  return [
    ...variants.flatMap(({ id, units = [] }) =>
      units.map((unit) => ({ coded: unit, variantId: id, unitId: unit.unitId })),
    ),
    ...(item.units ?? []).map((unit) => ({ coded: unit, variantId: only, unitId: unit.id })),
    ...variants.map((variant) => ({ coded: variant, variantId: variant.id, unitId: null })),
    { coded: item, variantId: null, unitId: null },
  ]
}

/** Every code in use, for whatever: a scanned code names one thing. */
export function catalogueCodes(state: State): Set<string> {
  const codes = new Set<string>()
  for (const item of state.items) {
    for (const { coded } of codedParts(item)) {
      for (const code of [coded.barcode, coded.sku]) if (code) codes.add(code)
    }
  }
  return codes
}

/**
 * What a scanned code names.
 * @public
 */
export function resolveCode(state: State, code: string | null | undefined) {
  if (!code) return null
  for (const item of state.items) {
    const part = codedParts(item).find(({ coded }) => coded.barcode === code || coded.sku === code)
    if (part) return { itemId: item.id, variantId: part.variantId, unitId: part.unitId }
  }
  return null
}

/** Each thing on sale that has no code: of an item with variants, its variants. */
export function missingBarcodeTargets(
  state: State,
  { itemIds }: { itemIds?: readonly string[] | null } = {},
): BarcodeTarget[] {
  const wanted = state.items.filter(
    (item) => !item.deleted && (itemIds ? itemIds.includes(item.id) : item.active !== false),
  )
  return wanted.flatMap((item): BarcodeTarget[] => {
    if (!item.variants?.length) return item.barcode ? [] : [{ itemId: item.id, variantId: null }]
    const uncoded = item.variants.filter((variant) => variant.active !== false && !variant.barcode)
    return uncoded.map((variant) => ({ itemId: item.id, variantId: variant.id }))
  })
}

/** The next free codes, after the highest in use: a label of a code that was dropped may still be on a shelf. */
export function planBarcodes(
  state: State,
  targets: readonly BarcodeTarget[],
  { prefix = INTERNAL_PREFIX }: { prefix?: string } = {},
) {
  if (!/^2\d$/.test(prefix)) fail('INVALID_BARCODE', 'the internal prefix is 20 to 29')
  const taken = catalogueCodes(state)
  const digits = 12 - prefix.length
  const limit = 10 ** digits - 1
  let next = 1
  for (const code of taken) {
    if (isEan13(code) && code.startsWith(prefix)) next = Math.max(next, Number(code.slice(prefix.length, 12)) + 1)
  }
  return targets.map(({ itemId, variantId = null }) => {
    // Above the highest in use every code is free.
    if (next > limit) fail('BARCODE_RANGE_FULL', `no internal code left after ${prefix}`)
    const body = `${prefix}${String(next++).padStart(digits, '0')}`
    return { itemId, variantId, barcode: body + ean13CheckDigit(body) }
  })
}

type BarcodeAssignment = ReturnType<typeof planBarcodes>[number]

function assignBarcode(state: State, entry: unknown, path: string, seen: Set<string>, taken: Set<string>): void {
  const data = allowKeys(entry, ['itemId', 'variantId', 'barcode'], path)
  const stored = findById(state.items, assertId(data.itemId, `${path}.itemId`))
  if (!stored) fail('UNKNOWN_ITEM', `${path}.itemId "${data.itemId}"`)
  const variantId = data.variantId == null ? null : assertId(data.variantId, `${path}.variantId`)
  const item = editRow(state.items, stored)
  const variant: Variant | undefined = findById(item.variants, variantId)
  if (variantId && !variant) fail('UNKNOWN_VARIANT', `${path}.variantId "${variantId}"`)
  const key = JSON.stringify([item.id, variantId])
  if (seen.has(key)) fail('DUPLICATE', `${path} names the same item twice`)
  const target = variant ?? item
  if (target.barcode) {
    fail('BARCODE_EXISTS', `${item.name}${variant ? ` / ${variant.name}` : ''} already has ${target.barcode}`)
  }
  const barcode = assertString(data.barcode, `${path}.barcode`, { min: 13, max: 13 })
  if (!isInternalBarcode(barcode)) {
    fail('INVALID_BARCODE', `${barcode} is not an EAN-13 in the internal range 20-29`)
  }
  if (taken.has(barcode)) fail('BARCODE_TAKEN', barcode)
  seen.add(key)
  taken.add(barcode)
  target.barcode = barcode
}

interface BarcodeAssigning {
  assignments: BarcodeAssignment[]
}

export function barcodeCommand(state: State, command: Command<BarcodeAssigning>): void {
  const data = allowKeys(command.data, ['assignments'], 'data')
  const entries = assertArray(data.assignments, 'data.assignments', { min: 1, max: MAX_ASSIGNMENTS })
  const taken = catalogueCodes(state)
  const seen = new Set<string>()
  for (const [index, entry] of entries.entries()) {
    assignBarcode(state, entry, `data.assignments[${index}]`, seen, taken)
  }
}
