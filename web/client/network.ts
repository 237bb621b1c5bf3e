import type { ReadOnly } from './read-only.ts'

/** The connection between this page and the shop server. Only the functions here change it. */

interface Network {
  syncRunning: boolean
  /** Time at which the last sync began. */
  syncBeganAt: number
  lastError: string
  serverUnreachable: boolean
  /** A request got no answer since the last sync began. The server may have answered others. */
  syncDue: boolean
  /**
   * Time of the server's last answer by this device's clock, or 0 if it isn't known whether the server can be reached.
   */
  answeredAt: number
  /** How often the connection came back. What was loaded before then may be incomplete. */
  reconnects: number
  /** The server answers, but no longer accepts this device. */
  signedOut: boolean
  /** The browser hasn't stored this page, so it can't be opened offline. */
  notKept: boolean
}

export type NetworkMemory = ReadOnly<Network>

const write: (page: NetworkMemory, changes: Partial<Network>) => void = Object.assign

export const initialNetwork = (): Network => ({
  syncRunning: false,
  syncBeganAt: 0,
  lastError: '',
  serverUnreachable: false,
  syncDue: false,
  answeredAt: 0,
  reconnects: 0,
  signedOut: false,
  notKept: false,
})

export function markServerReachable(page: NetworkMemory, signedOut = false): void {
  const reconnects = page.reconnects + Number(page.serverUnreachable)
  write(page, { answeredAt: Date.now(), serverUnreachable: false, signedOut, reconnects })
}

export function markServerUnreachable(page: NetworkMemory): void {
  write(page, { serverUnreachable: true, syncDue: true })
}

/** The device has a network again. Whether the server can be reached isn't known yet. */
export function markNetworkRestored(page: NetworkMemory): void {
  write(page, { serverUnreachable: false, answeredAt: 0, reconnects: page.reconnects + 1 })
}

export function setSyncStatus(page: NetworkMemory, syncRunning: boolean, lastError: string): void {
  const begins = syncRunning && !page.syncRunning && { syncBeganAt: Date.now() }
  write(page, { syncRunning, lastError, ...(syncRunning && { syncDue: false }), ...begins })
}

/** Shorter than `syncBriefly` waits, so that the step after it knows. */
const SILENCE_MS = 2_500

/** The server leaves the running sync without an answer. If the network is gone, requests fail only much later. */
export const isServerSilent = ({ syncRunning, syncBeganAt, answeredAt }: NetworkMemory): boolean =>
  syncRunning && Date.now() - Math.max(syncBeganAt, answeredAt) > SILENCE_MS

/** Notes if the browser has stored this page, so that it opens offline. */
export function setPageKept(page: NetworkMemory, isKept: boolean): void {
  write(page, { notKept: !isKept })
}
