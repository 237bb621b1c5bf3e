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
import { rowNamed } from '../state/named.ts'
import { accountChildren } from '../value/account.ts'
import { accountNamed, assertOpen } from '../value/named-account.ts'
import type { AccountKind, OpenedAccount } from './rows.ts'

/** What an account may be given, and the groups it may stand in. */

/** Who may share one bill: a master, and members who keep their own accounts. */
export const GROUP_KINDS: readonly AccountKind[] = ['folio', 'agent', 'company']

const MAX_STORES = 100
const MAX_MEMBERS = 10
const MAX_TERMS_DAYS = 365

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

export type AccountFields = Partial<Pick<OpenedAccount, (typeof ACCOUNT_FIELDS)[number]>>

const customerId = (state: State, value: unknown, path: string): string =>
  rowNamed('customer', state.customers, value, path).id

/** Customers who may spend what the account holds, beside the one it belongs to. */
export function validateMembers(state: State, value: unknown, holder: string | null): string[] {
  const path = 'data.members'
  if (value === null) return []
  if (!Array.isArray(value)) return fail('INVALID_FIELD', `${path} must be a list of customers`)
  if (value.length > MAX_MEMBERS) fail('PREPAID_MEMBERS_LIMIT', `${path}: ${MAX_MEMBERS} members at most`)
  const members: string[] = []
  for (const [index, entry] of value.entries()) {
    const at = `${path}[${index}]`
    const id = customerId(state, entry, at)
    if (id === holder) fail('INVALID_FIELD', `${at}: the holder is not a member of their own account`)
    if (members.includes(id)) fail('DUPLICATE', `${at} is listed twice`)
    members.push(id)
  }
  return members
}

function storeIds(state: State, value: unknown, path: string): string[] {
  const ids = assertEach(value, path, { max: MAX_STORES }, (entry, at) => rowNamed('store', state.stores, entry, at).id)
  return [...new Set(ids)]
}

function labelOf(value: unknown, path: string): string {
  const label = assertString(value, path, { min: 1, max: 120 }).trim()
  return label || fail('INVALID_STRING', `${path} is required`)
}

function limitPolicy(value: unknown, path: string): LimitPolicy {
  const policy = LIMIT_POLICIES.find((one) => one === value)
  return policy ?? fail('INVALID_FIELD', `${path} must be one of ${LIMIT_POLICIES.join(', ')}`)
}

/** The fields that a command gives, each judged; what it doesn't name stays as it is. */
export function accountFields(state: State, data: PlainObject, kind: AccountKind): AccountFields {
  const fields: AccountFields = {}
  const given = (key: keyof AccountFields) => hasOwn(data, key) && data[key] !== undefined
  /** A field that null takes away. */
  const orNull = <T>(key: keyof AccountFields, read: (value: unknown, path: string) => T): T | null =>
    data[key] === null ? null : read(data[key], `data.${key}`)

  if (given('customerId')) fields.customerId = orNull('customerId', (value, path) => customerId(state, value, path))
  if (given('label')) fields.label = labelOf(data.label, 'data.label')
  if (given('from')) fields.from = orNull('from', assertISODate)
  if (given('to')) fields.to = orNull('to', assertISODate)
  if (fields.from && fields.to && fields.to < fields.from) fail('INVALID_FIELD', 'data.to is before data.from')
  if (given('storeIds')) fields.storeIds = storeIds(state, data.storeIds, 'data.storeIds')
  if (given('creditLimit')) fields.creditLimit = orNull('creditLimit', assertMoney)
  if (given('limitPolicy')) fields.limitPolicy = orNull('limitPolicy', limitPolicy)
  if (given('termsDays')) {
    fields.termsDays = orNull('termsDays', (value, path) => assertInteger(value, path, { min: 0, max: MAX_TERMS_DAYS }))
  }
  if (given('overdraftToReceivable')) {
    fields.overdraftToReceivable = assertBoolean(data.overdraftToReceivable, 'data.overdraftToReceivable')
    if (kind === 'bearer' && fields.overdraftToReceivable) {
      fail('INVALID_FIELD', 'a bearer account never turns an overdraft into a receivable')
    }
  }
  if (given('note')) fields.note = data.note === null ? '' : assertString(data.note, 'data.note', { max: 1000 })
  if (given('members')) fields.members = validateMembers(state, data.members, fields.customerId ?? null)
  return fields
}

type Grouped = Pick<OpenedAccount, 'id' | 'kind' | 'label' | 'storeIds' | 'parentId'>

/** A master serves every shop that its members do. */
const servesAll = (master: Pick<Grouped, 'storeIds'>, member: Pick<Grouped, 'storeIds'>) =>
  master.storeIds.length === 0 ||
  (member.storeIds.length > 0 && member.storeIds.every((id) => master.storeIds.includes(id)))

/** Judges a row as it would be stored: groups have one level, and no member serves a shop that its master doesn't. */
export function assertGroup(state: State, row: Grouped): void {
  const invalid = (detail: string) => fail('ACCOUNT_PARENT_INVALID', detail)
  const children = accountChildren(state, row.id).filter((child) => child.id !== row.id)
  const stray = children.find((child) => !servesAll(row, child))
  if (stray) invalid(`member "${stray.label}" serves a shop this account would not`)
  if (!row.parentId) return
  const master = accountNamed(state, row.parentId, 'data.parentId')
  if (master.id === row.id || children.some((child) => child.id === master.id)) {
    fail(
      'ACCOUNT_PARENT_CYCLE',
      `account "${row.label}" cannot be in the group of "${master.label}": it would contain itself`,
    )
  }
  if (![row.kind, master.kind].every((kind) => GROUP_KINDS.includes(kind))) {
    invalid(`a group links ${GROUP_KINDS.join(', ')} accounts`)
  }
  if (master.parentId) invalid(`"${master.label}" is itself in a group: a group has one level`)
  if (children.length) invalid(`"${row.label}" is the master of a group: it cannot join another one`)
  assertOpen(master)
  if (!servesAll(master, row)) invalid(`"${row.label}" serves a shop its master "${master.label}" does not`)
}
