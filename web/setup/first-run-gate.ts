import type { Client } from '../client/client.ts'
import { needsOnboarding } from './new-shop.ts'

interface GateDeps {
  modalOpen(): boolean
  /** The steps themselves, whose code only a new shop ever needs. */
  load(): Promise<{ open(): void }>
}

/** Leads the owner of a new shop through its first steps: once, until the page or the workspace is another. */
export function createFirstRunGate(client: Pick<Client, 'envelope' | 'role' | 'showError'>, deps: GateDeps) {
  let offeredOn: string | undefined
  let steps: ReturnType<GateDeps['load']> | undefined
  const isWanted = () => needsOnboarding(client.envelope, client.role()) && !deps.modalOpen()

  return function maybeOpen(): void {
    const device = client.envelope?.deviceId
    if (device === offeredOn || !isWanted()) return
    offeredOn = device
    steps ??= deps.load()
    steps.then(
      ({ open }) => isWanted() && open(),
      (error) => {
        steps = undefined
        client.showError(error)
      },
    )
  }
}
