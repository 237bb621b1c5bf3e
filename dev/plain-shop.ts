/*
 * Wraps a fetch function so that requests and answers are cut down to the paths and members in the
 * tables below, and serves the wrapper on a local port. A request is checked by path, then by the
 * members of its body, and commands are also checked one by one; what passes goes on to the
 * server, and some answers are trimmed on the way back. The wrapper remembers two things between
 * requests: the ids of settlements, and the receipt changes of the last bootstrap, from which it
 * completes later answers about sales. All clients of one proxy share this memory.
 */
import { createServer, type IncomingHttpHeaders, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { isPlainObject, type PlainObject } from '../shared/core/validate.ts'
import { PLAIN_CARRIED, PLAIN_WORDS, splitWords } from './plain-words.ts'

/**
 * Simulates a third-party shop server ("plain"): ours, behind a proxy that refuses what only our server knows, and
 * removes from answers what only ours tells. With `thirdParty` in its state, it also judges as such a server does.
 */

const COMMAND_KEYS = splitWords('id type entity data actor deviceId at approval grant catalogVersion')
const ATTEMPT_KEYS = `id kind methodId amount storeId shiftId ticketId ticketRevision saleId refundOf terminalId staffId grant deviceId`
/** Members of request bodies, by path. */
const BODY_KEYS = new Map(
  Object.entries({
    '/api/commands': 'commands deviceId carried',
    '/api/devices/enroll': 'code deviceId name storeId',
    '/api/devices/enroll-code': 'storeId',
    '/api/display/pair': 'tillId storeId',
    '/api/display/publish': 'tillId storeId snapshot',
    '/api/fleet/report': 'apkVersion appVersion model android bridge capabilities binding hardware',
    '/api/p/psp/intents': ATTEMPT_KEYS,
    '/api/payments/attempts': ATTEMPT_KEYS,
    '/api/relay/designate': 'hubDeviceId staffId grant',
    '/api/relay/known': 'ids',
    '/api/relay/register': 'publicKey',
    '/api/session': 'token',
    '/api/session/account': 'account password deviceId',
    '/api/staff/grant': 'staffId pin deviceId',
    '/api/staff/transfer-review': 'id staffId deviceId grant',
  }).map(([path, text]) => [path, splitWords(text)]),
)
/** Members whose own keys are ids, or names that a plugin gives. */
const MAP_KEYS =
  splitWords(`ext stockByStore reorder storeRoles permissions limits selfie plannedStart stockOpsReasons config
  expectedRevisions`)
/**
 * Each word is a pattern of its own, and the words are joined as alternatives between `^` and `$`.
 * A pattern can't contain a space, since the text is split there.
 */
const KNOWN_PATHS = new RegExp(
  `^/api/(${splitWords(`accounts/.+ app/(enroll|latest|signin) bootstrap commands config/export devices/enroll(-code)? digest display/.+
    export fleet(/report)? import/menu.* media/.+ notices p/(l10n_id|psp).* payments/(attempts|exceptions).* rejections
    relay/(designate|known|register|roster) reports sales session.* staff/(grant|transfer-review) stock/elsewhere
    value/lookup`).join('|')})$`,
)
/** Calls whose success is the whole answer. */
const UNREAD = new RegExp(
  `^(POST /api/(${splitWords(`accounts/2fa/(disable|policy|reset) accounts/(invites(/revoke)?|link|reset|verify)
    display/sign fleet/report import/menu/.+/applied p/l10n_id/periods/close payments/exceptions/.+/resolve
    relay/(designate|register) session`).join('|')})|DELETE /api/(display/.+|p/l10n_id/auditors/.+|session))$`,
)
const REPORT_KINDS =
  splitWords(`summary breakdown sales-rows receivables prepaid commissions service-pool demand movements valuation replenish
  to-order dormant`)
const TICKET_KEYS =
  splitWords(`id name lines customerId discount storeId note diningOption createdAt updatedAt shiftId ticketId redeemedPoints
  ext customerGroupId orderTypeId externalRef revision updatedBy updatedDeviceId createdBy lineAuthors claim`)
const AUDIT_KEYS = splitWords('id type entity actor deviceId at refId approval')
/** Figures of the receipts that a till doesn't hold. */
const HISTORY_KEYS = splitWords(
  `from days partial totalSales accountCarry valueCarry ingredients units receiptNumbers cards prepaidCarry profile`,
)

/**
 * Reports share one path, so their `kind` decides. Without one, the text 'null' is looked up,
 * which isn't in the list.
 */
const isKnownRequest = ({ pathname, searchParams }: URL): boolean =>
  pathname === '/api/reports' ? REPORT_KINDS.includes(String(searchParams.get('kind'))) : KNOWN_PATHS.test(pathname)

/**
 * Trims answers silently, whereas `findUnknownKey` finds a reason to refuse a request.
 */
const pickKeys = (row: object, keys: readonly string[]) =>
  Object.fromEntries(Object.entries(row).filter(([name]) => keys.includes(name)))
const findUnknownKey = (row: object, knownKeys: readonly string[]) =>
  Object.keys(row).find((name) => !knownKeys.includes(name))

/**
 * Names at any depth, with repetitions. The name of a map counts, but not the keys in it: `{
 * lines: [{ itemId: 'a', ext: { x: 1 } }] }` gives `lines`, `itemId` and `ext`.
 */
function collectKeys(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap(collectKeys)
  if (!isPlainObject(value)) return []
  return Object.entries(value).flatMap(([name, inner]) => [
    name,
    ...(MAP_KEYS.includes(name) ? [] : collectKeys(inner)),
  ])
}

/**
 * Undefined if the command is fine. An unknown type is returned itself; otherwise the members of
 * the command come before those of its data. A `note` in the data of 'kitchen.status' would be
 * returned, as only `id` and `status` are listed.
 */
function findUnknownWord(command: PlainObject): string | undefined {
  const dataKeys = PLAIN_WORDS.get(String(command.type))
  if (!dataKeys) return String(command.type)
  return findUnknownKey(command, COMMAND_KEYS) ?? collectKeys(command.data).find((name) => !dataKeys.includes(name))
}

type Fetch = typeof globalThis.fetch
/**
 * An answer of the server also fits as the second argument, which passes on its status and headers
 * with a new body.
 */
const createResponse = (body: object, { status, headers }: Partial<Response> = { status: 200 }) =>
  new Response(JSON.stringify(body), { status: status as number, headers: new Headers(headers) })

/** Sends requests to our server as if it were the third-party one. */
export function createPlainFetch(fetch: Fetch): Fetch {
  /** Payments of companies and guests. Such a server doesn't look for receipts among them. */
  const settlementIds = new Set<unknown>()

  // Refuses single commands and forwards the others, then joins both kinds of refusals in one
  // answer.
  async function forwardCommands(url: Parameters<Fetch>[0], init: RequestInit): Promise<Response> {
    const body = JSON.parse(String(init.body)) as { commands: PlainObject[]; carried?: Array<{ command: PlainObject }> }
    // A single carried command of another type refuses the whole request, before anything is
    // forwarded.
    const forbidden = body.carried?.find(({ command }) => !PLAIN_CARRIED.includes(String(command.type)))
    if (forbidden) {
      const error = `${forbidden.command.type} comes from its own till only`
      return createResponse({ code: 'CARRIED_TYPE_FORBIDDEN', error }, { status: 403 })
    }
    const refusals = body.commands.flatMap((command) => {
      const data = command.data as PlainObject
      // Remembered in the order of the batch, so a settlement 'a1' also affects the commands after
      // it: one with the `saleId` 'a1' is refused as `UNKNOWN_SALE`, even in the same request.
      if (command.type === 'account.settle' && data.accountId) settlementIds.add(data.id ?? command.id)
      if (settlementIds.has(data.saleId))
        return [{ id: command.id, code: 'UNKNOWN_SALE', message: 'Receipt not found', status: 409 }]
      const message = findUnknownWord(command)
      return message
        ? [{ id: command.id, code: 'UNKNOWN_FIELD', message: `${command.type}: ${message}`, status: 409 }]
        : []
    })
    const commands = body.commands.filter(({ id }) => !refusals.some((row) => row.id === id))
    // Sent even if no command is left, since the body may still have carried ones.
    const answer = await fetch(url, { ...init, body: JSON.stringify({ ...body, commands }) })
    const { rejected = [], ...otherFields } = await answer.json()
    // One refusal here makes the status 409, even if the server accepted the rest.
    return createResponse(
      { ...otherFields, rejected: [...refusals, ...rejected] },
      refusals.length ? { status: 409 } : answer,
    )
  }

  /** Changes of receipts. Those of old ones come only with their receipts. */
  let changes: Record<string, PlainObject[]> = {}
  // Gives empty results until a bootstrap has filled `changes`.
  const filterChanges = (isIncluded: (row: PlainObject) => boolean) =>
    Object.fromEntries(Object.entries(changes).map(([name, rows]) => [name, rows.filter(isIncluded)]))

  return async (url, { headers, ...init } = {}) => {
    const requestUrl = new URL(String(url), 'http://shop')
    const { pathname } = requestUrl
    if (pathname.startsWith('/api/') && !isKnownRequest(requestUrl))
      return createResponse({ code: 'NOT_FOUND', error: 'Not found' }, { status: 404 })
    const bodyKeys = init.method === 'POST' && BODY_KEYS.get(pathname)
    // `String` is needed because the proxy passes the body as a buffer. For commands, this checks
    // only the outer members.
    const unknownKey = bodyKeys && findUnknownKey(JSON.parse(String(init.body)), bodyKeys)
    if (unknownKey) return createResponse({ code: 'UNKNOWN_FIELD', error: unknownKey }, { status: 400 })
    // Without the tag of its last answer, which the Android app sends as `since`. Only our server knows that a till has a
    // change already, since both apply it in the same way.
    const removed = ['x-tobrena-forms', 'if-none-match']
    // `Headers` turns names into lower case, so the removed ones are found however they were
    // written.
    const plainHeaders = Object.fromEntries([...new Headers(headers)].filter(([name]) => !removed.includes(name)))
    if (pathname === '/api/commands') return forwardCommands(url, { ...init, headers: plainHeaders })
    if (pathname === '/api/bootstrap') requestUrl.searchParams.delete('since')
    // `since` was deleted from the parsed copy only, so the address has to be built again from it.
    const target = pathname === '/api/bootstrap' ? `${pathname}${requestUrl.search}` : url
    const answer = await fetch(target, { ...init, headers: plainHeaders })
    if (pathname === '/api/payments/exceptions' && answer.ok) {
      const { exceptions } = await answer.json()
      return createResponse({ exceptions: exceptions.filter((row: PlainObject) => !row.atCounter) }, answer)
    }
    // Keeps status and headers but empties the body, so a client that reads it after all fails
    // here. Calls without a method are GET and don't match.
    if (answer.ok && UNREAD.test(`${init.method} ${pathname}`)) return new Response('', answer)
    if (pathname === '/api/sales' && answer.ok) {
      const page = await answer.json()
      // Related receipts count too, so their proofs and customers come along with the page.
      const ids = [...page.sales, ...page.related].map(({ id }) => id)
      return createResponse({ ...page, ...filterChanges(({ saleId }) => ids.includes(saleId)) }, answer)
    }
    if (pathname !== '/api/bootstrap' || !answer.ok) return answer
    const { shop: _shop, state: ownState, ...body } = await answer.json()
    if (!ownState) return createResponse(body, answer)
    const { thirdParty: _mark, ...state } = ownState
    const tickets = state.tickets.map((ticket: PlainObject) => pickKeys(ticket, TICKET_KEYS))
    const audit = state.audit.map((row: PlainObject) => pickKeys(row, AUDIT_KEYS))
    const history = state.history && { history: pickKeys(state.history, HISTORY_KEYS) }
    const { paymentProofs = [], saleCustomers = [] } = state
    changes = { paymentProofs, saleCustomers }
    // The older rows stay in `changes` for the sales pages. Times are compared as text, and
    // without a `from` every row is kept, since no text sorts before an empty one.
    const recentChanges = filterChanges(({ at }) => String(at) >= String(state.history?.from ?? ''))
    const customers = state.history?.profile ? [] : state.customers
    // The order matters: the trimmed members have to come after `state` to replace its full ones.
    const plainState = { ...state, customers, tickets, audit, ...history, ...recentChanges }
    // Other servers use `shop` for something else.
    return createResponse({ ...body, shop: 'Warung', state: plainState }, answer)
  }
}

/** Headers that concern a single connection, and the encoding of its content. */
const CONNECTION_HEADERS = ['connection', 'keep-alive', 'transfer-encoding', 'content-length', 'accept-encoding']
const forwardedHeaders = (headers: IncomingHttpHeaders) =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !CONNECTION_HEADERS.includes(name))) as Record<
    string,
    string
  >
/**
 * `Response` throws if one of these statuses comes with a body, even an empty one.
 */
const EMPTY_STATUSES = [204, 304]

/** Puts the proxy in front of a running shop server, for browsers. */
export async function openPlainProxy(shop: string) {
  const plainFetch = createPlainFetch((path, { body, method = 'GET', headers } = {}) => {
    const content = Buffer.from((body ?? '') as string)
    // Counted in bytes from the final content, since removing commands changes the length that the
    // browser sent.
    const options = { method, headers: { ...(headers as object), 'content-length': content.length } }
    return new Promise((resolve, reject) => {
      request(new URL(String(path), shop), options, async (response) => {
        const [status = 502, answer] = [response.statusCode, await buffer(response)]
        resolve(
          new Response(EMPTY_STATUSES.includes(status) ? null : answer, {
            status,
            headers: forwardedHeaders(response.headers),
          }),
        )
      })
        .on('error', reject)
        .end(content)
    })
  })
  const http = createServer({ keepAliveTimeout: 180_000 }, async (incoming, outgoing) => {
    try {
      const { method = 'GET', url = '/' } = incoming
      const response = await plainFetch(url, {
        method,
        headers: forwardedHeaders(incoming.headers),
        body: await buffer(incoming),
      })
      const content = Buffer.from(await response.arrayBuffer())
      outgoing.writeHead(response.status, Object.fromEntries(response.headers)).end(content)
    } catch {
      // Any failure, such as a server that can't be reached, looks like a broken connection to the
      // browser, not like an answer of the shop.
      outgoing.destroy()
    }
  })
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => http.listen(0, 'localhost', resolve))
  return {
    url: `http://localhost:${(http.address() as AddressInfo).port}/`,
    close() {
      // Otherwise connections that are kept alive could hold up the closing.
      http.closeAllConnections()
      http.close()
    },
  }
}
