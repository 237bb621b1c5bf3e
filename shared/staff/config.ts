/*
 * Defines the settings of the staff app with their defaults, and prepares a state so that the
 * staff commands find their lists and settings in place. The defaults serve twice: they fill the
 * gaps in stored settings, and their boolean entries decide which settings count as plain
 * switches.
 */
import { isPlainObject } from '../core/validate.ts'

type ProofPolicy = 'required' | 'optional' | 'hidden'

export interface StockOperationType {
  code: string
  label: string
  photo: ProofPolicy
  reason: ProofPolicy
  note: ProofPolicy
}

export interface AnomalyType {
  code: string
  label: string
  photo: ProofPolicy
}

/** Settings of the staff app, for the whole business. */
export interface StaffConfig {
  /**
   * A boolean setting also needs a boolean default below: the list of switches is derived from the
   * default values, not from this interface.
   */
  stockOpsEnabled: boolean
  inventoryEnabled: boolean
  receptionEnabled: boolean
  transfersEnabled: boolean
  activityEnabled: boolean
  freeCountEnabled: boolean
  recountEnabled: boolean
  freeReceptionEnabled: boolean
  receptionPhotoRequired: boolean
  transfersRequireApproval: boolean
  activityLoginAlert: boolean
  stockOpsTypes: StockOperationType[]
  /**
   * Starts empty, so code that looks up a key has to expect no list.
   */
  stockOpsReasons: Record<string, string[]>
  anomalyTypes: AnomalyType[]
  transferRoutes: Array<{ requesterStoreId: string; sourceStoreId: string }>
}

/**
 * Only the photo rule differs between operations. Reason and note are filled in as optional for
 * all of them.
 */
const STOCK_OPERATIONS: ReadonlyArray<readonly [code: string, label: string, photo: ProofPolicy]> = [
  ['breakage', 'Breakage', 'required'],
  ['loss', 'Loss / theft', 'optional'],
  ['expired', 'Expired', 'optional'],
  ['internal_use', 'Internal use', 'optional'],
  ['supplier_return', 'Supplier return', 'optional'],
]
/**
 * The label comes from the code itself: "wrong_item" is shown as "wrong item".
 */
const ANOMALIES = ['missing', 'surplus', 'damaged', 'wrong_item', 'expiry', 'price_mismatch', 'other']

/**
 * Builds new lists and objects on each call, so changing the settings of one state can't alter the
 * defaults of another.
 */
export function defaultStaffConfig(): StaffConfig {
  return {
    stockOpsEnabled: true,
    inventoryEnabled: true,
    receptionEnabled: true,
    transfersEnabled: true,
    activityEnabled: true,
    freeCountEnabled: true,
    recountEnabled: true,
    freeReceptionEnabled: true,
    receptionPhotoRequired: true,
    transfersRequireApproval: true,
    activityLoginAlert: true,
    stockOpsTypes: STOCK_OPERATIONS.map(([code, label, photo]) => ({
      code,
      label,
      photo,
      reason: 'optional',
      note: 'optional',
    })),
    stockOpsReasons: {},
    anomalyTypes: ANOMALIES.map((code) => ({ code, label: code.replaceAll('_', ' '), photo: 'required' })),
    transferRoutes: [],
  }
}

/**
 * The state type takes its keys from this list, so a name added here is both typed and
 * initialized.
 */
const STAFF_COLLECTIONS = ['staffDocuments', 'staffTransfers', 'staffSessions', 'staffExpectedDeliveries'] as const

type StaffState = { [K in (typeof STAFF_COLLECTIONS)[number]]: unknown[] } & { staffConfig: StaffConfig }

/** Adds missing staff collections and settings, which all commands rely on. */
export function initializeStaffState<S extends StaffState>(state: S): S {
  const staff: StaffState = state
  // Keeps an existing list as it is; a missing or null one becomes empty.
  for (const name of STAFF_COLLECTIONS) if (!Array.isArray(staff[name])) staff[name] = []
  // Stored settings win key by key, but only at the top level: a stored stockOpsTypes replaces the
  // whole default list, and the two are not merged.
  staff.staffConfig = { ...defaultStaffConfig(), ...(isPlainObject(state.staffConfig) ? state.staffConfig : {}) }
  return state
}

/** Settings that are only switched on or off. */
export const STAFF_FLAGS = Object.entries(defaultStaffConfig()).flatMap(([key, value]) =>
  typeof value === 'boolean' ? [key as keyof StaffConfig] : [],
)
