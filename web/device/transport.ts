import { isPlainObject } from '../../shared/core/validate.ts'
import { t } from '../i18n.ts'
import { codeOf, failure } from './failure.ts'
import { type Bridge, createBridge } from './hardware/bridge.ts'
import { isAddressUnknown, isOwnAnswer } from './own-answer.ts'
import { parsed } from './parsed.ts'
import { randomId } from './random-id.ts'
import { startSteps } from './steps.ts'

export const REQUEST_TIMEOUT_MS = 30_000
const BRIDGE_TIMEOUT_MS = 35_000

/** The reads that a member's grant opens on a till. */
const GRANTED_READS = /^\/api\/(reports|digest)(\?|$)/

interface ServerRequestOptions {
  /** Tag of the last answer: an unchanged one comes back as `notModified`. */
  ifNoneMatch?: string | null
  /** In what form a long answer may come; a server that knows none of them sends it whole. */
  forms?: readonly AnswerForm[]
}

/** In pieces that are read one by one, only what changed since the tag, or the last days alone for a till that begins. */
type AnswerForm = 'pieces' | 'changes' | 'recent'

export type ServerRequest = (
  method: string,
  path: string,
  body?: unknown,
  options?: ServerRequestOptions,
) => Promise<unknown>

/** A refusal of the server. An error without a `status` means that no answer came: the device is offline. */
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

function refusal(status: number, body: unknown, fallback = ''): ServerError {
  const { error, code } = isPlainObject(body) ? body : {}
  const message = String(error || fallback || `HTTP ${status}`)
  return Object.assign(new Error(message), { status, body, ...(typeof code === 'string' && { code }) })
}

/** A path with the parameters that have a value. */
export function withParams(path: string, query: Readonly<Record<string, unknown>>): string {
  const given = Object.entries(query).filter(([, value]) => value !== undefined && value !== null && value !== '')
  const pairs = given.map(([name, value]) => `${encodeURIComponent(name)}=${encodeURIComponent(String(value))}`)
  return pairs.length ? `${path}?${pairs.join('&')}` : path
}

const withQuery = (path: string, name: string, value: string) =>
  `${path}${path.includes('?') ? '&' : '?'}${name}=${encodeURIComponent(value)}`

/**
 * A long answer is a record on the first line, and on each of the others some rows for a list of its `state`. Read at once
 * it would hold up whoever types.
 */
async function readPieces(text: string): Promise<unknown> {
  const [head = '', ...lines] = text.split('\n')
  const answer = parsed(head)
  if (!isPlainObject(answer) || !isPlainObject(answer.state) || !lines.length)
    return isPlainObject(answer) ? answer : parsed(text)
  // Without its last lines it would pass for a shop that sold less.
  if (answer.pieces !== lines.length) throw new Error(t('storage.timeout'))
  const due = startSteps()
  for (const line of lines) {
    const { list, rows } = JSON.parse(line) as { list: string; rows: unknown[] }
    const known = answer.state[list]
    if (Array.isArray(known)) for (const row of rows) known.push(row)
    await due()
  }
  return answer
}

interface TransportDeps {
  bridge?: Bridge
  /** Where the Android app's events arrive. */
  events?: Pick<EventTarget, 'addEventListener' | 'removeEventListener'>
  fetch?: typeof globalThis.fetch
}

/** The one road to the shop server: the browser's own, or the Android app's, which holds the address and the key. */
export function createTransport(deps: TransportDeps = {}) {
  const { bridge = createBridge(), events = globalThis } = deps
  let reportGrant: () => unknown = () => undefined
  let clockError = 0
  let unknownAddress = ''

  function assertOwnAnswer(status: number, content: unknown, path: string, address: string): void {
    unknownAddress = isAddressUnknown(content) ? address : ''
    if (unknownAddress) throw failure('storage.unknownAddress', { code: 'ORIGIN_DENIED' }, { address })
    if (!isOwnAnswer(status, content, path)) throw new Error(t('storage.timeout'))
  }

  function setReportGrant(provider: unknown): void {
    reportGrant = typeof provider === 'function' ? () => provider() : () => undefined
  }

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
      const end = (settle: () => void) => {
        clearTimeout(timer)
        events.removeEventListener('tobrena-response', listen)
        settle()
      }
      const listen = (event: Event) => {
        const { detail } = event as CustomEvent<{ id?: string; response?: BridgeAnswer }>
        if (detail?.id === id) end(() => resolve(detail.response ?? {}))
      }
      const timer = setTimeout(() => end(() => reject(new Error(t('storage.timeout')))), BRIDGE_TIMEOUT_MS)
      events.addEventListener('tobrena-response', listen)
      try {
        const answer = bridge.bridgeCall('requestAsync', id, method, path, text)
        const refused = isPlainObject(answer) && answer.ok === false
        if (refused) end(() => reject(new Error(String(answer.error || t('storage.timeout')))))
      } catch (error) {
        end(() => reject(error))
      }
    })
  }

  interface Asked {
    /** Where this device finds the server. */
    address: string
    tag: string
    grant: string
    forms: readonly AnswerForm[]
  }

  async function requestInApp(method: string, path: string, body: unknown, { address, tag, grant, forms }: Asked) {
    let target = tag ? withQuery(path, 'since', tag) : path
    const form = forms.find((name) => name !== 'pieces')
    if (form) target = withQuery(target, 'forms', form)
    if (grant) target = withQuery(target, 'grant', grant)
    const text = body === undefined ? '' : JSON.stringify(body)
    const answer = bridge.offers('requestAsync')
      ? await askBridge(method, target, text)
      : (bridge.bridgeCall('request', method, target, text) as BridgeAnswer)
    const { status = 0, error } = answer ?? {}
    // Without a status the server never answered, whatever the app says of it.
    if (!status) throw new Error(error || t('storage.timeout'))
    const content = parsed(answer?.body)
    assertOwnAnswer(status, content, path, address)
    if (status >= 200 && status < 300) return content
    throw refusal(status, typeof content === 'string' ? {} : content, error)
  }

  async function requestInBrowser(url: string, method: string, body: unknown, { address, tag, grant, forms }: Asked) {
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
      // An answer that breaks off is none.
      const answer = await response.text()
      const text = forms.includes('pieces') && response.ok ? await readPieces(answer) : parsed(answer)
      assertOwnAnswer(response.status, text, url, address)
      const content = typeof text === 'string' ? {} : text
      if (response.ok) return content
      throw refusal(response.status, content)
    } catch (error) {
      if ((error as ServerError).status !== undefined) throw error
      if (codeOf(error) === 'ORIGIN_DENIED') throw error
      // A browser's own words for a lost network say nothing to a cashier.
      const silence = new Error(t('storage.timeout'), { cause: error })
      throw Object.assign(silence, timeout.signal.aborted && { code: 'NETWORK_TIMEOUT' })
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
    const asked: Asked = { address, tag: ifNoneMatch ?? '', grant: grantFor(method, path), forms }
    if (bridge.native()) return requestInApp(method, path, body, asked)
    return requestInBrowser(`${apiUrl}${path}`, method, body, asked)
  }

  return {
    request,
    setReportGrant,
    /** By how much this device's clock is ahead of the server's, in milliseconds; 0 where the server doesn't tell. */
    clockError: () => clockError,
    /** This device's address for the shop server, where that answers at another one only. */
    unknownAddress: () => unknownAddress,
  }
}

export type Transport = ReturnType<typeof createTransport>
