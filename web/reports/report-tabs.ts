import { isMenu } from '../../shared/catalogue/menus.ts'
import type { SalesBreakdown } from '../../shared/reports/breakdown.ts'
import type { StockReport } from '../../shared/reports/stock-report.ts'
import type { State } from '../../shared/state/model.ts'
import { formatNumber, type TextKey, t } from '../i18n.ts'
import type { Figure } from '../ui/column-table.ts'
import type { IconName } from '../ui/icons.ts'
import type { ReportTable, TableName } from './report-tables.ts'

/** The kinds of report, in the order of their list: what each shows, and what its file holds. */

export interface TabData {
  breakdown: SalesBreakdown
  stock: StockReport
  money(amount: number): string
}

export interface ReportTab {
  id: string
  icon: IconName
  /** The first has the tab's own name, the others theirs. */
  tables: readonly TableName[]
  /** The table that is exported; the first one where it says nothing. */
  file?: TableName
  figures?(data: TabData): Figure[]
  hint?: TextKey
  /** What it says without any row. */
  nothing?: TextKey
  /** Only where the shop works this way. */
  when?(state: State): boolean
}

/** A report of one table, which a plugin brings with its names. */
export interface AddedReport {
  id: string
  icon: IconName
  label: string
  /** In the name of its file. */
  file: string
  // biome-ignore lint/suspicious/noExplicitAny: each knows its own rows
  table: ReportTable<any>
}

export interface OwnReports {
  reportKinds(): readonly AddedReport[]
  /** What is read there of all kinds, in its order. */
  reportTabs(ids: readonly string[]): readonly string[]
}

const count = (key: TextKey, value: number, more = {}) => t(key, { count: value, ...more })

const ROWS = [
  {
    id: 'employees',
    icon: 'employees',
    tables: ['employees', 'takers'],
    figures({ breakdown: { labor }, money }) {
      if (!labor) return []
      const { hours, cost, percent, openEntries: open } = labor
      const share = percent === null ? t('reports.noBaseline') : `${formatNumber(Math.round(percent * 10) / 10)} %`
      const note = t('reports.laborHelp', { hours: formatNumber(Math.round(hours * 100) / 100), open })
      return [{ label: t('reports.labor'), value: `${money(Math.round(cost))} · ${share}`, note }]
    },
  },
  { id: 'services', icon: 'categories', tables: ['services'] },
  { id: 'hours', icon: 'hours', tables: ['hours'] },
  { id: 'categories', icon: 'categories', tables: ['categories'] },
  { id: 'refunds', icon: 'refunds', tables: ['refunds', 'sharesBack'] },
  { id: 'discounts', icon: 'discounts', tables: ['discounts'] },
  {
    id: 'voids',
    icon: 'voids',
    tables: ['voidReasons', 'voidStaff', 'voidItems', 'voidRows'],
    file: 'voidRows',
    figures({ breakdown, money }) {
      const { totals } = breakdown.voids
      const sales = { sales: totals.saleVoids }
      return [
        {
          label: t('voids.stat.voids'),
          value: money(totals.voidAmount),
          note: count('voids.stat.voidsFoot', totals.voids, sales),
        },
        {
          label: t('voids.stat.lines'),
          value: money(totals.lineVoidAmount + totals.ticketVoidAmount),
          note: count('voids.stat.linesFoot', totals.lineVoids + totals.ticketVoids),
        },
        {
          label: t('voids.stat.comps'),
          value: money(totals.compAmount),
          note: count('voids.stat.compsFoot', totals.comps),
        },
        {
          label: t('reports.stat.discounts'),
          value: money(breakdown.totals.discounts),
          note: t('voids.stat.discountsFoot'),
        },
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
        {
          label: t('losses.stat.cost'),
          value: money(totals.cost),
          note: count('losses.stat.costFoot', totals.count),
        },
        { label: t('losses.stat.amount'), value: money(totals.amount), note: t('losses.stat.amountFoot') },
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
      return [
        {
          label: t('reports.cashOutTotal'),
          value: money(amount),
          note: count('reports.cashOutFoot', outs, { photos }),
        },
      ]
    },
  },
  {
    id: 'approvals',
    icon: 'approvals',
    tables: ['approvals'],
    figures({ breakdown }) {
      const { count: approved, offline, self } = breakdown.approvals.totals
      return [
        { label: t('reports.approvalsTotal'), value: approved, note: t('reports.approvalsFoot', { offline, self }) },
      ]
    },
  },
  {
    id: 'orderTypes',
    icon: 'orderTypes',
    tables: ['orderTypes'],
    when: ({ orderTypes }) => Boolean(orderTypes?.length),
  },
  {
    id: 'menus',
    icon: 'categories',
    tables: ['menus', 'menuParts'],
    file: 'menuLines',
    hint: 'reports.menusHint',
    when: ({ items }) => items.some((item) => isMenu(item) && !item.deleted),
  },
  {
    id: 'tips',
    icon: 'categories',
    tables: ['tipsStaff', 'tipsMethods', 'tipsDays'],
    nothing: 'tip.empty',
    figures({ breakdown: { tips }, money }) {
      return tips ? [{ label: t('tip.total'), value: money(tips.total), note: count('tip.count', tips.count) }] : []
    },
  },
  {
    id: 'stock',
    icon: 'stock',
    tables: ['stockValuation', 'stockOrders', 'stockPayables', 'stockProduction', 'stockSerials'],
    figures({ stock: { totals }, money }) {
      return [
        {
          label: t('stock.report.totalValue'),
          value: money(totals.value),
          note: count('stock.report.slots', totals.slots),
        },
        {
          label: t('stock.report.withoutCost'),
          value: totals.withoutCost,
          note: count('stock.report.estimated', totals.estimated),
        },
        {
          label: t('stock.report.payable'),
          value: money(totals.payable),
          note: count('stock.report.openOrders', totals.openOrders),
        },
      ]
    },
  },
  { id: 'digest', icon: 'digest', tables: [] },
] as const satisfies readonly ReportTab[]

export type TabId = (typeof ROWS)[number]['id']
export const REPORT_TABS: ReadonlyArray<ReportTab & { id: TabId }> = ROWS
