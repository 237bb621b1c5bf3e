import { movesCash } from '../../shared/cash/drawer.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Client } from '../client/client.ts'
import type { DrawerMoney, DrawerOrder } from '../device/hardware/printers.ts'
import { t } from '../i18n.ts'

export interface DrawerDeps {
  /** Opens the drawer once for each operation. Skipped if the till has no drawer. */
  openDrawerFor(order: DrawerOrder): Promise<{ skipped?: string }>
}

/** Opens the drawer for sales and refunds that move cash. */
export function createDrawer(
  client: Pick<Client, 'state' | 'envelope' | 'currentShift' | 'can' | 'command' | 'toast' | 'showError'>,
  { openDrawerFor }: DrawerDeps,
) {
  return async function autoDrawer(origin: DrawerMoney, refId: string): Promise<void> {
    const receipt = findById(client.state.sales, refId)
    const cash = receipt && movesCash(receipt)
    const shift = findById(client.state.shifts, receipt?.shiftId)
    // The refund is paid from another till's drawer.
    const isOtherDrawer =
      receipt?.type === 'REFUND' &&
      shift !== undefined &&
      shift.deviceId !== client.envelope?.deviceId &&
      shift.id !== client.currentShift()?.id
    if (!cash || isOtherDrawer || !client.can('drawer.open')) return
    try {
      const record = () => client.command('drawer.open', { origin, refId }, { background: true })
      const answer = await openDrawerFor({ origin, refId, label: t('hw.kind.drawer'), record })
      if (!answer.skipped) client.toast(t('drawer.commandSent'))
    } catch (error) {
      client.showError(error)
    }
  }
}
