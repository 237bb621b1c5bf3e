import type { PluginId } from '../../shared/plugins/index.ts'
import { pluginActive } from '../../shared/schemas/hooks.ts'
import { ROLE_BASES, type RoleBase } from '../../shared/schemas/permissions.ts'
import { roleBase, roleCan, roleList } from '../../shared/schemas/role-rights.ts'
import type { State } from '../../shared/state/model.ts'
import type { TextKey } from '../i18n.ts'
import { groupAt, type NavEntry, type NavGroup, PAGE_ROWS, type PageKey, REVIEW_TAB } from './page-list.ts'

/** Derives access and navigation from the list of pages. */

/** The till (browser or Android app), or the office in a browser. */
export type Host = 'app' | 'console'

interface PageEntry extends NavEntry {
  readonly title?: TextKey
  readonly short?: TextKey
  readonly plugin?: PluginId
}

/** Typed so that a page without its texts doesn't compile. */
const titleKey = (key: PageKey): TextKey => `nav.${key}`
const shortTitleKey = (key: PageKey): TextKey => `nav.short.${key}`

const ROUTABLE = PAGE_ROWS.map((row) =>
  Object.freeze({ ...row, title: titleKey(row.key), short: shortTitleKey(row.key) }),
)
/** In navigation order. The review tab opens another entry's page and has no title of its own. */
export const PAGES: readonly PageEntry[] = Object.freeze([...ROUTABLE, REVIEW_TAB])

const IN_SIDEBAR = ROUTABLE.toSorted((a, b) => a.sidebar - b.sidebar)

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

/** The page's plugin if it is off: in the given store if the page offers a switch, else in all stores. */
export function disabledPlugin(state: State | null, key: string, storeId = ''): PluginId | undefined {
  const { plugin, offersSwitch } = ROUTABLE.find((entry) => entry.key === key) ?? {}
  if (!plugin) return undefined
  const stores = state?.stores.filter(({ id }) => !offersSwitch || !storeId || id === storeId)
  return stores?.some(({ id }) => pluginActive(state ?? {}, plugin, id)) ? undefined : plugin
}

function hasPageAccess(state: State | null, roleId: string, key: string, storeId: string): boolean {
  const page = ROUTABLE.find((entry) => entry.key === key)
  const roles = state ?? {}
  const base = roleBase(roles, roleId)
  if (!page || !base || !page.roles.includes(base)) return false
  const isPluginOff = disabledPlugin(state, key, storeId) && !(page.offersSwitch && base === 'owner')
  if (isPluginOff || (page.when && !(state && page.when(state)))) return false
  if (!page.needs || base === 'owner') return true
  return page.needs.some((permission) => roleCan(roles, roleId, permission))
}

const accessCache = new WeakMap<State, Map<string, boolean>>()

/**
 * True if a role may open the page in the given store, or in any if none is given. `surfaceAllows` checks the device.
 * Cached, because the menu asks for every page at each tap.
 */
export function canOpen(state: State | null, roleId: string, key: string, storeId = ''): boolean {
  if (!state) return hasPageAccess(state, roleId, key, storeId)
  const results = accessCache.get(state) ?? new Map<string, boolean>()
  accessCache.set(state, results)
  const cacheKey = `${roleId} ${key} ${storeId}`
  const isAllowed = results.get(cacheKey) ?? hasPageAccess(state, roleId, key, storeId)
  results.set(cacheKey, isAllowed)
  return isAllowed
}

/** @public */
export function roleViews(state: State | null): Map<string, string[]> {
  const ids = state ? roleList(state).map((role) => role.id) : [...ROLE_BASES]
  return new Map(ids.map((id) => [id, navigationKeys().filter((key) => canOpen(state, id, key))]))
}

type MenuPage = (typeof IN_SIDEBAR)[number]
const familyId = ({ key, family }: MenuPage): string => family ?? key

/** A sidebar entry with one or several pages. */
export interface NavFamily {
  id: string
  icon: string
  group: NavGroup
  title: TextKey
  pages: readonly MenuPage[]
}

export function navFamilies(): NavFamily[] {
  return [...new Set(IN_SIDEBAR.map(familyId))].map((id) => {
    const pages = IN_SIDEBAR.filter((page) => familyId(page) === id)
    const [{ sidebar, family, title, icon }] = pages as [MenuPage]
    const picture = family ?? icon ?? id
    return { id, icon: picture, group: groupAt(sidebar), title: family ? `nav.family.${family}` : title, pages }
  })
}

/** The keys in the phone's tab bar, by role. */
export function tabBars(): Record<RoleBase, string[]> {
  const bar = (base: RoleBase) =>
    PAGES.filter((page) => page.tab?.[base])
      .sort((a, b) => (a.tab?.[base] ?? 0) - (b.tab?.[base] ?? 0))
      .map((page) => page.key)
  return Object.fromEntries(ROLE_BASES.map((base) => [base, bar(base)])) as Record<RoleBase, string[]>
}

/** The start page of a role's base. */
export function homeOf(base: string): string | undefined {
  return ROUTABLE.find((page) => page.home?.includes(base as RoleBase))?.key
}
