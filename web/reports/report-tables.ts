import { approvalActionText } from '../../shared/access/approval-words.ts'
import type { ApprovalRow } from '../../shared/reports/approvals.ts'
import type { EmployeeRow, HourRow, RefundReportRow, SalesBreakdown } from '../../shared/reports/breakdown.ts'
import type { CashOutRow } from '../../shared/reports/cash-outs.ts'
import type { ControlSummary } from '../../shared/reports/control.ts'
import type { DiscountRow } from '../../shared/reports/granted.ts'
import type { CategoryRow, OptionRow, TakerRow } from '../../shared/reports/line-lists.ts'
import type { LossSummary } from '../../shared/reports/losses.ts'
import type { MenuLineRow, MenuPartRow, MenuRow } from '../../shared/reports/menu-figures.ts'
import type { OrderTypeRow } from '../../shared/reports/order-types.ts'
import type { ServiceRow } from '../../shared/reports/services.ts'
import type { StockReport } from '../../shared/reports/stock-report.ts'
import type { WindowTips } from '../../shared/reports/tips.ts'
import { paperName } from '../../shared/stock/purchase-orders.ts'
import type { ValuedSlot } from '../../shared/stock/valuation.ts'
import { formatDate, formatMoney, formatNumber, signedMoney, type TextKey, t, tIf } from '../i18n.ts'
import type { Column } from '../ui/column-table.ts'
import { joinFacts } from '../ui/html.ts'
import { soldName } from '../ui/sold-name.ts'
import { dayText } from './periods.ts'

/** Every table of the reports, once for the screen and for its file: a file never says something else. */

/** Names as the shop gives them. */
export interface Labels {
  /** No single shop is chosen: rows say where they come from. */
  allStores: boolean
  /** The shop took a service charge. */
  service: boolean
  viaMenu: boolean
  staff(id: string | null, name?: string | null): string
  store(id: string | null): string
  /** A receipt by its number, as on its paper. */
  receipt(id: string | null): string
  /** A shift by its keeper, and when it began. */
  shift(id: string | null): string
  category(row: Pick<CategoryRow, 'categoryId' | 'name'>): string
  orderType(row: OrderTypeRow): string
  reason(id: string | null | undefined, text: string | null): string
}

type Group<Name extends 'byReason' | 'byStaff' | 'byItem' | 'rows'> = ControlSummary[Name][number]
type Loss<Name extends 'byReason' | 'byItem' | 'rows'> = LossSummary[Name][number]

interface Rows {
  employees: EmployeeRow
  takers: TakerRow
  services: ServiceRow
  hours: HourRow
  orderTypes: OrderTypeRow
  categories: CategoryRow
  menus: MenuRow
  menuParts: MenuPartRow
  menuLines: MenuLineRow
  refunds: RefundReportRow
  discounts: DiscountRow
  options: OptionRow
  cashOutCategories: SalesBreakdown['cashOut']['byCategory'][number]
  cashOutRows: CashOutRow
  voidReasons: Group<'byReason'>
  voidStaff: Group<'byStaff'>
  voidItems: Group<'byItem'>
  voidRows: Group<'rows'>
  lossReasons: Loss<'byReason'>
  lossItems: Loss<'byItem'>
  lossRows: Loss<'rows'>
  approvals: ApprovalRow
  tipsStaff: WindowTips['byStaff'][number]
  tipsMethods: WindowTips['byMethod'][number]
  tipsDays: WindowTips['byDay'][number]
  stockValuation: ValuedSlot
  stockOrders: StockReport['orders'][number]
  stockPayables: StockReport['payables'][number]
  stockProduction: StockReport['production'][number]
  stockSerials: StockReport['serials'][number]
}

export type TableName = keyof Rows

/** What a table reads. */
export interface ReportData {
  breakdown: SalesBreakdown
  stock: StockReport
}

export interface ReportTable<Row> {
  columns(labels: Labels): Column<Row>[]
  rows(data: ReportData): readonly Row[]
  bar?: (row: Row) => number
}

type More = Omit<Column<unknown>, 'label' | 'value' | 'type'>
type Value<Row> = Column<Row>['value']

const column =
  (type: Column<unknown>['type']) =>
  <Row>(label: TextKey, value: Value<Row>, more: More = {}): Column<Row> => ({ label: t(label), value, type, ...more })
const [text, count, money] = [column('text'), column('number'), column('money')]
const main = { main: true } as const
const named = { named: true } as const

type Turnover = { sales: number; refunds: number; net: number }
const turnover = <Row extends Turnover>(): Column<Row>[] => [
  money('reports.col.sales', (row) => row.sales),
  money('reports.col.refunds', (row) => row.refunds),
  money('reports.col.net', (row) => row.net, main),
]

const itemLabel = ({ variantName, ...item }: { itemId: string; name: string; variantName: string | null }) =>
  variantName ? `${soldName(item)} · ${variantName}` : soldName(item)
const typeLabel = ({ type }: { type: 'void' | 'comp' }) => t(`voids.type.${type}`)
const two = (hour: number) => String(hour % 24).padStart(2, '0')
const storeColumn = <Row extends { storeId: string | null }>({ allStores, store }: Labels): Column<Row>[] =>
  allStores ? [text('reports.col.store', (row) => store(row.storeId))] : []
const dated = <Row extends { at: string }>(): Column<Row> => text('reports.col.date', (row) => formatDate(row.at))
/** What is missing has a sign that stays with its sum. */
const sumText = (amount: number) => (amount < 0 ? signedMoney(amount, formatMoney) : formatMoney(amount))
const orDash = (words: string) => words || '—'
const dayName = (day: string) => dayText(day, { year: 'numeric' })
/** A day, in words on the screen, and as a date that a spreadsheet can sort. */
const onDay = <Row>(label: TextKey, day: (row: Row) => string, more: More = {}): Column<Row> => ({
  ...text(label, day, more),
  shown: (row) => day(row) && dayName(day(row)),
})
/** Whatever a role may do with a manager's PIN: by its own words, else by those of its right. */
const operation = (type: string) =>
  tIf(`approvals.op.${type}`) ?? tIf(`syncStatus.type.${type}`) ?? tIf(`permission.${type}`) ?? type

const TABLES: { readonly [Name in TableName]: ReportTable<Rows[Name]> } = {
  employees: {
    rows: ({ breakdown }) => breakdown.employees,
    bar: (row) => row.net,
    columns: ({ staff, service }) => [
      text('reports.col.employee', (row) => staff(row.staffId, row.name)),
      count('reports.col.receipts', (row) => row.transactions),
      ...turnover<EmployeeRow>(),
      ...(service ? [money<EmployeeRow>('charges.service', (row) => row.serviceCharge)] : []),
      money('reports.col.discounts', (row) => row.discounts),
      money('reports.col.average', (row) => row.averageTicket, { help: t('dashboard.averageFoot') }),
    ],
  },
  takers: {
    rows: ({ breakdown }) => breakdown.takers ?? [],
    columns: ({ staff }) => [
      text('reports.col.employee', (row) => (row.staffId ? staff(row.staffId, row.name) : t('reports.unknownTaker'))),
      count('reports.col.receipts', (row) => row.receipts),
      count('reports.col.quantity', (row) => row.quantity),
      ...turnover<TakerRow>(),
    ],
  },
  services: {
    rows: ({ breakdown }) => breakdown.services ?? [],
    columns: (labels) => [
      text('reports.col.service', (row) => row.name || t('reports.noService')),
      onDay('reports.col.date', (row) => row.day),
      ...storeColumn<ServiceRow>(labels),
      count('reports.col.receipts', (row) => row.transactions),
      ...turnover<ServiceRow>(),
    ],
  },
  hours: {
    rows: ({ breakdown }) => breakdown.hours,
    bar: (row) => row.net,
    columns: () => [
      text('reports.col.hour', ({ hour }) => `${two(hour)}:00–${two(hour + 1)}:00`),
      count('reports.col.receipts', (row) => row.transactions),
      ...turnover<HourRow>(),
    ],
  },
  orderTypes: {
    rows: ({ breakdown }) => breakdown.orderTypes ?? [],
    bar: (row) => row.total,
    columns: ({ orderType }) => [
      text('reports.col.orderType', orderType),
      count('reports.col.receipts', (row) => row.tickets),
      money('reports.col.net', (row) => row.total, main),
      money('charges.service', (row) => row.serviceCharge),
      money('reports.col.average', (row) => row.averageTicket),
      money('reports.col.commission', (row) => row.commission, { help: t('reports.col.commissionHelp') }),
      money('reports.col.marginNet', (row) => row.margin, { help: t('reports.col.marginNetHelp') }),
    ],
  },
  categories: {
    rows: ({ breakdown }) => breakdown.categories,
    bar: (row) => row.net,
    columns: ({ category, service, viaMenu }) => [
      text('reports.col.category', category),
      count('reports.col.quantity', (row) => row.quantity),
      ...turnover<CategoryRow>(),
      ...(service ? [money<CategoryRow>('charges.service', (row) => row.serviceCharge)] : []),
      money('reports.col.margin', (row) => row.margin),
      ...(viaMenu
        ? [money<CategoryRow>('reports.col.viaMenu', (row) => row.viaMenu ?? 0, { help: t('reports.viaMenuHelp') })]
        : []),
    ],
  },
  menus: {
    rows: ({ breakdown }) => breakdown.menus?.rows ?? [],
    bar: (row) => row.net,
    columns: () => [
      text('reports.col.menu', (row) => row.name || row.itemId),
      count('reports.col.quantity', (row) => row.quantity),
      ...turnover<MenuRow>(),
    ],
  },
  menuParts: {
    rows: ({ breakdown }) => breakdown.menus?.parts ?? [],
    columns: () => [
      text('reports.col.menu', (row) => row.menuName || row.menuItemId),
      text('reports.col.step', (row) => row.stepName),
      text('reports.col.component', itemLabel),
      count('reports.col.quantity', (row) => row.quantity),
      money('reports.col.viaMenu', (row) => row.net),
    ],
  },
  menuLines: {
    rows: ({ breakdown }) => breakdown.menus?.lines ?? [],
    columns: (labels) => [
      dated(),
      text('reports.col.receipt', (row) => row.number),
      ...storeColumn<MenuLineRow>(labels),
      { label: 'menuItemId', value: (row) => row.menuItemId, type: 'text' },
      text('reports.col.menu', (row) => row.menuName),
      text('reports.col.step', (row) => row.stepName),
      { label: 'itemId', value: (row) => row.itemId, type: 'text' },
      text('reports.col.component', itemLabel),
      count('reports.col.quantity', (row) => row.quantity),
      money('reports.col.viaMenu', (row) => row.net),
    ],
  },
  refunds: {
    rows: ({ breakdown }) => breakdown.refunds,
    columns: (labels) => [
      dated(),
      // As its slip says: of two refunds of one sale, only this tells which.
      text('reports.col.receipt', (row) => `#${row.id.slice(-8)}`, named),
      text('reports.col.original', (row) => labels.receipt(row.originalSaleId), named),
      ...storeColumn<RefundReportRow>(labels),
      text('reports.col.employee', (row) => labels.staff(row.staffId, row.staffName), named),
      text('reports.col.reason', (row) => labels.reason(row.reasonId, row.reason), named),
      count('reports.col.items', (row) => row.itemCount),
      money('reports.col.amount', (row) => row.total, main),
    ],
  },
  discounts: {
    rows: ({ breakdown }) => breakdown.discounts,
    bar: (row) => row.amount,
    columns: ({ staff, reason }) => [
      text('reports.col.employee', (row) => staff(row.staffId, row.staffName)),
      text('reports.col.kind', (row) => t(`reports.kind.${row.kind}`)),
      text('reports.col.reason', (row) => reason(row.reasonId, row.reason) || t('reports.manualReason')),
      count('reports.col.count', (row) => row.count),
      money('reports.col.amount', (row) => row.amount, main),
    ],
  },
  options: {
    rows: ({ breakdown }) => breakdown.options,
    bar: (row) => row.quantity,
    columns: () => [
      text('reports.col.group', (row) => row.groupName || t('reports.addons')),
      text('reports.col.option', (row) => row.name),
      count('reports.col.quantity', (row) => row.quantity),
      money('reports.col.optionAmount', (row) => row.amount),
    ],
  },
  cashOutCategories: {
    rows: ({ breakdown }) => breakdown.cashOut.byCategory,
    bar: (row) => row.amount,
    columns: ({ reason }) => [
      text('reports.col.category', (row) => reason(row.reasonId, row.reason) || t('shift.uncategorized')),
      count('reports.col.count', (row) => row.count),
      money('reports.col.amount', (row) => row.amount, main),
    ],
  },
  cashOutRows: {
    rows: ({ breakdown }) => breakdown.cashOut.rows,
    columns: (labels) => [
      dated(),
      ...storeColumn<CashOutRow>(labels),
      text('reports.col.employee', (row) => labels.staff(row.staffId, row.staffName)),
      text('reports.col.category', (row) => labels.reason(row.reasonId, row.reason) || t('shift.uncategorized')),
      text('reports.col.supplier', (row) => row.supplier),
      text('reports.col.note', (row) => row.note),
      text('reports.col.photo', (row) => (row.photos ? t('common.yes') : ''), named),
      money('reports.col.amount', (row) => row.amount, main),
    ],
  },
  voidReasons: {
    rows: ({ breakdown }) => breakdown.voids.byReason,
    bar: (row) => row.amount,
    columns: ({ reason }) => [
      text('reports.col.reason', (row) => orDash(reason(row.reasonId, row.reason))),
      text('reports.col.kind', typeLabel),
      count('reports.col.count', (row) => row.count),
      count('reports.col.quantity', (row) => row.quantity),
      money('reports.col.amount', (row) => row.amount, main),
    ],
  },
  voidStaff: {
    rows: ({ breakdown }) => breakdown.voids.byStaff,
    columns: ({ staff }) => [
      text('reports.col.employee', (row) => staff(row.staffId, row.staffName)),
      text('reports.col.kind', typeLabel),
      count('reports.col.count', (row) => row.count),
      money('reports.col.amount', (row) => row.amount, main),
    ],
  },
  voidItems: {
    rows: ({ breakdown }) => breakdown.voids.byItem,
    columns: () => [
      text('reports.col.item', itemLabel),
      text('reports.col.kind', typeLabel),
      count('reports.col.quantity', (row) => row.quantity),
      money('reports.col.amount', (row) => row.amount, main),
    ],
  },
  voidRows: {
    rows: ({ breakdown }) => breakdown.voids.rows,
    columns: (labels) => [
      dated(),
      text('reports.col.kind', (row) => t(`voids.kind.${row.quantity ? row.kind : 'cheaper'}`), named),
      ...storeColumn<Group<'rows'>>(labels),
      text('reports.col.employee', (row) => labels.staff(row.staffId, row.staffName), named),
      text('reports.col.item', itemLabel, named),
      count('reports.col.quantity', (row) => row.quantity),
      text('reports.col.reason', (row) => joinFacts([labels.reason(row.reasonId, row.reason), row.note]), named),
      money('reports.col.amount', (row) => row.amount, main),
    ],
  },
  lossReasons: {
    rows: ({ breakdown }) => breakdown.losses.byReason,
    bar: (row) => row.cost,
    columns: ({ reason }) => [
      text('reports.col.reason', (row) => orDash(reason(row.reasonId, row.reason))),
      count('reports.col.count', (row) => row.count),
      count('reports.col.quantity', (row) => row.quantity),
      money('reports.col.soldFor', (row) => row.amount),
      money('reports.col.cost', (row) => row.cost, main),
    ],
  },
  lossItems: {
    rows: ({ breakdown }) => breakdown.losses.byItem,
    columns: () => [
      text('reports.col.item', itemLabel),
      count('reports.col.quantity', (row) => row.quantity),
      money('reports.col.soldFor', (row) => row.amount),
      money('reports.col.cost', (row) => row.cost, main),
    ],
  },
  lossRows: {
    rows: ({ breakdown }) => breakdown.losses.rows,
    columns: (labels) => [
      dated(),
      text('reports.col.kind', (row) => t(`losses.kind.${row.kind}`)),
      ...storeColumn<Loss<'rows'>>(labels),
      text('reports.col.employee', (row) => labels.staff(row.staffId, row.staffName)),
      text('reports.col.item', itemLabel),
      count('reports.col.quantity', (row) => row.quantity),
      text('reports.col.reason', (row) => orDash(labels.reason(row.reasonId, row.reason))),
      money('reports.col.soldFor', (row) => row.amount),
      money('reports.col.cost', (row) => row.cost, main),
    ],
  },
  approvals: {
    rows: ({ breakdown }) => breakdown.approvals.rows,
    columns: (labels) => [
      dated(),
      ...storeColumn<ApprovalRow>(labels),
      text('reports.col.requester', (row) => labels.staff(row.requesterId, row.requesterName), named),
      text('reports.col.approver', (row) => labels.staff(row.approverId, row.approverName), named),
      text('reports.col.operation', (row) => operation(row.type)),
      text('reports.col.action', (row) => row.actions.map((need) => approvalActionText(t, sumText, need)).join(' + ')),
      text('reports.col.reason', (row) => labels.reason(row.reasonId, row.reason)),
      text('reports.col.shift', (row) => labels.shift(row.shiftId), named),
      text('reports.col.mode', (row) => t(row.offline ? 'approvals.mode.offline' : 'approvals.mode.online')),
      text('reports.col.selfApproved', (row) => t(row.self ? 'approvals.self' : 'approvals.notSelf'), named),
    ],
  },
  tipsStaff: {
    rows: ({ breakdown }) => breakdown.tips?.byStaff ?? [],
    columns: ({ staff }) => [
      text('reports.col.employee', (row) => staff(row.staffId)),
      money('reports.col.amount', (row) => row.amount, main),
    ],
  },
  tipsMethods: {
    rows: ({ breakdown }) => breakdown.tips?.byMethod ?? [],
    columns: () => [
      text('tip.method', (row) => row.name || row.methodId),
      money('reports.col.amount', (row) => row.amount, main),
    ],
  },
  tipsDays: {
    rows: ({ breakdown }) => breakdown.tips?.byDay ?? [],
    columns: () => [
      text('reports.col.date', (row) => dayName(row.date)),
      money('reports.col.amount', (row) => row.amount, main),
    ],
  },
  stockValuation: {
    rows: ({ stock }) => stock.valuation,
    columns: (labels) => [
      text('reports.col.item', itemLabel),
      ...storeColumn<ValuedSlot>(labels),
      count('reports.col.quantity', (row) => row.quantity),
      count('stock.report.unitCost', (row) => row.unitCost),
      text('stock.report.costSource', (row) => t(`stock.report.source.${row.source}`)),
      money('stock.report.value', (row) => row.value, main),
    ],
  },
  stockOrders: {
    rows: ({ stock }) => stock.orders,
    columns: () => [
      text('stock.report.order', paperName),
      text('reports.col.supplier', (row) => row.supplier),
      text('reports.col.item', itemLabel),
      text('stock.report.ordered', (row) => [formatNumber(row.ordered), row.unitName].filter(Boolean).join(' '), named),
      count('stock.report.received', (row) => row.received),
      count('stock.report.damaged', (row) => row.damaged),
      count('stock.report.remaining', (row) => row.remaining),
      text('stock.report.status', (row) => t(`stock.report.orderStatus.${row.status}` as TextKey)),
    ],
  },
  stockPayables: {
    rows: ({ stock }) => stock.payables,
    columns: () => [
      text('reports.col.supplier', (row) => row.supplier),
      text('stock.report.invoice', (row) => row.invoiceNumber, named),
      onDay('stock.report.due', (row) => row.dueDate, named),
      money('reports.col.amount', (row) => row.amount),
      money('stock.report.paid', (row) => row.paid),
      money('stock.report.balance', (row) => row.balance, main),
    ],
  },
  stockProduction: {
    rows: ({ stock }) => stock.production,
    columns: () => [
      dated(),
      text('stock.report.output', (row) => row.output),
      money('stock.report.consumed', (row) => row.consumedValue, main),
      count('stock.report.unitCost', (row) => row.outputUnitCost),
      text('stock.report.costSource', (row) => t(`stock.report.source.${row.costComplete ? 'average' : 'partial'}`)),
    ],
  },
  stockSerials: {
    rows: ({ stock }) => stock.serials,
    columns: (labels) => [
      text('reports.col.item', itemLabel),
      ...storeColumn<StockReport['serials'][number]>(labels),
      count('stock.report.inStock', (row) => row.in_stock),
      count('stock.report.sold', (row) => row.sold),
      count('stock.report.returned', (row) => row.returned),
      text('stock.report.serialList', (row) => row.serials.join(', ')),
    ],
  },
}

/** A table by its name; it only ever meets rows of its own. */
export const reportTable = (name: TableName) => TABLES[name] as unknown as ReportTable<object>
