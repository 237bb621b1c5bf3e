import { isPlainObject } from '../../shared/core/validate.ts'
import { parsed } from './parsed.ts'

/** What each server of a shop has, and answers with a record or a photo. */
const EVERYWHERE = /\/api\/(bootstrap|commands|display|media|p\/psp|payments|session|staff\/grant)\b/
/** A record that is still text broke off on the way: a proxy may pass on half of it as if it were all. */
const BROKEN = /^\s*[[{]/
/** An older server says so of a path that it lacks, some with a page. */
const UNKNOWN_PATH: readonly number[] = [404, 405]
const NO_CONTENT = 204
/** Longer than any answer takes that somebody waits for. */
const PATIENCE_MS = 60_000

/** The server was started for another address. It speaks with nobody at this one, and has judged nothing. */
export const isAddressUnknown = (content: unknown): boolean =>
  isPlainObject(content) && content.code === 'ORIGIN_DENIED'

/**
 * Whether the shop's own server answered. Else only somebody on the way there did: the proxy of a server that is down, a
 * tunnel that leads nowhere, a hotel whose guests sign in first. That is no answer, and the device goes on without a network.
 */
export function isOwnAnswer(status: number, content: unknown, path: string): boolean {
  if (isAddressUnknown(content)) return false
  if (isPlainObject(content)) return status < 500 || ['code', 'error', 'rejected'].some((name) => name in content)
  if (status === NO_CONTENT) return true
  if (EVERYWHERE.test(path) || (typeof content === 'string' && BROKEN.test(content))) return false
  if (UNKNOWN_PATH.includes(status)) return true
  const isPage = typeof content === 'string' && content.trimStart().startsWith('<')
  return status >= 200 && status < 300 && Boolean(content) && !isPage
}

/** The same of an answer that is yet to be read. It raises where that breaks off. */
export async function isOwnResponse(response: Response, path: string): Promise<boolean> {
  const isPhoto = response.headers.get('content-type')?.startsWith('image/')
  const text = await response.clone().text()
  return isOwnAnswer(response.status, isPhoto ? {} : parsed(text), path)
}

/** For pages that ask without the transport. It raises where the shop doesn't answer. */
export async function askShop(address: string, init: RequestInit = {}, fetch = globalThis.fetch): Promise<Response> {
  const response = await fetch(address, { signal: AbortSignal.timeout(PATIENCE_MS), ...init })
  if (await isOwnResponse(response, address)) return response
  throw new Error(`Not the shop: HTTP ${response.status}`)
}
