import { fail } from '../core/errors.ts'
import { editRow } from '../core/row-index.ts'
import { allowKeys, assertArray, assertId, assertString, findById } from '../core/validate.ts'
import type { Item, Variant } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { ean13CheckDigit, isEan13 } from './ean13.ts'

/**
 * Barcodes that a shop prints for goods without one. The device plans them, shows them, and sends them all at once.
 * Printed labels can't change, so the whole plan is refused if one of its codes has been used meanwhile.
 */

/** Prefixes 20 to 29 are reserved for shops' own use. */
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

/** Everything of an item that may have a code, the most specific first. `unitId` is null for the base unit. */
function codedParts(item: Item): Array<{ coded: Coded; variantId: string | null; unitId: string | null }> {
  const variants = item.variants ?? []
  const onlyVariantId = variants.length === 1 ? (variants[0]?.id ?? null) : null
  return [
    ...variants.flatMap(({ id, units = [] }) =>
      units.map((unit) => ({ coded: unit, variantId: id, unitId: unit.unitId })),
    ),
    ...(item.units ?? []).map((unit) => ({ coded: unit, variantId: onlyVariantId, unitId: unit.id })),
    ...variants.map((variant) => ({ coded: variant, variantId: variant.id, unitId: null })),
    { coded: item, variantId: null, unitId: null },
  ]
}

/** Barcodes and SKUs in use: a new code must differ from all of them. */
export function catalogueCodes(state: State): Set<string> {
  const codes = new Set<string>()
  for (const item of state.items) {
    for (const { coded } of codedParts(item)) {
      for (const code of [coded.barcode, coded.sku]) if (code) codes.add(code)
    }
  }
  return codes
}

/** Finds the item, variant and unit of a scanned code. @public */
export function resolveCode(state: State, code: string | null | undefined) {
  if (!code) return null
  for (const item of state.items) {
    const part = codedParts(item).find(({ coded }) => coded.barcode === code || coded.sku === code)
    if (part) return { itemId: item.id, variantId: part.variantId, unitId: part.unitId }
  }
  return null
}

/** Items without a barcode, or their variants if they have any. Without `itemIds`, only active items. */
export function missingBarcodeTargets(
  state: State,
  { itemIds }: { itemIds?: readonly string[] | null } = {},
): BarcodeTarget[] {
  const items = state.items.filter(
    (item) => !item.deleted && (itemIds ? itemIds.includes(item.id) : item.active !== false),
  )
  return items.flatMap((item): BarcodeTarget[] => {
    if (!item.variants?.length) return item.barcode ? [] : [{ itemId: item.id, variantId: null }]
    const uncoded = item.variants.filter((variant) => variant.active !== false && !variant.barcode)
    return uncoded.map((variant) => ({ itemId: item.id, variantId: variant.id }))
  })
}

/** Continues after the highest code in use, and fills no gaps: labels with a dropped code may still be on a shelf. */
export function planBarcodes(
  state: State,
  targets: readonly BarcodeTarget[],
  { prefix = INTERNAL_PREFIX }: { prefix?: string } = {},
) {
  if (!/^2\d$/.test(prefix)) fail('INVALID_BARCODE', 'the internal prefix is 20 to 29')
  const usedCodes = catalogueCodes(state)
  const digits = 12 - prefix.length
  const limit = 10 ** digits - 1
  let next = 1
  for (const code of usedCodes) {
    if (isEan13(code) && code.startsWith(prefix)) next = Math.max(next, Number(code.slice(prefix.length, 12)) + 1)
  }
  return targets.map(({ itemId, variantId = null }) => {
    if (next > limit) fail('BARCODE_RANGE_FULL', `no internal code left after ${prefix}`)
    const body = `${prefix}${String(next++).padStart(digits, '0')}`
    return { itemId, variantId, barcode: body + ean13CheckDigit(body) }
  })
}

type BarcodeAssignment = ReturnType<typeof planBarcodes>[number]

function assignBarcode(
  state: State,
  entry: unknown,
  path: string,
  assignedKeys: Set<string>,
  usedCodes: Set<string>,
): void {
  const data = allowKeys(entry, ['itemId', 'variantId', 'barcode'], path)
  const stored = findById(state.items, assertId(data.itemId, `${path}.itemId`))
  if (!stored) fail('UNKNOWN_ITEM', `${path}.itemId "${data.itemId}"`)
  const variantId = data.variantId == null ? null : assertId(data.variantId, `${path}.variantId`)
  const item = editRow(state.items, stored)
  const variant: Variant | undefined = findById(item.variants, variantId)
  if (variantId && !variant) fail('UNKNOWN_VARIANT', `${path}.variantId "${variantId}"`)
  const key = JSON.stringify([item.id, variantId])
  if (assignedKeys.has(key)) fail('DUPLICATE', `${path} names the same item twice`)
  const target = variant ?? item
  if (target.barcode) {
    fail('BARCODE_EXISTS', `${item.name}${variant ? ` / ${variant.name}` : ''} already has ${target.barcode}`)
  }
  const barcode = assertString(data.barcode, `${path}.barcode`, { min: 13, max: 13 })
  if (!isInternalBarcode(barcode)) {
    fail('INVALID_BARCODE', `${barcode} is not an EAN-13 in the internal range 20-29`)
  }
  if (usedCodes.has(barcode)) fail('BARCODE_TAKEN', barcode)
  assignedKeys.add(key)
  usedCodes.add(barcode)
  target.barcode = barcode
}

interface AssignBarcodesData {
  assignments: BarcodeAssignment[]
}

export function barcodeCommand(state: State, command: Command<AssignBarcodesData>): void {
  const data = allowKeys(command.data, ['assignments'], 'data')
  const entries = assertArray(data.assignments, 'data.assignments', { min: 1, max: MAX_ASSIGNMENTS })
  const usedCodes = catalogueCodes(state)
  const assignedKeys = new Set<string>()
  for (const [index, entry] of entries.entries()) {
    assignBarcode(state, entry, `data.assignments[${index}]`, assignedKeys, usedCodes)
  }
}
