import type { ReadOnly } from './owned.ts'

/** How things stand between this page and the shop server. Only the functions here change it. */

interface Network {
  syncRunning: boolean
  lastError: string
  serverUnreachable: boolean
  /** When the server last said anything, by this device's clock; 0 where nobody knows yet whether it can be reached. */
  answeredAt: number
  /** The server answers, and no longer knows this device. */
  signedOut: boolean
  /** The browser keeps no copy of this page: without a network it can't be opened again. */
  notKept: boolean
}

export type NetworkMemory = ReadOnly<Network>

const write: (page: NetworkMemory, changes: Partial<Network>) => void = Object.assign

export const unheard = (): Network => ({
  syncRunning: false,
  lastError: '',
  serverUnreachable: false,
  answeredAt: 0,
  signedOut: false,
  notKept: false,
})

export function serverAnswered(page: NetworkMemory, signedOut = false): void {
  write(page, { answeredAt: Date.now(), serverUnreachable: false, signedOut })
}

export function serverSilent(page: NetworkMemory): void {
  write(page, { serverUnreachable: true })
}

/** The device has a network again: whether the server can be reached is still to be seen. */
export function networkBack(page: NetworkMemory): void {
  write(page, { serverUnreachable: false, answeredAt: 0 })
}

export function tellSync(page: NetworkMemory, syncRunning: boolean, lastError: string): void {
  write(page, { syncRunning, lastError })
}

export function pageKept(page: NetworkMemory, isKept: boolean): void {
  write(page, { notKept: !isKept })
}
