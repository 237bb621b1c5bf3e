import type { PlainObject } from '../../../shared/core/validate.ts'
import type { Roster } from '../../../shared/wire/relay-texts.ts'
import type { ServerRequest } from '../transport.ts'
import { importStoreKey, type RelayMessage, seal, unauthorized, unseal } from './protocol.ts'

/** The shop's tills and their common key, as this one knows them: from its server, or from the app while that is away. */

/** Another key may mean that the shop changed its own; one that is no till of it must not make us ask for ever. */
const ASK_EVERY_MS = 60_000
/** A server that says nothing keeps no till longer from a room that it knows. */
const SILENCE_MS = 3_000

interface KnownTillsDeps {
  native(op: string, payload?: object): Promise<PlainObject>
  request?: ServerRequest | undefined
  now(): number
  /** The shop gave its tills a new key, since one of them is lost. */
  keyChanged(): Promise<void>
}

export function createKnownTills({ native, request, now, keyChanged }: KnownTillsDeps) {
  let known: { roster: Roster; key: CryptoKey } | null = null
  let askedAt = Number.NEGATIVE_INFINITY
  /** The server answered the last time, and soon enough. */
  let isAnswered = false
  /** What was heard since holds over an answer that comes late. */
  let turn = 0

  async function adopt(roster: Roster | undefined): Promise<boolean> {
    if (!roster?.key?.value) return false
    const before = known?.roster.key.id
    known = { roster, key: await importStoreKey(roster.key.value) }
    if (before !== undefined && before !== roster.key.id) await keyChanged()
    return true
  }

  /** What the app kept of the last time. */
  const load = async (): Promise<unknown> =>
    adopt((await native('config')).roster as Roster | undefined).catch(() => false)

  async function ask(request: ServerRequest): Promise<boolean> {
    turn += 1
    const own = turn
    try {
      const { ok, publicKey } = await native('publicKey')
      if (ok) await request('POST', '/api/relay/register', { publicKey })
      const roster = (await request('GET', '/api/relay/roster')) as Roster
      if (own === turn && (await adopt(roster))) await native('configure', { roster })
      return true
    } catch {
      // What is known stays.
      return false
    }
  }

  /** Whether the server answered. */
  async function refresh(): Promise<boolean> {
    if (!request) return false
    askedAt = now()
    isAnswered = false
    const silence = known ? [new Promise<false>((resolve) => setTimeout(resolve, SILENCE_MS, false))] : []
    isAnswered = await Promise.race([ask(request), ...silence])
    return isAnswered
  }

  /** Another hub was named, as its own word says. */
  async function holdTo(hubDeviceId: string, hubSince: string): Promise<void> {
    if (!known) return
    turn += 1
    known = { ...known, roster: { ...known.roster, hubDeviceId, hubSince } }
    await native('configure', { roster: known.roster })
  }

  const place = ({ key, storeId }: Roster) => ({ keyId: key.id, storeId })

  async function open(line: string): Promise<RelayMessage> {
    const read = () => (known ? unseal(known.key, place(known.roster), line) : Promise.reject(unauthorized('no key')))
    try {
      return await read()
    } catch (error) {
      const before = known?.roster.key.id
      if (now() - askedAt > ASK_EVERY_MS) await refresh()
      if (known?.roster.key.id === before) throw error
      return read()
    }
  }

  return {
    load,
    refresh,
    holdTo,
    open,
    seal: (message: RelayMessage) => known && seal(known.key, place(known.roster), message),
    roster: () => known?.roster ?? null,
    lastAsked: () => askedAt,
    isAnswered: () => isAnswered,
    forget() {
      known = null
    },
  }
}
