import { leavesNoTrace } from '../shared/wire/passing.ts'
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

/** What the shop knows beside its state: its devices, who signs in and how, and what subjects keep for themselves. */
export interface Facts {
  readonly id: string
  readonly devices: ReadonlyMap<string, Device>
  /** The device that numbers its receipts with each. */
  readonly prefixes: ReadonlyMap<string, string>
  readonly secrets: ReadonlyMap<string, Secret>
  readonly passwords: ReadonlyMap<string, Password>
  readonly addresses: ReadonlyMap<string, Address>
  readonly twoFactors: ReadonlyMap<string, TwoFactor>
  readonly policy: TwoFactorPolicy
  readonly invitations: ReadonlyMap<string, Invitation>
  readonly refusals: ReadonlyMap<string, LoggedRefusal>
  /** Rows by id, by the name of their list: see `keptList`. */
  readonly lists: ReadonlyMap<string, ReadonlyMap<string, object>>
}

/** Keeps one member of a map, or drops it. */
function put<T>(rows: Map<string, T>, id: string, row: T | null): void {
  if (row === null) rows.delete(id)
  else rows.set(id, row)
}

/** The facts as rows of the journal tell them: nothing else changes them. */
export function createFacts() {
  let id = ''
  let policy: TwoFactorPolicy = 'off'
  const devices = new Map<string, Device>()
  const prefixes = new Map<string, string>()
  const secrets = new Map<string, Secret>()
  const passwords = new Map<string, Password>()
  const addresses = new Map<string, Address>()
  const twoFactors = new Map<string, TwoFactor>()
  const invitations = new Map<string, Invitation>()
  const refusals = new Map<string, LoggedRefusal>()
  const lists = new Map<string, Map<string, object>>()

  function take(row: Fact): void {
    if (row.kind === 'damaged') throw new Error('it can no longer be read')
    if (row.kind === 'shop') id = row.id
    // Earlier versions kept the others too.
    if (row.kind === 'refused' && !leavesNoTrace(row.row, row.row.code)) refusals.set(row.row.commandId, row.row)
    if (row.kind === 'prefix') prefixes.set(row.prefix, row.deviceId)
    if (row.kind === 'device') devices.set(row.device.id, row.device)
    if (row.kind === 'password') passwords.set(row.staffId, row)
    if (row.kind === 'secret') put(secrets, row.name, row.secret)
    if (row.kind === 'address') addresses.set(row.staffId, row)
    if (row.kind === 'twoFactor') put(twoFactors, row.staffId, row.twoFactor)
    if (row.kind === 'policy') policy = row.policy
    if (row.kind === 'invitation') put(invitations, row.staffId, row.invitation)
    if (row.kind === 'row') {
      const list = lists.get(row.list) ?? new Map<string, object>()
      lists.set(row.list, list)
      put(list, row.id, row.row)
    }
  }

  const known: Facts = {
    get id() {
      return id
    },
    get policy() {
      return policy
    },
    devices,
    prefixes,
    secrets,
    passwords,
    addresses,
    twoFactors,
    invitations,
    refusals,
    lists,
  }
  return { known, take }
}
