import type { IncomingMessage, ServerResponse } from 'node:http'
import { promisify } from 'node:util'
import { brotliCompress, constants, gzip } from 'node:zlib'
import { shortCut } from '../shared/wire/short-cuts.ts'
import { askedFrom } from './address.ts'
import { type Answer, answer, isAnswer, Refused, refuse } from './call.ts'
import type { ServerCall, ShopServer } from './server.ts'

/** The calls of tills and browsers, as they come over the network. */

const SECOND = 1_000
/** What a device sends may be photos, over a slow network. */
const OF_DEVICES = { bytes: 2_500_000, ms: 300 * SECOND }
/** Whoever is not signed in has only a name, a password or a code to tell. */
const OF_STRANGERS = { bytes: 20_000, ms: 10 * SECOND }
const WORTH_COMPRESSING = 2_000

type Encoding = (content: string) => Promise<Buffer>
/** The best first. Old apps know the second only. */
const ENCODINGS: ReadonlyArray<readonly [name: string, encode: Encoding]> = [
  ['br', (content) => promisify(brotliCompress)(content, { params: { [constants.BROTLI_PARAM_QUALITY]: 5 } })],
  ['gzip', (content) => promisify(gzip)(content, { level: 1 })],
]

async function readText(request: IncomingMessage, { bytes, ms }: typeof OF_DEVICES): Promise<string> {
  const parts: Buffer[] = []
  let size = 0
  const timer = setTimeout(() => request.destroy(), ms)
  try {
    // Whoever sends too much must still hear that.
    for await (const part of request.iterator({ destroyOnReturn: false })) {
      size += part.length
      if (size > bytes) refuse(413, 'BODY_TOO_LARGE', 'The data sent is too large')
      parts.push(part)
    }
  } finally {
    clearTimeout(timer)
  }
  return Buffer.concat(parts).toString()
}

async function respond(server: ShopServer, request: IncomingMessage, url: string, open: URL | null): Promise<Answer> {
  const { method = 'GET', headers } = request
  try {
    const { isSecure, ...from } = askedFrom(request, request.url?.slice(0, -url.length) ?? '', open)
    const call: ServerCall = { method, url, headers, ...from }
    const sender = server.admit(call)
    if (isAnswer(sender)) return sender
    const body = await readText(request, sender.isKnown ? OF_DEVICES : OF_STRANGERS)
    const found = await server.handle({ ...call, body })
    const cookie = found.headers?.['set-cookie']
    return cookie && isSecure ? { ...found, headers: { ...found.headers, 'set-cookie': `${cookie}; Secure` } } : found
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

/** Until somebody has sent the rest, for whom nobody waits: closed before that, they would lose their answer too. */
const sentAll = (request: IncomingMessage): Promise<void> =>
  new Promise((resolve) => {
    const timer = setTimeout(resolve, OF_STRANGERS.ms)
    request.once('close', () => {
      clearTimeout(timer)
      resolve()
    })
    request.resume()
  })

/** Answers what is asked of the shop, and leaves all other addresses to who gives its pages. */
export function answerCalls(server: ShopServer, open: URL | null) {
  async function serve(request: IncomingMessage, response: ServerResponse, url: string) {
    const found = await respond(server, request, url, open)
    const { content, headers } = await compressed(found, request)
    const usual = { 'content-type': 'application/json', 'cache-control': 'no-store', vary: 'accept-encoding' }
    const length = { 'content-length': Buffer.byteLength(content) }
    if (request.complete) {
      // A proxy may pass on half of an answer as if it were all. Half a record shows that, half a photo doesn't.
      response.writeHead(found.status, { ...usual, ...headers, ...(typeof content !== 'string' && length) })
      return void response.end(found.status === 304 ? undefined : content)
    }
    // Refused before it was read. A proxy sends the next till's call through the same connection, behind all of this.
    response.writeHead(found.status, { ...usual, ...headers, ...length, connection: 'close' }).write(content)
    await sentAll(request)
    response.end()
  }

  return (request: IncomingMessage, response: ServerResponse, next: () => void): void => {
    const url = request.url ?? '/'
    // The application may stand in a folder of its own, with the calls of its pages under it.
    const [path = '', query = ''] = url.split('?')
    const at = path.indexOf('/api/')
    if (at >= 0) {
      return void serve(request, response, url.slice(at)).catch((error) => {
        // Whoever asked may be gone before they were heard.
        if (!request.socket.destroyed) server.shop.report(error)
        response.destroy()
      })
    }
    // Whoever sends something to a page is not heard out.
    const { 'content-length': length = '0', 'transfer-encoding': endless } = request.headers
    if (length !== '0' || endless) response.setHeader('connection', 'close')
    const target = request.method === 'GET' ? shortCut(path, query) : null
    if (target) response.writeHead(302, { location: target }).end()
    else next()
  }
}
