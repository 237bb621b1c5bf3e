import { findById } from '../../shared/core/validate.ts'
import type { OrderLine, PurchaseOrder } from '../../shared/stock/document-rows.ts'
import { nextDelivery, purchaseRemaining, type RemainingRow } from '../../shared/stock/purchase-orders.ts'
import type { Client } from '../client/client.ts'
import { formatNumber, t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { field } from '../ui/fields.ts'
import { formText, formValues } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { chargeRows, readCharges } from './charge-rows.ts'
import { quantityBox, restockLine, stepOf } from './replenish-lines.ts'
import { lineName } from './stock-words.ts'

/** What becomes of an order: goods arrive, or the rest never will. */

const LEAST_REASON = 3
/** Goods ordered by the box may come in parts of one. */
const HALF_A_BOX = 0.01

/** What the engine keeps of an order by itself; a command that names it is refused. */
const KEPT = [
  ...['deliveries', 'progress', 'notDelivered', 'stockApplied', 'final'],
  ...['createdAt', 'updatedAt', 'actor', 'deviceId', 'orderedAt'],
]

interface Awaited {
  line: OrderLine
  progress: RemainingRow
}

export const storedOrder = ({ state }: Pick<Client, 'state'>, id: string | undefined): PurchaseOrder | null => {
  const order = findById(state.documents, id)
  return order?.type === 'purchase_order' ? order : null
}

export function createPurchaseOrderSheets(
  client: Pick<Client, 'state' | 'command' | 'uid' | 'toast' | 'showModal' | 'closeModal'>,
  /** Draws the page anew: what is on its way has changed. */
  done: () => void,
) {
  function receive(id: string | undefined): void {
    const order = storedOrder(client, id)
    if (!order) return
    const progress = purchaseRemaining(order)
    const awaited = order.lines.flatMap((line, at): Awaited[] => {
      const row = progress[at]
      return row && row.remaining > 0 ? [{ line, progress: row }] : []
    })

    const rows = awaited.map(({ line, progress: { remaining, ordered } }, at) => {
      const title = lineName(client.state, line)
      const step = line.unitFactor ? HALF_A_BOX : stepOf(client, line.itemId)
      const box = (name: 'received' | 'damaged', label: string, value: number) =>
        quantityBox({ id: `${name}-${at}`, name: `${name}-${at}`, label, of: `${title}: ${label}`, value, step })
      return restockLine({
        title,
        help: t('rp.restOf', { rest: formatNumber(remaining), ordered: formatNumber(ordered) }),
        boxes: [box('received', t('rp.receivedNow'), remaining), box('damaged', t('rp.damaged'), 0)],
      })
    })

    const submit = async (form: HTMLFormElement): Promise<void> => {
      const values = formValues(form)
      const lines = awaited.flatMap(({ line }, at) => {
        const typed = (name: string) => Number(values[`${name}-${at}`])
        const [quantity, damaged] = [typed('received'), typed('damaged')]
        if (quantity < 0 || damaged < 0) throw new Error(t('rp.err.negative'))
        const { itemId, variantId, unitFactor, unitName } = line
        const unit = { ...(unitFactor && { unitFactor }), ...(unitName && { unitName }) }
        return quantity + damaged > 0 ? [{ itemId, ...(variantId && { variantId }), quantity, damaged, ...unit }] : []
      })
      if (!lines.length) throw new Error(t('rp.err.nothingReceived'))
      const note = String(values.note ?? '').trim()
      const { charges, allocation } = readCharges(form)
      const book = async (known: PurchaseOrder) => {
        await client.command('document.save', {
          id: client.uid(),
          type: 'purchase_receipt',
          status: 'received',
          purchaseId: order.id,
          storeId: order.storeId,
          supplierId: order.supplierId ?? null,
          lines,
          ...nextDelivery(known),
          ...(note && { note }),
          ...(charges.length > 0 && { charges, allocation }),
        })
        client.closeModal()
        done()
        client.toast(t('rp.received'))
      }
      try {
        await book(order)
      } catch (error) {
        if ((error as { code?: string }).code !== 'DELIVERY_RECEIVED') throw error
        const again = () => book(storedOrder(client, id) ?? order)
        const options = { kind: 'dialog', name: 'another-van', submit: t('syncStatus.anotherVan') } as const
        client.showModal(t('rp.receive'), html`<p>${t('error.DELIVERY_RECEIVED')}</p>`, again, options)
      }
    }
    const body = html`<div class="list-group">${rows}</div>${chargeRows()}${field('note', t('common.notes'), '', 'textarea', { full: true })}`
    client.showModal(t('rp.receive'), body, submit, {
      name: 'replenish-receive',
      wide: true,
      submit: t('rp.receiveSave'),
    })
  }

  function close(id: string | undefined): void {
    async function submit(form: HTMLFormElement): Promise<void> {
      const closeReason = formText(form, 'reason')
      if (closeReason.length < LEAST_REASON) throw new FieldError('reason', t('rp.err.reason'))
      // As it stands now: a delivery may have come in while the reason was written.
      const order = storedOrder(client, id)
      const own = Object.entries(order ?? {}).filter(([name]) => !KEPT.includes(name))
      await client.command('document.save', { ...Object.fromEntries(own), status: 'closed', closeReason })
      client.closeModal()
      done()
      client.toast(t('rp.closed'))
    }
    if (!storedOrder(client, id)) return
    const reason = field('reason', t('rp.closeReason'), '', 'text', { required: true, full: true })
    client.showModal(t('rp.closePo'), html`<p>${t('rp.closeHelp')}</p>${reason}`, submit, {
      kind: 'dialog',
      name: 'replenish-close',
      danger: true,
      submit: t('rp.closePo'),
    })
  }

  return { receive, close }
}
