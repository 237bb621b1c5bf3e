import type { PlainObject } from '../../../shared/core/validate.ts'
import type { Roster } from '../../../shared/wire/relay-texts.ts'
import type { ServerRequest } from '../transport.ts'
import { importStoreKey, type RelayMessage, seal, unauthorized, unseal } from './protocol.ts'

/** Keeps the roster of the shop's tills and their common key, from the server or from the app's copy. */

/** An unknown key may be the shop's new one. The limit keeps foreign tills from causing endless requests. */
const ASK_EVERY_MS = 60_000
/** With a known roster, the start doesn't wait longer for the server. */
const TIMEOUT_MS = 3_000

interface KnownTillsDeps {
  callNative(op: string, payload?: object): Promise<PlainObject>
  request?: ServerRequest | undefined
  now(): number
  /** Called after the shop changed the key, for example because a till was lost. */
  onKeyChange(): Promise<void>
}

export function createKnownTills({ callNative, request, now, onKeyChange }: KnownTillsDeps) {
  let current: { roster: Roster; key: CryptoKey } | null = null
  let askedAt = Number.NEGATIVE_INFINITY
  /** The server answered the last request in time. */
  let isAnswered = false
  /** Late answers don't replace newer data. */
  let generation = 0

  /** Returns false if the roster has no key. */
  async function adopt(roster: Roster | undefined): Promise<boolean> {
    if (!roster?.key?.value) return false
    const formerKeyId = current?.roster.key.id
    current = { roster, key: await importStoreKey(roster.key.value) }
    if (formerKeyId !== undefined && formerKeyId !== roster.key.id) await onKeyChange()
    return true
  }

  /** Loads the app's copy. */
  const load = async (): Promise<unknown> =>
    adopt((await callNative('config')).roster as Roster | undefined).catch(() => false)

  /** Also registers this till's public key. Returns whether the server answered. */
  async function requestRoster(request: ServerRequest): Promise<boolean> {
    generation += 1
    const ownGeneration = generation
    try {
      const { ok, publicKey } = await callNative('publicKey')
      if (ok) await request('POST', '/api/relay/register', { publicKey })
      const roster = (await request('GET', '/api/relay/roster')) as Roster
      if (ownGeneration === generation && (await adopt(roster))) await callNative('configure', { roster })
      return true
    } catch {
      // The known roster stays valid.
      return false
    }
  }

  /** Returns whether the server answered. */
  async function refresh(): Promise<boolean> {
    if (!request) return false
    askedAt = now()
    isAnswered = false
    const silence = current ? [new Promise<false>((resolve) => setTimeout(resolve, TIMEOUT_MS, false))] : []
    isAnswered = await Promise.race([requestRoster(request), ...silence])
    return isAnswered
  }

  /** Accepts a new hub that announced itself. */
  async function setHub(hubDeviceId: string, hubSince: string): Promise<void> {
    if (!current) return
    generation += 1
    current = { ...current, roster: { ...current.roster, hubDeviceId, hubSince } }
    await callNative('configure', { roster: current.roster })
  }

  const sealOf = ({ key, storeId }: Roster) => ({ keyId: key.id, storeId })

  /** Decrypts a line. If that fails, asks the server for a newer key, at most once a minute. */
  async function open(line: string): Promise<RelayMessage> {
    const read = () =>
      current ? unseal(current.key, sealOf(current.roster), line) : Promise.reject(unauthorized('no key'))
    try {
      return await read()
    } catch (error) {
      const formerKeyId = current?.roster.key.id
      if (now() - askedAt > ASK_EVERY_MS) await refresh()
      if (current?.roster.key.id === formerKeyId) throw error
      return read()
    }
  }

  return {
    load,
    refresh,
    setHub,
    open,
    seal: (message: RelayMessage) => current && seal(current.key, sealOf(current.roster), message),
    roster: () => current?.roster ?? null,
    lastAsked: () => askedAt,
    isAnswered: () => isAnswered,
    forget() {
      current = null
    },
  }
}
