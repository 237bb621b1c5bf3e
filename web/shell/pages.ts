import { type PermissionId, ROLE_BASES, type RoleBase } from '../../shared/access/permissions.ts'
import { roleBase, roleCan, roleList } from '../../shared/access/roles.ts'
import { pluginActive } from '../../shared/engine/hooks.ts'
import type { State } from '../../shared/engine/model.ts'
import type { TextKey } from '../i18n.ts'

/** Every page of the client, and all navigation that follows from the list. */

export const SURFACES = ['app', 'dashboard', 'both'] as const
export type Surface = (typeof SURFACES)[number]
/** Where the client runs: at the till (browser or Android app), or as the office in a browser. */
export type Host = 'app' | 'console'
export type NavGroup = 'operations' | 'mine' | 'management'

interface PageRow {
  readonly key: string
  readonly family?: string
  readonly group?: NavGroup
  readonly sidebar?: number
  readonly roles: readonly RoleBase[]
  readonly needs?: readonly PermissionId[]
  readonly home?: readonly RoleBase[]
  readonly tab?: Partial<Record<RoleBase, number>>
  readonly tabLabel?: TextKey
  readonly surface: Surface
  readonly when?: (state: State) => boolean
  readonly opens?: string
}

export interface PageEntry extends PageRow {
  readonly title?: TextKey
  readonly short?: TextKey
}

const ALL = ROLE_BASES
const STAFF: readonly RoleBase[] = ['owner', 'manager', 'cashier', 'stock']
const DESK: readonly RoleBase[] = ['owner', 'manager', 'cashier']
const FLOOR: readonly RoleBase[] = ['owner', 'manager', 'cashier', 'waiter']
const OFFICE: readonly RoleBase[] = ['owner', 'manager']
const OWNER: readonly RoleBase[] = ['owner']
const STOCK: readonly PermissionId[] = ['stock.submit', 'stock.write', 'stock.review']
const HELD_ACCOUNTS: readonly unknown[] = ['folio', 'agent', 'company']

const pluginOn = (id: string) => (state: State) => state.stores.some((store) => pluginActive(state, id, store.id))
const sellsValue = ({ settings }: State) => Boolean(settings.prepaid?.enabled || settings.giftcards?.enabled)
const takesOrders = ({ settings }: State) => settings.orders?.enabled === true
const hasOpenFolio = (state: State) =>
  state.accounts?.some((account) => HELD_ACCOUNTS.includes(account.kind) && account.status !== 'closed') ?? false

const operations = 'operations'
const mine = 'mine'
const management = 'management'

const ROWS: readonly PageRow[] = [
  {
    key: 'pos',
    family: 'pos',
    group: operations,
    sidebar: 1,
    roles: FLOOR,
    needs: ['sale.complete', 'ticket.save'],
    tab: { cashier: 1, waiter: 2 },
    surface: 'app',
  },
  {
    key: 'kitchen',
    family: 'kitchen',
    group: operations,
    sidebar: 2,
    roles: FLOOR,
    needs: ['kitchen.send'],
    surface: 'app',
  },
  {
    key: 'tickets',
    family: 'tickets',
    group: operations,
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
    group: operations,
    sidebar: 3.5,
    roles: FLOOR,
    needs: ['ticket.save'],
    surface: 'app',
  },
  {
    key: 'sales',
    family: 'sales',
    group: operations,
    sidebar: 4,
    roles: DESK,
    needs: ['sale.complete', 'sale.refund', 'print.reprint', 'receipt.send'],
    tab: { owner: 3, manager: 3, cashier: 3 },
    tabLabel: 'nav.tab.sales',
    surface: 'app',
  },
  {
    key: 'printjobs',
    family: 'printjobs',
    group: operations,
    sidebar: 4.5,
    roles: DESK,
    needs: ['print.reprint', 'sale.complete'],
    surface: 'app',
  },
  {
    key: 'staff-stockops',
    family: 'stock',
    group: operations,
    sidebar: 10,
    roles: STAFF,
    needs: STOCK,
    surface: 'app',
  },
  {
    key: 'staff-counts',
    family: 'stock',
    group: operations,
    sidebar: 7,
    roles: STAFF,
    needs: STOCK,
    tab: { stock: 2 },
    surface: 'app',
  },
  {
    key: 'staff-deliveries',
    family: 'stock',
    group: operations,
    sidebar: 8,
    roles: STAFF,
    needs: STOCK,
    tab: { stock: 3 },
    surface: 'app',
  },
  {
    key: 'staff-transfers',
    family: 'stock',
    group: operations,
    sidebar: 9,
    roles: STAFF,
    needs: STOCK,
    surface: 'app',
  },
  {
    key: 'staff-activity',
    family: 'team',
    group: mine,
    sidebar: 12,
    roles: STAFF,
    home: ['stock'],
    tab: { stock: 1 },
    surface: 'app',
  },
  {
    key: 'timeclock',
    family: 'timeclock',
    group: mine,
    sidebar: 14,
    roles: ALL,
    tab: { stock: 4, waiter: 4 },
    surface: 'app',
  },
  {
    key: 'shifts',
    family: 'shifts',
    group: operations,
    sidebar: 5,
    roles: DESK,
    needs: ['shift.manage'],
    tab: { cashier: 4 },
    surface: 'app',
  },
  {
    key: 'dashboard',
    family: 'dashboard',
    group: management,
    sidebar: 15,
    roles: OFFICE,
    needs: ['reports.view'],
    home: ['owner', 'manager'],
    tab: { owner: 1, manager: 1 },
    surface: 'dashboard',
  },
  {
    key: 'reports',
    family: 'reports',
    group: management,
    sidebar: 16,
    roles: OFFICE,
    needs: ['reports.view'],
    tab: { owner: 2, manager: 2 },
    surface: 'dashboard',
  },
  {
    key: 'catalog',
    family: 'catalog',
    group: management,
    sidebar: 17,
    roles: OFFICE,
    needs: ['catalog.write'],
    surface: 'dashboard',
  },
  {
    key: 'availability',
    family: 'availability',
    group: management,
    sidebar: 17.5,
    roles: OFFICE,
    needs: ['sale.complete'],
    surface: 'dashboard',
  },
  {
    key: 'inventory',
    family: 'stock',
    group: operations,
    sidebar: 6,
    roles: OFFICE,
    needs: ['stock.write', 'stock.review'],
    surface: 'dashboard',
  },
  {
    key: 'replenish',
    family: 'stock',
    group: operations,
    sidebar: 6.5,
    roles: OFFICE,
    needs: ['stock.write'],
    surface: 'both',
  },
  {
    key: 'documents',
    family: 'stock',
    group: operations,
    sidebar: 11,
    roles: OFFICE,
    needs: ['stock.write'],
    surface: 'dashboard',
  },
  {
    key: 'customers',
    family: 'customers',
    group: management,
    sidebar: 18,
    roles: FLOOR,
    needs: ['customers.view'],
    tab: { waiter: 3 },
    surface: 'both',
  },
  {
    key: 'tasks',
    family: 'team',
    group: mine,
    sidebar: 13,
    roles: ALL,
    needs: ['task.complete', 'task.manage'],
    surface: 'app',
  },
  {
    key: 'accounts',
    family: 'accounts',
    group: management,
    sidebar: 18.5,
    roles: OFFICE,
    needs: ['account.settle'],
    surface: 'dashboard',
  },
  {
    key: 'receivables',
    family: 'receivables',
    group: management,
    sidebar: 18.6,
    roles: OFFICE,
    needs: ['reports.view'],
    surface: 'dashboard',
  },
  {
    key: 'payment-review',
    family: 'payment-review',
    group: management,
    sidebar: 18.65,
    roles: OFFICE,
    needs: ['reports.view'],
    surface: 'dashboard',
  },
  {
    key: 'prepaid',
    family: 'prepaid',
    group: management,
    sidebar: 18.7,
    roles: OFFICE,
    needs: ['reports.view'],
    surface: 'dashboard',
    when: sellsValue,
  },
  {
    key: 'service-pool',
    family: 'service-pool',
    group: management,
    sidebar: 18.8,
    roles: OFFICE,
    needs: ['reports.view'],
    surface: 'dashboard',
    when: pluginOn('team'),
  },
  {
    key: 'folios',
    family: 'folios',
    group: operations,
    sidebar: 4.7,
    roles: DESK,
    needs: ['account.settle'],
    surface: 'app',
    when: hasOpenFolio,
  },
  {
    key: 'orders',
    family: 'orders',
    group: operations,
    sidebar: 4.8,
    roles: DESK,
    needs: ['sale.complete'],
    surface: 'both',
    when: takesOrders,
  },
  { key: 'settings', family: 'settings', group: management, sidebar: 19, roles: OWNER, surface: 'dashboard' },
  { key: 'device', family: 'device', group: management, sidebar: 19.5, roles: OFFICE, surface: 'app' },
  { key: 'integrations', family: 'integrations', group: management, sidebar: 19.2, roles: OWNER, surface: 'dashboard' },
  {
    key: 'fiscal',
    family: 'fiscal',
    group: management,
    sidebar: 19.3,
    roles: OWNER,
    surface: 'dashboard',
    when: pluginOn('l10n_id'),
  },
  {
    key: 'review',
    roles: OFFICE,
    tab: { owner: 4, manager: 4 },
    tabLabel: 'nav.review',
    surface: 'both',
    opens: 'staff-activity',
  },
]

/** The order is that of navigation. The review tab opens another entry's page and has no title of its own. */
export const PAGES: readonly PageEntry[] = Object.freeze(
  ROWS.map((row) =>
    Object.freeze(
      row.opens ? row : { ...row, title: `nav.${row.key}` as TextKey, short: `nav.short.${row.key}` as TextKey },
    ),
  ),
)

const ROUTABLE = PAGES.filter((page) => !page.opens)
const byRank = [...ROUTABLE].sort((one, other) => (one.sidebar ?? 0) - (other.sidebar ?? 0))

export function pageEntry(key: string): PageEntry | undefined {
  return PAGES.find((page) => page.key === key)
}

export function surfaceAllows(page: PageEntry | undefined, host: Host): boolean {
  if (!page) return false
  return page.surface !== (host === 'app' ? 'dashboard' : 'app')
}

export function navigationKeys(): string[] {
  return ROUTABLE.map((page) => page.key)
}

/** Whether a role may open a page at all, wherever it runs. */
export function canOpen(state: State | null, roleId: string, key: string): boolean {
  const page = ROUTABLE.find((entry) => entry.key === key)
  const roles = state ?? {}
  const base = roleBase(roles, roleId)
  if (!page || !base || !page.roles.includes(base)) return false
  if (page.when && !(state && page.when(state))) return false
  if (!page.needs || base === 'owner') return true
  return page.needs.some((permission) => roleCan(roles, roleId, permission))
}

export function roleViews(state: State | null): Map<string, string[]> {
  const ids = state ? roleList(state).map((role) => role.id) : [...ROLE_BASES]
  return new Map(ids.map((id) => [id, navigationKeys().filter((key) => canOpen(state, id, key))]))
}

/** The sidebar's entries: pages that serve one purpose share one. */
export function navFamilies(): Array<[family: string, pages: string[]]> {
  const families = new Map<string, string[]>()
  for (const page of byRank) {
    const family = page.family ?? page.key
    families.set(family, [...(families.get(family) ?? []), page.key])
  }
  return [...families]
}

export function navGroups(): Map<NavGroup, string[]> {
  const groups = new Map<NavGroup, string[]>()
  for (const [family, [first = '']] of navFamilies()) {
    const group = pageEntry(first)?.group ?? management
    groups.set(group, [...(groups.get(group) ?? []), family])
  }
  return groups
}

/** The phone's tab bar for each base, in order. */
export function tabBars(): Record<RoleBase, string[]> {
  const bar = (base: RoleBase) =>
    PAGES.filter((page) => page.tab?.[base])
      .sort((one, other) => (one.tab?.[base] ?? 0) - (other.tab?.[base] ?? 0))
      .map((page) => page.key)
  return Object.fromEntries(ROLE_BASES.map((base) => [base, bar(base)])) as Record<RoleBase, string[]>
}

export function homeOf(base: string): string | undefined {
  return ROUTABLE.find((page) => page.home?.includes(base as RoleBase))?.key
}
