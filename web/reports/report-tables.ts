/*
 * Turns report figures that were computed elsewhere into tables: for each table name, one function
 * picks the rows out of ReportData and another builds the columns. A caller gets a table through
 * reportTable, gives the data to its rows function and the Labels to its columns function, and
 * then applies each column's value to each row. Headings are translated when the columns function
 * runs, not when the module loads, so columns built later follow the texts in force then. The
 * tables add up nothing and keep no state. Names of staff, stores, receipts and reasons come from
 * the caller through Labels, which also decides whether the optional columns exist.
 */
import { approvalActionText } from '../../shared/access/approval-words.ts'
import type { ApprovalRow } from '../../shared/reports/approvals.ts'
import type { EmployeeRow, HourRow, RefundReportRow, SalesBreakdown } from '../../shared/reports/breakdown.ts'
import type { CashOutRow } from '../../shared/reports/cash-outs.ts'
import type { ControlSummary } from '../../shared/reports/control.ts'
import type { DiscountRow } from '../../shared/reports/grants.ts'
import type { CategoryRow, OptionRow, TakerRow } from '../../shared/reports/line-lists.ts'
import type { LossSummary } from '../../shared/reports/losses.ts'
import type { MenuLineRow, MenuPartRow, MenuRow } from '../../shared/reports/menu-figures.ts'
import type { OrderTypeRow } from '../../shared/reports/order-types.ts'
import type { ServiceRow } from '../../shared/reports/services.ts'
import type { StockReport } from '../../shared/reports/stock-report.ts'
import type { WindowTips } from '../../shared/reports/tips.ts'
import { referenceOrShortId } from '../../shared/stock/purchase-orders.ts'
import type { ValuedSlot } from '../../shared/stock/valuation.ts'
import { PUNCH_CARD_DISCOUNT } from '../../shared/value/punch-cards.ts'
import { formatDate, formatMoney, formatNumber, signedMoney, type TextKey, t, tIf } from '../i18n.ts'
import type { Column } from '../ui/column-table.ts'
import { joinFacts } from '../ui/html.ts'
import { soldName } from '../ui/sold-name.ts'
import { dayText } from './periods.ts'

/** Tables of the reports. The screen and the CSV file share them, so that both say the same. */

/** Names that the shop uses, and which optional columns its tables have. */
export interface Labels {
  /** Set if all stores are chosen: rows then name theirs. */
  allStores: boolean
  /** The shop took a service charge. */
  service: boolean
  /**
   * Adds to the categories table the column with the amount that each category took through menus.
   * No other table reads this flag.
   */
  viaMenu: boolean
  /**
   * Most tables pass the name kept in the row beside the id, but tipsStaff passes the id alone, so
   * an implementation has to manage without a name. Tables destructure this function and its
   * neighbours from the object, so none of them may depend on `this`.
   */
  staff(id: string | null, name?: string | null): string
  /**
   * Called just by storeColumn, and then only if allStores is set.
   */
  store(id: string | null): string
  /** Number of a receipt as printed. */
  receipt(id: string | null): string
  /** Keeper and start of a shift. */
  shift(id: string | null): string
  /**
   * Takes the whole row because the categories table uses this function directly as the value of a
   * column. The same goes for orderType.
   */
  category(row: Pick<CategoryRow, 'categoryId' | 'name'>): string
  orderType(row: OrderTypeRow): string
  /**
   * An empty result means that there is nothing to name. Callers test for it and put their own
   * words or a dash instead, so a placeholder returned from here would hide those.
   */
  reason(id: string | null | undefined, text: string | null): string
}

/**
 * Takes the row type from the list in the summary itself, so a field renamed there shows up as a
 * type error in the columns here.
 */
type ControlGroupRow<Name extends 'byReason' | 'byStaff' | 'byItem' | 'rows'> = ControlSummary[Name][number]
type LossGroupRow<Name extends 'byReason' | 'byItem' | 'rows'> = LossSummary[Name][number]

/**
 * Ties each table name to the type of its rows. TABLES is typed from this list: a name added here
 * without a table does not compile, and neither does a table without a name here.
 */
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
  voidReasons: ControlGroupRow<'byReason'>
  voidStaff: ControlGroupRow<'byStaff'>
  voidItems: ControlGroupRow<'byItem'>
  voidRows: ControlGroupRow<'rows'>
  lossReasons: LossGroupRow<'byReason'>
  lossItems: LossGroupRow<'byItem'>
  lossRows: LossGroupRow<'rows'>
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

/**
 * Both parts are required, although each table reads just one of them: the tables whose names
 * start with "stock" read the stock report, the others read the breakdown.
 */
export interface ReportData {
  breakdown: SalesBreakdown
  stock: StockReport
}

/**
 * The rows are mostly the very arrays inside the report data, not copies. They are readonly for
 * that reason: sorting them in place would reorder the data for every other reader.
 */
export interface ReportTable<Row> {
  columns(labels: Labels): Column<Row>[]
  rows(data: ReportData): readonly Row[]
  /**
   * Figure of a row for its bar. In each table that has one, it is a figure that also stands in
   * one of the columns, so a change of that column has to be made here too.
   */
  bar?: (row: Row) => number
}

/**
 * Leaves out the three properties that the column helpers set themselves. Options are spread last,
 * so without this an option could silently replace a label, value or type.
 */
type ColumnOptions = Omit<Column<unknown>, 'label' | 'value' | 'type'>
type Value<Row> = Column<Row>['value']

/**
 * Takes the column type first and returns a generic function, so that one helper per type serves
 * rows of any shape: Row is settled anew at each call. The label is translated during that call,
 * which is why columns are built inside functions and not kept as constants.
 */
const column =
  (type: Column<unknown>['type']) =>
  <Row>(label: TextKey, value: Value<Row>, options: ColumnOptions = {}): Column<Row> => ({
    label: t(label),
    value,
    type,
    ...options,
  })
const [text, count, money] = [column('text'), column('number'), column('money')]
/**
 * Shared by many columns, which is harmless because column spreads it into a new object each time.
 */
const MAIN = { main: true } as const
const LABELLED = { named: true } as const

type Turnover = { sales: number; refunds: number; net: number }
/**
 * The net figure is shown as the row gives it, not worked out here as sales less refunds. Whoever
 * computes the rows has to keep the three in agreement.
 */
const turnoverColumns = <Row extends Turnover>(): Column<Row>[] => [
  money('reports.col.sales', (row) => row.sales),
  money('reports.col.refunds', (row) => row.refunds),
  money('reports.col.net', (row) => row.net, MAIN),
]

/**
 * Takes the variant out before soldName sees the item, then adds it behind a dot. If soldName
 * gives "Latte" and the variant is "Large", the label is "Latte · Large"; with a null or empty
 * variant it is just "Latte".
 */
const itemLabel = ({ variantName, ...item }: { itemId: string; name: string; variantName: string | null }) =>
  variantName ? `${soldName(item)} · ${variantName}` : soldName(item)
/**
 * The narrow type of the parameter lets the compiler check that both resulting text keys exist.
 */
const controlTypeLabel = ({ type }: { type: 'void' | 'comp' }) => t(`voids.type.${type}`)
/**
 * The remainder is for the end of the last hour: for hour 23 the hours table also asks for 24,
 * which becomes 0, so the row reads "23:00–00:00". Padding turns 9 into "09".
 */
const twoDigitHour = (hour: number) => String(hour % 24).padStart(2, '0')
/**
 * Returns a list of one column or none, so that tables can spread it in place without a condition
 * of their own.
 */
const storeColumn = <Row extends { storeId: string | null }>({ allStores, store }: Labels): Column<Row>[] =>
  allStores ? [text('reports.col.store', (row) => store(row.storeId))] : []
/**
 * The formatted text is the value itself, unlike in dayColumn, which keeps the plain day as the
 * value and formats it apart.
 */
const dateColumn = <Row extends { at: string }>(): Column<Row> => text('reports.col.date', (row) => formatDate(row.at))
/** No line break separates this minus sign from its amount. */
const sumText = (amount: number) => (amount < 0 ? signedMoney(amount, formatMoney) : formatMoney(amount))
const textOrDash = (words: string) => words || '—'
/**
 * Adds the year to what dayText gives by default, since a period may run across the turn of a
 * year.
 */
const longDayText = (day: string) => dayText(day, { year: 'numeric' })
/** A day: in words on screen, and in the file as a date that spreadsheets can sort. */
const dayColumn = <Row>(label: TextKey, day: (row: Row) => string, options: ColumnOptions = {}): Column<Row> => ({
  ...text(label, day, options),
  // An empty day stays empty and never reaches the date formatter. As this comes after the spread,
  // it also wins over a `shown` passed in the options.
  shown: (row) => day(row) && longDayText(day(row)),
})
/** Names an approved operation by a text of its own, or else by that of its command or permission. */
const operationName = (type: string) =>
  tIf(`approvals.op.${type}`) ?? tIf(`syncStatus.type.${type}`) ?? tIf(`permission.${type}`) ?? type

/**
 * Each entry is checked against its own row type. Some parts of the breakdown may be absent, such
 * as takers, services, order types, menus and tips; their tables then have no rows instead of
 * failing.
 */
const TABLES: { readonly [Name in TableName]: ReportTable<Rows[Name]> } = {
  employees: {
    rows: ({ breakdown }) => breakdown.employees,
    bar: (row) => row.net,
    columns: ({ staff, service }) => [
      text('reports.col.employee', (row) => staff(row.staffId, row.name)),
      count('reports.col.receipts', (row) => row.transactions),
      ...turnoverColumns<EmployeeRow>(),
      ...(service ? [money<EmployeeRow>('charges.service', (row) => row.serviceCharge)] : []),
      money('reports.col.discounts', (row) => row.discounts),
      money('reports.col.average', (row) => row.averageTicket, { help: t('dashboard.averageFoot') }),
    ],
  },
  takers: {
    rows: ({ breakdown }) => breakdown.takers ?? [],
    // A row without a staff id gets words of its own here and is not passed to the staff function.
    columns: ({ staff }) => [
      text('reports.col.employee', (row) => (row.staffId ? staff(row.staffId, row.name) : t('reports.unknownTaker'))),
      count('reports.col.receipts', (row) => row.receipts),
      count('reports.col.quantity', (row) => row.quantity),
      ...turnoverColumns<TakerRow>(),
    ],
  },
  services: {
    rows: ({ breakdown }) => breakdown.services ?? [],
    columns: (labels) => [
      text('reports.col.service', (row) => row.name || t('reports.noService')),
      dayColumn('reports.col.date', (row) => row.day),
      ...storeColumn<ServiceRow>(labels),
      count('reports.col.receipts', (row) => row.transactions),
      ...turnoverColumns<ServiceRow>(),
    ],
  },
  hours: {
    rows: ({ breakdown }) => breakdown.hours,
    bar: (row) => row.net,
    columns: () => [
      text('reports.col.hour', ({ hour }) => `${twoDigitHour(hour)}:00–${twoDigitHour(hour + 1)}:00`),
      count('reports.col.receipts', (row) => row.transactions),
      ...turnoverColumns<HourRow>(),
    ],
  },
  orderTypes: {
    rows: ({ breakdown }) => breakdown.orderTypes ?? [],
    bar: (row) => row.total,
    // This table has a net column but none for sales or refunds, so it does not use
    // turnoverColumns: its rows carry a single total. Its service charge column does not depend on
    // the service flag, unlike those of employees and categories.
    columns: ({ orderType }) => [
      text('reports.col.orderType', orderType),
      count('reports.col.receipts', (row) => row.tickets),
      money('reports.col.net', (row) => row.total, MAIN),
      money('charges.service', (row) => row.serviceCharge),
      money('reports.col.average', (row) => row.averageTicket),
      money('reports.col.commission', (row) => row.commission, { help: t('reports.col.commissionHelp') }),
      money('reports.col.marginNet', (row) => row.margin, { help: t('reports.col.marginNetHelp') }),
    ],
  },
  categories: {
    rows: ({ breakdown }) => breakdown.categories,
    bar: (row) => row.net,
    // The column order is fixed here, with the optional ones spread in at their places. A category
    // without a menu amount counts as 0, so the column holds a number in each row.
    columns: ({ category, service, viaMenu }) => [
      text('reports.col.category', category),
      count('reports.col.quantity', (row) => row.quantity),
      ...turnoverColumns<CategoryRow>(),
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
    // The id stands in if the item has no name, so that the row can still be told from others.
    columns: () => [
      text('reports.col.menu', (row) => row.name || row.itemId),
      count('reports.col.quantity', (row) => row.quantity),
      ...turnoverColumns<MenuRow>(),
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
    // The two id columns are written out as plain objects because column accepts only keys of
    // translated texts. Their headings therefore stay the same in every language, and the ids tell
    // apart items that share a name.
    columns: (labels) => [
      dateColumn(),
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
      dateColumn(),
      // As printed on its slip: only this distinguishes two refunds of one sale.
      text('reports.col.receipt', (row) => `#${row.id.slice(-8)}`, LABELLED),
      text('reports.col.original', (row) => labels.receipt(row.originalSaleId), LABELLED),
      ...storeColumn<RefundReportRow>(labels),
      text('reports.col.employee', (row) => labels.staff(row.staffId, row.staffName), LABELLED),
      text('reports.col.reason', (row) => labels.reason(row.reasonId, row.reason), LABELLED),
      count('reports.col.items', (row) => row.itemCount),
      money('reports.col.amount', (row) => row.total, MAIN),
    ],
  },
  discounts: {
    rows: ({ breakdown }) => breakdown.discounts,
    bar: (row) => row.amount,
    columns: ({ staff, reason }) => [
      text('reports.col.employee', (row) => staff(row.staffId, row.staffName)),
      text('reports.col.kind', (row) => t(`reports.kind.${row.kind}`)),
      text('reports.col.reason', (row) => {
        // Promotions and the shop's own reasons may have the same name.
        const isPunchCard = row.kind === 'line' && !row.reasonId && row.reason === PUNCH_CARD_DISCOUNT
        // The three tests matter together: a reason with an id is one that the shop set up, and
        // keeps its own name even if that equals the punch card text. Otherwise the words of the
        // reason are used, and if those are empty, the discount counts as a manual one.
        return isPunchCard ? t('prepaid.type.units') : reason(row.reasonId, row.reason) || t('reports.manualReason')
      }),
      count('reports.col.count', (row) => row.count),
      money('reports.col.amount', (row) => row.amount, MAIN),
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
    // A cash-out whose reason comes out empty is listed as uncategorized. cashOutRows uses the
    // same fallback, so that a group and its single rows carry the same name.
    columns: ({ reason }) => [
      text('reports.col.category', (row) => reason(row.reasonId, row.reason) || t('shift.uncategorized')),
      count('reports.col.count', (row) => row.count),
      money('reports.col.amount', (row) => row.amount, MAIN),
    ],
  },
  cashOutRows: {
    rows: ({ breakdown }) => breakdown.cashOut.rows,
    columns: (labels) => [
      dateColumn(),
      ...storeColumn<CashOutRow>(labels),
      text('reports.col.employee', (row) => labels.staff(row.staffId, row.staffName)),
      text('reports.col.category', (row) => labels.reason(row.reasonId, row.reason) || t('shift.uncategorized')),
      text('reports.col.supplier', (row) => row.supplier),
      text('reports.col.note', (row) => row.note),
      text('reports.col.photo', (row) => (row.photos ? t('common.yes') : ''), LABELLED),
      money('reports.col.amount', (row) => row.amount, MAIN),
    ],
  },
  voidReasons: {
    rows: ({ breakdown }) => breakdown.voids.byReason,
    bar: (row) => row.amount,
    // Rows show their type as well as their reason, because one reason can occur for both a void
    // and a comp.
    columns: ({ reason }) => [
      text('reports.col.reason', (row) => textOrDash(reason(row.reasonId, row.reason))),
      text('reports.col.kind', controlTypeLabel),
      count('reports.col.count', (row) => row.count),
      count('reports.col.quantity', (row) => row.quantity),
      money('reports.col.amount', (row) => row.amount, MAIN),
    ],
  },
  voidStaff: {
    rows: ({ breakdown }) => breakdown.voids.byStaff,
    columns: ({ staff }) => [
      text('reports.col.employee', (row) => staff(row.staffId, row.staffName)),
      text('reports.col.kind', controlTypeLabel),
      count('reports.col.count', (row) => row.count),
      money('reports.col.amount', (row) => row.amount, MAIN),
    ],
  },
  voidItems: {
    rows: ({ breakdown }) => breakdown.voids.byItem,
    columns: () => [
      text('reports.col.item', itemLabel),
      text('reports.col.kind', controlTypeLabel),
      count('reports.col.quantity', (row) => row.quantity),
      money('reports.col.amount', (row) => row.amount, MAIN),
    ],
  },
  voidRows: {
    rows: ({ breakdown }) => breakdown.voids.rows,
    // A row with quantity 0 is labelled "cheaper" whatever its kind says: no units were taken off,
    // so the text for its kind would not fit. For example, quantity 2 gives the text of the row's
    // own kind. Reason and note share one column, joined by joinFacts.
    columns: (labels) => [
      dateColumn(),
      text('reports.col.kind', (row) => t(`voids.kind.${row.quantity ? row.kind : 'cheaper'}`), LABELLED),
      ...storeColumn<ControlGroupRow<'rows'>>(labels),
      text('reports.col.employee', (row) => labels.staff(row.staffId, row.staffName), LABELLED),
      text('reports.col.item', itemLabel, LABELLED),
      count('reports.col.quantity', (row) => row.quantity),
      text('reports.col.reason', (row) => joinFacts([labels.reason(row.reasonId, row.reason), row.note]), LABELLED),
      money('reports.col.amount', (row) => row.amount, MAIN),
    ],
  },
  lossReasons: {
    rows: ({ breakdown }) => breakdown.losses.byReason,
    bar: (row) => row.cost,
    // Shows two amounts that must not be mixed up: `amount` goes under the sold-for heading, while
    // `cost` is the main figure and also feeds the bar. The three loss tables keep to this.
    columns: ({ reason }) => [
      text('reports.col.reason', (row) => textOrDash(reason(row.reasonId, row.reason))),
      count('reports.col.count', (row) => row.count),
      count('reports.col.quantity', (row) => row.quantity),
      money('reports.col.soldFor', (row) => row.amount),
      money('reports.col.cost', (row) => row.cost, MAIN),
    ],
  },
  lossItems: {
    rows: ({ breakdown }) => breakdown.losses.byItem,
    columns: () => [
      text('reports.col.item', itemLabel),
      count('reports.col.quantity', (row) => row.quantity),
      money('reports.col.soldFor', (row) => row.amount),
      money('reports.col.cost', (row) => row.cost, MAIN),
    ],
  },
  lossRows: {
    rows: ({ breakdown }) => breakdown.losses.rows,
    columns: (labels) => [
      dateColumn(),
      text('reports.col.kind', (row) => t(`losses.kind.${row.kind}`)),
      ...storeColumn<LossGroupRow<'rows'>>(labels),
      text('reports.col.employee', (row) => labels.staff(row.staffId, row.staffName)),
      text('reports.col.item', itemLabel),
      count('reports.col.quantity', (row) => row.quantity),
      text('reports.col.reason', (row) => textOrDash(labels.reason(row.reasonId, row.reason))),
      money('reports.col.soldFor', (row) => row.amount),
      money('reports.col.cost', (row) => row.cost, MAIN),
    ],
  },
  approvals: {
    rows: ({ breakdown }) => breakdown.approvals.rows,
    // One approval may cover several actions; their texts are joined with " + " in a single cell,
    // so the row count stays the number of approvals. Amounts inside those texts go through
    // sumText, which keeps a minus sign on the same line as its number.
    columns: (labels) => [
      dateColumn(),
      ...storeColumn<ApprovalRow>(labels),
      text('reports.col.requester', (row) => labels.staff(row.requesterId, row.requesterName), LABELLED),
      text('reports.col.approver', (row) => labels.staff(row.approverId, row.approverName), LABELLED),
      text('reports.col.operation', (row) => operationName(row.type)),
      text('reports.col.action', (row) => row.actions.map((need) => approvalActionText(t, sumText, need)).join(' + ')),
      text('reports.col.reason', (row) => labels.reason(row.reasonId, row.reason)),
      text('reports.col.shift', (row) => labels.shift(row.shiftId), LABELLED),
      text('reports.col.mode', (row) => t(row.offline ? 'approvals.mode.offline' : 'approvals.mode.online')),
      text('reports.col.selfApproved', (row) => t(row.self ? 'approvals.self' : 'approvals.notSelf'), LABELLED),
    ],
  },
  tipsStaff: {
    rows: ({ breakdown }) => breakdown.tips?.byStaff ?? [],
    // These rows are named by id alone, so the name depends entirely on what the labels know about
    // that person.
    columns: ({ staff }) => [
      text('reports.col.employee', (row) => staff(row.staffId)),
      money('reports.col.amount', (row) => row.amount, MAIN),
    ],
  },
  tipsMethods: {
    rows: ({ breakdown }) => breakdown.tips?.byMethod ?? [],
    columns: () => [
      text('tip.method', (row) => row.name || row.methodId),
      money('reports.col.amount', (row) => row.amount, MAIN),
    ],
  },
  tipsDays: {
    rows: ({ breakdown }) => breakdown.tips?.byDay ?? [],
    columns: () => [
      text('reports.col.date', (row) => longDayText(row.date)),
      money('reports.col.amount', (row) => row.amount, MAIN),
    ],
  },
  stockValuation: {
    rows: ({ stock }) => stock.valuation,
    // The unit cost is a plain number column while the value is a money column, so the two are not
    // formatted alike. stockProduction treats its unit cost the same way.
    columns: (labels) => [
      text('reports.col.item', itemLabel),
      ...storeColumn<ValuedSlot>(labels),
      count('reports.col.quantity', (row) => row.quantity),
      count('stock.report.unitCost', (row) => row.unitCost),
      text('stock.report.costSource', (row) => t(`stock.report.source.${row.source}`)),
      money('stock.report.value', (row) => row.value, MAIN),
    ],
  },
  stockOrders: {
    rows: ({ stock }) => stock.orders,
    // The ordered quantity is text because it carries its unit: 12 with "kg" gives "12 kg", and
    // without a unit just "12". The filter drops a missing unit but not a quantity of 0, which is
    // already the text "0" by then. The cast on the status key switches off the compiler's check,
    // so a new status needs its text added by hand.
    columns: () => [
      text('stock.report.order', referenceOrShortId),
      text('reports.col.supplier', (row) => row.supplier),
      text('reports.col.item', itemLabel),
      text(
        'stock.report.ordered',
        (row) => [formatNumber(row.ordered), row.unitName].filter(Boolean).join(' '),
        LABELLED,
      ),
      count('stock.report.received', (row) => row.received),
      count('stock.report.damaged', (row) => row.damaged),
      count('stock.report.remaining', (row) => row.remaining),
      text('stock.report.status', (row) => t(`stock.report.orderStatus.${row.status}` as TextKey)),
    ],
  },
  stockPayables: {
    rows: ({ stock }) => stock.payables,
    // The due day goes through dayColumn, so an invoice with an empty due date shows an empty
    // cell.
    columns: () => [
      text('reports.col.supplier', (row) => row.supplier),
      text('stock.report.invoice', (row) => row.invoiceNumber, LABELLED),
      dayColumn('stock.report.due', (row) => row.dueDate, LABELLED),
      money('reports.col.amount', (row) => row.amount),
      money('stock.report.paid', (row) => row.paid),
      money('stock.report.balance', (row) => row.balance, MAIN),
    ],
  },
  stockProduction: {
    rows: ({ stock }) => stock.production,
    // Production has no cost source of its own, so one is chosen from costComplete: true gives the
    // text for "average", false the one for "partial". The texts are from the same group that
    // stockValuation uses, so a change of wording there may show here too.
    columns: () => [
      dateColumn(),
      text('stock.report.output', (row) => row.output),
      money('stock.report.consumed', (row) => row.consumedValue, MAIN),
      count('stock.report.unitCost', (row) => row.outputUnitCost),
      text('stock.report.costSource', (row) => t(`stock.report.source.${row.costComplete ? 'average' : 'partial'}`)),
    ],
  },
  stockSerials: {
    rows: ({ stock }) => stock.serials,
    // The serial numbers of an item are joined into one cell, which keeps one row per entry of the
    // report beside its counts.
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

/** The cast is safe: a table is only given its own rows. */
export const reportTable = (name: TableName) => TABLES[name] as unknown as ReportTable<object>
