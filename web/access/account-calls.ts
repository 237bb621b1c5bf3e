import type { Client } from '../client/client.ts'
import { watchPresses } from '../client/watch-presses.ts'
import { codeOf } from '../device/failure.ts'
import { t, tIf } from '../i18n.ts'

/** Calls about accounts: nothing of them is queued, and the server judges every right again. */

export function failText(error: unknown): string {
  const code = codeOf(error)
  if (code === 'INVALID_EMAIL') return t('invite.emailInvalid')
  return (code && tIf(`error.${code}`)) || (error instanceof Error ? error.message : String(error))
}

export function createAccountCalls(client: Pick<Client, 'page' | 'request' | 'toast'>) {
  /** Fails with the words that the open sheet shows. */
  async function call<T>(method: string, path: string, body?: object): Promise<T> {
    try {
      return (await client.request(method, `/api/accounts/${path}`, body)) as T
    } catch (error) {
      throw new Error(failText(error), { cause: error })
    }
  }

  const get = <T>(path: string) => call<T>('GET', path)
  const post = <T>(path: string, body: object) => call<T>('POST', path, body)
  const tellFailure = (error: unknown) => client.toast(failText(error), { error: true })

  /** What a sheet is to show; nothing where it can't be read, or whoever asked has gone on meanwhile. */
  async function toShow<T>(asked: Promise<T>): Promise<T | null> {
    const goneOn = watchPresses(client.page)
    try {
      const found = await asked
      return goneOn() ? null : found
    } catch (error) {
      tellFailure(error)
      return null
    }
  }

  return { get, post, tellFailure, toShow }
}
