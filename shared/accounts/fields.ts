/*
 * Reads account fields from command data and checks the links between a group and its members.
 * accountFields returns a new object with just the fields that the command has, and stores nothing
 * itself. assertGroup needs the whole row instead, because a link is valid only for the row, its
 * members and its master together. Both stop at the first broken rule by calling fail.
 */
import { fail } from '../core/errors.ts'
import {
  assertBoolean,
  assertEach,
  assertInteger,
  assertISODate,
  assertMoney,
  assertString,
  hasOwn,
  type PlainObject,
} from '../core/validate.ts'
import { LIMIT_POLICIES, type LimitPolicy } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { requireRow } from '../state/require-row.ts'
import { accountChildren } from '../value/account.ts'
import { assertOpen, requireAccount } from '../value/named-account.ts'
import type { AccountKind, OpenedAccount } from './rows.ts'

/** Validates the fields of accounts and their groups. */

/** A group is a master that may pay for its members. Members keep their own accounts. */
export const GROUP_KINDS: readonly AccountKind[] = ['folio', 'agent', 'company']

const MAX_STORES = 100
const MAX_MEMBERS = 10
const MAX_TERMS_DAYS = 365

/**
 * A name added here becomes a key of AccountFields, but accountFields ignores it until it gets a
 * line of its own there.
 */
export const ACCOUNT_FIELDS = [
  'customerId',
  'label',
  'from',
  'to',
  'storeIds',
  'creditLimit',
  'limitPolicy',
  'termsDays',
  'overdraftToReceivable',
  'note',
  'members',
] as const

/**
 * A missing key means that the command doesn't mention the field; null means that it clears it.
 */
export type AccountFields = Partial<Pick<OpenedAccount, (typeof ACCOUNT_FIELDS)[number]>>

const parseCustomerId = (state: State, value: unknown, path: string): string =>
  requireRow('customer', state.customers, value, path).id

/** Customers other than the holder who may spend the account's prepaid value. */
export function validateMembers(state: State, value: unknown, holder: string | null): string[] {
  const path = 'data.members'
  if (value === null) return []
  // The `return` lets the compiler treat the value as an array from here on.
  if (!Array.isArray(value)) return fail('INVALID_FIELD', `${path} must be a list of customers`)
  if (value.length > MAX_MEMBERS) fail('PREPAID_MEMBERS_LIMIT', `${path}: ${MAX_MEMBERS} members at most`)
  const members: string[] = []
  for (const [index, entry] of value.entries()) {
    const at = `${path}[${index}]`
    const id = parseCustomerId(state, entry, at)
    // Compares the id of the row that was found. A null holder matches nobody.
    if (id === holder) fail('INVALID_FIELD', `${at}: the holder is not a member of their own account`)
    if (members.includes(id)) fail('DUPLICATE', `${at} is listed twice`)
    members.push(id)
  }
  return members
}

function parseStoreIds(state: State, value: unknown, path: string): string[] {
  const ids = assertEach(
    value,
    path,
    { max: MAX_STORES },
    (entry, at) => requireRow('store', state.stores, entry, at).id,
  )
  // Repeated shops are dropped, not refused as repeated members are: a, a, b becomes a, b. An
  // empty list stays empty, which servesAllShops reads as every shop.
  return [...new Set(ids)]
}

function parseLabel(value: unknown, path: string): string {
  const label = assertString(value, path, { min: 1, max: 120 }).trim()
  // Trimming can empty a label that had only spaces, so the result is tested again after the
  // length check.
  return label || fail('INVALID_STRING', `${path} is required`)
}

function parseLimitPolicy(value: unknown, path: string): LimitPolicy {
  // Returns the matching list entry instead of the input, which gives it the LimitPolicy type
  // without a cast.
  const policy = LIMIT_POLICIES.find((candidate) => candidate === value)
  return policy ?? fail('INVALID_FIELD', `${path} must be one of ${LIMIT_POLICIES.join(', ')}`)
}

/** Validates the fields that a command contains. */
export function accountFields(state: State, data: PlainObject, kind: AccountKind): AccountFields {
  const fields: AccountFields = {}
  // A key set to undefined counts as missing, while null counts as present and reaches orNull.
  const has = (key: keyof AccountFields) => hasOwn(data, key) && data[key] !== undefined
  /** Null clears a field. */
  const orNull = <T>(key: keyof AccountFields, read: (value: unknown, path: string) => T): T | null =>
    data[key] === null ? null : read(data[key], `data.${key}`)

  if (has('customerId')) fields.customerId = orNull('customerId', (value, path) => parseCustomerId(state, value, path))
  if (has('label')) fields.label = parseLabel(data.label, 'data.label')
  if (has('from')) fields.from = orNull('from', assertISODate)
  if (has('to')) fields.to = orNull('to', assertISODate)
  // Runs only if this command sets both dates. The same day for both is accepted.
  if (fields.from && fields.to && fields.to < fields.from) fail('INVALID_FIELD', 'data.to is before data.from')
  if (has('storeIds')) fields.storeIds = parseStoreIds(state, data.storeIds, 'data.storeIds')
  if (has('creditLimit')) fields.creditLimit = orNull('creditLimit', assertMoney)
  if (has('limitPolicy')) fields.limitPolicy = orNull('limitPolicy', parseLimitPolicy)
  if (has('termsDays')) {
    fields.termsDays = orNull('termsDays', (value, path) => assertInteger(value, path, { min: 0, max: MAX_TERMS_DAYS }))
  }
  if (has('overdraftToReceivable')) {
    fields.overdraftToReceivable = assertBoolean(data.overdraftToReceivable, 'data.overdraftToReceivable')
    // A bearer account may still send false; only true is refused.
    if (kind === 'bearer' && fields.overdraftToReceivable) {
      fail('INVALID_FIELD', 'a bearer account never turns an overdraft into a receivable')
    }
  }
  // A cleared note becomes an empty string, so the field never holds null.
  if (has('note')) fields.note = data.note === null ? '' : assertString(data.note, 'data.note', { max: 1000 })
  // Uses the customerId parsed above, so that line has to run first.
  if (has('members')) fields.members = validateMembers(state, data.members, fields.customerId ?? null)
  return fields
}

type GroupedAccount = Pick<OpenedAccount, 'id' | 'kind' | 'label' | 'storeIds' | 'parentId'>

/** A master must serve all shops of its members. */
const servesAllShops = (master: Pick<GroupedAccount, 'storeIds'>, member: Pick<GroupedAccount, 'storeIds'>) =>
  master.storeIds.length === 0 ||
  (member.storeIds.length > 0 && member.storeIds.every((id) => master.storeIds.includes(id)))

/** Checks a row before it is stored. Groups have one level, and a master must serve all shops of its members. */
export function assertGroup(state: State, row: GroupedAccount): void {
  const failGroup = (detail: string) => fail('ACCOUNT_PARENT_INVALID', detail)
  // Leaves out the row itself, so it is never tested as its own member. A link to itself is caught
  // by the id check below.
  const children = accountChildren(state, row.id).filter((child) => child.id !== row.id)
  // Comes before the return for rows without a master, because a master can lose shops too. If it
  // goes from shops a and b to a alone while a member serves b, the change is refused.
  const unservedMember = children.find((child) => !servesAllShops(row, child))
  if (unservedMember) failGroup(`member "${unservedMember.label}" serves a shop this account would not`)
  if (!row.parentId) return
  const master = requireAccount(state, row.parentId, 'data.parentId')
  // Comes before the level checks, which would also refuse a master that joins its own member, but
  // with a less exact error code.
  if (master.id === row.id || children.some((child) => child.id === master.id)) {
    fail(
      'ACCOUNT_PARENT_CYCLE',
      `account "${row.label}" cannot be in the group of "${master.label}": it would contain itself`,
    )
  }
  if (![row.kind, master.kind].every((kind) => GROUP_KINDS.includes(kind))) {
    failGroup(`a group links ${GROUP_KINDS.join(', ')} accounts`)
  }
  if (master.parentId) failGroup(`"${master.label}" is itself in a group: a group has one level`)
  // With the check above, this keeps groups at one level: the master has no master, and the
  // joining account has no members.
  if (children.length) failGroup(`"${row.label}" is the master of a group: it cannot join another one`)
  assertOpen(master)
  // A master for shop a can't take a member for a and b, nor one with an empty list, since that
  // member serves every shop. A master with an empty list can take both.
  if (!servesAllShops(master, row)) failGroup(`"${row.label}" serves a shop its master "${master.label}" does not`)
}
