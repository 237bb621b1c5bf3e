import type { AccountStatement } from '../../shared/accounts/statement.ts'
import type { Client } from '../client/client.ts'
import { watchPresses } from '../client/watch-presses.ts'
import type { ServedAccounts } from './served-accounts.ts'

/**
 * Draws the sheet of an account at once from this device's data, and again if the shop server's figures differ: another
 * till may have charged a breakfast a minute ago, and older debts may not be on this device.
 */
export function createShowLatest(
  client: Pick<Client, 'page' | 'sync'>,
  { localStatement, statementOf }: Pick<ServedAccounts, 'localStatement' | 'statementOf'>,
  document: Document,
) {
  const currentModal = () => document.querySelector('#modal-root .modal')
  const figuresKey = ({ closing, lines }: AccountStatement) => JSON.stringify([closing, lines])

  return function showLatest(id: string, draw: (statement: AccountStatement) => unknown): void {
    const initial = localStatement(id)
    draw(initial)
    const sheet = currentModal()
    const hasMovedOn = watchPresses(client.page)
    void client
      .sync(false)
      .then(() => statementOf(id))
      .then((statement) => {
        if (sheet && sheet === currentModal() && !hasMovedOn() && figuresKey(statement) !== figuresKey(initial))
          draw(statement)
      })
  }
}

export type ShowLatest = ReturnType<typeof createShowLatest>
