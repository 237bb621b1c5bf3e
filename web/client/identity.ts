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
import { roleBase, roleCan, staffRole } from '../../shared/schemas/role-rights.ts'
import type { Store } from '../../shared/schemas/stores.ts'
import { drawerOf } from '../device/drawers.ts'
import type { Envelope } from '../device/envelope.ts'
import { createNotes, type NoteStore } from '../device/notes.ts'
import { canOpen, type Host, homeOf, navigationKeys, pageEntry, surfaceAllows } from '../shell/pages.ts'
import { storeAllowed as accountSees, accountSession } from './account-session.ts'
import type { PageMemory } from './page-memory.ts'
import { workIn } from './signed-in.ts'

/** Who acts on this device, with which role, in which shop, and which pages that opens. */

const OWNER_ROLE = 'owner'
const NO_ROLE = ''
const STORE_KEY = 'tobrena-store'

interface IdentityDeps {
  page: PageMemory
  envelope(): Envelope | null
  host: Host
  /** The device's small store of preferences; a page without one works all the same. */
  preferences: NoteStore | undefined
  /** Pages without a screen are never offered. */
  shows(page: string): boolean
  /** The pages of the till and those of the office stand in one place for whoever works here. */
  everywhere(): boolean
}

export function createIdentity({ page, envelope, host, preferences, shows, everywhere }: IdentityDeps) {
  const notes = createNotes(preferences)
  /** A till in training stays what it is: its real workspace says whose it is, and who may open it. */
  const real = () => envelope()?.trainingOf ?? envelope()
  const principal = () => (real()?.demo ? undefined : real()?.principal)

  function actor(): string {
    const staff = envelope()?.state.staff ?? []
    const kind = principal()?.kind
    if (kind === 'staff') return principal()?.staffId ?? OWNER_KEY
    if (envelope() && !real()?.demo && kind !== 'device') {
      const proven = page.currentGrant?.grant && page.currentGrant.staffId === page.currentStaff
      return proven ? page.currentStaff : OWNER_KEY
    }
    return page.currentStaff || staff[0]?.id || OWNER_KEY
  }

  function roleId(): string {
    const state = envelope()?.state
    const member = findById(state?.staff, actor())
    // Where people work by PIN, only members have rights: who was taken off the team must not count as the owner's key.
    const isPerson = principal()?.kind === 'device' || (real()?.shared && actor() !== OWNER_KEY)
    if (!member && isPerson) return NO_ROLE
    return (state && staffRole(state, member, page.activeStore)) ?? OWNER_ROLE
  }

  /** What the device is for narrows what its people do on it. */
  const profile = (): DeviceProfile => deviceProfileOf(principal()?.profile)

  const role = (): string => roleBase(envelope()?.state ?? {}, roleId()) ?? roleId()
  const can = (permission: PermissionId): boolean =>
    profilePermits(profile(), permission) && roleCan(envelope()?.state ?? {}, roleId(), permission)

  /** Whether a page is theirs at all, here or on the other side of till and office. */
  const opens = (key: string): boolean =>
    shows(key) &&
    profilePageAllowed(profile(), key) &&
    canOpen(envelope()?.state ?? null, roleId(), key, page.activeStore)

  function canView(key: string): boolean {
    if (!opens(key)) return false
    return surfaceAllows(pageEntry(key), host) || everywhere()
  }

  /** What a phone for orders or a kitchen's screen is there for. */
  const profileView = (): string | undefined => PROFILE_PAGES[profile()]?.find(canView)

  function fallbackView(): string {
    const first = profileView()
    if (first) return first
    const usual = role() === 'stock' ? 'staff-activity' : 'pos'
    return canView(usual) ? usual : (navigationKeys().find(canView) ?? 'timeclock')
  }

  function homeView(): string {
    const home = profileView() ?? homeOf(role()) ?? 'pos'
    return canView(home) ? home : fallbackView()
  }

  /** The shop that an enrolled till belongs to. */
  function boundStore(): string | null {
    const storeId = principal()?.kind === 'device' ? principal()?.storeId : undefined
    return findById(envelope()?.state.stores, storeId)?.id ?? null
  }

  function storeAllowed(storeId: string): boolean {
    const open = real()
    return !open || accountSees(open.state, open, storeId)
  }

  function chooseStore(storeId: string): void {
    workIn(page, storeId)
    notes.write(STORE_KEY, storeId)
  }

  /** The shops that this session may work in. A closed one is left out, unless there is no other. */
  function openStores(): Store[] {
    const stores = (envelope()?.state.stores ?? []).filter((store) => storeAllowed(store.id))
    const open = stores.filter(isActive)
    return open.length ? open : stores
  }

  /** Keeps the page in a shop that this session may work in, and that still exists. */
  function applyBoundStore(): void {
    const stores = openStores()
    const allowed = findById(stores, page.activeStore) ? undefined : stores[0]?.id
    const target = boundStore() ?? allowed
    if (target && target !== page.activeStore) chooseStore(target)
  }

  /** The shift that money goes into now. */
  function currentShift(): Shift | undefined {
    const here = envelope()
    return here ? drawerOf(here, page.activeStore, { actor: actor(), deviceId: here.deviceId }) : undefined
  }

  const byAccount = (): boolean => accountSession(real())

  const enrolled = (): boolean => principal()?.kind === 'device'

  /** Several people work here, each with their PIN: an enrolled till, or a device that its owner lent to others. */
  const asksPin = (): boolean => enrolled() || (principal() !== undefined && real()?.shared === true)

  /** Nobody has typed their PIN yet, or nobody ever does: customers look at a display. */
  const locked = (): boolean => asksPin() && (!page.currentGrant || profile() === 'display')

  /** Whoever works on the owner's own device can't take the shop off it. */
  const mayDisconnect = (): boolean => principal()?.kind !== 'owner' || role() === 'owner'

  return {
    actor,
    roleId,
    role,
    can,
    profile,
    opens,
    canView,
    fallbackView,
    homeView,
    boundStore,
    storeAllowed,
    openStores,
    chooseStore,
    savedStore: () => notes.read(STORE_KEY),
    applyBoundStore,
    currentShift,
    byAccount,
    enrolled,
    asksPin,
    locked,
    mayDisconnect,
  }
}

export type Identity = ReturnType<typeof createIdentity>
