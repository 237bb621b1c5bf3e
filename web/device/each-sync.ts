import type { Client } from '../client/client.ts'

/** What the server said, as it stood after a sync. */
export interface Told<Value> {
  sync: string
  value: Value | undefined
  /** Why it said nothing new. */
  error?: string
  /** It is still to answer. */
  pending?: true
}

const MOST = 30

/** Asks the server once after each sync, however often a page is drawn. What it said before stands until it has answered. */
export function createEachSync(client: Pick<Client, 'envelope' | 'request' | 'errorText' | 'render'>) {
  const answers = new Map<string, Told<unknown>>()
  let whose: string | undefined

  async function read(path: string, answer: Told<unknown>): Promise<void> {
    try {
      answer.value = await client.request('GET', path)
    } catch (error) {
      answer.error = client.errorText(error)
    }
    delete answer.pending
    client.render()
  }

  function ask<Value>(path: string): Told<Value> {
    const { deviceId, lastSync } = client.envelope ?? {}
    const sync = lastSync ?? ''
    // Who signs in to another business on this device reads nothing of the last one.
    if (deviceId !== whose) answers.clear()
    whose = deviceId
    const known = answers.get(path) as Told<Value> | undefined
    if (known?.sync === sync) return known
    // There before the request leaves, so that the next drawing sends no other.
    const answer: Told<Value> = { sync, value: known?.value, pending: true }
    answers.delete(path)
    answers.set(path, answer)
    if (answers.size > MOST) answers.delete(answers.keys().next().value as string)
    void read(path, answer)
    return answer
  }

  return { ask, forget: (path: string) => answers.delete(path) }
}
