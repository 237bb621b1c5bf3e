import { type TextKey, type TextParams, t } from '../i18n.ts'

/** An error raised on this device. Without a status, its own message is shown and not that of a server's code. */
export interface Failure extends Error {
  key?: TextKey
  code?: string
  /** The server didn't answer, so local data may be used instead. */
  network?: true
  remainingSeconds?: number
}

export function failure(key: TextKey, facts: object = {}, params?: TextParams): Failure {
  return Object.assign(new Error(t(key, params)), { key, ...facts })
}

export const codeOf = (error: unknown): string | undefined => (error as Failure | undefined)?.code
