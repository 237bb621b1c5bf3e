import { findById } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { paperName } from '../../shared/stock/purchase-orders.ts'
import type { StockMovement } from '../../shared/stock/rows.ts'
import { type NamedMovement, paperNumber } from '../../shared/stock/stock-card.ts'
import type { Client } from '../client/client.ts'
import { formatDate, t } from '../i18n.ts'
import { typeName } from '../staff/type-words.ts'
import { type Column, columnTable } from '../ui/column-table.ts'
import { html, type Markup } from '../ui/html.ts'
import { staffName } from '../ui/staff-name.ts'
import { lineName, movementKind, quantityText } from './stock-words.ts'

/** How the stock came to be what it is, a line a movement. */

/** The paper that somebody can look up; an id has too many characters to be read. */
const referenceOf = (state: State, { refId, paper }: NamedMovement): string =>
  paperName({ reference: paper ?? paperNumber(state, refId), id: refId })

/** What staff took off the shelf: "Expired item · smelled". */
function takenFor({ staffDocuments }: State, { type, refId }: StockMovement): string | undefined {
  const report = type === 'staff_stock_op' ? findById(staffDocuments, refId) : undefined
  if (report?.type !== 'stock_op') return undefined
  const { opType, opLabel, reason } = report.data
  return [typeName({ code: opType, label: opLabel }), reason].filter(Boolean).join(' · ')
}

const onPaper = (state: State, row: NamedMovement): string => `${movementKind(row.type)} ${referenceOf(state, row)}`

/** Why the stock moved. Where nobody gave a reason, the rules wrote codes and ids: people read what happened, on which paper. */
export function reasonOf(state: State, row: NamedMovement): string {
  const { reason, refId, type } = row
  const taken = takenFor(state, row)
  if (taken) return taken
  // The paper of a shipment has another id than the transfer that it is a part of.
  const isTransfer = type.startsWith('staff_transfer_')
  return refId && (isTransfer || reason.includes(refId)) ? onPaper(state, row) : reason
}

/** The newest movements that a test keeps, read from the end: a till may hold a hundred thousand of them. */
export function latestMovements(
  movements: readonly StockMovement[],
  count: number,
  keeps: (row: StockMovement) => boolean,
): StockMovement[] {
  const rows: StockMovement[] = []
  for (let at = movements.length - 1; at >= 0 && rows.length < count; at--) {
    const row = movements[at]
    if (row && keeps(row)) rows.push(row)
  }
  return rows
}

const estimated = () => html`<small>${t('stockcard.estimated')}</small>`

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
  const amount = (value: number | undefined) => (value === undefined ? estimated() : money(value))
  const average = ({ costAfter, costSource }: StockMovement) =>
    costAfter !== undefined && costSource && costSource !== 'average'
      ? html`${money(costAfter)} ${estimated()}`
      : amount(costAfter)
  const columns: Column<NamedMovement>[] = [
    { label: t('common.date'), type: 'text', value: (row) => formatDate(row.at) },
    // Variants are counted apart, such as a strip and a box.
    ...(items || rows.some(({ variantId }) => variantId) ? [item] : []),
    { label: t('common.type'), type: 'text', value: (row) => movementKind(row.type) },
    {
      label: t('doc.reference'),
      type: 'text',
      value: (row) => referenceOf(state, row),
      // An adjustment is on no paper: its reason says what it was.
      shown: (row) => row.type !== 'adjustment' && html`<span title="${row.refId}">${referenceOf(state, row)}</span>`,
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
  const valued: Column<NamedMovement>[] = [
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
    value: (row) => reasonOf(state, row),
    // Its kind and its paper stand in the same line.
    shown: (row) => reasonOf(state, row) !== onPaper(state, row) && reasonOf(state, row),
  }
  return columnTable({
    caption: t('stockcard.movements'),
    columns: [...columns, ...(costs ? valued : []), reason],
    rows,
    money,
    id: (row) => row.id,
  })
}
