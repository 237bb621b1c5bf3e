import { findById } from '../../shared/core/validate.ts'
import type { Staff } from '../../shared/schemas/people.ts'
import { defaultSettings } from '../../shared/schemas/settings.ts'
import type { Store } from '../../shared/schemas/stores.ts'
import { type BusinessType, loadProfiles, PROFILE_IDS, type ProfileId } from '../../shared/setup/profile.ts'
import type { State } from '../../shared/state/model.ts'

/** The answers to a new shop's first steps, and the settings that follow from them. */

export const CAFE_CHARGE_CHOICES = ['5', '10', 'none'] as const
export type CafeCharge = (typeof CAFE_CHARGE_CHOICES)[number]

/** The name that the shop server gives the first store. */
export const SERVER_STORE_NAME = 'Main store'

/** The answers so far. Nothing is stored before the last step. */
export interface Draft {
  /** Empty if no kind of business was chosen: the standard settings of a shop then stay. */
  profile: ProfileId | ''
  /** Follows from the profile. */
  type: BusinessType
  businessName: string
  storeName: string
  staffId: string
  staffName: string
  role: string
  pin: string
  pinConfirm: string
  sample: boolean
  charges: CafeCharge
  pricesInclude: boolean
}

export function emptyDraft(staffId: string, owner: Staff | undefined): Draft {
  return {
    profile: '',
    type: 'shop',
    businessName: '',
    storeName: '',
    staffId: owner?.id ?? staffId,
    staffName: owner?.name ?? '',
    role: 'owner',
    pin: '',
    pinConfirm: '',
    sample: true,
    charges: '5',
    pricesInclude: false,
  }
}

export const profileType = (id: string): BusinessType | undefined => findById(loadProfiles(), id)?.businessType

/** The profile that the sign-up has applied, found by the ids of its commands. */
export function signupProfile({ audit }: Pick<State, 'audit'>): ProfileId | undefined {
  for (const { id } of audit) {
    const profileId = /^fleet-profile-([a-z]+)-\d+$/.exec(id)?.[1]
    const profile = PROFILE_IDS.find((candidate) => candidate === profileId)
    if (profile) return profile
  }
  return undefined
}

/** The answers that the sign-up already gave, and the step to start at. */
export function signupStart(state: State): { answers: Partial<Draft>; step: 1 | 2 } {
  const profile = signupProfile(state)
  const type = profile && profileType(profile)
  const businessName = state.settings.businessName.trim()
  // A new shop has this program's name until somebody changes it.
  const chosenName = businessName === defaultSettings().businessName ? '' : businessName
  return {
    answers: { ...(profile && type && { profile, type }), ...(chosenName && { businessName: chosenName }) },
    step: profile && chosenName ? 2 : 1,
  }
}

const hasServiceCharge = (type: BusinessType, choice: CafeCharge) => type === 'cafe' && choice !== 'none'

/**
 * The usual charges of the business, as `settings.chargesPreset` takes them. Null for a café without a service charge.
 */
export function chargesPresetFor(type: BusinessType, choice: CafeCharge) {
  if (type !== 'cafe') return { mode: 'retail' as const }
  return hasServiceCharge(type, choice) ? { mode: 'cafe' as const, serviceChargeRate: Number(choice) } : null
}

/** A café with a service charge stores its order types at once: only guests who sit down pay for service. */
export function orderTypesPresetFor(type: BusinessType, choice: CafeCharge) {
  if (!hasServiceCharge(type, choice)) return []
  return ['dine_in', 'takeaway', 'delivery'].map((id) => ({ id, serviceCharge: id === 'dine_in', active: true }))
}

/** The change to a café's store if its prices include tax and service, else null. */
export function pricesIncludeFor(type: BusinessType, choice: CafeCharge, ticked: boolean) {
  return hasServiceCharge(type, choice) && ticked ? { pricesInclude: 'all' as const } : null
}

export function storeRename(store: Store | undefined, name: string): { id: string; name: string } | null {
  const newName = name.trim()
  return store && newName && newName !== store.name ? { id: store.id, name: newName } : null
}
