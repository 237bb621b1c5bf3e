import { writtenEntity } from '../access/command-permissions.ts'
import { refuseAlways, requireOwnShops } from '../access/command-rules.ts'
import { customerValueBlocker } from '../accounts/pockets.ts'
import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { eachWhere, editRow, rowById } from '../core/row-index.ts'
import { allowKeys, assertArray, assertId, assertPlainObject, findById } from '../core/validate.ts'
import { currentRules } from '../plugins/team/commission-rules.ts'
import type { PaymentRow } from '../sale/rows.ts'
import { DEFAULT_REASONS } from '../schemas/reasons.ts'
import { normalizeSettings, type Settings } from '../schemas/settings.ts'
import type { WritableCollection } from '../state/collections.ts'
import type { Command } from '../state/command.ts'
import type { CommandTable, Handler, SentCommand } from '../state/command-table.ts'
import { isReplayed } from '../state/copies.ts'
import type { EntityRow } from '../state/finalize.ts'
import { MAX_IMPORT_ROWS } from '../state/import-batches.ts'
import type { State } from '../state/model.ts'
import { anyShop } from '../state/shops.ts'
import { openingShops } from '../stock/stock-shops.ts'
import { charged } from '../value/charged-accounts.ts'
import { heldDeposits } from '../value/deposits.ts'
import { accountBalance } from '../value/ledger.ts'
import { customerPrepaid, lotLiability, prepaidLots } from '../value/lots.ts'
import { COLLECTIONS, deletionBlocker, type FindRow, normalizeEntityUpsert } from './upsert.ts'

/**
 * Returns why a customer can't be deleted: they or one of their accounts has a balance, or the shop holds their money.
 * Null if they can.
 */
function customerBlocker(state: State, id: string, at: string): string | null {
  if (accountBalance(state, id) !== 0) return 'the customer account still has a balance'
  const holdsLots = customerPrepaid(state, id, at).lots.some((lot) => lot.remaining > 0)
  if (heldDeposits(state, id) > 0 || holdsLots) return 'the customer still holds a deposit or prepaid value'
  return customerValueBlocker(state, id)
}

/**
 * Returns why a category can't be deleted, or null. Without it, remaining prepaid value would pay for nothing, and its
 * commission rule would never apply.
 */
function categoryBlocker(state: State, id: string, at: string): string | null {
  const targetsCategory = (targets?: { categoryIds: readonly string[] }) => targets?.categoryIds.includes(id) ?? false
  if (prepaidLots(state, { at }).some((lot) => targetsCategory(lot.eligible) && lotLiability(lot) > 0))
    return 'customers have prepaid value left for this category'
  const hasCommissionRule = currentRules(state).some((rule) => rule.active && targetsCategory(rule))
  return hasCommissionRule ? 'a commission is paid for this category' : null
}

/**
 * Returns why an account method can't be deleted or get another type, or null. Refunds of charged receipts couldn't
 * return to the account then, and would pay out money that nobody had paid.
 */
function methodBlocker(state: State, id: string): string | null {
  if (isReplayed(state)) return null
  const isCharge = ({ type, methodId }: PaymentRow) => type === 'account' && methodId === id
  const reason = 'receipts were charged to accounts by this method'
  if (state.paymentCorrections?.some(({ to }) => to.some(isCharge))) return reason
  for (const { payments } of eachWhere(state.sales, charged, () => true)) if (payments.some(isCharge)) return reason
  return null
}

const VALUE_BLOCKERS: Readonly<Record<string, typeof customerBlocker>> = {
  customers: customerBlocker,
  categories: categoryBlocker,
  paymentMethods: methodBlocker,
}

/**
 * Returns the list, and creates it if the shop has none. Call it again for each write: the first write of a seeded
 * collection replaces its list.
 */
function ensureRows(state: State, collection: string): EntityRow[] {
  const collections = state as unknown as Record<string, EntityRow[]>
  collections[collection] ??= collection === 'reasons' ? clone([...DEFAULT_REASONS]) : []
  return collections[collection]
}

/** An order type that accepts a deleted payment method couldn't be saved again. */
function removeMethodFromOrderTypes({ orderTypes = [] }: State, id: string): void {
  for (const type of orderTypes.filter((row) => row.paymentMethodIds?.includes(id))) {
    editRow(orderTypes, type).paymentMethodIds = type.paymentMethodIds?.filter((methodId) => methodId !== id) ?? []
  }
}

function deleteRow(state: State, collection: string, command: Command): void {
  const id = assertId(allowKeys(command.data, ['id'], 'data').id, 'data.id')
  const reason =
    deletionBlocker(state, collection, id, command.at) ?? VALUE_BLOCKERS[collection]?.(state, id, command.at)
  if (reason) fail('DELETE_BLOCKED', reason)
  const rows = ensureRows(state, collection)
  for (let index = rows.length - 1; index >= 0; index--) if (rows[index]?.id === id) rows.splice(index, 1)
  if (collection === 'paymentMethods') removeMethodFromOrderTypes(state, id)
}

function upsertRow(state: State, collection: string, data: unknown, command: Command, find: FindRow = findById): void {
  const row = normalizeEntityUpsert(state, collection, data, { ...command }, find)
  const rows = ensureRows(state, collection)
  const stored = find(rows, row.id)
  const isAccount = (method?: EntityRow) => collection === 'paymentMethods' && method?.type === 'account'
  const reason = isAccount(stored) && !isAccount(row) ? methodBlocker(state, row.id) : null
  if (reason) fail('DELETE_BLOCKED', reason)
  if (stored) rows[rows.indexOf(stored)] = row
  else rows.push(row)
}

function importRows(state: State, collection: string, command: Command): void {
  const { rows } = allowKeys(command.data, ['entity', 'rows'], 'data')
  const seenIds = new Set<unknown>()
  for (const row of assertArray(rows, 'data.rows', { min: 1, max: MAX_IMPORT_ROWS })) {
    const { id } = assertPlainObject(row, 'data')
    if (seenIds.has(id)) fail('DUPLICATE', 'Duplicate import id')
    seenIds.add(id)
    upsertRow(state, collection, row, command, rowById)
  }
}

/** Handles a command that writes one of the writable collections. An import succeeds or fails as a whole. */
const entityHandler =
  <Data>(write: (state: State, collection: string, command: Command) => void): Handler<Data> =>
  (state, command: Command) => {
    const collection = writtenEntity(command.entity, command.data) as string
    if (!COLLECTIONS.includes(collection)) fail('UNKNOWN_ENTITY', 'Unknown writable collection')
    ensureRows(state, collection)
    write(state, collection, command)
  }

/** The fields of a row that a form changes: null resets one to its default. */
type Change<Row> = { [Field in keyof Row]?: (Field extends 'ext' ? Record<string, object | null> : Row[Field]) | null }
type RowOf<List> = NonNullable<List> extends ReadonlyArray<infer Row> ? Row : never

/** A change of one row, in the collection that the command names. */
export type RowChange = { [Name in WritableCollection]: Change<RowOf<State[Name]>> }[WritableCollection] & {
  id: string
  /** The lists inside the row as the form had loaded them: entries that others have added since stay. */
  known?: unknown
  /** Opening stock of an item, at the main store. */
  stock?: number | null
}

interface RowImport {
  entity?: string
  rows: RowChange[]
}

type SettingsChange = Change<Omit<Settings, 'plugins'>>

const refuseOtherShopsStock = requireOwnShops(openingShops)

/** Each collection has its own permission, so the commands need none. */
const ENTITY_ACCESS = {
  needs: null,
  cashier: refuseAlways,
  shops: anyShop,
  refuses: (sending: SentCommand) => (sending.entity === 'items' ? refuseOtherShopsStock(sending) : null),
} as const

export const ENTITY_COMMANDS = {
  'entity.upsert': {
    run: entityHandler<RowChange>((state, name, command) => upsertRow(state, name, command.data, command)),
    ...ENTITY_ACCESS,
  },
  'entity.delete': { run: entityHandler<{ id: string }>(deleteRow), ...ENTITY_ACCESS },
  'entity.import': { run: entityHandler<RowImport>(importRows), ...ENTITY_ACCESS },
  'settings.update': {
    run: (state, command: Command<SettingsChange>) => {
      state.settings = normalizeSettings(state, command.data)
    },
    needs: null,
    only: 'owner',
    shops: anyShop,
  },
} satisfies CommandTable
