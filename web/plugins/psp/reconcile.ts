import type { PaymentException } from '../../../shared/payments/rows.ts'
import type { Client } from '../../client/client.ts'
import type { Screen } from '../../client/screen.ts'
import { t } from '../../i18n.ts'
import type { Markup } from '../../ui/html.ts'
import { listRow } from '../../ui/kit.ts'

/**
 * Opens the list of payments without a receipt for the owner, with payments by printed code that weren't matched yet.
 */

interface StaticPayment {
  saleId: string
  methodId: string
  amount: number
}

interface Reconciliation {
  exceptions: readonly PaymentException[]
  statics: readonly StaticPayment[]
}

/** Payments by printed code that the server couldn't match are in both lists: they are left out here. */
const unlistedStatics = ({ exceptions, statics }: Reconciliation): StaticPayment[] =>
  statics.filter(
    ({ saleId, methodId }) =>
      !exceptions.some(
        ({ code, detail }) => code.startsWith('STATIC_') && detail?.saleId === saleId && detail.methodId === methodId,
      ),
  )

/** @public */
export const reconciliationCount = (reconciliation: Reconciliation): number =>
  reconciliation.exceptions.length + unlistedStatics(reconciliation).length

export function createPspReconcile(
  { money, request, role }: Pick<Client, 'money' | 'request' | 'role'>,
  openList: (extraRows: readonly Markup[]) => Promise<void>,
) {
  const staticRow = ({ saleId, amount }: StaticPayment) =>
    listRow({ title: saleId, subtitle: t('plugin.psp.staticPending'), trailing: money(amount) })

  async function openReconciliation(): Promise<void> {
    if (role() !== 'owner') throw new Error(t('auth.ownerOnly'))
    const reconciliation = (await request('GET', '/api/p/psp/reconcile')) as Reconciliation
    await openList(unlistedStatics(reconciliation).map(staticRow))
  }

  return { open: openReconciliation, actions: { 'psp-reconcile-open': openReconciliation } } satisfies Screen & {
    open(): Promise<void>
  }
}
