import type { State } from '../../shared/state/model.ts'
import { ranOut } from '../../shared/tickets/ran-out.ts'
import type { SlipLine } from '../../shared/tickets/rows.ts'
import type { Client } from '../client/client.ts'
import { type SyncingClient, syncBriefly } from '../client/sync-briefly.ts'
import { t } from '../i18n.ts'
import { notice } from '../ui/states.ts'
import { dishNames } from './slip-words.ts'

export const ranOutText = (gone: readonly SlipLine[]): string => t('kitchenSend.ranOut', { items: dishNames(gone) })

/** A sheet that sends dishes names those that ran out since somebody ordered them: as it opens, or before they go. */
export function ranOutAtSending(
  client: SyncingClient & Pick<Client, 'state' | 'now'>,
  storeId: string,
  due: (state: State) => readonly SlipLine[],
) {
  function gone(): SlipLine[] {
    const lines = ranOut(client.state, storeId, due(client.state), client.now())
    return [...new Map(lines.map((line) => [line.key, line])).values()]
  }
  const known = gone()
  const told = new Set(known.map(({ key }) => key))

  /** What a colleague sent meanwhile comes out on paper there, too: here it would be cooked twice. */
  async function hear(): Promise<void> {
    await syncBriefly(client)
    const late = gone().filter(({ key }) => !told.has(key))
    for (const { key } of late) told.add(key)
    if (late.length) throw new Error(ranOutText(late))
  }
  return { gone: known, said: known.length > 0 && notice(ranOutText(known), 'warn'), hear }
}
