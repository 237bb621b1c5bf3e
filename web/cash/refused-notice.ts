import type { Shift } from '../../shared/cash/rows.ts'
import { stateWithCatalog } from '../../shared/catalogue/snapshot.ts'
import type { ClientCommand } from '../../shared/engine/command.ts'
import { calculateSale } from '../../shared/sale/basket.ts'
import type { Client } from '../app/client.ts'
import { cashShare, pendingRefusals } from '../device/refused-money.ts'
import { t } from '../i18n.ts'
import type { Markup } from '../ui/html.ts'
import { notice } from '../ui/states.ts'

/** Refused sales whose cash lies in the drawer although no receipt counts it. */
export function createRefusedNotice(client: Pick<Client, 'envelope' | 'money'>) {
  /** A refusal that kept no figures is priced again, on the catalogue it was rung up with. */
  function price({ data, catalogVersion, at }: ClientCommand) {
    const { envelope } = client
    if (!envelope) return null
    const snapshot = catalogVersion ? envelope.catalogSnapshots?.[catalogVersion] : undefined
    const sale = calculateSale(stateWithCatalog(envelope.state, snapshot), data, { at })
    return { total: sale.total, cash: cashShare(sale) }
  }

  return function refusedNotice(shift: Pick<Shift, 'id'>): Markup | '' {
    const { envelope } = client
    if (!envelope || envelope.demo) return ''
    const { count, amount, cash } = pendingRefusals(envelope.rejected, { shiftId: shift.id }, price)
    if (!count) return ''
    const params = { count, amount: client.money(amount), cash: client.money(cash) }
    return notice(t('shift.rejectedPending', params), 'warn')
  }
}
