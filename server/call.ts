import type { PlainObject } from '../shared/core/validate.ts'
import type { Principal } from '../shared/wire/principal.ts'

/** One request as the routes see it: who asks, and what. */
export interface Call {
  /** What stands in the address for `:name` of the route. */
  param(name: string): string
  query: URLSearchParams
  body: PlainObject
  principal: Principal
  /** The key or cookie it came with. */
  token: string
  /** What proves that a member typed their PIN on the device that asks. */
  grant: string
  /** Tag of the last answer that the caller holds. */
  tag: string
  /** In what forms the caller can read a long answer, beside the usual one. */
  forms: string
  /** Where the browser found this server, for links that lead back to it. */
  home: string
  from: Visitor
}

/** The browser that asks, as its owner would recognise it in a list. */
export interface Visitor {
  agent: string
  ip: string
}

export interface Answer {
  status: number
  /** JSON text, or the bytes of a photo. */
  content: string | Buffer
  headers?: Record<string, string>
}

export type Who = Principal['kind'] | 'anyone' | 'display'
export type Route = (call: Call) => unknown
export type Routes = Readonly<Record<string, readonly [who: readonly Who[], route: Route]>>

export class Refused extends Error {
  readonly status: number
  readonly code: string

  constructor(status: number, code: string, message: string) {
    super(message)
    this.status = status
    this.code = code
  }
}

export function refuse(status: number, code: string, message: string): never {
  throw new Refused(status, code, message)
}

export const answer = (status: number, body: unknown, headers: Record<string, string> = {}): Answer => ({
  status,
  content: JSON.stringify(body),
  headers,
})

export const isAnswer = (value: unknown): value is Answer =>
  value !== null && typeof value === 'object' && 'content' in value && 'status' in value

export const textOf = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')

const TOO_MANY = { code: 'RATE_LIMITED', message: 'Too many attempts. Wait a moment and try again.' }

const MOST_FAILURES = 10
const WAIT_MS = 10 * 60_000
const LONGEST_WAIT_MS = 86_400_000

interface Failures {
  count: number
  until: number
}

/** Slows guessing down: after some failures for one name, it waits. */
export function createAttempts(now: () => number, { code, message } = TOO_MANY, next = forgetting) {
  const failures = new Map<string, Failures>()

  return function guarded<T>(name: string, work: () => T | null): T | null {
    const known = failures.get(name)
    if (known && known.count >= MOST_FAILURES && known.until > now()) refuse(429, code, message)
    const result = work()
    if (result === null) failures.set(name, next(known, now()))
    else failures.delete(name)
    return result
  }
}

/** Failures count for a while. */
function forgetting(known: Failures | undefined, now: number): Failures {
  return known && known.until > now ? { ...known, count: known.count + 1 } : { count: 1, until: now + WAIT_MS }
}

/** For a short PIN, which patience would find: the wait doubles with each failure until it is typed right. */
export function doubling(known: Failures | undefined, now: number): Failures {
  const count = (known?.count ?? 0) + 1
  const wait = Math.min(LONGEST_WAIT_MS, WAIT_MS * 2 ** Math.max(0, count - MOST_FAILURES))
  return { count, until: now + wait }
}
