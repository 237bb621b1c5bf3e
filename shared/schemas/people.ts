/*
 * Defines what staff, customer and supplier rows may contain, and derives their types from the
 * same tables. Checks that depend on other rows, such as roles, stores and customer groups, read
 * them from `context.state` at the time of the check. A validator returns the value to store,
 * which can differ from the one sent, or ends in `fail`.
 */
import { fail } from '../core/errors.ts'
import {
  assertEnum,
  assertId,
  assertMoney,
  assertName,
  assertPhone,
  assertPlainObject,
  assertString,
  findById,
} from '../core/validate.ts'
import { ext } from './ext.ts'
import {
  assertReference,
  bool,
  custom,
  int,
  num,
  oneOf,
  optional,
  readonly,
  rowsOf,
  type SeededRow,
  str,
  type Validator,
} from './fields.ts'
import { UI_LANGUAGES, type UiLanguage } from './languages.ts'
import { roleBase, roleList } from './role-rights.ts'
import { LIMIT_POLICIES } from './stores.ts'
import { integerIn, validateEmail, validateSomeRefs } from './validators.ts'

/**
 * The permitted roles come from the current state and not from a constant, so a role that
 * `roleList` does not return there is refused.
 */
const validateStaffRole: Validator<string> = (value, path, _record, context) => {
  const roles = roleList(context.state).map((role) => role.id)
  return assertEnum(value, roles, path)
}

/** Clients send only the hash of a PIN. Plain PINs exist only in the demo. */
function refusePlainPin(_value: unknown, path: string): string | null {
  // No value gets through, so the declared `string | null` serves only to give the field its type.
  return fail('PIN_HASH_REQUIRED', `${path} is stored as a hash only`)
}

function validatePinHash(value: unknown, path: string): string {
  // 64 hexadecimal digits are 32 bytes. Both cases are accepted, and the result is put in lower
  // case so that equal hashes are also equal strings.
  if (typeof value !== 'string' || !/^[0-9a-f]{64}$/i.test(value)) {
    fail('INVALID_PIN_HASH', `${path} must be a 32-byte hexadecimal hash`)
  }
  return value.toLowerCase()
}

function validatePinSalt(value: unknown, path: string): string {
  // Unpadded base64 of 16 bytes has 22 characters and that of 64 bytes has 86; up to two padding
  // signs may follow. Unlike the hash, the salt keeps its case, because case carries meaning in
  // base64.
  if (typeof value !== 'string' || !/^[A-Za-z0-9+/]{22,86}={0,2}$/.test(value)) {
    fail('INVALID_PIN_SALT', `${path} must be base64 salt`)
  }
  return value
}

/** Roles that replace the member's usual role in some shops: active ones, and never owner. */
const validateStoreRoles: Validator<Record<string, string> | undefined> = (value, path, _record, context) => {
  const roles: Record<string, string> = {}
  // Keys are store ids and values are role ids. The store is checked first, so an unknown store is
  // reported before a bad role.
  for (const [storeId, roleId] of Object.entries(assertPlainObject(value, path))) {
    const entryPath = `${path}.${storeId}`
    assertReference(context.state, 'stores', storeId, entryPath)
    // A value that is no string gets the base null and fails below, which is what makes the cast
    // to string hold.
    const base = typeof roleId === 'string' ? roleBase(context.state, roleId) : null
    if (!base || base === 'owner') fail('INVALID_STORE_ROLE', `${entryPath} must name an active role below owner`)
    roles[storeId] = roleId as string
  }
  // An empty map becomes undefined, so that "no other roles" has one form only.
  return Object.keys(roles).length ? roles : undefined
}

export const STAFF_FIELDS = {
  name: str(120, { min: 1, required: true }),
  role: custom(validateStaffRole, { default: 'cashier' }),
  pin: custom(refusePlainPin, { default: null }),
  pinHash: custom<string | null>(validatePinHash, { default: null }),
  pinSalt: custom<string | null>(validatePinSalt, { default: null }),
  pinIterations: int(100_000, 1_000_000, 100_000),
  phone: str(40),
  email: custom(validateEmail, { default: '' }),
  language: custom<UiLanguage | null>(oneOf(UI_LANGUAGES), { default: null }),
  active: bool(true),
  storeIds: optional(validateSomeRefs('stores')),
  storeRoles: optional(validateStoreRoles),
  ext: ext('staff'),
}

/** Staff of the demo have only a name, a role and a plain PIN. */
export type Staff = SeededRow<typeof STAFF_FIELDS, 'name' | 'role'>

const validateGroupRef: Validator<string> = (value, path, _record, context) => {
  const id = assertId(value, path)
  if (!findById(rowsOf(context.state, 'customerGroups'), id)) {
    fail('UNKNOWN_CUSTOMER_GROUP', `${path} references an unknown customer group`)
  }
  return id
}

/**
 * Validators are called with record and context after the path. The small arrows around the assert
 * functions drop these, so they cannot land in a further parameter, such as the options of
 * `assertString`.
 */
export const CUSTOMER_FIELDS = {
  name: custom((value, path) => assertName(value, path), { required: true }),
  phone: custom((value, path) => assertPhone(value, path), { default: '' }),
  email: custom(validateEmail, { default: '' }),
  address: str(300),
  note: str(1000),
  active: bool(true),
  points: num(0, 1_000_000_000_000),
  visits: readonly(0),
  totalSpent: readonly(0),
  ext: ext('customers'),
  groupId: optional(validateGroupRef),
  creditLimit: optional((value, path) => assertMoney(value, path)),
  limitPolicy: optional(oneOf(LIMIT_POLICIES)),
  termsDays: optional(integerIn(0, 365)),
  /** Written only by sales, and absent until the first visit. */
  lastVisitAt: readonly<string | undefined>(undefined),
}

/**
 * `lastVisitAt` is taken out and put back as an optional key, so a customer without a visit may
 * lack it altogether.
 */
export type Customer = Omit<SeededRow<typeof CUSTOMER_FIELDS, 'name'>, 'lastVisitAt'> & { lastVisitAt?: string }

export const SUPPLIER_FIELDS = {
  name: str(120, { min: 1, required: true }),
  phone: str(40),
  email: custom(validateEmail, { default: '' }),
  address: str(300),
  note: str(1000),
  active: bool(true),
  leadTimeDays: optional(integerIn(0, 120)),
  orderNote: optional((value, path) => assertString(value, path, { max: 1000 })),
}

export type Supplier = SeededRow<typeof SUPPLIER_FIELDS, 'name'>
