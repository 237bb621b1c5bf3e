import { findById } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { OPENING_REASON } from '../../shared/stock/counts.ts'
import { referenceOrShortId } from '../../shared/stock/purchase-orders.ts'
import type { StockMovement } from '../../shared/stock/rows.ts'
import { documentNumber, type NamedMovement } from '../../shared/stock/stock-card.ts'
import type { Client } from '../client/client.ts'
import { formatDate, t } from '../i18n.ts'
import { typeName } from '../staff/type-words.ts'
import { type Column, columnTable } from '../ui/column-table.ts'
import { html, type Markup } from '../ui/html.ts'
import { staffName } from '../ui/staff-name.ts'
import { lineName, movementTypeName, quantityText } from './stock-words.ts'

/** Table of stock movements. */

/** Number of the document that moved the goods, or a short form of its id. */
const movementReference = (state: State, { refId, paper }: NamedMovement): string =>
  referenceOrShortId({ reference: paper ?? documentNumber(state, refId), id: refId })

/** Type and reason of a staff report, such as "Expired item · smelled". */
function staffReason({ staffDocuments }: State, { type, refId }: StockMovement): string | undefined {
  const report = type === 'staff_stock_op' ? findById(staffDocuments, refId) : undefined
  if (report?.type !== 'stock_op') return undefined
  const { opType, opLabel, reason } = report.data
  return [typeName({ code: opType, label: opLabel }), reason].filter(Boolean).join(' · ')
}

const typeAndReference = (state: State, row: NamedMovement): string =>
  `${movementTypeName(row.type)} ${movementReference(state, row)}`

/**
 * Reason of a movement, for people. If nobody gave one, the stored reason has codes and ids: the type and the document
 * are shown instead.
 */
export function reasonText(state: State, row: NamedMovement): string {
  const { reason, refId, type } = row
  if (reason === OPENING_REASON) return t('stockcard.opening')
  const givenReason = staffReason(state, row)
  if (givenReason) return givenReason
  // A shipment's document has another id than its transfer.
  const isTransfer = type.startsWith('staff_transfer_')
  // The receipt of a counted delivery has the id of the staff's report after `rc-`.
  const hasCode = isTransfer || reason.includes(refId.replace(/^rc-/, ''))
  return refId && hasCode ? typeAndReference(state, row) : reason
}

/** Reads from the end, since a till may have a hundred thousand movements. */
export function latestMovements(
  movements: readonly StockMovement[],
  count: number,
  matches: (row: StockMovement) => boolean,
): StockMovement[] {
  const rows: StockMovement[] = []
  for (let index = movements.length - 1; index >= 0 && rows.length < count; index--) {
    const row = movements[index]
    if (row && matches(row)) rows.push(row)
  }
  return rows
}

const estimatedNote = () => html`<small>${t('stockcard.estimated')}</small>`

export function movementTable(
  { state, money }: Pick<Client, 'state' | 'money'>,
  rows: readonly NamedMovement[],
  { costs, items = false }: { costs: boolean; items?: boolean },
): Markup {
  const item: Column<NamedMovement> = {
    label: t('common.item'),
    type: 'text',
    value: (row) => lineName(state, row),
  }
  const amount = (value: number | undefined) => (value === undefined ? estimatedNote() : money(value))
  const average = ({ costAfter, costSource }: StockMovement) =>
    costAfter !== undefined && costSource && costSource !== 'average'
      ? html`${money(costAfter)} ${estimatedNote()}`
      : amount(costAfter)
  const columns: Column<NamedMovement>[] = [
    { label: t('common.date'), type: 'text', value: (row) => formatDate(row.at) },
    // Variants are counted apart, such as a strip and a box.
    ...(items || rows.some(({ variantId }) => variantId) ? [item] : []),
    { label: t('common.type'), type: 'text', value: (row) => movementTypeName(row.type) },
    {
      label: t('doc.reference'),
      type: 'text',
      value: (row) => movementReference(state, row),
      // An adjustment is on no paper: its reason says what it was.
      shown: (row) =>
        row.type !== 'adjustment' && html`<span title="${row.refId}">${movementReference(state, row)}</span>`,
    },
    { label: t('stockcard.actor'), type: 'text', value: ({ actor }) => staffName(state, actor) },
    { label: t('stockcard.in'), type: 'number', value: (row) => Math.max(0, row.quantity) },
    { label: t('stockcard.out'), type: 'number', value: (row) => Math.max(0, -row.quantity) },
    {
      label: t('stockcard.balance'),
      type: 'number',
      value: (row) => row.after,
      shown: (row) => quantityText(row.after),
      main: true,
    },
  ]
  const costColumns: Column<NamedMovement>[] = [
    { label: t('doc.unitCost'), type: 'money', value: (row) => row.unitCost, shown: (row) => amount(row.unitCost) },
    {
      label: t('inventory.value'),
      type: 'money',
      value: (row) => row.value,
      shown: ({ value }) => (value === undefined ? '' : money(value)),
    },
    { label: t('stockcard.average'), type: 'money', value: (row) => row.costAfter, shown: average },
  ]
  const reason: Column<NamedMovement> = {
    label: t('inventory.reasonCol'),
    type: 'text',
    value: (row) => reasonText(state, row),
    // Left out if it only repeats the type and the document, which have columns of their own.
    shown: (row) => reasonText(state, row) !== typeAndReference(state, row) && reasonText(state, row),
  }
  return columnTable({
    caption: t('stockcard.movements'),
    columns: [...columns, ...(costs ? costColumns : []), reason],
    rows,
    money,
    id: (row) => row.id,
  })
}
