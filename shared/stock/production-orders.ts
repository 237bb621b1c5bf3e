/*
 * Turns the draft of a production order into the record to store, and moves the stock if the order
 * is applied. The ingredients are checked first, because each output is then compared with them. A
 * draft or cancelled order ends after these checks. An applied one values its ingredients, divides
 * their total over the produced quantity, and books ingredients out and products in with a single
 * call to the ledger. Serial numbers follow the stock change, and the returned record carries the
 * costs that were used.
 */
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { allowKeys, assertEach, assertId, assertQuantity, findById } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { costOf, roundUnitCost, stockValue } from './average-cost.ts'
import { authorship, type DocumentDraft, movementReason } from './document-draft.ts'
import { type CheckedLine, lineKey } from './document-lines.ts'
import type { ProductionInput, ProductionOrder, ProductionOutput } from './document-rows.ts'
import { applyStockChanges, pooledAt } from './ledger.ts'
import type { StockChange } from './rows.ts'
import { lineSerials, parseSerials, serialsIn } from './serials.ts'
import { baseQuantity } from './units.ts'

/** Production orders: ingredients become stocked products, which take over their cost. */

export const PRODUCTION_STATUSES = ['draft', 'applied', 'cancelled'] as const
const MAX_INPUTS = 100

/** Validates the ingredients that a production order uses up. */
export function productionInputs(state: State, value: unknown): ProductionInput[] {
  const inputs = assertEach(value, 'data.inputs', { min: 1, max: MAX_INPUTS }, (entry, path): ProductionInput => {
    const data = allowKeys(entry, ['itemId', 'variantId', 'quantity'], path)
    const item = findById(state.items, assertId(data.itemId, `${path}.itemId`))
    if (!item) return fail('UNKNOWN_ITEM', 'Unknown item')
    if (item.components?.length) {
      fail('PRODUCTION_INPUT_IS_RECIPE', `${path}: "${item.name}" is a recipe, list its ingredients instead`)
    }
    const variantId = data.variantId ? assertId(data.variantId, `${path}.variantId`) : null
    if (variantId && !findById(item.variants, variantId)) fail('UNKNOWN_VARIANT', 'Unknown variant')
    // Items sold by weight may be used up in fractions, all others in whole numbers.
    const quantity = assertQuantity(data.quantity, `${path}.quantity`, { integer: !item.soldByWeight })
    return { itemId: item.id, variantId, quantity }
  })
  // The key covers item and variant, so two variants of one item are two ingredients. Listing the
  // same one twice is refused rather than added up.
  if (new Set(inputs.map(lineKey)).size < inputs.length) fail('DUPLICATE', 'data.inputs lists an ingredient twice')
  return inputs
}

function parseOutput(line: CheckedLine, inputs: readonly ProductionInput[]): ProductionOutput {
  const { item, variantId, quantity, note, data, path } = line
  const refuse = (code: 'PRODUCTION_OUTPUT_IS_RECIPE' | 'STOCK_NOT_TRACKED' | 'PRODUCTION_CYCLE', detail: string) =>
    fail(code, `${path}: "${item.name}" ${detail}`)
  if (item.components?.length) {
    refuse('PRODUCTION_OUTPUT_IS_RECIPE', 'is sold as a recipe; produce a stocked item without components')
  }
  // Compares with false, so an item that leaves the field out counts as tracked.
  if (item.trackStock === false) refuse('STOCK_NOT_TRACKED', 'does not track stock')
  // Compares item ids without variants: an order can't turn one variant of an item into another.
  if (inputs.some((input) => input.itemId === item.id)) refuse('PRODUCTION_CYCLE', 'cannot consume itself')
  // Products are counted in stock units: a purchase unit on the line doesn't allow half pieces.
  baseQuantity(item, quantity, 1, `${path}.quantity`)
  // Without serials this is false, and spreading false adds no field to the line.
  const serials = data.serials != null && { serials: parseSerials(data.serials, `${path}.serials`) }
  return { itemId: item.id, variantId, quantity, ...(note && { note }), ...serials }
}

function valuedInput(state: State, input: ProductionInput, storeId: string) {
  const item = findById(state.items, input.itemId) as Item
  // Where the store pools an item's stock, the cost is looked up without a variant, as the cost
  // then belongs to the item as a whole.
  const { unitCost, source } = costOf(state, item, storeId, pooledAt(item, storeId) ? null : input.variantId)
  return { ...input, unitCost, costSource: source, value: stockValue(input.quantity, unitCost) }
}

/** Returns the record of a production order to store. If it is applied, also changes the stock. */
export function productionOrderCommand(
  state: State,
  command: Command,
  draft: DocumentDraft<ProductionOrder>,
): ProductionOrder {
  const { id, stored, merged, status, storeId } = draft
  if (status !== 'draft' && status !== 'applied' && status !== 'cancelled') {
    return fail('INVALID_ENUM', `data.status must be one of ${PRODUCTION_STATUSES.join(', ')}`)
  }
  const ingredients = productionInputs(state, merged.inputs)
  const outputs = draft.lines.map((line) => parseOutput(line, ingredients))
  const order: ProductionOrder = {
    ...merged,
    id,
    type: 'production_order',
    status,
    storeId,
    lines: outputs,
    inputs: ingredients,
    stockApplied: false,
    final: status === 'cancelled',
    appliedAt: null,
    ...authorship(command, stored),
  }
  // A draft or cancelled order was validated like an applied one, but has no costs and leaves the
  // stock alone.
  if (status !== 'applied') return order

  // All inputs are valued before any stock changes.
  const inputs = ingredients.map((input) => valuedInput(state, input, storeId))
  const consumedValue = sum(inputs, (input) => input.value)
  const producedQuantity = sum(outputs, (output) => output.quantity)
  // Every output gets the same cost per unit, whatever the item. Ingredients worth 30,000 that
  // become 10 of one product and 5 of another give 30,000 / 15 = 2,000 for each piece.
  const unitCost = roundUnitCost(consumedValue / producedQuantity)
  const reason = movementReason(draft, 'production')
  const change = ({ itemId, variantId }: ProductionOutput, delta: number, type: string): StockChange => {
    return { itemId, variantId, storeId, reason, delta, type }
  }
  // Ingredients come first with a negative delta, products follow with a positive one.
  const changes = [
    ...inputs.map((input) => change(input, -input.quantity, 'production_consumed')),
    ...outputs.map((output) => {
      // A cost of 0 marks the movement as not valued, which happens when the ingredients have no
      // value.
      return { ...change(output, output.quantity, 'production_output'), unitCost, valued: unitCost > 0 }
    }),
  ]
  applyStockChanges(state, changes, command, { refId: id, refType: 'document' })
  // The outputs were mapped from the same draft lines, so an index finds the same line in both
  // lists. Filtering or sorting one of them would attach costs and serials to the wrong product.
  const lines = draft.lines.map(({ item, variantId, quantity, data, path }, index): ProductionOutput => {
    const serials = lineSerials(state, item, data.serials, quantity, path)
    serialsIn(state, { item, variantId, storeId, serials, ref: id, kind: 'produced', at: command.at })
    return { ...(outputs[index] as ProductionOutput), ...(data.serials != null && { serials }), unitCost }
  })
  // The spread comes first, so that the fields below replace the draft values of the order. One
  // ingredient without a known cost is enough to make costComplete false.
  return {
    ...order,
    lines,
    inputs,
    consumedValue,
    outputUnitCost: unitCost,
    costComplete: inputs.every((input) => input.costSource !== 'none'),
    stockApplied: true,
    final: true,
    appliedAt: command.at,
  }
}
