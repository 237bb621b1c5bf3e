import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { asksDisplay, DISPLAY_PAGE } from '../shared/wire/short-cuts.ts'

/** Gives devices the built client. It is held in memory: a newer build changes nothing under those who work. */

const TYPES: Readonly<Record<string, string>> = {
  css: 'text/css; charset=utf-8',
  html: 'text/html; charset=utf-8',
  js: 'text/javascript; charset=utf-8',
  json: 'application/json',
  png: 'image/png',
  svg: 'image/svg+xml',
  webp: 'image/webp',
  woff2: 'font/woff2',
}
const COMPRESSED = '.br'
const PAGE = 'index.html'

const POLICY =
  "default-src 'self'; img-src * data: blob:; style-src 'self' 'unsafe-inline'; font-src 'self' data:; object-src 'none'; base-uri 'none'; frame-ancestors 'none'"
const HEADERS = { 'content-security-policy': POLICY, 'x-content-type-options': 'nosniff' }

interface File {
  bytes: Buffer
  /** Smaller, for browsers that can read it. */
  compressed?: Buffer
  headers: Readonly<Record<string, string>>
}

/** Scripts come as files. What few lines a page has itself are named by their hash: none that got in otherwise runs. */
function policyOf(page: string): string {
  const own = Array.from(page.matchAll(/<script>(.*?)<\/script>/gs), ([, lines = '']) => {
    return ` 'sha256-${createHash('sha256').update(lines).digest('base64')}'`
  })
  return `${POLICY}; script-src 'self'${own.join('')}`
}

/** One file that is missing keeps a till from opening without a network: none is left out in silence. */
function typeOf(name: string): string {
  const type = TYPES[name.split('.').at(-1) ?? '']
  if (!type) throw new Error(`The built client holds ${name}, and nobody knows how to serve that`)
  return type
}

function readFiles(folder: string): ReadonlyMap<string, File> {
  const names = readdirSync(folder, { recursive: true })
    .filter((name) => statSync(join(folder, String(name))).isFile())
    .map((name) => String(name).replaceAll('\\', '/'))
  const read = (name: string): File => {
    const bytes = readFileSync(join(folder, name))
    const headers = {
      ...HEADERS,
      ...(name.endsWith('.html') && { 'content-security-policy': policyOf(String(bytes)) }),
      'content-type': typeOf(name),
      // The name of an asset changes with its content.
      'cache-control': name.startsWith('assets/') ? 'max-age=31536000, immutable' : 'no-cache',
      etag: `W/"${createHash('sha256').update(bytes).digest('base64url').slice(0, 22)}"`,
      vary: 'accept-encoding',
    }
    const isCompressed = names.includes(name + COMPRESSED)
    return { bytes, headers, ...(isCompressed && { compressed: readFileSync(join(folder, name + COMPRESSED)) }) }
  }
  return new Map(names.filter((name) => !name.endsWith(COMPRESSED)).map((name) => [name, read(name)]))
}

function decoded(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}

export function clientFiles(folder: string) {
  const files = readFiles(folder)
  const deepest = Math.max(...[...files.keys()].map((name) => name.split('/').length))

  /** The application may stand in a folder of its own, and its pages ask for what stands beside them. */
  function find(url: string): File | undefined {
    const [path = '', query = ''] = url.split('?')
    // No more of them than a file has: an address of a thousand slashes would hold up every till.
    const parts = decoded(path).split('/').slice(1).slice(-deepest)
    for (const at of parts.keys()) {
      const name = parts.slice(at).join('/')
      const found = files.get(name) ?? (name && files.get(`${name}.html`))
      if (found) return found
    }
    // Any other address is a page of the client, and a file that is gone is none.
    if (parts.at(-1)?.includes('.')) return undefined
    return files.get(asksDisplay(query) ? DISPLAY_PAGE : PAGE)
  }

  return function give({ method = '', url = '', headers }: IncomingMessage, response: ServerResponse): void {
    const file = find(url)
    if (!file || !['GET', 'HEAD'].includes(method)) return void response.writeHead(file ? 405 : 404, HEADERS).end()
    if (headers['if-none-match']?.includes(file.headers.etag ?? '')) {
      return void response.writeHead(304, file.headers).end()
    }
    const small = /\bbr\b/.test(String(headers['accept-encoding'])) && file.compressed
    const bytes = small || file.bytes
    response.writeHead(200, {
      ...file.headers,
      ...(small && { 'content-encoding': 'br' }),
      'content-length': bytes.length,
    })
    response.end(method === 'HEAD' ? undefined : bytes)
  }
}
