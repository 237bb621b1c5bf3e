import type { IncomingMessage } from 'node:http'
import { refuse } from './call.ts'
import { OwnerError } from './file/file-errors.ts'

/** A shop is reachable on its own computer, and at one public address if a proxy brings HTTPS to it. */

const LOCAL_HOSTS: readonly string[] = ['localhost', '127.0.0.1', '[::1]']
const LOOPBACK = /^(::1|(::ffff:)?127\.)/

const parseUrl = (text: string) => (URL.canParse(text) ? new URL(text) : null)

/**
 * Parses the address for tills on other devices, which must use HTTPS. Returns null if there is none: the shop stays on
 * this computer.
 */
export function parsePublicUrl(text = ''): URL | null {
  if (!text) return null
  // Relative links resolve beneath a trailing slash, also if the shop is in a folder of a site.
  const address = parseUrl(text.replace(/\/*$/, '/'))
  // Browsers allow offline use and cryptography at HTTPS addresses only.
  if (address?.protocol !== 'https:' || address.search || address.hash) {
    throw new OwnerError(
      `SHOP_URL is “${text}”. It must be an address like https://kasir.example.id, or “none” for a shop on this computer alone`,
    )
  }
  return address
}

const DEFAULT_PORT = 4173
const MAX_PORT = 65_535

export function parsePort(text = ''): number {
  if (!text) return DEFAULT_PORT
  const port = Number(text)
  if (Number.isInteger(port) && port > 0 && port <= MAX_PORT) return port
  throw new OwnerError(`PORT is “${text}”. It must be a number up to ${MAX_PORT}, as in PORT=4180 npm start`)
}

interface RequestSource {
  /** The start of links that lead back to this shop, in mails and codes. */
  baseUrl: string
  ip: string
  /** The request came through the proxy, so the browser uses HTTPS. */
  isSecure: boolean
}

/**
 * Returns how a request reached this server. Refuses those to other host names and from other sites: a foreign domain
 * may point to this machine.
 */
export function requestSource(
  { headers, socket, method }: IncomingMessage,
  folder: string,
  publicUrl: URL | null,
): RequestSource {
  const host = parseUrl(`http://${headers.host}`)
  const isLocal = host !== null && LOCAL_HOSTS.includes(host.hostname)
  const isPublic = publicUrl !== null && headers.host === publicUrl.host
  if (!(isLocal || isPublic) || !LOOPBACK.test(socket.remoteAddress ?? '')) {
    refuse(403, 'ORIGIN_DENIED', 'This server answers at the address of its shop only')
  }
  const origins = [isLocal && `http://${host.host}`, publicUrl?.origin]
  if (method !== 'GET' && headers.origin && !origins.includes(headers.origin)) {
    refuse(403, 'ORIGIN_DENIED', 'This address may not use the server')
  }
  // The proxy appends the real address. Entries before it are the caller's own claims.
  const [forwardedIp] = publicUrl
    ? String(headers['x-forwarded-for'] ?? '')
        .split(',')
        .slice(-1)
    : []
  const baseUrl = publicUrl ? publicUrl.href.replace(/\/$/, '') : `http://${headers.host}${folder}`
  return {
    baseUrl,
    ip: forwardedIp?.trim() || (socket.remoteAddress ?? ''),
    isSecure: isPublic || Boolean(forwardedIp),
  }
}
