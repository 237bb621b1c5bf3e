import type { Client } from '../client/client.ts'
import { failure } from '../device/failure.ts'
import type { Bridge } from '../device/hardware/bridge.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import type { Markup } from '../ui/html.ts'

/** Connects this device to its shop server with a key. */

/** The hosted service. The Android app suggests it until it has a server. */
const DEFAULT_SERVER = 'https://till.tobrena.example'

/** The normalized address of a server, to compare two of them. Not an access key. */
export const serverKey = (address: unknown): string =>
  String(address ?? '')
    .trim()
    .replace(/\/+$/, '')

/** The server's answer to a device that becomes a till. */
export interface EnrollAnswer {
  token: string
  deviceId?: string
  storeId?: string
}

export function parseEnrollAnswer(answer: unknown): EnrollAnswer {
  if (!(answer as Partial<EnrollAnswer> | null)?.token) throw failure('enroll.noToken')
  return answer as EnrollAnswer
}

export type AppBridge = Pick<Bridge, 'native' | 'offers' | 'bridgeCall' | 'config'>

export function createServerAccess(client: Pick<Client, 'request'>, bridge: AppBridge) {
  /** Changes the server of the Android app, which stores the address and key itself. */
  function configure(settings: { apiUrl?: string; token?: string }): void {
    const answer = bridge.bridgeCall('configure', JSON.stringify(settings)) as { error?: unknown } | null
    if (answer?.error) throw new Error(String(answer.error))
  }

  /** Signs in with a key. A browser exchanges it for a cookie that the page can't read. */
  async function open(token: string, apiUrl?: string): Promise<void> {
    if (bridge.native()) configure({ ...(apiUrl !== undefined && { apiUrl }), token })
    else await client.request('POST', '/api/session', { token })
  }

  /** Signs out. */
  async function close(): Promise<void> {
    if (bridge.native()) configure({ token: '' })
    else await client.request('DELETE', '/api/session')
  }

  /** Empty in a browser, whose server is the one that served the page. */
  const serverUrl = (): string => (bridge.native() ? serverKey(bridge.config().apiUrl) : '')

  /** False in a browser, which can't choose its server. */
  function addressField(address = serverUrl()): Markup | false {
    if (!bridge.native()) return false
    // The start page below a sheet has the same field, and the label only belongs to that one.
    const attrs = { 'aria-label': t('login.server') }
    return field('apiUrl', t('login.server'), address || DEFAULT_SERVER, 'url', { required: true, full: true, attrs })
  }

  /** For the owner key. */
  const keyField = (label: string, help?: string): Markup =>
    field('token', label, '', 'password', { required: true, full: true, autocomplete: 'off', help })

  return { configure, open, close, serverUrl, addressField, keyField, native: bridge.native }
}

export type ServerAccess = ReturnType<typeof createServerAccess>
