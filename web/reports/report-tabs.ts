/*
 * Lists the built-in reports as plain data: the tables each one shows, the table its export writes
 * and, for some, functions that work out the figures above the tables. The page filters the
 * entries through `isNeeded`, finds one by id, calls `figures` with a TabData and looks the tables
 * up by name. The exported table needn't be one of those shown, as with menus. Nothing here keeps
 * state: the functions work from what they are handed and from the texts of the current language.
 */
import { isMenu } from '../../shared/catalogue/menus.ts'
import type { SalesBreakdown } from '../../shared/reports/breakdown.ts'
import type { StockReport } from '../../shared/reports/stock-report.ts'
import type { State } from '../../shared/state/model.ts'
import { formatNumber, type TextKey, t } from '../i18n.ts'
import type { Figure } from '../ui/column-table.ts'
import type { Content } from '../ui/html.ts'
import type { IconName } from '../ui/icons.ts'
import type { ReportTable, TableName } from './report-tables.ts'

/** Reports in the order of their list: what each shows, and what its file contains. */

export interface TabData {
  breakdown: SalesBreakdown
  /**
   * The page supplies this as a getter that builds the stock report on first access, so
   * destructuring it in the `figures` of another report would start that work for nothing.
   */
  stock: StockReport
  /**
   * The entries take this function out of the object by destructuring, so an implementation must
   * not rely on `this`.
   */
  money(amount: number): string
}

export interface ReportTab {
  /**
   * Also forms the text keys `reports.tab.<id>` and `reports.file.<id>`, so a new report needs
   * those texts too.
   */
  id: string
  icon: IconName
  /** The first table is named after the tab, each other one has a name of its own. */
  tables: readonly TableName[]
  /** The exported table; by default, the first. */
  file?: TableName
  /**
   * An empty array shows no figures, for example when the breakdown lacks the part that they
   * describe.
   */
  figures?(data: TabData): Figure[]
  hint?: TextKey
  emptyText?: TextKey
  /** By default, every shop needs it. */
  isNeeded?(state: State): boolean
}

/** A report of one table that a plugin adds, with its texts. */
export interface PluginReport {
  /**
   * Doubles as the name of the report's table. Plugin reports are searched before the built-in
   * tables, so an id equal to a built-in table name would take that table's place.
   */
  id: string
  icon: IconName
  label: string
  /** Part of the file name. */
  file: string
  // biome-ignore lint/suspicious/noExplicitAny: each knows its own rows
  table: ReportTable<any>
}

export interface ReportExtension {
  /**
   * The page asks again for each label and table that it looks up, so the ids must stay the same
   * throughout one drawing.
   */
  reportKinds(): readonly PluginReport[]
  /** Chooses and orders the reports to list. */
  reportTabs(ids: readonly string[]): readonly string[]
}

/**
 * The params are spread after `count`, so a param of that name would win over `value`.
 */
const countText = (key: TextKey, value: number, params = {}) => t(key, { count: value, ...params })
const figure = (label: TextKey, value: Content, note: string): Figure => ({ label: t(label), value, note })

/**
 * `as const` keeps each id as a literal type, from which TabId is derived, while `satisfies`
 * checks the entries without widening them.
 */
const TABS = [
  {
    id: 'employees',
    icon: 'employees',
    tables: ['employees', 'takers'],
    figures({ breakdown: { labor }, money }) {
      if (!labor) return []
      const { hours, cost, percent, openEntries: open } = labor
      // Rounds to one decimal: 27.346 becomes 273.46, then 273, then 27.3. A null percent needs
      // its own text, since the arithmetic would turn it into 0 %.
      const share = percent === null ? t('reports.noBaseline') : `${formatNumber(Math.round(percent * 10) / 10)} %`
      const note = t('reports.laborHelp', { hours: formatNumber(Math.round(hours * 100) / 100), open })
      return [figure('reports.labor', `${money(Math.round(cost))} · ${share}`, note)]
    },
  },
  { id: 'services', icon: 'categories', tables: ['services'] },
  { id: 'hours', icon: 'hours', tables: ['hours'] },
  { id: 'categories', icon: 'categories', tables: ['categories'] },
  { id: 'refunds', icon: 'refunds', tables: ['refunds'] },
  { id: 'discounts', icon: 'discounts', tables: ['discounts'] },
  {
    id: 'voids',
    icon: 'voids',
    tables: ['voidReasons', 'voidStaff', 'voidItems', 'voidRows'],
    file: 'voidRows',
    // Voided lines and voided tickets share the second figure, so amount and count must both add
    // the two: 3 lines and 1 ticket count as 4. Discounts come from the totals of the whole
    // breakdown, not from those of the voids.
    figures({ breakdown, money }) {
      const { totals } = breakdown.voids
      const voids = countText('voids.stat.voidsFoot', totals.voids, { sales: totals.saleVoids })
      const lines = countText('voids.stat.linesFoot', totals.lineVoids + totals.ticketVoids)
      return [
        figure('voids.stat.voids', money(totals.voidAmount), voids),
        figure('voids.stat.lines', money(totals.lineVoidAmount + totals.ticketVoidAmount), lines),
        figure('voids.stat.comps', money(totals.compAmount), countText('voids.stat.compsFoot', totals.comps)),
        figure('reports.stat.discounts', money(breakdown.totals.discounts), t('voids.stat.discountsFoot')),
      ]
    },
  },
  {
    id: 'losses',
    icon: 'losses',
    tables: ['lossReasons', 'lossItems', 'lossRows'],
    file: 'lossRows',
    hint: 'losses.help',
    figures({ breakdown, money }) {
      const { totals } = breakdown.losses
      return [
        figure('losses.stat.cost', money(totals.cost), countText('losses.stat.costFoot', totals.count)),
        figure('losses.stat.amount', money(totals.amount), t('losses.stat.amountFoot')),
      ]
    },
  },
  { id: 'options', icon: 'options', tables: ['options'] },
  {
    id: 'cashOut',
    icon: 'cashOut',
    tables: ['cashOutCategories', 'cashOutRows'],
    file: 'cashOutRows',
    figures({ breakdown, money }) {
      const { amount, count: outs, photos } = breakdown.cashOut.totals
      return [figure('reports.cashOutTotal', money(amount), countText('reports.cashOutFoot', outs, { photos }))]
    },
  },
  {
    id: 'approvals',
    icon: 'approvals',
    tables: ['approvals'],
    figures({ breakdown }) {
      const { count: approved, offline, self } = breakdown.approvals.totals
      return [figure('reports.approvalsTotal', approved, t('reports.approvalsFoot', { offline, self }))]
    },
  },
  {
    id: 'orderTypes',
    icon: 'orderTypes',
    tables: ['orderTypes'],
    // A missing list and an empty one both hide the report.
    isNeeded: ({ orderTypes }) => Boolean(orderTypes?.length),
  },
  {
    id: 'menus',
    icon: 'categories',
    tables: ['menus', 'menuParts'],
    file: 'menuLines',
    hint: 'reports.menusHint',
    isNeeded: ({ items }) => items.some((item) => isMenu(item) && !item.deleted),
  },
  {
    id: 'tips',
    icon: 'categories',
    tables: ['tipsStaff', 'tipsMethods', 'tipsDays'],
    emptyText: 'tip.empty',
    figures({ breakdown: { tips }, money }) {
      return tips ? [figure('tip.total', money(tips.total), countText('tip.count', tips.count))] : []
    },
  },
  {
    id: 'stock',
    icon: 'stock',
    tables: ['stockValuation', 'stockOrders', 'stockPayables', 'stockProduction', 'stockSerials'],
    // Destructuring `stock` here is what makes the page build the stock report.
    figures({ stock: { totals }, money }) {
      return [
        figure('stock.report.totalValue', money(totals.value), countText('stock.report.slots', totals.slots)),
        figure('stock.report.withoutCost', totals.withoutCost, countText('stock.report.estimated', totals.estimated)),
        figure('stock.report.payable', money(totals.payable), countText('stock.report.openOrders', totals.openOrders)),
      ]
    },
  },
  { id: 'digest', icon: 'digest', tables: [] },
] as const satisfies readonly ReportTab[]

type TabId = (typeof TABS)[number]['id']
/**
 * The wider type makes optional members such as `isNeeded` readable on every entry; in the literal
 * type, entries without them don't have the property at all.
 */
export const REPORT_TABS: ReadonlyArray<ReportTab & { id: TabId }> = TABS
