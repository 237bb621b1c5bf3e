import { type TextKey, type TextParams, t } from '../i18n.ts'

/** A refusal made on this device. It has no status, so that its own words show, never those of a server's code. */
export interface Failure extends Error {
  key?: TextKey
  code?: string
  /** No answer came: what the device holds already may serve instead. */
  network?: true
  remainingSeconds?: number
}

export function failure(key: TextKey, facts: object = {}, params?: TextParams): Failure {
  return Object.assign(new Error(t(key, params)), { key, ...facts })
}

export const codeOf = (error: unknown): string | undefined => (error as Failure | undefined)?.code
