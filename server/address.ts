import type { IncomingMessage } from 'node:http'
import { refuse } from './call.ts'
import { OwnerError } from './file/file-fault.ts'

/** Where a shop is found: always on its own computer, and at one more address where a proxy brings HTTPS to it. */

const THIS_MACHINE: readonly string[] = ['localhost', '127.0.0.1', '[::1]']
const LOOPBACK = /^(::1|(::ffff:)?127\.)/

const urlOf = (text: string) => (URL.canParse(text) ? new URL(text) : null)

/** The address that tills on other devices open; without one the shop stays on this computer. */
export function publicAddress(text = ''): URL | null {
  if (!text) return null
  // With a slash at its end, links are found beneath it, also where the shop is in a folder of a site.
  const address = urlOf(text.replace(/\/*$/, '/'))
  // Browsers keep PINs, and open without a network, at such addresses only.
  if (address?.protocol !== 'https:' || address.search || address.hash) {
    throw new OwnerError(
      `SHOP_URL is “${text}”. It must be an address like https://kasir.example.id, or “none” for a shop on this computer alone`,
    )
  }
  return address
}

const USUAL_PORT = 4173
const LAST_PORT = 65_535

export function portOf(text = ''): number {
  if (!text) return USUAL_PORT
  const port = Number(text)
  if (Number.isInteger(port) && port > 0 && port <= LAST_PORT) return port
  throw new OwnerError(`PORT is “${text}”. It must be a number up to ${LAST_PORT}, as in PORT=4180 npm start`)
}

interface Asked {
  /** What leads back to this shop, in a mail or a code. */
  home: string
  ip: string
  /** It came through the proxy, so that the browser sees HTTPS. */
  isSecure: boolean
}

/** Who asks, and by which address. A name on the internet may point here, and another site may ask: both are refused. */
export function askedFrom({ headers, socket, method }: IncomingMessage, folder: string, open: URL | null): Asked {
  const host = urlOf(`http://${headers.host}`)
  const isHere = host !== null && THIS_MACHINE.includes(host.hostname)
  const isOpen = open !== null && headers.host === open.host
  if (!(isHere || isOpen) || !LOOPBACK.test(socket.remoteAddress ?? '')) {
    refuse(403, 'ORIGIN_DENIED', 'This server answers at the address of its shop only')
  }
  const origins = [isHere && `http://${host.host}`, open?.origin]
  if (method !== 'GET' && headers.origin && !origins.includes(headers.origin)) {
    refuse(403, 'ORIGIN_DENIED', 'This address may not use the server')
  }
  // What a caller claims of itself stands before what the proxy adds.
  const [hop] = open
    ? String(headers['x-forwarded-for'] ?? '')
        .split(',')
        .slice(-1)
    : []
  const home = open ? open.href.replace(/\/$/, '') : `http://${headers.host}${folder}`
  return { home, ip: hop?.trim() || (socket.remoteAddress ?? ''), isSecure: isOpen || Boolean(hop) }
}
