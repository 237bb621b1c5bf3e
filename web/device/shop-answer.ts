import { isPlainObject } from '../../shared/core/validate.ts'
import { parseIfJson } from './parse-if-json.ts'

/** Paths that every shop server has, and answers with a JSON object or a photo. */
const COMMON_PATHS = /\/api\/(bootstrap|commands|display|media|p\/psp|payments|session|staff\/grant)\b/
/** Paths where success is the whole answer. Third-party servers may send nothing with it. */
const UNREAD_PATHS = new RegExp(
  `/api/(${[
    'accounts/(2fa/(disable|policy|reset)|invites(/revoke)?|link|reset|verify)',
    'display/(?!claim|pair|publish)[^/?]+',
    'fleet/report',
    'import/menu/[^/]+/applied',
    'p/l10n_id/(auditors/[^/?]+|periods/close)',
    'payments/exceptions/[^/]+/resolve',
    'relay/(designate|register)',
    'session',
  ].join('|')})$`,
)
/** JSON that couldn't be parsed was cut off. A proxy may pass on half of an answer. */
const JSON_START = /^\s*[[{]/
/** Older servers answer so on paths that they lack, some with an HTML page. */
const UNKNOWN_PATH_CODES: readonly number[] = [404, 405]
const NO_CONTENT = 204
/** Longer than any answer may take. */
const TIMEOUT_MS = 60_000

/** The server wasn't configured for this address, and refuses everything. */
export const isAddressUnknown = (content: unknown): boolean =>
  isPlainObject(content) && content.code === 'ORIGIN_DENIED'

/**
 * True if the answer is the shop server's. Otherwise it came from a proxy, a tunnel or a hotel's sign-in page, and the
 * device counts as offline.
 */
export function isShopAnswer(status: number, content: unknown, path: string): boolean {
  if (isAddressUnknown(content)) return false
  if (isPlainObject(content)) return status < 500 || ['code', 'error', 'rejected'].some((name) => name in content)
  const isPage = typeof content === 'string' && content.trimStart().startsWith('<')
  const isSuccess = status >= 200 && status < 300 && !isPage
  if (status === NO_CONTENT || (isSuccess && UNREAD_PATHS.test(path))) return true
  if (COMMON_PATHS.test(path) || (typeof content === 'string' && JSON_START.test(content))) return false
  return UNKNOWN_PATH_CODES.includes(status) || (isSuccess && Boolean(content))
}

/** Throws if the response is cut off. */
export async function isShopResponse(response: Response, path: string): Promise<boolean> {
  const isPhoto = response.headers.get('content-type')?.startsWith('image/')
  const text = await response.clone().text()
  return isShopAnswer(response.status, isPhoto ? {} : parseIfJson(text), path)
}

/** For pages without the transport. Throws if the shop doesn't answer. */
export async function askShop(address: string, init: RequestInit = {}, fetch = globalThis.fetch): Promise<Response> {
  const response = await fetch(address, { signal: AbortSignal.timeout(TIMEOUT_MS), ...init })
  if (await isShopResponse(response, address)) return response
  throw new Error(`Not the shop: HTTP ${response.status}`)
}
