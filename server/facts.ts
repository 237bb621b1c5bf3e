/*
 * Keeps the server's facts in memory by applying journal rows one after another, so their order
 * decides which value stands. `apply` sends each row by its kind to a map, a single value, a long
 * list or a named list. `current` is the same object under a read-only type, so a reader who holds
 * it sees later changes without asking again.
 */
import { replaceRow, rowById } from '../shared/core/row-index.ts'
import { emptyLongLists, type LongLists, longListOf } from './long-lists.ts'
import type {
  Address,
  Device,
  Fact,
  Invitation,
  LoggedRefusal,
  Password,
  Secret,
  TwoFactor,
  TwoFactorPolicy,
} from './records.ts'

/** The shop's data beside its state: devices, accounts, and lists of server subjects. */
const emptyFacts = () => ({
  id: '',
  policy: 'off' as TwoFactorPolicy,
  devices: new Map<string, Device>(),
  /** Device ids by receipt prefix. */
  prefixes: new Map<string, string>(),
  secrets: new Map<string, Secret>(),
  passwords: new Map<string, Password>(),
  addresses: new Map<string, Address>(),
  twoFactors: new Map<string, TwoFactor>(),
  invitations: new Map<string, Invitation>(),
  refusals: new Map<string, LoggedRefusal>(),
  /** Rows by id, by list name: see `defineList`. */
  lists: new Map<string, Map<string, object>>(),
  longLists: emptyLongLists(),
})

type MutableFacts = ReturnType<typeof emptyFacts>
/**
 * Goes into nested maps too: `lists` becomes a `ReadonlyMap` of `ReadonlyMap`s. Other members keep
 * their type, so the arrays in `longLists` can still be changed through it.
 */
type ReadOnly<Member> = Member extends Map<infer Id, infer Row> ? ReadonlyMap<Id, ReadOnly<Row>> : Member
export type Facts = { readonly [Name in keyof MutableFacts]: ReadOnly<MutableFacts[Name]> }

function setOrDelete<T>(rows: Map<string, T>, id: string, row: T | null): void {
  if (row === null) rows.delete(id)
  else rows.set(id, row)
}

type IdRow = { id: string }
/**
 * Looks the id up first, so that a newer row with a known id doesn't become a second entry.
 */
function addOrReplace(rows: IdRow[], row: IdRow): void {
  const previous = rowById(rows, row.id)
  if (previous) replaceRow(rows, previous, row)
  else rows.push(row)
}

/** Builds the facts from rows of the journal. Nothing else changes them. */
export function createFacts() {
  const facts = emptyFacts()

  function apply(row: Fact): void {
    // Raised before anything is changed.
    if (row.kind === 'damaged') throw new Error('it can no longer be read')
    if (row.kind === 'shop') facts.id = row.id
    if (row.kind === 'refused') facts.refusals.set(row.row.commandId, row.row)
    if (row.kind === 'prefix') facts.prefixes.set(row.prefix, row.deviceId)
    if (row.kind === 'device') facts.devices.set(row.device.id, row.device)
    if (row.kind === 'password') facts.passwords.set(row.staffId, row)
    if (row.kind === 'secret') setOrDelete(facts.secrets, row.name, row.secret)
    if (row.kind === 'address') facts.addresses.set(row.staffId, row)
    if (row.kind === 'twoFactor') setOrDelete(facts.twoFactors, row.staffId, row.twoFactor)
    if (row.kind === 'policy') facts.policy = row.policy
    if (row.kind === 'invitation') setOrDelete(facts.invitations, row.staffId, row.invitation)
    const longList = longListOf(row)
    if (row.kind === 'row' && longList) addOrReplace(facts.longLists[longList] as unknown as IdRow[], row.row as IdRow)
    else if (row.kind === 'row') {
      // The first row of a list creates its map, even if that row is a deletion.
      const list = facts.lists.get(row.list) ?? new Map<string, object>()
      facts.lists.set(row.list, list)
      setOrDelete(list, row.id, row.row)
    }
  }

  return {
    current: facts as Facts,
    apply,
    setLongLists(lists: LongLists): void {
      // Later rows are applied to the lists given here, so the caller hands them over.
      facts.longLists = lists
    },
  }
}
