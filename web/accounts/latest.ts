import { receivableBalance } from '../../shared/accounts/ledger.ts'
import type { Client } from '../app/client.ts'
import { watchPresses } from '../app/gone-on.ts'

/**
 * Shows the sheet of an account at once, and again where another till has changed what it owes: the guest who stands here
 * may have had breakfast a minute ago.
 */
export function createLatest(client: Pick<Client, 'page' | 'sync' | 'state'>, document: Document) {
  const owed = (id: string) => receivableBalance(client.state, id)
  const shown = () => document.querySelector('#modal-root .modal')

  return function latest(id: string, draw: () => unknown): void {
    draw()
    const [sheet, before] = [shown(), owed(id)]
    const goneOn = watchPresses(client.page)
    void client.sync(false).then(() => {
      if (sheet && sheet === shown() && !goneOn() && owed(id) !== before) draw()
    })
  }
}

export type Latest = ReturnType<typeof createLatest>
