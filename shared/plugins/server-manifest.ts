/*
 * Turns the untyped server declaration of a plugin into a frozen description, or refuses it at the
 * first fault found. serverManifest checks the outer keys, passes each route to parseRoute, and
 * leaves the worker to parseWorker at the end. The label travels along so that a message names the
 * plugin. The result is built from copies, so changing the declaration later doesn't affect it.
 */
import { isPlainObject, type PlainObject } from '../core/validate.ts'
import type { RouteRate, RouteScope } from './bundle.ts'
import { refusePlugin } from './manifest.ts'

/** The server part of a plugin manifest: routes, a job after each command, a background worker. */

export const SERVER_KEYS = ['routes', 'afterCommit', 'worker', 'validate']
/**
 * Typed as unknown so that `includes` accepts scopes that haven't been checked yet.
 */
export const ROUTE_SCOPES: readonly unknown[] = ['owner', 'device', 'public']
/** Default limit of calls per route and caller. */
export const ROUTE_RATE: RouteRate = Object.freeze({ limit: 60, windowMs: 60_000 })
/**
 * Each slash needs a segment after it, except in the bare path `/`, so `GET /monthly/` fails.
 * Fixed segments have up to 64 characters, and parameter names up to 32 after the colon.
 */
export const ROUTE_KEY =
  /^(?:GET|POST|PUT|PATCH|DELETE) (?:\/|(?:\/(?:[a-z0-9][a-z0-9_.-]{0,63}|:[a-z][A-Za-z0-9]{0,31}))+)$/

const WORKER_KEYS = ['everyMs', 'maxAttempts', 'idempotent']
const DAY_MS = 86_400_000

/**
 * Both limits are included. Number.isInteger is false for strings, fractions and NaN, so the casts
 * only serve the type checker.
 */
function isIntegerBetween(value: unknown, min: number, max: number): value is number {
  return Number.isInteger(value) && (value as number) >= min && (value as number) <= max
}

const hasOnlyKeys = (value: PlainObject, keys: readonly string[]) =>
  Object.keys(value).every((key) => keys.includes(key))

function parseRoute(key: string, route: unknown, pluginLabel: string) {
  const label = `${pluginLabel}: route ${key}`
  if (!ROUTE_KEY.test(key)) refusePlugin(`${label} must be "<METHOD> /path" (lowercase segments or :param)`)
  // A route that isn't an object becomes an empty one, and is then refused for its missing scopes.
  // The default rate replaces only a missing rate as a whole: `{ limit: 10 }` gets no default
  // window and is refused below.
  const { scopes, rate = ROUTE_RATE, ...rest } = isPlainObject(route) ? route : {}
  const hasValidScopes =
    Array.isArray(scopes) && scopes.length > 0 && scopes.every((scope) => ROUTE_SCOPES.includes(scope))
  // A set drops duplicates, so a smaller size means that a scope was repeated: `owner, owner`
  // gives 1 < 2.
  if (!hasValidScopes || new Set(scopes).size < scopes.length)
    return refusePlugin(`${label} needs scopes among owner, device, public`)
  if (scopes.includes('public') && scopes.length > 1) refusePlugin(`${label} is public alone or not public`)
  const [unknownKey] = Object.keys(rest)
  if (unknownKey !== undefined) refusePlugin(`${label} has an unknown key ${unknownKey}`)
  if (
    !isPlainObject(rate) ||
    !isIntegerBetween(rate.limit, 1, 100_000) ||
    !isIntegerBetween(rate.windowMs, 1000, DAY_MS)
  ) {
    return refusePlugin(`${label} has an invalid rate`)
  }
  const [method = '', path = ''] = key.split(' ')
  // Filtering removes the empty text before the first slash. `/a/:id` becomes `a`, `:id`, and the
  // path `/` has no segments.
  const segments = path.split('/').filter(Boolean)
  const parameters = segments.filter((segment) => segment.startsWith(':'))
  if (new Set(parameters).size < parameters.length) refusePlugin(`${label} repeats a parameter`)
  return Object.freeze({
    key,
    method,
    path,
    segments: Object.freeze(segments),
    scopes: Object.freeze([...(scopes as RouteScope[])]),
    rate: Object.freeze({ limit: rate.limit, windowMs: rate.windowMs }),
  })
}

function parseWorker(worker: unknown, label: string) {
  // Null means no worker at all, while an empty object passes and gets the defaults.
  if (worker === undefined) return null
  if (!isPlainObject(worker) || !hasOnlyKeys(worker, WORKER_KEYS)) {
    return refusePlugin(`${label}: server.worker takes everyMs, maxAttempts, idempotent`)
  }
  const { everyMs = 5000, maxAttempts = 5, idempotent = false } = worker
  if (
    !isIntegerBetween(everyMs, 1000, DAY_MS) ||
    !isIntegerBetween(maxAttempts, 1, 100) ||
    typeof idempotent !== 'boolean'
  ) {
    return refusePlugin(`${label}: invalid server.worker`)
  }
  return Object.freeze({ everyMs, maxAttempts, idempotent })
}

/** Validates the server part of a manifest, and fills in defaults. */
export function serverManifest(server: unknown, label = 'Plugin') {
  if (!isPlainObject(server)) return refusePlugin(`${label}: server must be an object`)
  const unknownKey = Object.keys(server).find((key) => !SERVER_KEYS.includes(key))
  if (unknownKey !== undefined) refusePlugin(`${label}: unknown server key ${unknownKey}`)
  const { routes = {}, afterCommit = false, worker, validate = false } = server
  if (!isPlainObject(routes)) return refusePlugin(`${label}: server.routes must be an object`)
  const parsedRoutes = Object.entries(routes).map(([key, route]) => parseRoute(key, route, label))
  if (typeof afterCommit !== 'boolean') return refusePlugin(`${label}: server.afterCommit must be a boolean`)
  if (typeof validate !== 'boolean') return refusePlugin(`${label}: server.validate must be a boolean`)
  return Object.freeze({
    routes: Object.freeze(parsedRoutes),
    afterCommit,
    worker: parseWorker(worker, label),
    validate,
  })
}
