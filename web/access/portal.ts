import type { AppConfig } from '../device/hardware/bridge.ts'
import { createNotes, type NoteStore } from '../device/notes.ts'
import { parsedAddress } from '../ui/web-address.ts'
import { serverKey as normalizeUrl } from './server-access.ts'

/** The portal is the platform's public server. It finds the workspaces of an account and creates new ones. */

export const PORTAL_URL = 'https://tobrena.example'
const LAST_SIGN_IN_KEY = 'tobrena-app-signin'
const HTTP_URL = /^https?:\/\/[^/]/

/** The address of the portal: the configured one, if it is valid. */
export function portalBase({ portalUrl }: AppConfig): string {
  const configuredUrl = normalizeUrl(portalUrl)
  return HTTP_URL.test(configuredUrl) ? configuredUrl : PORTAL_URL
}

export const signupUrl = (portal: string, from: 'app' | 'console'): string => `${normalizeUrl(portal)}/?from=${from}`

/** False for addresses under .example, which builds without a platform have. */
export const hasPlatform = (portal: string): boolean => !parsedAddress(portal)?.hostname.endsWith('.example')

/** True if the platform runs this shop server. */
export function hostedServer(address: string, portal: string): boolean {
  const server = parsedAddress(address)
  return [portal, PORTAL_URL].some((base) => {
    const platform = parsedAddress(base)
    return server && platform && (server.host === platform.host || server.hostname.endsWith(`.${platform.hostname}`))
  })
}

/** The last sign-in on this device. Must not contain a password, ticket or key. */
interface LastSignIn {
  email?: string
  apiUrl?: string
  workspace?: string
}

export const readLastSignIn = (preferences: NoteStore | undefined): LastSignIn =>
  createNotes(preferences).readRecord<string>(LAST_SIGN_IN_KEY)

export function writeLastSignIn(preferences: NoteStore | undefined, lastSignIn: LastSignIn): void {
  createNotes(preferences).write(LAST_SIGN_IN_KEY, JSON.stringify(lastSignIn))
}

/** Address of the workspace's server, where a forgotten password can be reset. Empty if unknown. */
export function knownWorkspace({ apiUrl }: LastSignIn, configured: string, portal: string): string {
  if (HTTP_URL.test(normalizeUrl(apiUrl))) return normalizeUrl(apiUrl)
  const [server, platform] = [parsedAddress(configured), parsedAddress(portal)]
  return server && platform && server.hostname.endsWith(`.${platform.hostname}`) ? normalizeUrl(configured) : ''
}
