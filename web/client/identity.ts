import {
  type DeviceProfile,
  deviceProfileOf,
  PROFILE_PAGES,
  profilePageAllowed,
  profilePermits,
} from '../../shared/access/device-profile.ts'
import { OWNER_KEY } from '../../shared/access/owner-key.ts'
import type { Shift } from '../../shared/cash/rows.ts'
import { findById, isActive } from '../../shared/core/validate.ts'
import type { PermissionId } from '../../shared/schemas/permissions.ts'
import { dashboardShops, roleBase, roleCan, staffRole } from '../../shared/schemas/role-rights.ts'
import type { Store } from '../../shared/schemas/stores.ts'
import { findDrawerShift } from '../device/drawers.ts'
import type { Envelope } from '../device/envelope.ts'
import { createNotes, type NoteStore } from '../device/notes.ts'
import { canOpen, type Host, homeOf, navigationKeys, pageEntry, surfaceAllows } from '../shell/pages.ts'
import { storeAllowed as accountSees, accountSession } from './account-session.ts'
import { leavePlace, resetBasket } from './basket.ts'
import type { PageMemory } from './page-memory.ts'
import { setActiveStore } from './signed-in.ts'

/** The acting member of this device, with their role, their shop and the pages they may open. */

const OWNER_ROLE = 'owner'
const NO_ROLE = ''
const STORE_KEY = 'tobrena-store'

interface IdentityDeps {
  page: PageMemory
  envelope(): Envelope | null
  host: Host
  /** The device's stored preferences, if it has any. */
  preferences: NoteStore | undefined
  hasScreen(page: string): boolean
  /** True if the operator gets the pages of the till and the office in one menu. */
  showsAllSurfaces(): boolean
}

export function createIdentity({ page, envelope, host, preferences, hasScreen, showsAllSurfaces }: IdentityDeps) {
  const notes = createNotes(preferences)
  /** During training, the real workspace decides whose till it is and who may open it. */
  const realWorkspace = () => envelope()?.trainingOf ?? envelope()
  const principal = () => (realWorkspace()?.demo ? undefined : realWorkspace()?.principal)

  function actor(): string {
    const staff = envelope()?.state.staff ?? []
    const kind = principal()?.kind
    if (kind === 'staff') return principal()?.staffId ?? OWNER_KEY
    if (envelope() && !realWorkspace()?.demo && kind !== 'device') {
      const proven = page.currentGrant?.grant && page.currentGrant.staffId === page.currentStaff
      return proven ? page.currentStaff : OWNER_KEY
    }
    return page.currentStaff || staff[0]?.id || OWNER_KEY
  }

  function roleId(): string {
    const state = envelope()?.state
    const member = findById(state?.staff, actor())
    // If people sign in by PIN, only members have rights. A member who was removed must not count as the owner.
    const isPerson = principal()?.kind === 'device' || (realWorkspace()?.shared && actor() !== OWNER_KEY)
    if (!member && isPerson) return NO_ROLE
    return (state && staffRole(state, member, page.activeStore)) ?? OWNER_ROLE
  }

  /** The device's purpose limits what its users may do. */
  const profile = (): DeviceProfile => deviceProfileOf(principal()?.profile)

  /** The base of the member's role, such as `cashier`. */
  const role = (): string => roleBase(envelope()?.state ?? {}, roleId()) ?? roleId()
  const can = (permission: PermissionId): boolean =>
    profilePermits(profile(), permission) && roleCan(envelope()?.state ?? {}, roleId(), permission)

  /** True if the member may open the page, on the till or in the office. */
  const mayOpen = (key: string): boolean =>
    hasScreen(key) &&
    profilePageAllowed(profile(), key) &&
    canOpen(envelope()?.state ?? null, roleId(), key, page.activeStore)

  const hasPage = (key: string): boolean => surfaceAllows(pageEntry(key), host) || showsAllSurfaces()

  /** Unlike `mayOpen`, false for pages of the office on a till, and the other way round, unless both share one menu. */
  const canView = (key: string): boolean => mayOpen(key) && hasPage(key)

  /** The main page of a device with one purpose, such as a waiter's phone or a kitchen screen. */
  const profileView = (): string | undefined => PROFILE_PAGES[profile()]?.find(canView)

  /** The page that opens instead of one that the member may not open. */
  function fallbackView(): string {
    const profilePage = profileView()
    if (profilePage) return profilePage
    const officePage = host === 'console' ? homeOf(role()) : undefined
    const defaultPage = officePage ?? (role() === 'stock' ? 'staff-activity' : 'pos')
    return canView(defaultPage) ? defaultPage : (navigationKeys().find(canView) ?? 'timeclock')
  }

  function homeView(): string {
    const home = profileView() ?? homeOf(role()) ?? 'pos'
    return canView(home) ? home : fallbackView()
  }

  /** Id of the shop that an enrolled till belongs to. */
  function boundStore(): string | null {
    const storeId = principal()?.kind === 'device' ? principal()?.storeId : undefined
    return findById(envelope()?.state.stores, storeId)?.id ?? null
  }

  function storeAllowed(storeId: string): boolean {
    const workspace = realWorkspace()
    return !workspace || accountSees(workspace.state, workspace, storeId)
  }

  /** True for shops whose figures the member may see. At a till, they depend on who has entered a PIN. */
  function figuresAllowed(storeId: string): boolean {
    const state = envelope()?.state
    const managedIds = state && enrolled() ? dashboardShops(state, findById(state.staff, actor())) : null
    return managedIds?.length ? managedIds.includes(storeId) : storeAllowed(storeId)
  }

  function chooseStore(storeId: string): void {
    // Without a line, the basket may still have a table, a ticket or an order of the former store.
    if (storeId !== page.activeStore && !page.basket.length) {
      if (page.currentTicket || page.ordering?.id) resetBasket(page)
      else leavePlace(page)
    }
    setActiveStore(page, storeId)
    notes.write(STORE_KEY, storeId)
  }

  /** Shops that this session may use. Closed ones are included only if there is no other. */
  function openStores(): Store[] {
    const stores = (envelope()?.state.stores ?? []).filter((store) => storeAllowed(store.id))
    const open = stores.filter(isActive)
    return open.length ? open : stores
  }

  /** Keeps an enrolled till in its own shop, and other sessions in one that exists and that they may use. */
  function applyBoundStore(): void {
    const stores = openStores()
    const otherStore = findById(stores, page.activeStore) ? undefined : stores[0]?.id
    const target = boundStore() ?? otherStore
    if (target && target !== page.activeStore) chooseStore(target)
  }

  function currentShift(): Shift | undefined {
    const workspace = envelope()
    return workspace
      ? findDrawerShift(workspace, page.activeStore, { actor: actor(), deviceId: workspace.deviceId })
      : undefined
  }

  const isAccountSession = (): boolean => accountSession(realWorkspace())

  const enrolled = (): boolean => principal()?.kind === 'device'

  /** True if several people share the device by PIN: an enrolled till, or a device that its owner lent out. */
  const asksPin = (): boolean => enrolled() || (principal() !== undefined && realWorkspace()?.shared === true)

  /** On devices that ask for a PIN: true until one is entered, and always for a customer display. */
  const locked = (): boolean => asksPin() && (!page.currentGrant || profile() === 'display')

  /** Staff can't disconnect the owner's own device. */
  const mayDisconnect = (): boolean => principal()?.kind !== 'owner' || role() === 'owner'

  return {
    actor,
    roleId,
    role,
    can,
    profile,
    mayOpen,
    canView,
    /** False in the office, which may be open beside a till in the same browser. */
    hasTill: () => hasPage('pos'),
    fallbackView,
    homeView,
    boundStore,
    storeAllowed,
    figuresAllowed,
    openStores,
    chooseStore,
    savedStore: () => notes.read(STORE_KEY),
    applyBoundStore,
    currentShift,
    isAccountSession,
    enrolled,
    asksPin,
    locked,
    mayDisconnect,
  }
}

export type Identity = ReturnType<typeof createIdentity>
