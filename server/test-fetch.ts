import type { ShopServer } from './server.ts'

const NO_CONTENT = [204, 304]

/** Where links in its mails lead. */
const HOME = 'http://shop'

/** `fetch` of one browser that talks to a server of the same process: it keeps its cookie, and waits for no network. */
export function serverFetch(server: () => Pick<ShopServer, 'handle'>, ip = ''): typeof globalThis.fetch {
  let cookie = ''
  return async (url, { method = 'GET', headers, body } = {}) => {
    const sent = Object.fromEntries([...new Headers(headers)])
    const text = typeof body === 'string' ? { body } : {}
    const answer = await server().handle({
      method,
      url: String(url),
      headers: { ...sent, cookie },
      home: HOME,
      ip,
      ...text,
    })
    const { 'set-cookie': given, ...shown } = answer.headers ?? {}
    if (given) cookie = given.split(';')[0] ?? ''
    const content = NO_CONTENT.includes(answer.status) ? null : answer.content
    return new Response(content as BodyInit | null, { status: answer.status, headers: shown })
  }
}
