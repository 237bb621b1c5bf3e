import { chargingMethods, hasFolios } from '../../shared/accounts/folios.ts'
import type { PluginId } from '../../shared/plugins/index.ts'
import { type PermissionId, ROLE_BASES, type RoleBase } from '../../shared/schemas/permissions.ts'
import { DASHBOARD_BASES } from '../../shared/schemas/role-rights.ts'
import type { State } from '../../shared/state/model.ts'
import type { TextKey } from '../i18n.ts'
import type { IconName } from '../ui/icons.ts'

/** Lists the pages of the client, with access rules and navigation order. */

export const SURFACES = ['app', 'dashboard', 'both'] as const
type Surface = (typeof SURFACES)[number]
/** Groups the sidebar by position. */
export const groupAt = (place: number) => (place < 12 ? 'operations' : place < 15 ? 'mine' : 'management')
export type NavGroup = ReturnType<typeof groupAt>

type FamilyOf<Key> = Key extends `nav.family.${infer Family}` ? Family : never

export interface NavEntry {
  readonly key: string
  /** Needed if `web/ui/icons.ts` has no icon with the entry's key. */
  readonly icon?: IconName
  readonly roles: readonly RoleBase[]
  /** Position in the phone's tab bar. */
  readonly tab?: Partial<Record<RoleBase, number>>
  readonly tabLabel?: TextKey
  readonly surface: Surface
  /** The entry whose page this one opens. */
  readonly opens?: string
}

/** The page's texts are `nav.<key>` and `nav.short.<key>`. */
interface PageRow extends NavEntry {
  /** Position in the sidebar, which also decides on the group. */
  readonly sidebar: number
  /** Pages of a family share a sidebar entry, named by `nav.family.<family>`. */
  readonly family?: FamilyOf<TextKey> & IconName
  /** Any of these permissions is enough. Null if the role alone decides. Owners need none. */
  readonly needs: readonly PermissionId[] | null
  /** Roles whose start page this is. */
  readonly home?: readonly RoleBase[]
  /** Shown while any store has this plugin on, and usable in those stores. */
  readonly plugin?: PluginId
  /** If the plugin is off in a store, owners get the page with a switch, and others don't see it. */
  readonly offersSwitch?: true
  /** Keeps the family's name in the sidebar even for a single page. */
  readonly namesFamily?: true
  /** Shown only if this returns true. */
  readonly when?: (state: State) => boolean
  readonly opens?: never
  /** This system has no screen for the page, so it is never shown. */
  readonly withoutScreen?: true
}

type Pictured = { readonly key: IconName } | { readonly icon: IconName }

const ALL = ROLE_BASES
const STAFF: readonly RoleBase[] = ['owner', 'manager', 'cashier', 'stock']
const DESK: readonly RoleBase[] = ['owner', 'manager', 'cashier']
const FLOOR: readonly RoleBase[] = ['owner', 'manager', 'cashier', 'waiter']
const OFFICE = DASHBOARD_BASES
const OWNER: readonly RoleBase[] = ['owner']
const STOCK: readonly PermissionId[] = ['stock.submit', 'stock.write', 'stock.review']

const sellsValue = ({ settings }: State) => Boolean(settings.prepaid?.enabled || settings.giftcards?.enabled)
/** Open orders are handed over even if the shop takes no new ones. */
const hasOrders = ({ settings, engagements }: State) => settings.orders?.enabled === true || !!engagements?.length
/** Also true before the first account exists, so that it can be opened. */
const chargesAccounts = (state: State) => hasFolios(state) || chargingMethods(state).length > 0

const ROWS = [
  {
    key: 'pos',
    sidebar: 1,
    roles: FLOOR,
    needs: ['sale.complete', 'ticket.save'],
    tab: { cashier: 1, waiter: 2 },
    surface: 'app',
  },
  { key: 'kitchen', sidebar: 2, roles: FLOOR, needs: ['kitchen.send'], surface: 'app' },
  {
    key: 'tickets',
    family: 'tickets',
    namesFamily: true,
    sidebar: 3,
    roles: FLOOR,
    needs: ['ticket.save'],
    home: ['waiter'],
    tab: { cashier: 2, waiter: 1 },
    surface: 'app',
  },
  {
    key: 'floor',
    family: 'tickets',
    sidebar: 3.5,
    roles: FLOOR,
    needs: ['ticket.save'],
    surface: 'app',
    plugin: 'restaurant',
    offersSwitch: true,
  },
  {
    key: 'sales',
    sidebar: 4,
    roles: DESK,
    needs: ['sale.complete', 'sale.refund', 'print.reprint', 'receipt.send'],
    tab: { owner: 3, manager: 3, cashier: 3 },
    tabLabel: 'nav.tab.sales',
    surface: 'app',
  },
  { key: 'printjobs', sidebar: 4.5, roles: DESK, needs: ['print.reprint', 'sale.complete'], surface: 'app' },
  { key: 'staff-stockops', family: 'stock', sidebar: 10, roles: STAFF, needs: STOCK, surface: 'app' },
  { key: 'staff-counts', family: 'stock', sidebar: 7, roles: STAFF, needs: STOCK, tab: { stock: 2 }, surface: 'app' },
  {
    key: 'staff-deliveries',
    family: 'stock',
    sidebar: 8,
    roles: STAFF,
    needs: STOCK,
    tab: { stock: 3 },
    surface: 'app',
  },
  { key: 'staff-transfers', family: 'stock', sidebar: 9, roles: STAFF, needs: STOCK, surface: 'app' },
  {
    key: 'staff-activity',
    family: 'team',
    sidebar: 12,
    roles: STAFF,
    needs: null,
    home: ['stock'],
    tab: { stock: 1 },
    surface: 'app',
  },
  { key: 'timeclock', sidebar: 14, roles: ALL, needs: null, tab: { stock: 4, waiter: 4 }, surface: 'both' },
  { key: 'shifts', sidebar: 5, roles: DESK, needs: ['shift.manage'], tab: { cashier: 4 }, surface: 'app' },
  {
    key: 'dashboard',
    sidebar: 15,
    roles: OFFICE,
    needs: ['reports.view'],
    home: OFFICE,
    tab: { owner: 1, manager: 1 },
    surface: 'dashboard',
  },
  {
    key: 'reports',
    sidebar: 16,
    roles: OFFICE,
    needs: ['reports.view'],
    tab: { owner: 2, manager: 2 },
    surface: 'dashboard',
  },
  { key: 'catalog', sidebar: 17, roles: OFFICE, needs: ['catalog.write'], surface: 'dashboard' },
  { key: 'availability', sidebar: 17.5, roles: OFFICE, needs: ['sale.complete'], surface: 'dashboard' },
  {
    key: 'inventory',
    family: 'stock',
    sidebar: 6,
    roles: OFFICE,
    needs: ['stock.write', 'stock.review'],
    surface: 'dashboard',
  },
  { key: 'replenish', family: 'stock', sidebar: 6.5, roles: OFFICE, needs: ['stock.write'], surface: 'both' },
  { key: 'documents', family: 'stock', sidebar: 11, roles: OFFICE, needs: ['stock.write'], surface: 'dashboard' },
  { key: 'customers', sidebar: 18, roles: FLOOR, needs: ['customers.view'], tab: { waiter: 3 }, surface: 'both' },
  { key: 'tasks', family: 'team', sidebar: 13, roles: ALL, needs: ['task.complete', 'task.manage'], surface: 'app' },
  {
    key: 'accounts',
    family: 'accounts',
    sidebar: 18.5,
    roles: OFFICE,
    needs: ['account.settle'],
    surface: 'dashboard',
  },
  {
    key: 'receivables',
    family: 'accounts',
    sidebar: 18.6,
    roles: OFFICE,
    needs: ['reports.view'],
    surface: 'dashboard',
  },
  { key: 'payment-review', sidebar: 18.65, roles: OFFICE, needs: ['reports.view'], surface: 'dashboard' },
  {
    key: 'prepaid',
    family: 'accounts',
    sidebar: 18.7,
    roles: OFFICE,
    needs: ['reports.view'],
    surface: 'dashboard',
    when: sellsValue,
  },
  { key: 'service-pool', sidebar: 18.8, roles: OFFICE, needs: ['reports.view'], surface: 'dashboard', plugin: 'team' },
  { key: 'folios', sidebar: 4.7, roles: DESK, needs: ['account.settle'], surface: 'app', when: chargesAccounts },
  { key: 'orders', sidebar: 4.8, roles: DESK, needs: ['sale.complete'], surface: 'both', when: hasOrders },
  { key: 'settings', sidebar: 19, roles: OWNER, needs: null, surface: 'dashboard' },
  { key: 'device', sidebar: 19.5, roles: OFFICE, needs: null, surface: 'app' },
  { key: 'integrations', withoutScreen: true, sidebar: 19.2, roles: OWNER, needs: null, surface: 'dashboard' },
  { key: 'fiscal', sidebar: 19.3, roles: OWNER, needs: null, surface: 'dashboard', plugin: 'l10n_id' },
] as const satisfies ReadonlyArray<PageRow & Pictured>

export type PageKey = (typeof ROWS)[number]['key']
export const PAGE_ROWS: ReadonlyArray<PageRow & { readonly key: PageKey }> = ROWS

export const REVIEW_TAB: NavEntry = {
  key: 'review',
  roles: OFFICE,
  tab: { owner: 4, manager: 4 },
  tabLabel: 'nav.review',
  surface: 'both',
  opens: 'staff-activity' satisfies PageKey,
}
