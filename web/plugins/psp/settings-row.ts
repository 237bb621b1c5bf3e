/*
 * Gives the owner a list row that counts the open exceptions of PSP methods and leads to them.
 */
import { findById } from '../../../shared/core/validate.ts'
import type { PaymentException } from '../../../shared/payments/rows.ts'
import { isPspMethod } from '../../../shared/plugins/psp/engine.ts'
import { pluginActive } from '../../../shared/schemas/hooks.ts'
import type { Client } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import type { Content } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { listRow } from '../../ui/kit.ts'

/** The owner's link to payments by live codes that are left to settle. */
export function pspRow(
  { state, role }: Pick<Client, 'state' | 'role'>,
  exceptions: readonly PaymentException[],
): Content {
  // One active store with the plugin switched on is enough, and a store whose `active` isn't set
  // counts as active.
  const isOn = state.stores.some(({ id, active }) => active !== false && pluginActive(state, 'psp', id))
  if (role() !== 'owner' || !isOn) return false
  // The method's id comes from the attempt or, without one, from the detail. The row appears even
  // when the count is 0.
  const pspExceptions = exceptions.filter(({ attempt, detail }) =>
    isPspMethod(findById(state.paymentMethods, attempt?.methodId ?? detail?.methodId) ?? {}),
  )
  return listRow({
    leading: uiIcon('qr'),
    title: t('plugin.psp.toReconcile'),
    subtitle: t('plugin.psp.reconcileCount', { count: pspExceptions.length }),
    action: 'psp-reconcile-open',
  })
}
