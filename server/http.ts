import type { IncomingMessage, ServerResponse } from 'node:http'
import { PassThrough, Readable, type Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'
import { brotliCompress, constants, createBrotliCompress, createGzip, gzip } from 'node:zlib'
import { resolveShortCut } from '../shared/wire/short-cuts.ts'
import { requestSource } from './address.ts'
import { type Answer, isAnswer, jsonAnswer, RefusalError, refuse } from './call.ts'
import { isLongText, joinParts } from './long-text.ts'
import type { ServerCall, ShopServer } from './server.ts'

/** Connects the shop server to HTTP. */

const SECOND = 1_000
/** Devices may send photos over slow networks. */
const DEVICE_LIMITS = { bytes: 2_500_000, ms: 300 * SECOND }
/** Callers who aren't signed in send only names, passwords and codes. */
const STRANGER_LIMITS = { bytes: 20_000, ms: 10 * SECOND }
const MIN_COMPRESSED_LENGTH = 2_000

interface Encoding {
  name: string
  encode(content: string): Promise<Buffer>
  createEncoder(): Transform
}
const BROTLI = { params: { [constants.BROTLI_PARAM_QUALITY]: 5 } }
const GZIP = { level: 1 }
/** In order of preference. Old apps support gzip only. */
const ENCODINGS: readonly Encoding[] = [
  {
    name: 'br',
    encode: (content) => promisify(brotliCompress)(content, BROTLI),
    createEncoder: () => createBrotliCompress(BROTLI),
  },
  { name: 'gzip', encode: (content) => promisify(gzip)(content, GZIP), createEncoder: () => createGzip(GZIP) },
]

async function readText(request: IncomingMessage, { bytes, ms }: typeof DEVICE_LIMITS): Promise<string> {
  const parts: Buffer[] = []
  let size = 0
  const timer = setTimeout(() => request.destroy(), ms)
  try {
    // Keeps the connection open, so that the refusal can be sent.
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

async function respond(
  server: ShopServer,
  request: IncomingMessage,
  url: string,
  publicUrl: URL | null,
): Promise<Answer> {
  const { method = 'GET', headers } = request
  try {
    const { isSecure, ...source } = requestSource(request, request.url?.slice(0, -url.length) ?? '', publicUrl)
    const call: ServerCall = { method, url, headers, ...source }
    const sender = server.admit(call)
    if (isAnswer(sender)) return sender
    const body = await readText(request, sender.isKnown ? DEVICE_LIMITS : STRANGER_LIMITS)
    const reply = await server.handle({ ...call, body })
    const cookie = reply.headers?.['set-cookie']
    return cookie && isSecure ? { ...reply, headers: { ...reply.headers, 'set-cookie': `${cookie}; Secure` } } : reply
  } catch (error) {
    if (error instanceof RefusalError) return jsonAnswer(error.status, { error: error.message, code: error.code })
    throw error
  }
}

const DEFAULT_HEADERS = { 'content-type': 'application/json', 'cache-control': 'no-store', vary: 'accept-encoding' }

/** Returns an encoding that the caller can read. */
function findEncoding({ headers }: IncomingMessage): Encoding | undefined {
  const accepted = String(headers['accept-encoding']).split(/[\s,;]+/)
  return ENCODINGS.find(({ name }) => accepted.includes(name))
}

/**
 * Compresses long texts if the caller can read that: a month of receipts shrinks to a thirtieth in a tenth of a second.
 * What is written in parts becomes one content with a length: a proxy could pass on half of a file as if it were all.
 */
async function compressContent(content: Answer['content'], request: IncomingMessage) {
  const encoding = findEncoding(request)
  const encodingHeader = encoding && { 'content-encoding': encoding.name }
  if (isLongText(content)) {
    const encoder = encoding?.createEncoder() ?? new PassThrough()
    const [parts] = await Promise.all([encoder.toArray(), pipeline(Readable.from(joinParts(content)), encoder)])
    return { content: Buffer.concat(parts), encodingHeader }
  }
  if (typeof content !== 'string' || content.length < MIN_COMPRESSED_LENGTH || !encoding) return { content }
  return { content: await encoding.encode(content), encodingHeader }
}

/** Waits until the caller has sent the rest: if the connection closed earlier, the answer would be lost. */
const drainRequest = (request: IncomingMessage): Promise<void> =>
  new Promise((resolve) => {
    const timer = setTimeout(resolve, STRANGER_LIMITS.ms)
    request.once('close', () => {
      clearTimeout(timer)
      resolve()
    })
    request.resume()
  })

/** Answers calls of the API, redirects short addresses such as `/console`, and passes others on to `next`. */
export function createCallHandler(server: ShopServer, publicUrl: URL | null) {
  async function answerCall(request: IncomingMessage, response: ServerResponse, url: string) {
    const reply = await respond(server, request, url, publicUrl)
    const { content, encodingHeader } = await compressContent(reply.content, request)
    const headers = { ...DEFAULT_HEADERS, ...reply.headers, ...encodingHeader }
    const lengthHeader = { 'content-length': Buffer.byteLength(content) }
    if (request.complete) {
      // A proxy may pass on a truncated answer as complete. Truncated JSON is noticed, but a photo needs its length.
      response.writeHead(reply.status, {
        ...headers,
        ...(typeof content !== 'string' && lengthHeader),
      })
      return void response.end(reply.status === 304 ? undefined : content)
    }
    // The body wasn't read. The connection must close, since a proxy would send another till's request after it.
    response.writeHead(reply.status, { ...headers, ...lengthHeader, connection: 'close' }).write(content)
    await drainRequest(request)
    response.end()
  }

  return (request: IncomingMessage, response: ServerResponse, next: () => void): void => {
    const url = request.url ?? '/'
    // The application may be served from a subfolder.
    const [path = '', query = ''] = url.split('?')
    const apiStart = path.indexOf('/api/')
    if (apiStart >= 0) {
      return void answerCall(request, response, url.slice(apiStart)).catch((error) => {
        // Not worth a report if the caller has disconnected.
        if (!request.socket.destroyed) server.shop.report(error)
        response.destroy()
      })
    }
    // Pages accept no body, so the connection closes instead of reading it.
    const { 'content-length': length = '0', 'transfer-encoding': transferEncoding } = request.headers
    if (length !== '0' || transferEncoding) response.setHeader('connection', 'close')
    const redirect = request.method === 'GET' ? resolveShortCut(path, query) : null
    if (redirect) response.writeHead(302, { location: redirect }).end()
    else next()
  }
}
