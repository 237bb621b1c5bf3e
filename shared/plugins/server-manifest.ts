import { isPlainObject, type PlainObject } from '../core/validate.ts'
import type { RouteRate, RouteScope } from './bundle.ts'
import { stop } from './manifest.ts'

/** What a plugin asks of the shop server: routes of its own, a job after each command, a background worker. */

export const SERVER_KEYS = ['routes', 'afterCommit', 'worker', 'validate']
export const ROUTE_SCOPES: readonly unknown[] = ['owner', 'device', 'public']
/** Calls per route and caller, where a route names no rate. */
export const ROUTE_RATE: RouteRate = Object.freeze({ limit: 60, windowMs: 60_000 })
export const ROUTE_KEY =
  /^(?:GET|POST|PUT|PATCH|DELETE) (?:\/|(?:\/(?:[a-z0-9][a-z0-9_.-]{0,63}|:[a-z][A-Za-z0-9]{0,31}))+)$/

const WORKER_KEYS = ['everyMs', 'maxAttempts', 'idempotent']
const DAY_MS = 86_400_000

function isWhole(value: unknown, min: number, max: number): value is number {
  return Number.isInteger(value) && (value as number) >= min && (value as number) <= max
}

const hasOnly = (value: PlainObject, keys: readonly string[]) => Object.keys(value).every((key) => keys.includes(key))

function serverRoute(key: string, route: unknown, where: string) {
  const at = `${where}: route ${key}`
  if (!ROUTE_KEY.test(key)) stop(`${at} must be "<METHOD> /path" (lowercase segments or :param)`)
  const { scopes, rate = ROUTE_RATE, ...rest } = isPlainObject(route) ? route : {}
  const known = Array.isArray(scopes) && scopes.length > 0 && scopes.every((scope) => ROUTE_SCOPES.includes(scope))
  if (!known || new Set(scopes).size < scopes.length) return stop(`${at} needs scopes among owner, device, public`)
  if (scopes.includes('public') && scopes.length > 1) stop(`${at} is public alone or not public`)
  const [unknown] = Object.keys(rest)
  if (unknown !== undefined) stop(`${at} has an unknown key ${unknown}`)
  if (!isPlainObject(rate) || !isWhole(rate.limit, 1, 100_000) || !isWhole(rate.windowMs, 1000, DAY_MS)) {
    return stop(`${at} has an invalid rate`)
  }
  const [method = '', path = ''] = key.split(' ')
  const segments = path.split('/').filter(Boolean)
  const parameters = segments.filter((segment) => segment.startsWith(':'))
  if (new Set(parameters).size < parameters.length) stop(`${at} repeats a parameter`)
  return Object.freeze({
    key,
    method,
    path,
    segments: Object.freeze(segments),
    scopes: Object.freeze([...(scopes as RouteScope[])]),
    rate: Object.freeze({ limit: rate.limit, windowMs: rate.windowMs }),
  })
}

function serverWorker(worker: unknown, where: string) {
  if (worker === undefined) return null
  if (!isPlainObject(worker) || !hasOnly(worker, WORKER_KEYS)) {
    return stop(`${where}: server.worker takes everyMs, maxAttempts, idempotent`)
  }
  const { everyMs = 5000, maxAttempts = 5, idempotent = false } = worker
  if (!isWhole(everyMs, 1000, DAY_MS) || !isWhole(maxAttempts, 1, 100) || typeof idempotent !== 'boolean') {
    return stop(`${where}: invalid server.worker`)
  }
  return Object.freeze({ everyMs, maxAttempts, idempotent })
}

/** The server declaration of a manifest, complete and checked. */
export function serverManifest(server: unknown, where = 'Plugin') {
  if (!isPlainObject(server)) return stop(`${where}: server must be an object`)
  const unknown = Object.keys(server).find((key) => !SERVER_KEYS.includes(key))
  if (unknown !== undefined) stop(`${where}: unknown server key ${unknown}`)
  const { routes = {}, afterCommit = false, worker, validate = false } = server
  if (!isPlainObject(routes)) return stop(`${where}: server.routes must be an object`)
  const list = Object.entries(routes).map(([key, route]) => serverRoute(key, route, where))
  if (typeof afterCommit !== 'boolean') return stop(`${where}: server.afterCommit must be a boolean`)
  if (typeof validate !== 'boolean') return stop(`${where}: server.validate must be a boolean`)
  return Object.freeze({ routes: Object.freeze(list), afterCommit, worker: serverWorker(worker, where), validate })
}
