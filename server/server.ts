import { PROFILE_DENIAL } from '../shared/access/device-profile.ts'
import { EngineError } from '../shared/core/errors.ts'
import { findById, isPlainObject, type PlainObject } from '../shared/core/validate.ts'
import { rightsVersion } from '../shared/schemas/role-rights.ts'
import type { Principal } from '../shared/wire/principal.ts'
import { type Answer, type CallerKind, isAnswer, jsonAnswer, type RefusalCode, RefusalError, refuse } from './call.ts'
import { FileReplacedError, isDamageError, LEAVE_OUT_FLAG, WriteError } from './file/file-errors.ts'
import type { FileStore } from './file/store.ts'
import type { Secret } from './records.ts'
import { createRouter } from './router.ts'
import { issueSecret, markKeyUsed, verifySecret } from './secrets.ts'
import { openShop, type Shop, type ShopOptions } from './shop.ts'
import { createSessions, isOwner, renewCookie, SESSION_COOKIE } from './subjects/access/sessions.ts'
import { activeProfiles } from './subjects/device-profiles.ts'
import { revokeTill } from './subjects/devices.ts'
import { createIncidents } from './subjects/incidents.ts'
import { subjectJobs, subjectReports, subjectRoutes } from './subjects/index.ts'
import { reportRoutes } from './subjects/reports.ts'
import { describeVisitor, networkOf } from './visitor.ts'
import { createWindow } from './window.ts'

/** A request from HTTP, or from a test in the same process. */
export interface ServerCall {
  method: string
  url: string
  headers: Readonly<Record<string, string | string[] | undefined>>
  body?: string
  /** The address that the request was sent to, up to `url`, which is path and query. */
  baseUrl?: string
  ip?: string
}

const NOBODY: Principal = { kind: 'device' }
const MINUTE = 60_000
const OWNER: Principal = { kind: 'owner' }

function callToken({ headers }: ServerCall): string {
  const bearer = /^Bearer (.+)$/.exec(String(headers.authorization ?? ''))?.[1]
  const cookies = String(headers.cookie ?? '').split(/; */)
  return bearer ?? cookies.find((entry) => entry.startsWith(`${SESSION_COOKIE}=`))?.split('=')[1] ?? ''
}

function readBody({ body }: ServerCall): PlainObject {
  if (!body) return {}
  try {
    const value = JSON.parse(body)
    if (isPlainObject(value)) return value
  } catch {
    // Refused below.
  }
  return refuse(400, 'INVALID_JSON', 'The body must be a JSON record')
}

function createServer(shop: Shop, store?: FileStore) {
  const window = createWindow(shop, store?.savedFigures())
  const sessions = createSessions(shop)
  const incidents = createIncidents(shop)
  const findRoute = createRouter([
    ...subjectRoutes(shop, window, sessions, incidents),
    shop.services?.routes(shop) ?? {},
    reportRoutes(shop, subjectReports(shop)),
  ])

  /** The reason why a member's session has ended. Null if it hasn't, and for devices and the owner's key. */
  function endReason({ principal, expiresAt = 0, rightsVersion: version }: Secret): RefusalCode | null {
    if (principal?.kind !== 'staff') return null
    const member = findById(shop.state.staff, principal.staffId)
    if (member?.active === false || version !== rightsVersion(shop.state, member)) return 'SESSION_REVOKED'
    return expiresAt > shop.now() ? null : 'SESSION_EXPIRED'
  }

  /** Null if the device was revoked or the session ended. */
  function activePrincipal(secret: Secret): Principal | null {
    const { principal = null } = secret
    if (principal?.kind === 'device' && !shop.devices.get(principal.deviceId ?? '')?.active) return null
    return endReason(secret) ? null : principal
  }

  function callerKinds({ kind, deviceId = '' }: Principal): readonly CallerKind[] {
    const device = kind === 'device' && shop.devices.get(deviceId)
    return device ? activeProfiles(shop, device).map((profile) => (profile === 'till' ? kind : profile)) : [kind]
  }

  function authorize(allowed: readonly CallerKind[], token: string): Principal {
    const secret = verifySecret(shop, token)
    if (allowed.includes('paired')) {
      return secret?.kind === 'display' ? NOBODY : refuse(401, 'UNAUTHORIZED', 'This display is not paired')
    }
    const principal = secret && activePrincipal(secret)
    if (allowed.includes('anyone')) return principal ?? NOBODY
    if (!principal) {
      const code = token ? 'SESSION_INVALID' : 'UNAUTHORIZED'
      return refuse(401, (secret && endReason(secret)) ?? code, 'You are not signed in')
    }
    const kinds = callerKinds(principal)
    if (kinds.some((kind) => allowed.includes(kind)) || (allowed.includes('owner') && isOwner(shop, principal)))
      return principal
    const { status, code, message } = PROFILE_DENIAL
    return !kinds.includes(principal.kind) && allowed.includes('device')
      ? refuse(status, code, message)
      : refuse(403, 'FORBIDDEN', 'Owner access required')
  }

  /** Finds the route, and refuses callers who may not use it. */
  function matchRoute(request: ServerCall) {
    const { pathname: path, searchParams: query } = new URL(request.url, 'http://localhost')
    const match = findRoute(`${request.method} ${path}`)
    const { row, params } = match ?? refuse(404, 'NOT_FOUND', 'Not found')
    const [allowed, route] = row
    const token = callToken(request)
    return { route, params, query, token, principal: authorize(allowed, token), isOpen: allowed.includes('anyone') }
  }

  /** Checks the caller before the body is read. Returns the refusal, or whether the caller is signed in. */
  function admit(request: ServerCall): Answer | { isKnown: boolean } {
    try {
      const { isOpen, principal } = matchRoute(request)
      return { isKnown: !isOpen || principal !== NOBODY }
    } catch (error) {
      return errorAnswer(error)
    }
  }

  function markSeen(token: string): void {
    const secret = verifySecret(shop, token)
    if (!secret?.principal) return
    markKeyUsed(shop, token, secret)
    sessions.markSeen(token)
  }

  async function respond(request: ServerCall): Promise<Answer> {
    const { route, params, query, token, principal, isOpen } = matchRoute(request)
    if (!isOpen) markSeen(token)
    const param = (name: string) => params[name] ?? refuse(404, 'NOT_FOUND', 'Not found')
    const tag = String(request.headers['if-none-match'] ?? '').replaceAll('"', '')
    const grant = String(request.headers['x-tobrena-grant'] ?? query.get('grant') ?? '')
    const formats = String(request.headers['x-tobrena-forms'] ?? query.get('forms') ?? '')
    const { baseUrl = '', ip = '' } = request
    const visitor = describeVisitor(String(request.headers['user-agent'] ?? ''), ip)
    const proofs = { principal, token, grant, network: networkOf(ip) }
    const result = await route({ param, query, body: readBody(request), ...proofs, tag, formats, baseUrl, visitor })
    const reply = isAnswer(result) ? result : jsonAnswer(200, result)
    return { ...reply, headers: { ...renewCookie(shop, token), ...reply.headers } }
  }

  let lastRun = 0

  /**
   * Runs the subjects' jobs at most once a minute. Called before each request, so that answers include their changes.
   */
  function runJobs(): void {
    if (Math.abs(shop.now() - lastRun) < MINUTE) return
    lastRun = shop.now()
    for (const job of subjectJobs) {
      try {
        job(shop, incidents)
      } catch (error) {
        shop.report(error)
      }
    }
  }

  /** Writes to the disk before anything is returned, so that a power cut can't undo what a caller was told. */
  function afterFlush<T>(result: T): T {
    shop.journal.flush()
    return result
  }

  /** Answers a refusal or an error. Throws failed writes on, since the shop must then be opened again. */
  function errorAnswer(error: unknown): Answer {
    const { message, code } = error as Error & { code?: string }
    if (error instanceof RefusalError) return jsonAnswer(error.status, { error: message, code })
    if (error instanceof EngineError) return jsonAnswer(400, { error: message, code })
    if (error instanceof WriteError) throw error
    shop.report(error)
    if (isDamageError(error)) {
      const remedy = `The shop's file is damaged. Start its server anew with npm start -- ${LEAVE_OUT_FLAG}`
      return jsonAnswer(500, { error: remedy, code: 'SHOP_FILE_DAMAGED' })
    }
    return jsonAnswer(500, { error: 'The server failed', code: 'INTERNAL_ERROR' })
  }

  async function respondOrRefuse(request: ServerCall): Promise<Answer> {
    try {
      runJobs()
      return await respond(request)
    } catch (error) {
      return errorAnswer(error)
    }
  }

  const handle = async (request: ServerCall): Promise<Answer> => afterFlush(await respondOrRefuse(request))

  /** Replaces the owner's key, and ends the sessions of the former one. Only the new key's hash is stored. */
  function newOwnerKey(): string {
    // Also ends the sessions of the former key.
    for (const [name, { principal }] of shop.secrets) {
      if (principal?.kind === 'owner') shop.record({ kind: 'secret', name, secret: null })
    }
    return afterFlush(issueSecret(shop, { kind: 'owner', principal: OWNER }, 'owner'))
  }

  const revoke = (name: string) => afterFlush(revokeTill(shop, name))
  return {
    runJobs: () => afterFlush(runJobs()),
    admit,
    handle,
    newOwnerKey,
    revoke,
    tidy() {
      shop.unloadOldRows()
      store?.saveFigures(window.figures())
    },
    renewFigures: window.renewFigures,
    store,
    shop,
  }
}

interface ServerOptions extends Omit<ShopOptions, 'store'> {
  /** Opens the shop's database. Without it, the shop is in memory only. */
  open?: () => FileStore
}

function startServer({ open, ...options }: ServerOptions) {
  const store = open?.()
  try {
    return createServer(openShop({ ...options, store }), store)
  } catch (error) {
    store?.close()
    throw error
  }
}

export function createShopServer(options: ServerOptions) {
  let server = startServer(options)

  /** Reopens the shop after a failed write, so that memory matches the database again. */
  function recoverOnFailure<T>(work: () => T): T {
    try {
      return work()
    } catch (error) {
      if (error instanceof WriteError) reopen(error)
      throw error
    }
  }
  function reopen(error: unknown): void {
    if (!options.open || error instanceof FileReplacedError) return
    server.store?.close()
    server = startServer(options)
  }

  async function handle(request: ServerCall): Promise<Answer> {
    const current = server
    try {
      return await current.handle(request)
    } catch (error) {
      current.shop.report(error)
      // Another request may have reopened it already.
      try {
        if (current === server) reopen(error)
      } catch (reopenError) {
        // The next request tries again: the file may still be being copied.
        current.shop.report(reopenError)
      }
      if (error instanceof WriteError && error.isFull) {
        return jsonAnswer(500, { error: 'The disk of this server is full', code: 'DISK_FULL' })
      }
      return jsonAnswer(500, { error: 'The server failed', code: 'INTERNAL_ERROR' })
    }
  }

  const revoke = (name: string) => recoverOnFailure(() => server.revoke(name))

  return {
    admit: (request: ServerCall) => server.admit(request),
    handle,
    newOwnerKey: () => recoverOnFailure(() => server.newOwnerKey()),
    revoke,
    /** Revokes the tills that the command line asked for. */
    answerRevocations: () => server.store?.answerRevocations((name) => revoke(name).name),
    /** Runs the recurring jobs, also without requests. */
    runJobs: () => recoverOnFailure(() => server.runJobs()),
    /** Merges the log, so that a copy of the file alone lacks only later changes. */
    checkpoint: () => server.store?.checkpoint(),
    /** Moves old rows from memory to the database, and saves the sums of the receipts that tills no longer hold. */
    tidy: () => recoverOnFailure(() => server.tidy()),
    /** Recomputes sums that another version of the program made. */
    renewFigures: () => server.renewFigures(),
    close: () => server.store?.close(),
    get shop() {
      return server.shop
    },
  }
}

export type ShopServer = ReturnType<typeof createShopServer>
