import type { AppConfig } from '../device/hardware/bridge.ts'
import { createNotes, type NoteStore } from '../device/notes.ts'
import { parsedAddress } from '../ui/web-address.ts'
import { serverKey as bare } from './server-access.ts'

/** The platform's public server: it finds the workspaces of an account, and opens new ones. */

export const PORTAL_URL = 'https://tobrena.example'
const LAST_SIGN_IN = 'tobrena-app-signin'
const ADDRESS = /^https?:\/\/[^/]/

export function portalBase({ portalUrl }: AppConfig): string {
  const own = bare(portalUrl)
  return ADDRESS.test(own) ? own : PORTAL_URL
}

export const signupUrl = (portal: string, from: 'app' | 'console'): string => `${bare(portal)}/?from=${from}`

/** Names under .example lead nowhere: a build without a platform invites nobody to it. */
export const hasPlatform = (portal: string): boolean => !parsedAddress(portal)?.hostname.endsWith('.example')

/** Whether a shop server is one of the platform's own. */
export function hostedServer(address: string, portal: string): boolean {
  const server = parsedAddress(address)
  return [portal, PORTAL_URL].some((base) => {
    const home = parsedAddress(base)
    return server && home && (server.host === home.host || server.hostname.endsWith(`.${home.hostname}`))
  })
}

/** Whom this device was last set up for. No password, ticket or key is in it. */
interface LastSignIn {
  email?: string
  apiUrl?: string
  workspace?: string
}

export const readLastSignIn = (preferences: NoteStore | undefined): LastSignIn =>
  createNotes(preferences).readRecord<string>(LAST_SIGN_IN)

export function writeLastSignIn(preferences: NoteStore | undefined, last: LastSignIn): void {
  createNotes(preferences).write(LAST_SIGN_IN, JSON.stringify(last))
}

/** The server on which a forgotten password is asked for; empty while none is known. */
export function knownWorkspace({ apiUrl }: LastSignIn, configured: string, portal: string): string {
  if (ADDRESS.test(bare(apiUrl))) return bare(apiUrl)
  const [server, home] = [parsedAddress(configured), parsedAddress(portal)]
  return server && home && server.hostname.endsWith(`.${home.hostname}`) ? bare(configured) : ''
}
