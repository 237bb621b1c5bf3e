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
const nothingKnown = () => ({
  id: '',
  policy: 'off' as TwoFactorPolicy,
  devices: new Map<string, Device>(),
  /** The device that numbers its receipts with each. */
  prefixes: new Map<string, string>(),
  secrets: new Map<string, Secret>(),
  passwords: new Map<string, Password>(),
  addresses: new Map<string, Address>(),
  twoFactors: new Map<string, TwoFactor>(),
  invitations: new Map<string, Invitation>(),
  refusals: new Map<string, LoggedRefusal>(),
  /** Rows by id, by the name of their list: see `keptList`. */
  lists: new Map<string, Map<string, object>>(),
})

type Kept = ReturnType<typeof nothingKnown>
type Read<Member> = Member extends Map<infer Id, infer Row> ? ReadonlyMap<Id, Read<Row>> : Member
/** The same for those who only read it. */
export type Facts = { readonly [Name in keyof Kept]: Read<Kept[Name]> }

/** Keeps one member of a map, or drops it. */
function put<T>(rows: Map<string, T>, id: string, row: T | null): void {
  if (row === null) rows.delete(id)
  else rows.set(id, row)
}

/** The facts as rows of the journal tell them: nothing else changes them. */
export function createFacts() {
  const known = nothingKnown()

  function take(row: Fact): void {
    if (row.kind === 'damaged') throw new Error('it can no longer be read')
    if (row.kind === 'shop') known.id = row.id
    if (row.kind === 'refused') known.refusals.set(row.row.commandId, row.row)
    if (row.kind === 'prefix') known.prefixes.set(row.prefix, row.deviceId)
    if (row.kind === 'device') known.devices.set(row.device.id, row.device)
    if (row.kind === 'password') known.passwords.set(row.staffId, row)
    if (row.kind === 'secret') put(known.secrets, row.name, row.secret)
    if (row.kind === 'address') known.addresses.set(row.staffId, row)
    if (row.kind === 'twoFactor') put(known.twoFactors, row.staffId, row.twoFactor)
    if (row.kind === 'policy') known.policy = row.policy
    if (row.kind === 'invitation') put(known.invitations, row.staffId, row.invitation)
    if (row.kind === 'row') {
      const list = known.lists.get(row.list) ?? new Map<string, object>()
      known.lists.set(row.list, list)
      put(list, row.id, row.row)
    }
  }

  return { known: known as Facts, take }
}
