import { ROLE_BASES, type RoleBase } from '../../shared/access/permissions.ts'
import { roleBase, roleCan, roleList } from '../../shared/access/roles.ts'
import type { State } from '../../shared/state/model.ts'
import type { TextKey } from '../i18n.ts'
import { type NavGroup, PAGE_ROWS, type PageKey, type PageRow } from './page-list.ts'

/** What follows from the list of pages: who may open one, and every way to get there. */

/** Where the client runs: at the till (browser or Android app), or as the office in a browser. */
export type Host = 'app' | 'console'

export interface PageEntry extends PageRow {
  readonly title?: TextKey
  readonly short?: TextKey
}

/** A page without its two texts doesn't compile. */
const titleOf = (key: PageKey): TextKey => `nav.${key}`
const shortOf = (key: PageKey): TextKey => `nav.short.${key}`

/** The order is that of navigation. The review tab opens another entry's page and has no title of its own. */
export const PAGES: readonly PageEntry[] = Object.freeze(
  PAGE_ROWS.map((row) =>
    Object.freeze(row.opens ? row : { ...row, title: titleOf(row.key as PageKey), short: shortOf(row.key as PageKey) }),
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
    const group = pageEntry(first)?.group ?? 'management'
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
