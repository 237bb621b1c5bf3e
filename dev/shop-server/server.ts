/*
 * Turns a request into an answer for one open shop. A call goes from handle to respond, which
 * finds the route, admits whoever the token speaks for, and only then reads the body and runs the
 * route. Refusals are thrown from any depth, and handle makes answers of them. The routes and the
 * checks share the one shop, so a device or member who is shut out there is refused at the next
 * call that principalOf checks.
 */
import { rightsVersion } from '../../shared/access/roles.ts'
import { EngineError } from '../../shared/core/errors.ts'
import { findById, isPlainObject, type PlainObject } from '../../shared/core/validate.ts'
import type { Principal } from '../../web/device/envelope.ts'
import { bootstrapRoutes } from './bootstrap.ts'
import { type Answer, answer, type Call, isAnswer, Refused, type Routes, refuse, type Who } from './call.ts'
import { commandRoutes } from './commands.ts'
import { deviceRoutes } from './devices.ts'
import { displayRoutes } from './displays.ts'
import type { Secret } from './records.ts'
import { issue, open } from './secrets.ts'
import { keep, openShop, type Shop, type ShopOptions } from './shop.ts'
import { SESSION_COOKIE, signInRoutes } from './sign-in.ts'

/** A request as it arrives, from a browser or from a test in the same process. */
export interface ServerCall {
  method: string
  /** Path and query. */
  url: string
  /**
   * Names are looked up in lower case, so whoever builds a call must write them so.
   */
  headers: Readonly<Record<string, string | string[] | undefined>>
  body?: string
}

/**
 * Has no deviceId, so a route can't take it for a device of the shop. Displays get it, and so do
 * callers of open routes who bring no principal.
 */
const NOBODY: Principal = { kind: 'device' }
const OWNER: Principal = { kind: 'owner' }
/** Paths of what this server does not do yet. They refuse, so that nothing seems done that was not. */
const LATER = /^\/api\/(accounts|app|relay|reports|sales|digest|export|stock|value|payments|p|config|import|staff)\//

/**
 * A bearer key wins over the cookie. With neither, the token is empty, which admitted tells from
 * one that opens nothing.
 */
function tokenOf({ headers }: ServerCall): string {
  const bearer = /^Bearer (.+)$/.exec(String(headers.authorization ?? ''))?.[1]
  const cookies = String(headers.cookie ?? '').split(/; */)
  return bearer ?? cookies.find((entry) => entry.startsWith(`${SESSION_COOKIE}=`))?.split('=')[1] ?? ''
}

/**
 * A missing or empty body counts as an empty record, so routes without input need no case for it.
 * JSON that is no record is refused like text that can't be parsed.
 */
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

export function createShopServer(options: ShopOptions) {
  const shop = openShop(options)
  // A key is a method and a path. One that ends in a slash also takes whatever stands directly
  // below it. Where two sets share a key, the later one wins.
  const routes: Routes = {
    ...signInRoutes(shop),
    ...commandRoutes(shop),
    ...bootstrapRoutes(shop),
    ...deviceRoutes(shop),
    ...displayRoutes(shop),
    'GET /api/media/': [['owner', 'device', 'staff'], photo],
  }

  function photo({ path }: Call): Answer {
    const found = shop.photos.get(path.split('/').at(-1) ?? '')
    if (!found) return refuse(404, 'MEDIA_NOT_FOUND', 'Photo not found')
    return { status: 200, content: found.bytes, headers: { 'content-type': found.type, 'cache-control': 'private' } }
  }

  /** Who a key or cookie speaks for, as long as that device or member still may. */
  function principalOf(secret: Secret | null): Principal | null {
    // Without a secret nothing is left to check, and the answer is null. A secret without an end
    // counts as one that never expires.
    const { principal, expiresAt = Number.POSITIVE_INFINITY } = secret ?? {}
    if (!principal) return null
    // Asked anew at each call, so a key stops working as soon as its device is no longer active.
    if (principal.kind === 'device') return shop.devices.get(principal.deviceId ?? '')?.active ? principal : null
    if (principal.kind !== 'staff') return principal
    if (expiresAt <= shop.now()) refuse(401, 'SESSION_EXPIRED', 'Your session expired. Sign in again.')
    const member = findById(shop.state.staff, principal.staffId)
    // The secret holds the version of the rights it was made with. Once the member's rights give
    // another, the session ends, though its time isn't up.
    if (member?.active === false || secret?.rightsVersion !== rightsVersion(shop.state, member)) {
      refuse(401, 'SESSION_REVOKED', 'Your access changed. Sign in again.')
    }
    return principal
  }

  function admitted(who: readonly Who[], token: string): Principal {
    const secret = open(shop, token)
    // Comes first: a route for displays takes nothing but a display's secret, whatever else its
    // list names.
    if (who.includes('display')) {
      return secret?.kind === 'display' ? NOBODY : refuse(401, 'UNAUTHORIZED', 'This display is not paired')
    }
    // A grant counts as nobody here, as does a token that opens nothing, so open routes don't
    // refuse a caller for an old cookie.
    if (who.includes('anyone')) return (secret?.kind !== 'grant' && secret?.principal) || NOBODY
    const principal = principalOf(secret)
    if (!principal) return refuse(401, token ? 'SESSION_INVALID' : 'UNAUTHORIZED', 'You are not signed in')
    // Whoever is known but not on the list gets 403, not 401: signing in again as the same one
    // wouldn't help.
    return who.includes(principal.kind) ? principal : refuse(403, 'FORBIDDEN', 'Owner access required')
  }

  async function respond(request: ServerCall): Promise<Answer> {
    const { pathname: path, searchParams: query } = new URL(request.url, 'http://localhost')
    // For /api/media/abc this is /api/media/, which is tried when the whole path has no route.
    const folder = path.slice(0, path.lastIndexOf('/') + 1)
    const found = routes[`${request.method} ${path}`] ?? routes[`${request.method} ${folder}`]
    // The added slash lets /api/stock match as well as what is below it. A route that exists goes
    // first, so it works even under one of these paths.
    if (!found && LATER.test(`${path}/`)) refuse(501, 'NOT_AVAILABLE', 'This is not available in this version')
    const [who, route] = found ?? refuse(404, 'NOT_FOUND', 'Not found')
    const token = tokenOf(request)
    const tag = String(request.headers['if-none-match'] ?? '').replaceAll('"', '')
    // Must stay before readBody: a stranger with a broken body is told 401, not 400.
    const principal = admitted(who, token)
    const result = await route({ path, query, body: readBody(request), principal, token, tag })
    return isAnswer(result) ? result : answer(200, result)
  }

  async function handle(request: ServerCall): Promise<Answer> {
    try {
      // Without await here, a rejected promise would pass by the catch below.
      return await respond(request)
    } catch (error) {
      const { message, code } = error as Error & { code?: string }
      if (error instanceof Refused) return answer(error.status, { error: message, code })
      if (error instanceof EngineError) return answer(400, { error: message, code })
      // An unexpected error is reported to the shop, and the caller gets a fixed text without its
      // message.
      shop.report(error)
      return answer(500, { error: 'The server failed', code: 'INTERNAL_ERROR' })
    }
  }

  /** Makes the key that opens the whole business. It is told once: only its hash stays. */
  function newOwnerKey(): string {
    // Whoever signed in with the key before is out too.
    for (const [name, { principal }] of shop.secrets) {
      // Must come before issue, since the new key has an owner as its principal too and would be
      // dropped with the rest.
      if (principal?.kind === 'owner') keep(shop, { kind: 'secret', name, secret: null })
    }
    return issue(shop, { kind: 'owner', principal: OWNER }, 'owner')
  }

  return { handle, newOwnerKey, hasOwnerKey: () => shop.secrets.has('owner'), shop: shop as Readonly<Shop> }
}

export type ShopServer = ReturnType<typeof createShopServer>
