import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { DISPLAY_PAGE, isDisplayQuery } from '../shared/wire/short-cuts.ts'

/** Serves the built client from memory, so that a new build doesn't change files under running tills. */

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
const COMPRESSED_SUFFIX = '.br'
const START_PAGE = 'index.html'

const POLICY =
  "default-src 'self'; img-src * data: blob:; style-src 'self' 'unsafe-inline'; font-src 'self' data:; object-src 'none'; base-uri 'none'; frame-ancestors 'none'"
const HEADERS = { 'content-security-policy': POLICY, 'x-content-type-options': 'nosniff' }

interface File {
  bytes: Buffer
  /** Brotli, for browsers that accept it. */
  compressed?: Buffer
  headers: Readonly<Record<string, string>>
}

/** Allows the page's inline scripts by their hashes, so that injected ones don't run. */
function pagePolicy(page: string): string {
  const scriptHashes = Array.from(page.matchAll(/<script>(.*?)<\/script>/gs), ([, script = '']) => {
    return ` 'sha256-${createHash('sha256').update(script).digest('base64')}'`
  })
  return `${POLICY}; script-src 'self'${scriptHashes.join('')}`
}

/** Throws for unknown types: a till that misses one file can't open offline. */
function contentType(name: string): string {
  const type = TYPES[name.split('.').at(-1) ?? '']
  if (!type) throw new Error(`The built client holds ${name}, and nobody knows how to serve that`)
  return type
}

function readFiles(folder: string): ReadonlyMap<string, File> {
  const names = readdirSync(folder, { recursive: true })
    .filter((name) => statSync(join(folder, String(name))).isFile())
    .map((name) => String(name).replaceAll('\\', '/'))
  const readFile = (name: string): File => {
    const bytes = readFileSync(join(folder, name))
    const headers = {
      ...HEADERS,
      ...(name.endsWith('.html') && { 'content-security-policy': pagePolicy(String(bytes)) }),
      'content-type': contentType(name),
      // Names of assets contain their hash.
      'cache-control': name.startsWith('assets/') ? 'max-age=31536000, immutable' : 'no-cache',
      etag: `W/"${createHash('sha256').update(bytes).digest('base64url').slice(0, 22)}"`,
      vary: 'accept-encoding',
    }
    const isCompressed = names.includes(name + COMPRESSED_SUFFIX)
    return { bytes, headers, ...(isCompressed && { compressed: readFileSync(join(folder, name + COMPRESSED_SUFFIX)) }) }
  }
  return new Map(names.filter((name) => !name.endsWith(COMPRESSED_SUFFIX)).map((name) => [name, readFile(name)]))
}

function decodePath(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}

export function createFileHandler(folder: string) {
  const files = readFiles(folder)
  const maxDepth = Math.max(...[...files.keys()].map((name) => name.split('/').length))

  /** Also finds files if the client is served from a subfolder. Addresses of the client's pages give the start page. */
  function findFile(url: string): File | undefined {
    const [path = '', query = ''] = url.split('?')
    // Limits the work for addresses with thousands of slashes.
    const parts = decodePath(path).split('/').slice(1).slice(-maxDepth)
    for (const start of parts.keys()) {
      const name = parts.slice(start).join('/')
      const file = files.get(name) ?? (name && files.get(`${name}.html`))
      if (file) return file
    }
    // Other addresses are pages of the client, except those that look like a file.
    if (parts.at(-1)?.includes('.')) return undefined
    return files.get(isDisplayQuery(query) ? DISPLAY_PAGE : START_PAGE)
  }

  return function serveFile({ method = '', url = '', headers }: IncomingMessage, response: ServerResponse): void {
    const file = findFile(url)
    if (!file || !['GET', 'HEAD'].includes(method)) return void response.writeHead(file ? 405 : 404, HEADERS).end()
    if (headers['if-none-match']?.includes(file.headers.etag ?? '')) {
      return void response.writeHead(304, file.headers).end()
    }
    const compressed = /\bbr\b/.test(String(headers['accept-encoding'])) && file.compressed
    const bytes = compressed || file.bytes
    response.writeHead(200, {
      ...file.headers,
      ...(compressed && { 'content-encoding': 'br' }),
      'content-length': bytes.length,
    })
    response.end(method === 'HEAD' ? undefined : bytes)
  }
}
