import { clone } from '../core/json.ts'
import type { PlainObject } from '../core/validate.ts'
import { PAYMENT_PRESETS } from '../schemas/payment-methods.ts'
import { DEFAULT_REASONS } from '../schemas/reasons.ts'
import { defaultSettings } from '../schemas/settings.ts'
import { defaultStaffConfig } from '../staff/config.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { type DemoLabels, demoWorkspace } from './demo.ts'

interface CreateStateOptions {
  demo?: boolean
  /** Names in the device's language; the shop server has none. */
  labels?: DemoLabels
}

/** The state that a new, empty business starts from, or the demo workspace. */
export function createState({ demo = false, labels = {} }: CreateStateOptions = {}): State {
  const state: State = {
    version: 1,
    settings: defaultSettings(),
    stores: [{ id: MAIN_STORE, name: labels['store.defaultName'] || 'Main store', active: true }],
    categories: [],
    items: [],
    customers: [],
    staff: [],
    suppliers: [],
    taxes: [],
    discounts: [],
    promotions: [],
    modifierGroups: [],
    paymentMethods: clone([...PAYMENT_PRESETS]),
    reasons: clone([...DEFAULT_REASONS]),
    voids: [],
    tickets: [],
    sales: [],
    shifts: [],
    cashMovements: [],
    stockMovements: [],
    documents: [],
    tasks: [],
    audit: [],
    kitchenOrders: [],
    receiptRequests: [],
    staffDocuments: [],
    staffTransfers: [],
    staffSessions: [],
    staffExpectedDeliveries: [],
    staffConfig: defaultStaffConfig(),
  }
  return demo ? demoWorkspace(state, labels) : state
}

/**
 * Fills in what a state lacks on a device, as in a new shop: an older version or another server wrote it. Our own
 * server doesn't do this with its file, so a new list has to be optional in `State`.
 */
export function completeState(stored: PlainObject): State {
  const newState = createState()
  const isList = (name: string) => {
    // A device loads long lists in getters: don't call them.
    const { get, value } = Object.getOwnPropertyDescriptor(stored, name) ?? {}
    return get !== undefined || Array.isArray(value)
  }
  const missing = Object.entries(newState).filter(([name, rows]) => Array.isArray(rows) && !isList(name))
  if (!missing.length && Object.keys(newState).every((name) => name in stored)) return stored as State
  return { ...newState, ...stored, ...Object.fromEntries(missing) }
}
