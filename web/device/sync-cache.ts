import type { Client } from '../client/client.ts'

/** The server's answer after a sync. */
export interface ServerAnswer<Value> {
  sync: string
  value: Value | undefined
  /** Why there is no new answer. */
  error?: string
  /** The request is under way. */
  pending?: true
}

const MAX_ANSWERS = 30

/**
 * Sends each request once per sync, however often a page is drawn. The previous answer stays until there is a new one.
 */
export function createSyncCache(client: Pick<Client, 'envelope' | 'request' | 'errorText' | 'render'>) {
  const answers = new Map<string, ServerAnswer<unknown>>()
  let lastDeviceId: string | undefined

  async function read(path: string, answer: ServerAnswer<unknown>): Promise<void> {
    try {
      answer.value = await client.request('GET', path)
    } catch (error) {
      answer.error = client.errorText(error)
    }
    delete answer.pending
    client.render()
  }

  function ask<Value>(path: string): ServerAnswer<Value> {
    const { deviceId, lastSync } = client.envelope ?? {}
    const sync = lastSync ?? ''
    // Another business on this device must not see these answers.
    if (deviceId !== lastDeviceId) answers.clear()
    lastDeviceId = deviceId
    const previous = answers.get(path) as ServerAnswer<Value> | undefined
    if (previous?.sync === sync) return previous
    // Stored before the request, so that the next drawing doesn't repeat it.
    const answer: ServerAnswer<Value> = { sync, value: previous?.value, pending: true }
    answers.delete(path)
    answers.set(path, answer)
    if (answers.size > MAX_ANSWERS) answers.delete(answers.keys().next().value as string)
    void read(path, answer)
    return answer
  }

  return { ask, forget: (path: string) => answers.delete(path) }
}
