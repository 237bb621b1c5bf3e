import { randomId } from './random-id.ts'

/** Finds the open windows of this device. Each holds a lock with its name while it is open. */
export function createWindows(locks: LockManager | undefined) {
  const ownId = randomId('window')
  void locks?.request(ownId, () => new Promise(() => undefined))

  return {
    own: ownId,
    /** Empty without HTTPS, where browsers have no locks. */
    async others(): Promise<string[]> {
      const { held = [] } = (await locks?.query()) ?? {}
      return held.flatMap(({ name }) => (name && name !== ownId ? name : []))
    },
  }
}

export type Windows = ReturnType<typeof createWindows>
