import type { Client } from '../client/client.ts'
import { watchPresses } from '../client/watch-presses.ts'
import { codeOf } from '../device/failure.ts'
import { t, tIf } from '../i18n.ts'

/** Requests about accounts. None is queued, and the server checks every permission again. */

export function failText(error: unknown): string {
  const code = codeOf(error)
  if (code === 'INVALID_EMAIL') return t('invite.emailInvalid')
  return (code && tIf(`error.${code}`)) || (error instanceof Error ? error.message : String(error))
}

export function createAccountCalls(client: Pick<Client, 'page' | 'request' | 'toast'>) {
  /** Throws an error with the text for the open sheet. */
  async function call<T>(method: string, path: string, body?: object): Promise<T> {
    try {
      return (await client.request(method, `/api/accounts/${path}`, body)) as T
    } catch (error) {
      throw new Error(failText(error), { cause: error })
    }
  }

  const get = <T>(path: string) => call<T>('GET', path)
  const post = <T>(path: string, body: object) => call<T>('POST', path, body)
  const toastFailure = (error: unknown) => client.toast(failText(error), { error: true })

  /** Null if the request fails, which is reported, or if the user has moved on in the meantime. */
  async function loadForSheet<T>(request: Promise<T>): Promise<T | null> {
    const hasMovedOn = watchPresses(client.page)
    try {
      const answer = await request
      return hasMovedOn() ? null : answer
    } catch (error) {
      toastFailure(error)
      return null
    }
  }

  return { get, post, toastFailure, loadForSheet }
}
