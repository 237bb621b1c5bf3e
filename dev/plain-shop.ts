import { createServer, type IncomingHttpHeaders, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { isPlainObject, type PlainObject } from '../shared/core/validate.ts'
import { PLAIN_WORDS, wordsIn } from './plain-words.ts'

/**
 * A shop server that somebody else wrote: ours, behind a door that refuses what only ours knows, and lets out what any of them
 * tells.
 */

const RECORD = wordsIn('id type entity data actor deviceId at approval grant catalogVersion')
const ATTEMPT = `id kind methodId amount storeId shiftId ticketId ticketRevision saleId refundOf terminalId staffId grant deviceId`
/** What is said in a request itself. */
const BODIES = new Map(
  Object.entries({
    '/api/commands': 'commands deviceId carried',
    '/api/devices/enroll': 'code deviceId name storeId',
    '/api/devices/enroll-code': 'storeId',
    '/api/display/pair': 'tillId storeId',
    '/api/display/publish': 'tillId storeId snapshot',
    '/api/fleet/report': 'apkVersion appVersion model android bridge capabilities binding hardware',
    '/api/p/psp/intents': ATTEMPT,
    '/api/payments/attempts': ATTEMPT,
    '/api/relay/designate': 'hubDeviceId staffId grant',
    '/api/relay/known': 'ids',
    '/api/relay/register': 'publicKey',
    '/api/session': 'token',
    '/api/session/account': 'account password deviceId',
    '/api/staff/grant': 'staffId pin deviceId',
    '/api/staff/transfer-review': 'id staffId deviceId grant',
  }).map(([path, text]) => [path, wordsIn(text)]),
)
/** Kept by ids, or by the names that a plugin gives. */
const MAPS = wordsIn(`ext stockByStore reorder storeRoles permissions limits selfie plannedStart stockOpsReasons config
  expectedRevisions`)
const PATHS = new RegExp(
  `^/api/(${wordsIn(`accounts/.+ app/(enroll|latest|signin) bootstrap commands config/export devices/enroll(-code)? digest display/.+
    export fleet(/report)? import/menu.* media/.+ notices p/(l10n_id|psp).* payments/(attempts|exceptions).* rejections
    relay/(designate|known|register|roster) reports sales session.* staff/(grant|transfer-review) stock/elsewhere
    value/lookup`).join('|')})$`,
)
const REPORTS =
  wordsIn(`summary breakdown sales-rows receivables prepaid commissions service-pool demand movements valuation replenish
  to-order dormant`)
const TICKET =
  wordsIn(`id name lines customerId discount storeId note diningOption createdAt updatedAt shiftId ticketId redeemedPoints
  ext customerGroupId orderTypeId externalRef revision updatedBy updatedDeviceId createdBy lineAuthors claim`)
const AUDIT = wordsIn('id type entity actor deviceId at refId approval')
/** Of the receipts that a till doesn't hold. */
const HISTORY = wordsIn(
  `from days partial totalSales accountCarry valueCarry ingredients units receiptNumbers cards prepaidCarry`,
)

const isNamed = ({ pathname, searchParams }: URL): boolean =>
  pathname === '/api/reports' ? REPORTS.includes(String(searchParams.get('kind'))) : PATHS.test(pathname)

const only = (row: object, known: readonly string[]) =>
  Object.fromEntries(Object.entries(row).filter(([name]) => known.includes(name)))
const unknownIn = (row: object, known: readonly string[]) => Object.keys(row).find((name) => !known.includes(name))

function namesIn(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap(namesIn)
  if (!isPlainObject(value)) return []
  return Object.entries(value).flatMap(([name, inner]) => [name, ...(MAPS.includes(name) ? [] : namesIn(inner))])
}

function whyRefused(command: PlainObject): string | undefined {
  const taken = PLAIN_WORDS.get(String(command.type))
  if (!taken) return String(command.type)
  return unknownIn(command, RECORD) ?? namesIn(command.data).find((name) => !taken.includes(name))
}

type Fetch = typeof globalThis.fetch
const told = (body: object, { status, headers }: Partial<Response> = { status: 200 }) =>
  new Response(JSON.stringify(body), { status: status as number, headers: new Headers(headers) })

export function plainly(fetch: Fetch): Fetch {
  async function push(url: Parameters<Fetch>[0], init: RequestInit): Promise<Response> {
    const body = JSON.parse(String(init.body)) as { commands: PlainObject[] }
    const refused = body.commands.flatMap((command) => {
      const message = whyRefused(command)
      return message
        ? [{ id: command.id, code: 'UNKNOWN_FIELD', message: `${command.type}: ${message}`, status: 409 }]
        : []
    })
    const commands = body.commands.filter(({ id }) => !refused.some((row) => row.id === id))
    const answer = await fetch(url, { ...init, body: JSON.stringify({ ...body, commands }) })
    const { rejected = [], ...judged } = await answer.json()
    return told({ ...judged, rejected: [...refused, ...rejected] }, refused.length ? { status: 409 } : answer)
  }

  return async (url, { headers, ...init } = {}) => {
    const asked = new URL(String(url), 'http://shop')
    const { pathname } = asked
    if (pathname.startsWith('/api/') && !isNamed(asked))
      return told({ code: 'NOT_FOUND', error: 'Not found' }, { status: 404 })
    const taken = init.method === 'POST' && BODIES.get(pathname)
    const more = taken && unknownIn(JSON.parse(String(init.body)), taken)
    if (more) return told({ code: 'UNKNOWN_FIELD', error: more }, { status: 400 })
    const usual = Object.fromEntries([...new Headers(headers)].filter(([name]) => name !== 'x-tobrena-forms'))
    if (pathname === '/api/commands') return push(url, { ...init, headers: usual })
    const answer = await fetch(url, { ...init, headers: usual })
    if (pathname === '/api/payments/exceptions' && answer.ok) {
      const { exceptions } = await answer.json()
      return told({ exceptions: exceptions.filter((row: PlainObject) => !row.atCounter) }, answer)
    }
    if (pathname !== '/api/bootstrap' || !answer.ok) return answer
    const { shop: _shop, state, ...body } = await answer.json()
    if (!state) return told(body, answer)
    const tickets = state.tickets.map((ticket: PlainObject) => only(ticket, TICKET))
    const audit = state.audit.map((row: PlainObject) => only(row, AUDIT))
    const history = state.history && { history: only(state.history, HISTORY) }
    // Another server's word for something else.
    return told({ ...body, shop: 'Warung', state: { ...state, tickets, audit, ...history } }, answer)
  }
}

/** What holds for one connection, and for what goes through it as it is. */
const OF_CONNECTION = ['connection', 'keep-alive', 'transfer-encoding', 'content-length', 'accept-encoding']
const passedOn = (headers: IncomingHttpHeaders) =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !OF_CONNECTION.includes(name))) as Record<
    string,
    string
  >
const NO_CONTENT = [204, 304]

/** The same door for browsers, before a shop that is served. */
export async function openDoor(shop: string) {
  const door = plainly((path, { body, method = 'GET', headers } = {}) => {
    const content = Buffer.from((body ?? '') as string)
    const sent = { method, headers: { ...(headers as object), 'content-length': content.length } }
    return new Promise((resolve, reject) => {
      request(new URL(String(path), shop), sent, async (found) => {
        const [status = 502, answer] = [found.statusCode, await buffer(found)]
        resolve(new Response(NO_CONTENT.includes(status) ? null : answer, { status, headers: passedOn(found.headers) }))
      })
        .on('error', reject)
        .end(content)
    })
  })
  const http = createServer({ keepAliveTimeout: 180_000 }, async (asked, answer) => {
    try {
      const { method = 'GET', url = '/' } = asked
      const found = await door(url, { method, headers: passedOn(asked.headers), body: await buffer(asked) })
      const content = Buffer.from(await found.arrayBuffer())
      answer.writeHead(found.status, Object.fromEntries(found.headers)).end(content)
    } catch {
      answer.destroy()
    }
  })
  await new Promise<void>((resolve) => http.listen(0, 'localhost', resolve))
  return {
    url: `http://localhost:${(http.address() as AddressInfo).port}/`,
    close() {
      http.closeAllConnections()
      http.close()
    },
  }
}
