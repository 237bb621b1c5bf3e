import { PROFILE_DENIAL } from '../shared/access/device-profile.ts'
import { EngineError } from '../shared/core/errors.ts'
import { findById, isPlainObject, type PlainObject } from '../shared/core/validate.ts'
import { rightsVersion } from '../shared/schemas/role-rights.ts'
import type { Principal } from '../shared/wire/principal.ts'
import { type Answer, type Asker, answer, isAnswer, type RefusalCode, Refused, refuse } from './call.ts'
import { isDamage, LEAVE_OUT, NotWritten, Replaced } from './file/file-fault.ts'
import type { FileStore } from './file/store.ts'
import type { Secret } from './records.ts'
import { createRouter } from './router.ts'
import { issue, noteUse, open } from './secrets.ts'
import { openShop, type Shop, type ShopOptions } from './shop.ts'
import { createSessions, isOwner, renewed, SESSION_COOKIE } from './subjects/access/sessions.ts'
import { profilesNow } from './subjects/device-profiles.ts'
import { revokeTill } from './subjects/devices.ts'
import { createIncidents } from './subjects/incidents.ts'
import { subjectJobs, subjectReports, subjectRoutes } from './subjects/index.ts'
import { reportRoutes } from './subjects/reports.ts'
import { callerOf, visitorOf } from './visitor.ts'
import { createWindow } from './window.ts'

/** A request as it arrives, from a browser or from a test in the same process. */
export interface ServerCall {
  method: string
  /** Path and query. */
  url: string
  headers: Readonly<Record<string, string | string[] | undefined>>
  body?: string
  /** The address that it was sent to, up to the calls of this server. */
  home?: string
  ip?: string
}

const NOBODY: Principal = { kind: 'device' }
const MINUTE = 60_000
const OWNER: Principal = { kind: 'owner' }

function tokenOf({ headers }: ServerCall): string {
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
    // Refused below, like any other body that is no record.
  }
  return refuse(400, 'INVALID_JSON', 'The body must be a JSON record')
}

function serverOf(shop: Shop, store?: FileStore) {
  const window = createWindow(shop, store?.figures())
  const sessions = createSessions(shop)
  const incidents = createIncidents(shop)
  const routeOf = createRouter([
    ...subjectRoutes(shop, window, sessions, incidents),
    shop.outside?.routes(shop) ?? {},
    reportRoutes(shop, subjectReports(shop)),
  ])

  /** Why a member's sign-in no longer counts. */
  function endOf({ principal, expiresAt = 0, rightsVersion: version }: Secret): RefusalCode | null {
    if (principal?.kind !== 'staff') return null
    const member = findById(shop.state.staff, principal.staffId)
    if (member?.active === false || version !== rightsVersion(shop.state, member)) return 'SESSION_REVOKED'
    return expiresAt > shop.now() ? null : 'SESSION_EXPIRED'
  }

  /** Who a key or cookie speaks for, as long as that device or member still may. */
  function principalOf(secret: Secret): Principal | null {
    const { principal = null } = secret
    if (principal?.kind === 'device' && !shop.devices.get(principal.deviceId ?? '')?.active) return null
    return endOf(secret) ? null : principal
  }

  function askersOf({ kind, deviceId = '' }: Principal): readonly Asker[] {
    const device = kind === 'device' && shop.devices.get(deviceId)
    return device ? profilesNow(shop, device).map((profile) => (profile === 'till' ? kind : profile)) : [kind]
  }

  function admitted(who: readonly Asker[], token: string): Principal {
    const secret = open(shop, token)
    if (who.includes('paired')) {
      return secret?.kind === 'display' ? NOBODY : refuse(401, 'UNAUTHORIZED', 'This display is not paired')
    }
    const principal = secret && principalOf(secret)
    if (who.includes('anyone')) return principal ?? NOBODY
    if (!principal) {
      const code = token ? 'SESSION_INVALID' : 'UNAUTHORIZED'
      return refuse(401, (secret && endOf(secret)) ?? code, 'You are not signed in')
    }
    const askers = askersOf(principal)
    if (askers.some((asker) => who.includes(asker)) || (who.includes('owner') && isOwner(shop, principal)))
      return principal
    const { status, code, message } = PROFILE_DENIAL
    return !askers.includes(principal.kind) && who.includes('device')
      ? refuse(status, code, message)
      : refuse(403, 'FORBIDDEN', 'Owner access required')
  }

  /** Which route answers, and to whom. */
  function find(request: ServerCall) {
    const { pathname: path, searchParams: query } = new URL(request.url, 'http://localhost')
    const found = routeOf(`${request.method} ${path}`)
    const { row, params } = found ?? refuse(404, 'NOT_FOUND', 'Not found')
    const [who, route] = row
    const token = tokenOf(request)
    return { route, params, query, token, principal: admitted(who, token), isOpen: who.includes('anyone') }
  }

  /** Whoever may not ask is told so before what they send is read. */
  function admit(request: ServerCall): Answer | { isKnown: boolean } {
    try {
      const { isOpen, principal } = find(request)
      return { isKnown: !isOpen || principal !== NOBODY }
    } catch (error) {
      return refusalOf(error)
    }
  }

  function noteSeen(token: string): void {
    const secret = open(shop, token)
    if (!secret?.principal) return
    noteUse(shop, token, secret)
    sessions.noteSeen(token)
  }

  async function respond(request: ServerCall): Promise<Answer> {
    const { route, params, query, token, principal, isOpen } = find(request)
    if (!isOpen) noteSeen(token)
    const param = (name: string) => params[name] ?? refuse(404, 'NOT_FOUND', 'Not found')
    const tag = String(request.headers['if-none-match'] ?? '').replaceAll('"', '')
    const grant = String(request.headers['x-tobrena-grant'] ?? query.get('grant') ?? '')
    const forms = String(request.headers['x-tobrena-forms'] ?? query.get('forms') ?? '')
    const { home = '', ip = '' } = request
    const from = visitorOf(String(request.headers['user-agent'] ?? ''), ip)
    const proofs = { principal, token, grant, caller: callerOf(ip) }
    const result = await route({ param, query, body: readBody(request), ...proofs, tag, forms, home, from })
    const answered = isAnswer(result) ? result : answer(200, result)
    return { ...answered, headers: { ...renewed(shop, token), ...answered.headers } }
  }

  let worked = 0

  /** Before anybody is told how the shop stands. */
  function work(): void {
    if (Math.abs(shop.now() - worked) < MINUTE) return
    worked = shop.now()
    for (const job of subjectJobs) {
      try {
        job(shop, incidents)
      } catch (error) {
        shop.report(error)
      }
    }
  }

  /** Writes to the disk first: nobody hears of what a power cut could still undo. */
  function safely<T>(made: T): T {
    shop.journal.flush()
    return made
  }

  function refusalOf(error: unknown): Answer {
    const { message, code } = error as Error & { code?: string }
    if (error instanceof Refused) return answer(error.status, { error: message, code })
    if (error instanceof EngineError) return answer(400, { error: message, code })
    if (error instanceof NotWritten) throw error
    shop.report(error)
    if (isDamage(error)) {
      const remedy = `The shop's file is damaged. Start its server anew with npm start -- ${LEAVE_OUT}`
      return answer(500, { error: remedy, code: 'SHOP_FILE_DAMAGED' })
    }
    return answer(500, { error: 'The server failed', code: 'INTERNAL_ERROR' })
  }

  async function answered(request: ServerCall): Promise<Answer> {
    try {
      work()
      return await respond(request)
    } catch (error) {
      return refusalOf(error)
    }
  }

  const handle = async (request: ServerCall): Promise<Answer> => safely(await answered(request))

  /** Makes the key that opens the whole business. It is told once: only its hash stays. */
  function newOwnerKey(): string {
    // Whoever signed in with the key before is out too.
    for (const [name, { principal }] of shop.secrets) {
      if (principal?.kind === 'owner') shop.keep({ kind: 'secret', name, secret: null })
    }
    return safely(issue(shop, { kind: 'owner', principal: OWNER }, 'owner'))
  }

  const revoke = (name: string) => safely(revokeTill(shop, name))
  return {
    work: () => safely(work()),
    admit,
    handle,
    newOwnerKey,
    revoke,
    tidy() {
      shop.tidy()
      store?.keepFigures(window.figures())
    },
    renewFigures: window.renewFigures,
    store,
    shop,
  }
}

interface ServerOptions extends Omit<ShopOptions, 'store'> {
  /** Opens the database of a shop that stays. */
  open?: () => FileStore
}

function start({ open, ...options }: ServerOptions) {
  const store = open?.()
  try {
    return serverOf(openShop({ ...options, store }), store)
  } catch (error) {
    store?.close()
    throw error
  }
}

export function createShopServer(options: ServerOptions) {
  let server = start(options)

  /** What was not written never happened: after a failure the shop is again as its database tells it. */
  function assertWritten<T>(work: () => T): T {
    try {
      return work()
    } catch (error) {
      if (error instanceof NotWritten) readAgain(error)
      throw error
    }
  }
  function readAgain(after: unknown): void {
    if (!options.open || after instanceof Replaced) return
    server.store?.close()
    server = start(options)
  }

  async function handle(request: ServerCall): Promise<Answer> {
    const asked = server
    try {
      return await asked.handle(request)
    } catch (error) {
      asked.shop.report(error)
      // Another request may have read the shop again already.
      try {
        if (asked === server) readAgain(error)
      } catch (later) {
        // The next request tries it once more: somebody may still be copying the file.
        asked.shop.report(later)
      }
      if (error instanceof NotWritten && error.isFull) {
        return answer(500, { error: 'The disk of this server is full', code: 'DISK_FULL' })
      }
      return answer(500, { error: 'The server failed', code: 'INTERNAL_ERROR' })
    }
  }

  const revoke = (name: string) => assertWritten(() => server.revoke(name))

  return {
    admit: (request: ServerCall) => server.admit(request),
    handle,
    newOwnerKey: () => assertWritten(() => server.newOwnerKey()),
    revoke,
    /** Shuts out the tills that somebody names from another program. */
    answerAsked: () => server.store?.answerAsked((name) => revoke(name).name),
    /** What the server does by itself, also while nobody asks for anything. */
    work: () => assertWritten(() => server.work()),
    /** Empties the database's log, so that a copy of the file alone lacks nothing. */
    emptyLog: () => server.store?.emptyLog(),
    /** Leaves what is months old to the database. */
    tidy: () => assertWritten(() => server.tidy()),
    /** Adds up again the figures that another version of the program had added up. */
    renewFigures: () => server.renewFigures(),
    close: () => server.store?.close(),
    get shop() {
      return server.shop
    },
  }
}

export type ShopServer = ReturnType<typeof createShopServer>
