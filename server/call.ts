import type { DeviceProfile } from '../shared/access/device-profile.ts'
import type { ErrorCode } from '../shared/core/errors.ts'
import type { PlainObject } from '../shared/core/validate.ts'
import type { Principal } from '../shared/wire/principal.ts'
import type { LongText } from './long-text.ts'

/** A request, as routes receive it. */
export interface Call {
  /** The value of `:name` in the route's address. */
  param(name: string): string
  query: URLSearchParams
  body: PlainObject
  principal: Principal
  /** The access key or session cookie. */
  token: string
  /** Proves that a member typed their PIN on the calling device. */
  grant: string
  /** ETag of the last answer that the caller has. */
  tag: string
  /** Formats of long answers that the caller can read beside plain JSON. */
  formats: string
  /** The address by which the browser reached this server, for links in mails. */
  baseUrl: string
  visitor: Visitor
  /** The caller's IP address, or its IPv6 network. Limits on guessing count per network. */
  network: string
}

/** Describes the calling browser, so that its owner recognises it in a list. */
export interface Visitor {
  agent: string
  ip: string
}

/**
 * True if a request may come from this device. The owner's key opens any number of devices. All other callers are the
 * one that they signed in with, so that none can pass for another.
 */
export const isCallingDevice = ({ kind, deviceId }: Principal, id: string): boolean =>
  kind === 'owner' || deviceId === id

/** The device that sent a request. With the owner's key, the request names it. */
export const callingDeviceId = ({ kind, deviceId = '' }: Principal, namedId: string): string =>
  kind === 'owner' ? namedId : deviceId

export interface Answer {
  status: number
  /** JSON text, the bytes of a photo, or the parts of a text of megabytes. */
  content: string | Buffer | LongText
  headers?: Record<string, string>
}

/**
 * A `device` is a till. Devices of other profiles may call a route only if it names their profile. `paired` is a
 * display with the token that a till gave it.
 */
export type CallerKind = Principal['kind'] | Exclude<DeviceProfile, 'till'> | 'anyone' | 'paired'
/** Devices on which staff sign in with a PIN. */
export const STAFF_DEVICES = ['device', 'waiter', 'kitchen'] as const satisfies readonly CallerKind[]
export const EVERY_DEVICE = [...STAFF_DEVICES, 'display'] as const satisfies readonly CallerKind[]
type RouteHandler = (call: Call) => unknown
export type Routes = Readonly<Record<string, readonly [who: readonly CallerKind[], route: RouteHandler]>>

/** Each code has a text in `shared/errors`, except the last one, which tills handle by themselves. */
export type RefusalCode = ErrorCode | 'SERVER_PUT_BACK'

export class RefusalError extends Error {
  readonly status: number
  readonly code: RefusalCode

  constructor(status: number, code: RefusalCode, message: string) {
    super(message)
    this.status = status
    this.code = code
  }
}

export function refuse(status: number, code: RefusalCode, message: string): never {
  throw new RefusalError(status, code, message)
}

export const jsonAnswer = (status: number, body: unknown, headers: Record<string, string> = {}): Answer => ({
  status,
  content: JSON.stringify(body),
  headers,
})

export const isAnswer = (value: unknown): value is Answer =>
  value !== null && typeof value === 'object' && 'content' in value && 'status' in value

export const trimmedText = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')
