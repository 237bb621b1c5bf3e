import { isPlainObject } from '../../shared/core/validate.ts'
import { t } from '../i18n.ts'
import { codeOf, failure } from './failure.ts'
import { type Bridge, createBridge } from './hardware/bridge.ts'
import { parseIfJson } from './parse-if-json.ts'
import { randomId } from './random-id.ts'
import { isAddressUnknown, isShopAnswer } from './shop-answer.ts'
import { startSteps } from './steps.ts'

export const REQUEST_TIMEOUT_MS = 30_000
const BRIDGE_TIMEOUT_MS = 35_000

/** Requests that need a staff grant on a till. */
const GRANTED_READS = /^\/api\/(reports|digest)(\?|$)/

interface ServerRequestOptions {
  /** The tag of the last answer. If nothing changed, the result is `notModified`. */
  ifNoneMatch?: string | null
  /** Accepted forms of a long answer. Servers that know none of them send it whole. */
  forms?: readonly AnswerForm[]
}

/**
 * `pieces` are parsed one by one, `changes` are those since the tag, and `recent` is only the last days, for a new
 * till.
 */
type AnswerForm = 'pieces' | 'changes' | 'recent'

export type ServerRequest = (
  method: string,
  path: string,
  body?: unknown,
  options?: ServerRequestOptions,
) => Promise<unknown>

/** Without a `status`, the server didn't answer: the device is offline. */
export interface ServerError extends Error {
  status?: number
  code?: string
  body?: unknown
}

interface BridgeAnswer {
  status?: number
  body?: unknown
  error?: string
}

function createServerError(status: number, body: unknown, fallback = ''): ServerError {
  const { error, code } = isPlainObject(body) ? body : {}
  const message = String(error || fallback || `HTTP ${status}`)
  return Object.assign(new Error(message), { status, body, ...(typeof code === 'string' && { code }) })
}

/** Omits parameters without a value. */
export function withParams(path: string, query: Readonly<Record<string, unknown>>): string {
  const entries = Object.entries(query).filter(([, value]) => value !== undefined && value !== null && value !== '')
  const pairs = entries.map(([name, value]) => `${encodeURIComponent(name)}=${encodeURIComponent(String(value))}`)
  return pairs.length ? `${path}?${pairs.join('&')}` : path
}

const withQuery = (path: string, name: string, value: string) =>
  `${path}${path.includes('?') ? '&' : '?'}${name}=${encodeURIComponent(value)}`

/**
 * The first line is the answer, and each other line has rows for a list of its `state`. Parsing them at once would
 * block typing.
 */
async function readPieces(text: string): Promise<unknown> {
  const [head = '', ...lines] = text.split('\n')
  const answer = parseIfJson(head)
  if (!isPlainObject(answer) || !isPlainObject(answer.state) || !lines.length)
    return isPlainObject(answer) ? answer : parseIfJson(text)
  // If lines were missing, sales would be too.
  if (answer.pieces !== lines.length) throw new Error(t('storage.timeout'))
  const pauseIfDue = startSteps()
  for (const line of lines) {
    const { list, rows } = JSON.parse(line) as { list: string; rows: unknown[] }
    const target = answer.state[list]
    if (Array.isArray(target)) for (const row of rows) target.push(row)
    await pauseIfDue()
  }
  return answer
}

interface TransportDeps {
  bridge?: Bridge
  /** Receives the events of the Android app. */
  events?: Pick<EventTarget, 'addEventListener' | 'removeEventListener'>
  fetch?: typeof globalThis.fetch
}

/** Sends all requests to the shop server, through the browser or the Android app, which has the address and the key. */
export function createTransport(deps: TransportDeps = {}) {
  const { bridge = createBridge(), events = globalThis } = deps
  let reportGrant: () => unknown = () => undefined
  let clockError = 0
  let unknownAddress = ''

  /** Also notes if the server refuses this address. */
  function assertShopAnswer(status: number, content: unknown, path: string, address: string): void {
    unknownAddress = isAddressUnknown(content) ? address : ''
    if (unknownAddress) throw failure('storage.unknownAddress', { code: 'ORIGIN_DENIED' }, { address })
    if (!isShopAnswer(status, content, path)) throw new Error(t('storage.timeout'))
  }

  /** `provider` returns the grant whenever a request needs it. */
  function setReportGrant(provider: unknown): void {
    reportGrant = typeof provider === 'function' ? () => provider() : () => undefined
  }

  /** The grant of whoever works here, for requests of reports. Otherwise empty. */
  function grantFor(method: string, path: string): string {
    if (method !== 'GET' || !GRANTED_READS.test(path)) return ''
    try {
      const grant = reportGrant()
      return typeof grant === 'string' ? grant : ''
    } catch {
      return ''
    }
  }

  function askBridge(method: string, path: string, text: string): Promise<BridgeAnswer> {
    const id = randomId('request')
    return new Promise((resolve, reject) => {
      const finish = (settle: () => void) => {
        clearTimeout(timer)
        events.removeEventListener('tobrena-response', listen)
        settle()
      }
      const listen = (event: Event) => {
        const { detail } = event as CustomEvent<{ id?: string; response?: BridgeAnswer }>
        if (detail?.id === id) finish(() => resolve(detail.response ?? {}))
      }
      const timer = setTimeout(() => finish(() => reject(new Error(t('storage.timeout')))), BRIDGE_TIMEOUT_MS)
      events.addEventListener('tobrena-response', listen)
      try {
        const answer = bridge.bridgeCall('requestAsync', id, method, path, text)
        const refused = isPlainObject(answer) && answer.ok === false
        if (refused) finish(() => reject(new Error(String(answer.error || t('storage.timeout')))))
      } catch (error) {
        finish(() => reject(error))
      }
    })
  }

  interface RequestDetails {
    /** The server's address, for messages. */
    address: string
    tag: string
    grant: string
    forms: readonly AnswerForm[]
  }

  async function requestInApp(
    method: string,
    path: string,
    body: unknown,
    { address, tag, grant, forms }: RequestDetails,
  ) {
    let target = tag ? withQuery(path, 'since', tag) : path
    const form = forms.find((name) => name !== 'pieces')
    if (form) target = withQuery(target, 'forms', form)
    if (grant) target = withQuery(target, 'grant', grant)
    const text = body === undefined ? '' : JSON.stringify(body)
    const answer = bridge.offers('requestAsync')
      ? await askBridge(method, target, text)
      : (bridge.bridgeCall('request', method, target, text) as BridgeAnswer)
    const { status = 0, error } = answer ?? {}
    // Without a status, the server never answered.
    if (!status) throw new Error(error || t('storage.timeout'))
    const content = parseIfJson(answer?.body)
    assertShopAnswer(status, content, path, address)
    if (status >= 200 && status < 300) return content
    throw createServerError(status, typeof content === 'string' ? {} : content, error)
  }

  async function requestInBrowser(
    url: string,
    method: string,
    body: unknown,
    { address, tag, grant, forms }: RequestDetails,
  ) {
    const timeout = new AbortController()
    const timer = setTimeout(() => timeout.abort(), REQUEST_TIMEOUT_MS)
    try {
      const response = await (deps.fetch ?? globalThis.fetch)(url, {
        method,
        credentials: 'same-origin',
        signal: timeout.signal,
        headers: {
          'Content-Type': 'application/json',
          ...(tag && { 'If-None-Match': `"${tag}"` }),
          ...(grant && { 'X-Tobrena-Grant': grant }),
          ...(forms.length && { 'X-Tobrena-Forms': forms.join(' ') }),
        },
        ...(body !== undefined && { body: JSON.stringify(body) }),
      })
      const serverTime = Date.parse(response.headers?.get('date') ?? '')
      if (serverTime) clockError = Date.now() - serverTime
      if (response.status === 304) return { notModified: true }
      // Throws if the answer is cut off.
      const answer = await response.text()
      const text = forms.includes('pieces') && response.ok ? await readPieces(answer) : parseIfJson(answer)
      assertShopAnswer(response.status, text, url, address)
      const content = typeof text === 'string' ? {} : text
      if (response.ok) return content
      throw createServerError(response.status, content)
    } catch (error) {
      if ((error as ServerError).status !== undefined) throw error
      if (codeOf(error) === 'ORIGIN_DENIED') throw error
      // Replaces the browser's message, which a cashier wouldn't understand.
      const timeoutError = new Error(t('storage.timeout'), { cause: error })
      throw Object.assign(timeoutError, timeout.signal.aborted && { code: 'NETWORK_TIMEOUT' })
    } finally {
      clearTimeout(timer)
    }
  }

  async function request(
    method: string,
    path: string,
    body?: unknown,
    apiUrl = '',
    { ifNoneMatch, forms = [] }: ServerRequestOptions = {},
  ): Promise<unknown> {
    const address = /^https?:/.test(apiUrl) ? apiUrl : `${globalThis.location?.origin ?? ''}${apiUrl}`
    const details: RequestDetails = { address, tag: ifNoneMatch ?? '', grant: grantFor(method, path), forms }
    if (bridge.native()) return requestInApp(method, path, body, details)
    return requestInBrowser(`${apiUrl}${path}`, method, body, details)
  }

  return {
    request,
    setReportGrant,
    /** How many milliseconds this device's clock is ahead of the server's. 0 if unknown. */
    clockError: () => clockError,
    /** The address in use, if the server isn't configured for it. */
    unknownAddress: () => unknownAddress,
  }
}

export type Transport = ReturnType<typeof createTransport>
