import type { DeviceProfile } from '../shared/access/device-profile.ts'
import type { ErrorCode } from '../shared/core/errors.ts'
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
  /** Whose guesses are counted together: an address, or the network of one. */
  caller: string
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

/**
 * A `device` is a till. One that is for something else asks only where it is named, by what it is for; `paired` is a display
 * with the token that a till gave it.
 */
export type Asker = Principal['kind'] | Exclude<DeviceProfile, 'till'> | 'anyone' | 'paired'
/** Those on which people work, whose PIN opens them. */
export const WORKED_ON = ['device', 'waiter', 'kitchen'] as const satisfies readonly Asker[]
export const EVERY_DEVICE = [...WORKED_ON, 'display'] as const satisfies readonly Asker[]
type Route = (call: Call) => unknown
export type Routes = Readonly<Record<string, readonly [who: readonly Asker[], route: Route]>>

/** What people read has a text in `shared/errors`. A till answers the last one by itself. */
export type RefusalCode = ErrorCode | 'SERVER_PUT_BACK'

export class Refused extends Error {
  readonly status: number
  readonly code: RefusalCode

  constructor(status: number, code: RefusalCode, message: string) {
    super(message)
    this.status = status
    this.code = code
  }
}

export function refuse(status: number, code: RefusalCode, message: string): never {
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
