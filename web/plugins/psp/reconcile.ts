import type { PaymentException } from '../../../shared/payments/rows.ts'
import type { ActionTable, Client } from '../../app/client.ts'
import { type TextKey, t, tIf } from '../../i18n.ts'
import { openFormLayer } from '../../shell/form-layer.ts'
import { field } from '../../ui/fields.ts'
import { formText, formValues } from '../../ui/forms.ts'
import { html, type Markup } from '../../ui/html.ts'
import { listGroup, listRow, statusLine } from '../../ui/kit.ts'

/** What an owner is to settle of the payments by live codes: those without a sale, and printed codes nobody matched yet. */

interface StaticPayment {
  saleId: string
  methodId: string
  amount: number
}

export interface Reconciliation {
  exceptions: readonly PaymentException[]
  statics: readonly StaticPayment[]
}

export interface ReconcileDeps {
  document: Document
  /** Tells the server what became of the money. */
  resolve(id: string, resolution: string, note: string): Promise<void>
}

const MAX_NOTE = 300
const RESOLUTIONS = ['refunded', 'dismissed'] as const

const q = (key: string, params?: Record<string, string | number>) => t(`plugin.psp.${key}` as TextKey, params)

/** A printed code that the server looked for in vain stands in both lists. */
export function reconciliationCount({ exceptions, statics }: Reconciliation): number {
  const isCovered = ({ saleId, methodId }: StaticPayment) =>
    exceptions.some(
      ({ code, detail }) => code.startsWith('STATIC_') && detail?.saleId === saleId && detail.methodId === methodId,
    )
  return exceptions.length + statics.filter((row) => !isCovered(row)).length
}

export function createPspReconcile(
  client: Pick<Client, 'money' | 'request' | 'role' | 'showModal' | 'errorText'>,
  { document, resolve }: ReconcileDeps,
) {
  const { money } = client
  let answer: Reconciliation = { exceptions: [], statics: [] }

  async function read(): Promise<void> {
    if (client.role() !== 'owner') throw new Error(t('auth.ownerOnly'))
    answer = (await client.request('GET', '/api/p/psp/reconcile')) as Reconciliation
  }

  function exceptionRow({ id, code, attemptId, attempt, detail, storeId }: PaymentException): Markup {
    return listRow({
      title: tIf(`payStatus.code.${code}`) ?? code,
      subtitle: [attemptId ?? detail?.reference ?? id, storeId].filter(Boolean).join(' · '),
      trailing: money(attempt?.amount ?? detail?.amount ?? 0),
      action: 'psp-resolve',
      id,
    })
  }

  const staticRow = ({ saleId, amount }: StaticPayment) =>
    listRow({ title: saleId, subtitle: q('staticPending'), trailing: money(amount) })

  async function open(): Promise<void> {
    await read()
    const count = reconciliationCount(answer)
    const rows = [...answer.exceptions.map(exceptionRow), ...answer.statics.map(staticRow)]
    const body = html`${statusLine(q('reconcileCount', { count }), count > 0 ? 'warn' : 'ok')}${rows.length > 0 && listGroup(rows)}<p class="muted">${q('reconcileHelp')}</p>`
    client.showModal(q('toReconcile'), body, null, { footer: false, name: 'psp-reconcile' })
  }

  function openResolution(id: string): void {
    const exception = answer.exceptions.find((row) => row.id === id)
    if (!exception) return
    const options = RESOLUTIONS.map((name) => ({ id: name, name: q(`resolve.${name}`) }))
    openFormLayer(document, {
      id: 'psp-resolve-sheet',
      title: t('payStatus.resolve'),
      errorText: client.errorText,
      body: html`${field('resolution', t('payStatus.resolution'), 'refunded', 'select', { options })}${field(
        'note',
        t('payStatus.note'),
        '',
        'textarea',
        { required: true },
      )}`,
      submit: t('payStatus.resolveSubmit'),
      async send(form) {
        const note = formText(form, 'note')
        if (!note || note.length > MAX_NOTE) throw new Error(q('noteRequired'))
        await resolve(id, String(formValues(form).resolution), note)
        await open()
      },
    })
  }

  const actions: ActionTable = {
    'psp-reconcile-open': open,
    'psp-resolve': ({ dataset }) => openResolution(dataset.id ?? ''),
  }
  return { open, actions }
}
