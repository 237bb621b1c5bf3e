import { decide } from '../../../shared/access/decision.ts'
import { findById, isPlainObject, type PlainObject } from '../../../shared/core/validate.ts'
import { staffRole } from '../../../shared/schemas/role-rights.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { canonical, commandText, helloText, type Roster } from '../../../shared/wire/relay-texts.ts'
import type { RelayEntry } from '../envelope.ts'
import { grantPayload } from '../pin-crypto.ts'
import { createTurns } from '../turns.ts'
import type { Position } from './client.ts'
import {
  RELAY_RETENTION,
  RelayError,
  type RelayMessage,
  type RelaySnapshot,
  unauthorized,
  verifySignature,
} from './protocol.ts'
import { isRelayed } from './routing.ts'

/** The hub of a room: it checks the other tills' commands, puts them in order, and sends them to everybody. */

export type LoggedEntry = RelayEntry & { atMs?: number }

interface LogMark {
  epoch: string
  lseq: number
}

export interface LogStore {
  load(): Promise<{ epoch?: string; lseq?: unknown; log?: LoggedEntry[] } | null | undefined>
  /** Resolves once the entry is on the disk. */
  append(entry: LoggedEntry, mark: LogMark): Promise<void>
  reset(mark: LogMark): Promise<unknown>
  prune(minLseq: number): Promise<unknown>
}

interface HubDeps {
  deviceId: string
  storeId: string
  roster(): Roster
  store: LogStore
  /** Throws if the engine refuses the command. */
  validate(command: ClientCommand): void
  send(connId: string, message: RelayMessage): void
  refresh?(): Promise<unknown>
  state?(): State | null
  accepted?(entries: readonly RelayEntry[], position: Position): Promise<unknown>
  /** The last entry that this till has stored. */
  position?(): Partial<Position>
  snapshot?(): RelaySnapshot | null
  now?(): number
  retention?: typeof RELAY_RETENTION
}

interface Connection {
  nonce: string
  deviceId: string
  seenAt: number
}

const withoutLocalTime = ({ atMs: _, ...entry }: LoggedEntry): RelayEntry => entry

export function createRelayHub(deps: HubDeps) {
  const { deviceId: hub, storeId, roster, store, send, now = Date.now, retention = RELAY_RETENTION } = deps
  const { inTurn } = createTurns()
  const connections = new Map<string, Connection>()
  let epoch = ''
  let lseq = 0
  let storedLseq = 0
  let log: LoggedEntry[] = []

  const publicKeyOf = (deviceId: unknown) => roster().devices.find((row) => row.deviceId === deviceId)?.publicKey

  /** Drops old entries from the log. */
  function prune(): void {
    const from = now() - retention.ms
    const kept = log.filter(({ atMs, at }) => (atMs ?? Date.parse(at)) >= from).slice(-retention.entries)
    const [oldest] = kept
    if (oldest && kept.length < log.length) store.prune(oldest.lseq).catch(() => undefined)
    log = kept
  }

  const entriesAfter = (position: number): RelayEntry[] =>
    log.filter((entry) => entry.lseq > position).map(withoutLocalTime)

  /** Stores the latest entries at this till too. If that fails, the next call or pull brings them. */
  async function storeHere(): Promise<void> {
    try {
      await deps.accepted?.(entriesAfter(storedLseq), { epoch, lastLseq: lseq })
      storedLseq = lseq
    } catch (error) {
      console.error(error)
    }
  }

  /** Loads the stored log, or begins one. */
  async function load(): Promise<LogMark> {
    const stored = await store.load()
    if (stored?.epoch) {
      epoch = stored.epoch
      lseq = Number(stored.lseq) || 0
      log = [...(stored.log ?? [])].sort((a, b) => a.lseq - b.lseq)
    } else {
      epoch = crypto.randomUUID()
      await store.reset({ epoch, lseq })
    }
    prune()
    // This till may have been switched off between logging an entry and storing it, such as a payment.
    const position = deps.position?.()
    storedLseq = position?.epoch === epoch ? (position.lastLseq ?? 0) : lseq
    await storeHere()
    return { epoch, lseq }
  }

  function sendTables(connId: string, code: string): void {
    send(connId, { t: 'gap', code, lseq, epoch, snapshot: deps.snapshot?.() ?? null })
  }

  /** Sends the entries after this position, or the tables if the log no longer reaches back so far. */
  function sendEntries(connId: string, position: unknown): void {
    const isKnownPosition = Number.isInteger(position) && (position as number) >= 0 && (position as number) <= lseq
    const start = isKnownPosition ? (position as number) : 0
    const oldest = log[0]?.lseq ?? lseq + 1
    if (start < oldest - 1) sendTables(connId, 'RELAY_GAP')
    else send(connId, { t: 'entries', epoch, lseq, list: entriesAfter(start) })
  }

  // ---------- connections ----------

  /** Registers a new connection, and asks it to prove which till it is. */
  function connect(connId: string): void {
    const nonce = crypto.randomUUID()
    connections.set(connId, { nonce, deviceId: '', seenAt: 0 })
    send(connId, { t: 'challenge', nonce, hub, since: roster().hubSince, epoch, storeId })
  }

  /** Forgets a connection. */
  const close = (connId: string): void => void connections.delete(connId)

  async function handleHello(connId: string, connection: Connection, { deviceId, sig, ...position }: PlainObject) {
    if (!publicKeyOf(deviceId)) await deps.refresh?.()
    const key = publicKeyOf(deviceId)
    if (!key || !(await verifySignature(key, helloText(connection.nonce, deviceId, epoch), sig))) {
      send(connId, { t: 'refuse', code: 'RELAY_UNAUTHORIZED', message: 'device not enrolled in this relay' })
      close(connId)
      return { close: true }
    }
    Object.assign(connection, { deviceId, seenAt: now() })
    send(connId, { t: 'welcome', hub, epoch, lseq })
    void inTurn(() => sendEntries(connId, position.epoch === epoch ? position.lastLseq : 0))
    return {}
  }

  // ---------- commands ----------

  function assertRights(cmd: ClientCommand, senderId: string): void {
    const grant = grantPayload(cmd.grant)
    const isOwn = grant?.staffId === cmd.actor && grant?.deviceId === senderId && Number(grant?.expiresAt) > now()
    if (!grant || !isOwn) throw unauthorized('command without a valid staff grant of its device')
    const state = deps.state?.() ?? ({} as State)
    const member = findById(state.staff ?? [], cmd.actor)
    const role = member ? (staffRole(state, member, storeId) ?? '') : String(grant.role ?? '')
    const { type, entity, data } = cmd
    const request = { role, type, entity, data, state, actorId: cmd.actor, deviceId: senderId, boundStoreId: storeId }
    const decision = decide(request)
    if (!decision.ok) throw new RelayError(decision.code ?? 'FORBIDDEN', decision.message)
  }

  /** Throws if the hub can't accept the command, by its type, signature, rights or content. */
  async function admit(cmd: ClientCommand, sig: string, senderId: string): Promise<void> {
    if (!isRelayed(cmd.type)) throw new RelayError('RELAY_TYPE_FORBIDDEN', `${cmd.type} is not relayed`)
    const key = publicKeyOf(senderId)
    const isSigned = key && cmd.deviceId === senderId && (await verifySignature(key, commandText(cmd), sig))
    if (!isSigned) throw unauthorized('command not signed by its own device')
    assertRights(cmd, senderId)
    try {
      deps.validate(cmd)
    } catch (error) {
      const { code, message } = error as RelayError
      throw new RelayError(code ?? 'COMMAND_REJECTED', message)
    }
  }

  /** Logs a command with the next number, and sends it to all tills. A repeated one keeps its number. */
  async function acceptCommand(cmd: ClientCommand, sig: string, senderId: string) {
    const isCommand = isPlainObject(cmd) && typeof cmd.id === 'string' && cmd.id && typeof cmd.type === 'string'
    if (!isCommand) throw new RelayError('INVALID_COMMAND', 'invalid command')
    const existing = log.find((entry) => entry.id === cmd.id)
    if (existing) {
      if (canonical(existing.cmd) === canonical(cmd)) return { lseq: existing.lseq, duplicate: true }
      throw new RelayError('COMMAND_CONFLICT', 'Command id already used with another payload')
    }
    await admit(cmd, sig, senderId)
    const atMs = now()
    const entry = { lseq: lseq + 1, id: cmd.id, from: senderId, at: new Date(atMs).toISOString(), cmd, sig, atMs }
    await store.append(entry, { epoch, lseq: entry.lseq })
    lseq = entry.lseq
    log.push(entry)
    prune()
    // The entry is valid from here on, even if this till can't store its copy.
    await storeHere()
    for (const [connId, { deviceId }] of connections)
      if (deviceId) send(connId, { t: 'entry', entry: withoutLocalTime(entry) })
    return { lseq: entry.lseq, duplicate: false }
  }

  const submit = (cmd: ClientCommand, sig: string, senderId: string) => inTurn(() => acceptCommand(cmd, sig, senderId))

  async function answerSubmit(connId: string, senderId: string, { cmd, sig }: PlainObject): Promise<void> {
    const command = cmd as ClientCommand
    try {
      send(connId, { t: 'ack', id: command?.id, ...(await submit(command, String(sig), senderId)) })
    } catch (error) {
      const { code = 'COMMAND_REJECTED', message } = error as RelayError
      send(connId, { t: 'refuse', id: command?.id ?? null, code, message })
    }
  }

  /** Handles a message of a till. Returns whether to close the connection. */
  async function message(connId: string, msg: RelayMessage): Promise<{ close?: boolean }> {
    const connection = connections.get(connId)
    if (!connection) return {}
    if (msg.t === 'hello') return handleHello(connId, connection, msg)
    if (!connection.deviceId) {
      send(connId, { t: 'refuse', code: 'RELAY_UNAUTHORIZED', message: 'hello first' })
      return {}
    }
    connection.seenAt = now()
    if (msg.t === 'since') await inTurn(() => sendEntries(connId, msg.lseq))
    if (msg.t === 'snapshot') await inTurn(() => sendTables(connId, 'RELAY_RESYNC'))
    if (msg.t === 'ping') send(connId, { t: 'pong', lseq })
    if (msg.t === 'submit') await answerSubmit(connId, connection.deviceId, msg)
    return {}
  }

  const peers = () =>
    [...connections.values()].flatMap(({ deviceId, seenAt }) => (deviceId ? [{ deviceId, seenAt }] : []))
  const status = () => ({ epoch, lseq, oldest: log[0]?.lseq ?? null, peers: peers() })

  return {
    load,
    connect,
    close,
    message,
    submit,
    peers,
    status,
    connections: () => [...connections.keys()],
  }
}

export type RelayHub = ReturnType<typeof createRelayHub>
