/*
 * Handles the commands that open an account and change its terms. Opening checks all its input and
 * then appends one complete row to `state.accounts`. A change first looks at the kind of the
 * account: for a customer, credit terms go to the customer's own row, and only a note or members
 * reach `state.accounts`; other kinds keep everything in their account row. Those account rows are
 * changed by `storeAccount`, so input must be parsed before it is called.
 */
import { fail } from '../core/errors.ts'
import { editRow, rowById } from '../core/row-index.ts'
import { allowKeys, assertId, findById, type PlainObject } from '../core/validate.ts'
import type { AccountRoute } from '../sale/rows.ts'
import type { Customer } from '../schemas/people.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { Account } from '../value/account.ts'
import { requireAccount } from '../value/named-account.ts'
import { routeRules } from '../value/routes.ts'
import { ACCOUNT_FIELDS, type AccountFields, accountFields, assertGroup, validateMembers } from './fields.ts'
import type { AccountRow, OpenedAccount, OpenedKind } from './rows.ts'

/** Opens accounts, and changes their terms. */

export const OPEN_KINDS: readonly OpenedKind[] = ['folio', 'agent', 'company', 'provider', 'authority', 'bearer']

/**
 * `parentId` and `routes` are added by hand because they are parsed here and not by
 * `accountFields`.
 */
const FIELD_KEYS = [...ACCOUNT_FIELDS, 'parentId', 'routes'] as const

/** Stores changed fields and drops empty lists. A customer's account gets its row with its first change. */
export function storeAccount(
  state: State,
  account: Account,
  patch: Partial<OpenedAccount>,
  command: Command,
): AccountRow {
  state.accounts ??= []
  let row = findById(state.accounts, account.id)
  if (!row) {
    const customerId = account.customerId ?? ''
    row = { id: account.id, kind: 'customer', customerId, status: 'open', createdAt: command.at, updatedAt: command.at }
    state.accounts.push(row)
  }
  // Changes go to the row that `editRow` returns, and callers get that same row.
  const stored = editRow<AccountRow>(state.accounts, row)
  Object.assign(stored, patch, { updatedAt: command.at })
  // A list in the patch replaces the stored one as a whole. `in` tells a list that was left out,
  // which stays, from an empty one: `{ routes: [] }` removes `routes` and leaves `members` alone.
  for (const list of ['members', 'routes'] as const) {
    if (list in patch && !patch[list]?.length) delete (stored as Partial<OpenedAccount>)[list]
  }
  return stored
}

/**
 * Gives null both for a missing parent and for null, so a change must test for undefined first or
 * it would remove the parent.
 */
const parseParentId = (data: PlainObject) => (data.parentId == null ? null : assertId(data.parentId, 'data.parentId'))

/** The terms of an account, as commands contain them. */
type AccountTerms = AccountFields & { parentId?: string | null; routes?: AccountRoute[] | null }

type AccountOpening = AccountTerms & { id?: string; kind: OpenedKind; label: string }

/** `account.open` */
export function openAccount(state: State, command: Command<AccountOpening>): AccountRow {
  const data = allowKeys(command.data, ['id', 'kind', ...FIELD_KEYS], 'data')
  const id = assertId(data.id ?? command.id, 'data.id')
  if (id.includes(':')) {
    fail('INVALID_ID', 'data.id: an account id has no colon (cust:… and card:… are implicit)')
  }
  if (rowById(state.accounts, id)) fail('DUPLICATE', `account "${id}" already exists`)
  // Searching the list turns unchecked input into a typed kind. `customer` is not in it, so such
  // an account can't be opened by command.
  const kind = OPEN_KINDS.find((candidate) => candidate === data.kind)
  if (!kind) return fail('INVALID_FIELD', `data.kind must be one of ${OPEN_KINDS.join(', ')}`)
  if (data.label == null) fail('INVALID_STRING', 'data.label is required')
  // `members` is taken out of the fields so that an empty list adds no key to the row.
  const { members, ...fields } = accountFields(state, data, kind)
  // Order matters: a default is replaced by the same key in `fields`, while actor and times come
  // last and can't be replaced.
  const row: OpenedAccount = {
    id,
    kind,
    customerId: null,
    label: '',
    status: 'open',
    from: null,
    to: null,
    storeIds: [],
    creditLimit: null,
    limitPolicy: null,
    termsDays: null,
    parentId: parseParentId(data),
    overdraftToReceivable: kind === 'folio',
    note: '',
    ...fields,
    ...(members?.length && { members }),
    openedBy: command.actor,
    createdAt: command.at,
    updatedAt: command.at,
  }
  // The group check needs the complete row. It runs before the push, as do the routes, so a
  // refused command adds no account.
  if (row.parentId) assertGroup(state, row)
  const routes = data.routes == null ? [] : routeRules(state, data.routes, id)
  if (routes.length) row.routes = routes
  state.accounts ??= []
  state.accounts.push(row)
  return row
}

/** Fields of a customer's account that are stored on the customer. The others need a row of its own. */
const CUSTOMER_KEYS = ['creditLimit', 'limitPolicy', 'termsDays'] as const
const OPENED_ACCOUNT_KEYS = ['customerId', 'label', 'from', 'to', 'storeIds', 'overdraftToReceivable'] as const

/**
 * Checks everything before the first write, so a refused field leaves both the customer and the
 * account row as they were.
 */
function updateCustomer(state: State, account: Account, fields: AccountFields, data: PlainObject, command: Command) {
  // Even an explicit null is refused here: `{ parentId: null }` fails, since only undefined counts
  // as not given.
  const foreign = ['parentId', 'routes', ...OPENED_ACCOUNT_KEYS].find((key) => data[key] !== undefined)
  if (foreign) fail('INVALID_FIELD', `data.${foreign} is not a field of a customer account`)
  const members = data.members === undefined ? null : validateMembers(state, data.members, account.customerId)
  const customer = findById(state.customers, account.customerId)
  if (customer) {
    const row = editRow<Customer>(state.customers, customer)
    row.updatedAt = command.at
    // Null removes a term, undefined keeps it. `{ creditLimit: null, termsDays: 14 }` drops the
    // limit, sets 14 days and leaves `limitPolicy` unchanged.
    for (const key of CUSTOMER_KEYS) {
      if (fields[key] === null) delete row[key]
      else if (fields[key] !== undefined) Object.assign(row, { [key]: fields[key] })
    }
  }
  // Without this return, a change of credit terms alone would create an account row that holds
  // nothing of its own.
  if (fields.note === undefined && !members) return
  storeAccount(
    state,
    account,
    { ...(fields.note !== undefined && { note: fields.note }), ...(members && { members }) },
    command,
  )
}

type AccountChange = AccountTerms & { id: string }

/** `account.update` */
export function updateAccount(state: State, command: Command<AccountChange>): void {
  // `kind` is not accepted, so the fields are checked against the kind that the account already
  // has.
  const data = allowKeys(command.data, ['id', ...FIELD_KEYS], 'data')
  const account = requireAccount(state, data.id, 'data.id')
  const fields = accountFields(state, data, account.kind)
  const { kind } = account
  if (kind === 'customer') {
    updateCustomer(state, account, fields, data, command)
    return
  }
  // An empty object stands for "not given". A key with the value undefined would overwrite the
  // stored parent.
  const parent = data.parentId === undefined ? {} : { parentId: parseParentId(data) }
  const routes = data.routes === undefined ? {} : { routes: routeRules(state, data.routes, account.id) }
  // Checked again if the parent or the shops change, on the account as it will be: later spreads
  // win over the stored values. An empty `storeIds` is truthy and is checked too.
  if (data.parentId !== undefined || fields.storeIds) assertGroup(state, { ...account, ...fields, ...parent, kind })
  storeAccount(state, account, { ...fields, ...parent, ...routes }, command)
}
