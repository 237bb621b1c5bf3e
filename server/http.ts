import type { EventEmitter } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { promisify } from 'node:util'
import { brotliCompress, constants, gzip } from 'node:zlib'
import type { Connect, Plugin, PreviewServer, ViteDevServer } from 'vite'
import { DAY_MS } from '../shared/core/time.ts'
import { manifest } from '../shared/plugins/l10n_id/manifest.ts'
import { shortCut } from '../shared/wire/short-cuts.ts'
import { type Answer, answer, Refused, refuse } from './call.ts'
import { FILE } from './file/shop-file.ts'
import { fileMail, mailsOf } from './mail.ts'
import { openedShop } from './opened-shop.ts'
import type { ShopServer } from './server.ts'
import { checkStore } from './shop.ts'
import { exportYesterday } from './subjects/tax/tax-daily.ts'

const SECOND = 1_000
const MOST_BYTES = 2_500_000
const QUIET_MS = 600_000
const WORTH_COMPRESSING = 2_000
const THIS_MACHINE: readonly string[] = ['localhost', '127.0.0.1', '[::1]']
const LOOPBACK = /^(::1|(::ffff:)?127\.)/

type Encoding = (content: string) => Promise<Buffer>
/** The best first. Old apps know the second only. */
const ENCODINGS: ReadonlyArray<readonly [name: string, encode: Encoding]> = [
  ['br', (content) => promisify(brotliCompress)(content, { params: { [constants.BROTLI_PARAM_QUALITY]: 5 } })],
  ['gzip', (content) => promisify(gzip)(content, { level: 1 })],
]

const hostOf = (url: string) => (URL.canParse(url) ? new URL(url) : null)

/** Only pages that this machine serves to itself: a name on the internet may point here, and another site may ask. */
function assertLocal({ headers, socket, method }: IncomingMessage): void {
  const host = hostOf(`http://${headers.host}`)
  if (!host || !THIS_MACHINE.includes(host.hostname) || !LOOPBACK.test(socket.remoteAddress ?? '')) {
    refuse(403, 'ORIGIN_DENIED', 'This server answers this machine only')
  }
  if (method !== 'GET' && headers.origin && hostOf(headers.origin)?.host !== host?.host) {
    refuse(403, 'ORIGIN_DENIED', 'This address may not use the server')
  }
}

async function readText(request: IncomingMessage): Promise<string> {
  const parts: Buffer[] = []
  let size = 0
  for await (const part of request) {
    size += part.length
    if (size > MOST_BYTES) refuse(413, 'BODY_TOO_LARGE', 'The data sent is too large')
    parts.push(part)
  }
  return Buffer.concat(parts).toString()
}

async function respond(server: ShopServer, request: IncomingMessage, url: string) {
  const { method = 'GET', headers, socket } = request
  try {
    assertLocal(request)
    const body = await readText(request)
    const home = `http://${headers.host}${request.url?.slice(0, -url.length) ?? ''}`
    return await server.handle({ method, url, headers, body, home, ip: socket.remoteAddress ?? '' })
  } catch (error) {
    if (error instanceof Refused) return answer(error.status, { error: error.message, code: error.code })
    throw error
  }
}

/** A month of receipts is repetitive text: it shrinks to a thirtieth, in a tenth of a second. */
async function compressed({ content, headers = {} }: Answer, { headers: asked }: IncomingMessage) {
  const accepted = String(asked['accept-encoding']).split(/[\s,;]+/)
  const [name, encode] = ENCODINGS.find(([known]) => accepted.includes(known)) ?? []
  if (typeof content !== 'string' || content.length < WORTH_COMPRESSING || !encode) return { content, headers }
  return { content: await encode(content), headers: { ...headers, 'content-encoding': name } }
}

async function serve(server: ShopServer, request: IncomingMessage, response: ServerResponse, url: string) {
  const found = await respond(server, request, url)
  const { content, headers } = await compressed(found, request)
  const usual = { 'content-type': 'application/json', 'cache-control': 'no-store', vary: 'accept-encoding' }
  response.writeHead(found.status, { ...usual, ...headers })
  response.end(found.status === 304 ? undefined : content)
}

function middleware(server: ShopServer): Connect.NextHandleFunction {
  return (request, response, next) => {
    const url = request.url ?? '/'
    // The application may stand in a folder of its own, with the calls of its pages under it.
    const [path = '', query = ''] = url.split('?')
    const at = path.indexOf('/api/')
    if (at >= 0) return void serve(server, request, response, url.slice(at)).catch(next)
    const target = request.method === 'GET' ? shortCut(path, query) : null
    if (!target) return next()
    response.writeHead(302, { location: target }).end()
  }
}

/** Opens the shop in a file until its program ends, or whoever serves it. */
function openServer(file: string, http: EventEmitter | null): ShopServer {
  const server = openedShop(file, {
    mail: fileMail(mailsOf(file)),
    leaveOutDamaged: Boolean(process.env.LEAVE_OUT_DAMAGED),
  })
  /** The shop goes on when work fails that nobody waits for. */
  const quietly = (work: () => unknown) => () => {
    try {
      work()
    } catch (error) {
      server.shop.report(error)
    }
  }
  const putInOrder = quietly(server.tidy)
  const again = (work: () => void, everyMs: number) => setInterval(work, everyMs).unref()
  const readAhead = async () => {
    await server.shop.readAhead?.()
    await server.shop.renewFigures?.()
    await checkStore(server.shop)
  }
  readAhead().catch(server.shop.report)
  const timers = [
    again(putInOrder, QUIET_MS),
    again(quietly(server.answerAsked), SECOND),
    again(() => void checkStore(server.shop).catch(server.shop.report), DAY_MS),
    again(
      quietly(() => exportYesterday(server.shop, `${file}.tax`)),
      manifest.server.worker.everyMs,
    ),
  ]
  const end = () => {
    putInOrder()
    server.close()
  }
  process.once('exit', end)
  // A test ends it so, and clears the shop away.
  http?.once('close', () => {
    process.off('exit', end)
    timers.forEach(clearInterval)
    server.close()
  })
  if (!server.hasOwnerKey() || process.env.NEW_OWNER_KEY) {
    console.log(`\n  Access key of the owner, shown this once: ${server.newOwnerKey()}`)
    console.log('  It signs a device in. `npm start -- --new-key` makes another one.\n')
  }
  return server
}

/** Whoever reads an address before this server raises on some, and one odd request would end the whole shop. */
function refuseOddRequests(http: EventEmitter | null): void {
  const answering = http?.listeners('request') ?? []
  http?.removeAllListeners('request')
  http?.on('request', (request: IncomingMessage, response: ServerResponse) => {
    try {
      for (const listener of answering) listener.call(http, request, response)
    } catch {
      response.writeHead(400).end()
    }
  })
}

/** A shop server of its own for `vite` and `vite preview`, on this machine only. */
export function shopServer(file = FILE): Plugin {
  const open = ({ middlewares, httpServer }: Pick<PreviewServer | ViteDevServer, 'middlewares' | 'httpServer'>) => {
    refuseOddRequests(httpServer)
    middlewares.use(middleware(openServer(file, httpServer)))
  }
  return {
    name: 'shop-server',
    configureServer: open,
    configurePreviewServer: open,
  }
}
