import { isActive } from '../../../shared/core/validate.ts'
import { isVatRegistered } from '../../../shared/plugins/l10n_id/rules.ts'
import type { TradeBreakdown, TradeBuyer, TradeProduct } from '../../../shared/plugins/trade/figures.ts'
import { runsShop } from '../../../shared/schemas/role-rights.ts'
import { storeIdOf } from '../../../shared/state/shops.ts'
import type { Ticket } from '../../../shared/tickets/rows.ts'
import { isClosed, openEngagements } from '../../../shared/value/orders.ts'
import type { Client, HiddenKind } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import type { PluginReport } from '../../reports/report-tabs.ts'
import type { PageKey } from '../../shell/page-list.ts'
import type { IconName } from '../../ui/icons.ts'

/**
 * Adapts the client to a shop that sells on notas: hides features for restaurants and hotels, and puts trade reports
 * first.
 */

const OWNER_HIDDEN: readonly PageKey[] = [
  'kitchen',
  'floor',
  'tickets',
  'availability',
  'accounts',
  'folios',
  'integrations',
  'fiscal',
  'timeclock',
  'service-pool',
  'orders',
  'prepaid',
  'staff-stockops',
]

/** Other roles have only these pages. */
const STAFF_PAGES: readonly PageKey[] = [
  'pos',
  'sales',
  'customers',
  'shifts',
  'staff-counts',
  'staff-deliveries',
  'staff-activity',
  'printjobs',
]

/** The plugins must not be hidden, or the owner could never switch this one off again. */
const HIDDEN: Readonly<Record<Exclude<HiddenKind, 'page' | 'report'>, readonly string[]>> = {
  settings: ['customization', 'display', 'orders', 'prepaid', 'orderTypes', 'loyalty', 'tips', 'bill'],
  device: ['display'],
  customers: ['loyalty'],
}

const REPORT_ORDER = [
  'products',
  'buyers',
  'categories',
  'employees',
  'cashOut',
  'refunds',
  'losses',
  'approvals',
  'stock',
  'digest',
]

// ---------- reports ----------

/** A report on the trade figures of the breakdown. */
const createReport = (
  id: 'products' | 'buyers',
  icon: IconName,
  columns: PluginReport['table']['columns'],
): PluginReport => ({
  id,
  icon,
  label: t(`plugin.trade.report.${id}`),
  file: t(`plugin.trade.report.${id}File`),
  table: {
    rows: ({ breakdown }) => (breakdown as { trade?: TradeBreakdown }).trade?.[id] ?? [],
    bar: ({ amount }) => amount,
    columns,
  },
})

const productReport = () =>
  createReport('products', 'catalog', () => [
    { label: t('plugin.trade.report.product'), value: (row: TradeProduct) => row.name, type: 'text' },
    { label: t('plugin.trade.report.quantity'), value: (row: TradeProduct) => row.quantity, type: 'number' },
    { label: t('plugin.trade.report.unit'), value: (row: TradeProduct) => row.unit, type: 'text' },
    { label: t('plugin.trade.report.notas'), value: (row: TradeProduct) => row.notas, type: 'number' },
    { label: t('plugin.trade.report.amount'), value: (row: TradeProduct) => row.amount, type: 'money', main: true },
  ])

export const buyerName = ({ id, name }: Pick<TradeBuyer, 'id' | 'name'>): string =>
  id ? name : t('plugin.trade.walkIn')

const buyerReport = () =>
  createReport('buyers', 'customers', () => [
    { label: t('plugin.trade.report.customer'), value: buyerName, type: 'text' },
    { label: t('plugin.trade.report.notas'), value: (row: TradeBuyer) => row.notas, type: 'number' },
    { label: t('plugin.trade.report.amount'), value: (row: TradeBuyer) => row.amount, type: 'money', main: true },
    { label: t('plugin.trade.report.stillDue'), value: (row: TradeBuyer) => row.due, type: 'money' },
  ])

type TradeClient = Pick<Client, 'role' | 'state' | 'page'>

/** The returned functions are called only while the plugin is on. */
export function createTradeUI(client: TradeClient) {
  /** Owners and managers get the pages of the till and the office in one menu. */
  const showsAllSurfaces = () => runsShop(client.role())

  function isPageAllowed(page: PageKey): boolean {
    // Customers who ordered before the plugin was on still collect their goods or pay, and may have paid a deposit.
    if (page === 'orders' && !openEngagements(client.state).every(isClosed)) return true
    const isOfStore = (ticket: Ticket) => storeIdOf(ticket) === client.page.activeStore
    if (page === 'tickets' && client.state.tickets.some(isOfStore)) return true
    if (!showsAllSurfaces()) return STAFF_PAGES.includes(page)
    // Shops that are registered for VAT file returns, whatever they sell.
    if (page === 'fiscal' && isVatRegistered(client.state, client.page.activeStore)) return true
    // Locked tills offer to clock in: whoever pays the staff needs the hours.
    if (page === 'timeclock' && client.state.timeEntries?.length) return true
    if (page !== 'staff-transfers') return !OWNER_HIDDEN.includes(page)
    return client.state.stores.filter(isActive).length > 1
  }

  return {
    isPageAllowed,
    showsAllSurfaces,
    hides(kind: HiddenKind, id: string): boolean {
      if (kind === 'page') return !isPageAllowed(id as PageKey)
      return kind === 'report' ? !REPORT_ORDER.includes(id) : HIDDEN[kind].includes(id)
    },
    navLabel(id: string): string | undefined {
      if (id === 'team') return t('plugin.trade.nav.team')
      return id === 'customers' ? t('plugin.trade.nav.customers') : undefined
    },
    reportKinds: () => [productReport(), buyerReport()],
    reportTabs: (tabs: readonly string[]) => REPORT_ORDER.filter((id) => tabs.includes(id)),
  }
}
