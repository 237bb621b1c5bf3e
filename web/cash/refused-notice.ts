import type { Shift } from '../../shared/cash/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { Client } from '../app/client.ts'
import { pendingRefusals, saleFacts } from '../device/refused-money.ts'
import { t } from '../i18n.ts'
import type { Markup } from '../ui/html.ts'
import { notice } from '../ui/states.ts'

/** Refused sales whose cash lies in the drawer although no receipt counts it. */
export function createRefusedNotice(client: Pick<Client, 'envelope' | 'money'>) {
  return function refusedNotice(shift: Pick<Shift, 'id'>): Markup | '' {
    const { envelope } = client
    if (!envelope || envelope.demo) return ''
    // Refusals that an older version of the till set aside kept no figures.
    const price = (command: ClientCommand) =>
      saleFacts(envelope.state, command, envelope.catalogSnapshots?.[command.catalogVersion ?? ''])?.sale ?? null
    const { count, amount, cash } = pendingRefusals(envelope.rejected, { shiftId: shift.id }, price)
    if (!count) return ''
    const params = { count, amount: client.money(amount), cash: client.money(cash) }
    return notice(t('shift.rejectedPending', params), 'warn')
  }
}
