import type { AccountStatement } from '../../shared/accounts/statement.ts'
import type { Client } from '../client/client.ts'
import { watchPresses } from '../client/watch-presses.ts'
import type { ServedAccounts } from './served-accounts.ts'

/**
 * Shows the sheet of an account at once, and again where the shop knows more of it: the guest who stands here may have had
 * breakfast a minute ago, and began to owe before the days that this device holds.
 */
export function createLatest(
  client: Pick<Client, 'page' | 'sync'>,
  { ownStatement, statementOf }: Pick<ServedAccounts, 'ownStatement' | 'statementOf'>,
  document: Document,
) {
  const shown = () => document.querySelector('#modal-root .modal')
  const told = ({ closing, lines }: AccountStatement) => JSON.stringify([closing, lines])

  return function latest(id: string, draw: (read: AccountStatement) => unknown): void {
    const own = ownStatement(id)
    draw(own)
    const sheet = shown()
    const goneOn = watchPresses(client.page)
    void client
      .sync(false)
      .then(() => statementOf(id))
      .then((read) => {
        if (sheet && sheet === shown() && !goneOn() && told(read) !== told(own)) draw(read)
      })
  }
}

export type Latest = ReturnType<typeof createLatest>
