import type { PaymentException } from '../../../shared/payments/rows.ts'
import type { Client } from '../../client/client.ts'
import type { Screen } from '../../client/screen.ts'
import { t } from '../../i18n.ts'
import type { Markup } from '../../ui/html.ts'
import { listRow } from '../../ui/kit.ts'

/** The owner's way from the settings to the list of money without a receipt, with printed codes that nobody matched yet. */

interface StaticPayment {
  saleId: string
  methodId: string
  amount: number
}

interface Reconciliation {
  exceptions: readonly PaymentException[]
  statics: readonly StaticPayment[]
}

/** A printed code that the server looked for in vain stands in both lists. */
const uncovered = ({ exceptions, statics }: Reconciliation): StaticPayment[] =>
  statics.filter(
    ({ saleId, methodId }) =>
      !exceptions.some(
        ({ code, detail }) => code.startsWith('STATIC_') && detail?.saleId === saleId && detail.methodId === methodId,
      ),
  )

/** @public */
export const reconciliationCount = (all: Reconciliation): number => all.exceptions.length + uncovered(all).length

export function createPspReconcile(
  { money, request, role }: Pick<Client, 'money' | 'request' | 'role'>,
  openList: (more: readonly Markup[]) => Promise<void>,
) {
  const staticRow = ({ saleId, amount }: StaticPayment) =>
    listRow({ title: saleId, subtitle: t('plugin.psp.staticPending'), trailing: money(amount) })

  async function open(): Promise<void> {
    if (role() !== 'owner') throw new Error(t('auth.ownerOnly'))
    const all = (await request('GET', '/api/p/psp/reconcile')) as Reconciliation
    await openList(uncovered(all).map(staticRow))
  }

  return { open, actions: { 'psp-reconcile-open': open } } satisfies Screen & { open(): Promise<void> }
}
