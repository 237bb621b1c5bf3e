import type { Client } from '../client/client.ts'
import { needsOnboarding } from './needs-onboarding.ts'

interface GateDeps {
  modalOpen(): boolean
  /** Loads the steps on demand, since only a new shop needs their code. */
  load(): Promise<{ open(): void }>
}

/** Opens the first steps for the owner of a new shop, once for each page load and workspace. */
export function createFirstRunGate(client: Pick<Client, 'envelope' | 'role' | 'showError'>, deps: GateDeps) {
  let offeredOn: string | undefined
  let steps: ReturnType<GateDeps['load']> | undefined
  const shouldOpen = () => needsOnboarding(client.envelope, client.role()) && !deps.modalOpen()

  return function maybeOpen(): void {
    const device = client.envelope?.deviceId
    if (device === offeredOn || !shouldOpen()) return
    offeredOn = device
    steps ??= deps.load()
    steps.then(
      ({ open }) => shouldOpen() && open(),
      (error) => {
        steps = undefined
        client.showError(error)
      },
    )
  }
}
