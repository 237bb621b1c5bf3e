import { randomId } from './random-id.ts'

/** The windows of one device that are open. Each holds a lock with its name for as long as it lives. */
export function createWindows(locks: LockManager | undefined) {
  const own = randomId('window')
  void locks?.request(own, () => new Promise(() => undefined))

  return {
    own,
    /** A browser that has no locks, as without https, tells of none. */
    async others(): Promise<string[]> {
      const { held = [] } = (await locks?.query()) ?? {}
      return held.flatMap(({ name }) => (name && name !== own ? name : []))
    },
  }
}

export type Windows = ReturnType<typeof createWindows>
