/*
 * Turns a server's `handle` method into a `fetch` that answers with standard `Response` objects,
 * without a network. The server is looked up at each call, so one that was replaced gets the next
 * request.
 */
import type { Answer } from './call.ts'
import { isLongText } from './long-text.ts'
import type { ShopServer } from './server.ts'

/**
 * `Response` throws if one of these statuses comes with a body, even an empty string.
 */
const NO_CONTENT = [204, 304]

/** The start of links in mails. */
const BASE_URL = 'http://shop'

export const wholeText = ({ content }: Answer) => (isLongText(content) ? [...content].join('') : content)

/** A `fetch` that calls a server in the same process. It keeps cookies like one browser. */
export function serverFetch(server: () => Pick<ShopServer, 'handle'>, ip = ''): typeof globalThis.fetch {
  let cookie = ''
  return async (url, { method = 'GET', headers, body } = {}) => {
    const sentHeaders = Object.fromEntries([...new Headers(headers)])
    const text = typeof body === 'string' ? { body } : {}
    const answer = await server().handle({
      method,
      url: String(url),
      headers: { ...sentHeaders, cookie },
      baseUrl: BASE_URL,
      ip,
      ...text,
    })
    const { 'set-cookie': newCookie, ...visibleHeaders } = answer.headers ?? {}
    // Only the pair before the first semicolon is sent back, and attributes are ignored.
    if (newCookie) cookie = newCookie.split(';')[0] ?? ''
    const content = NO_CONTENT.includes(answer.status) ? null : wholeText(answer)
    return new Response(content as BodyInit | null, { status: answer.status, headers: visibleHeaders })
  }
}
