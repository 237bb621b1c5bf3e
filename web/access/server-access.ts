import type { Client } from '../client/client.ts'
import { failure } from '../device/failure.ts'
import type { Bridge } from '../device/hardware/bridge.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import type { Markup } from '../ui/html.ts'

/** Which server this device belongs to, what ties it there, and how its access opens and closes. */

/** Offered by the Android app until it has a server of its own: the address of the hosted service. */
const DEFAULT_SERVER = 'https://till.tobrena.example'

/** Two addresses name the same server when these are equal. */
export const serverKey = (address: unknown): string =>
  String(address ?? '')
    .trim()
    .replace(/\/+$/, '')

/** What the server gives a device that becomes a till. */
export interface EnrollAnswer {
  token: string
  deviceId?: string
  storeId?: string
}

export function enrolled(answer: unknown): EnrollAnswer {
  if (!(answer as Partial<EnrollAnswer> | null)?.token) throw failure('enroll.noToken')
  return answer as EnrollAnswer
}

export type AppBridge = Pick<Bridge, 'native' | 'offers' | 'bridgeCall' | 'config'>

export function createServerAccess(client: Pick<Client, 'request'>, bridge: AppBridge) {
  /** The Android app keeps the address and the key itself. */
  function configure(settings: { apiUrl?: string; token?: string }): void {
    const answer = bridge.bridgeCall('configure', JSON.stringify(settings)) as { error?: unknown } | null
    if (answer?.error) throw new Error(String(answer.error))
  }

  /** A browser gives the key for a cookie that the page cannot read. */
  async function open(token: string, apiUrl?: string): Promise<void> {
    if (bridge.native()) configure({ ...(apiUrl !== undefined && { apiUrl }), token })
    else await client.request('POST', '/api/session', { token })
  }

  async function close(): Promise<void> {
    if (bridge.native()) configure({ token: '' })
    else await client.request('DELETE', '/api/session')
  }

  const current = (): string => (bridge.native() ? serverKey(bridge.config().apiUrl) : '')

  /** Only the app asks for an address: a browser's server is the one that served the page. */
  function addressField(address = current()): Markup | false {
    if (!bridge.native()) return false
    // The start page under a sheet has the same field, and its label there names only that one.
    const attrs = { 'aria-label': t('login.server') }
    return field('apiUrl', t('login.server'), address || DEFAULT_SERVER, 'url', { required: true, full: true, attrs })
  }

  /** The key of the whole business. */
  const keyField = (label: string, help?: string): Markup =>
    field('token', label, '', 'password', { required: true, full: true, autocomplete: 'off', help })

  return { configure, open, close, current, addressField, keyField, native: bridge.native }
}

export type ServerAccess = ReturnType<typeof createServerAccess>
