import type { State } from '../../shared/state/model.ts'
import { unavailableLines } from '../../shared/tickets/ran-out.ts'
import type { SlipLine } from '../../shared/tickets/rows.ts'
import type { Client } from '../client/client.ts'
import { type SyncingClient, syncBriefly } from '../client/sync-briefly.ts'
import { t } from '../i18n.ts'
import { notice } from '../ui/states.ts'
import { dishNames } from './slip-words.ts'

export const ranOutText = (dishes: readonly SlipLine[]): string => t('kitchenSend.ranOut', { items: dishNames(dishes) })

/** Finds dishes that ran out after they were ordered: when the sending sheet opens, and again before it sends. */
export function checkRanOut(
  client: SyncingClient & Pick<Client, 'state' | 'now'>,
  storeId: string,
  unsentLines: (state: State) => readonly SlipLine[],
) {
  function findRanOut(): SlipLine[] {
    const lines = unavailableLines(client.state, storeId, unsentLines(client.state), client.now())
    return [...new Map(lines.map((line) => [line.key, line])).values()]
  }
  const initialDishes = findRanOut()
  const reportedKeys = new Set(initialDishes.map(({ key }) => key))

  /**
   * Syncs first, since dishes that a colleague has just sent would be cooked twice. Throws if more dishes have run out.
   */
  async function checkAgain(): Promise<void> {
    await syncBriefly(client)
    const newDishes = findRanOut().filter(({ key }) => !reportedKeys.has(key))
    for (const { key } of newDishes) reportedKeys.add(key)
    if (newDishes.length) throw new Error(ranOutText(newDishes))
  }
  return {
    dishes: initialDishes,
    warning: initialDishes.length > 0 && notice(ranOutText(initialDishes), 'warn'),
    checkAgain,
  }
}
