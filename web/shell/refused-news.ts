import type { Client } from '../app/client.ts'
import type { RejectedRow } from '../device/envelope.ts'
import { isSettled } from '../device/envelope.ts'
import { moneyTaken } from '../device/refused/refused-money.ts'
import { t } from '../i18n.ts'
import { commandLabel } from './refused-row.ts'
import { holderIn } from './refused-value.ts'

/** Money of a settlement or a deposit that the shop refused later: whoever took it may still reach the guest. */
export function createRefusedNews(
  client: Pick<Client, 'envelope' | 'state' | 'money' | 'toast'>,
  showRefused: () => unknown,
) {
  const told = new Set<string>()
  // Sales are followed with their tables.
  const isNews = (row: RejectedRow) =>
    !told.has(row.id) && !isSettled(row) && !/^(sale|ticket)\./.test(row.command.type)

  return function check(): void {
    for (const row of (client.envelope?.rejected ?? []).filter(isNews)) {
      const { id, command } = row
      const money = moneyTaken(row)
      if (!money) continue
      told.add(id)
      const what = [commandLabel(command.type), holderIn(client.state, command.data)].filter(Boolean).join(' · ')
      const action = { label: t('common.open'), run: showRefused }
      client.toast(t('money.refused', { what, amount: client.money(Math.abs(money.amount)) }), { error: true, action })
    }
  }
}
