/*
 * Opens two sheets for a purchase order: one books a delivery as a purchase receipt, the other
 * closes the order with a reason. Both look the order up by id and do nothing if it isn't a
 * purchase order. After a successful command, both close the modal, reset the page and show a
 * toast, in that order. Other people may change the order while a sheet is open, so closing reads
 * it again, and receiving does so when a delivery has to be confirmed.
 */
import { findById } from '../../shared/core/validate.ts'
import type { OrderLine, PurchaseOrder } from '../../shared/stock/document-rows.ts'
import { nextDeliveryFields, purchaseRemaining, type RemainingRow } from '../../shared/stock/purchase-orders.ts'
import type { Client } from '../client/client.ts'
import { formatNumber, t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { field } from '../ui/fields.ts'
import { formText, formValues } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { chargeFields, readCharges } from './charge-rows.ts'
import { quantityBox, quantityStepOf, restockLine } from './replenish-lines.ts'
import { lineName } from './stock-words.ts'

/** Sheets for receiving the goods of an order, and for closing it when the rest won't arrive. */

const MIN_REASON_LENGTH = 3
/** Goods that are ordered by the box may arrive in parts of one. */
const BOX_STEP = 0.01

/** The engine sets these itself, and refuses commands that send them. */
const ENGINE_FIELDS = [
  ...['deliveries', 'progress', 'notDelivered', 'stockApplied', 'final'],
  ...['createdAt', 'updatedAt', 'actor', 'deviceId', 'orderedAt'],
]

/**
 * An order line that still has goods to come, with its progress.
 */
interface AwaitedLine {
  line: OrderLine
  progress: RemainingRow
}

/**
 * Gives null both for an id that isn't found and for a document of another type, so callers need
 * just one check.
 */
export const findPurchaseOrder = ({ state }: Pick<Client, 'state'>, id: string | undefined): PurchaseOrder | null => {
  const order = findById(state.documents, id)
  return order?.type === 'purchase_order' ? order : null
}

export function createPurchaseOrderSheets(
  client: Pick<Client, 'state' | 'command' | 'uid' | 'toast' | 'showModal' | 'closeModal'>,
  /** Called after a change, since incoming goods are different now. */
  resetPage: () => void,
) {
  function openReceiveSheet(id: string | undefined): void {
    const order = findPurchaseOrder(client, id)
    if (!order) return
    const progress = purchaseRemaining(order)
    // Progress rows belong to order lines by position, so they are paired before the finished ones
    // drop out. If 5, 0 and 2 remain, `awaited` has two entries, with the indexes 0 and 1.
    const awaited = order.lines.flatMap((line, index): AwaitedLine[] => {
      const row = progress[index]
      return row && row.remaining > 0 ? [{ line, progress: row }] : []
    })

    // This index counts awaited lines, not order lines, and goes into the field names. `submit`
    // reads the fields by the same index, so both must go through the same `awaited` array.
    const rows = awaited.map(({ line, progress: { remaining, ordered } }, index) => {
      const title = lineName(client.state, line)
      const step = line.unitFactor ? BOX_STEP : quantityStepOf(client, line.itemId)
      const box = (name: 'received' | 'damaged', label: string, value: number) =>
        quantityBox({
          id: `${name}-${index}`,
          name: `${name}-${index}`,
          label,
          ariaLabel: `${title}: ${label}`,
          value,
          step,
        })
      // Suppliers may charge another price than ordered.
      const cost = field(`cost-${index}`, t('doc.unitCost'), line.cost, 'number', {
        min: 0,
        step: 1,
        money: true,
        attrs: { 'aria-label': `${title}: ${t('doc.unitCost')}` },
      })
      // Proposes that all the rest arrived undamaged, so a complete delivery needs no typing.
      return restockLine({
        title,
        help: t('rp.restOf', { rest: formatNumber(remaining), ordered: formatNumber(ordered) }),
        boxes: [box('received', t('rp.receivedNow'), remaining), box('damaged', t('rp.damaged'), 0), cost],
      })
    })

    const submit = async (form: HTMLFormElement): Promise<void> => {
      const values = formValues(form)
      const lines = awaited.flatMap(({ line }, index) => {
        // An empty box counts as 0, since `Number('')` is 0.
        const typedNumber = (name: string) => Number(values[`${name}-${index}`])
        const [quantity, damaged] = [typedNumber('received'), typedNumber('damaged')]
        if (quantity < 0 || damaged < 0) throw new Error(t('rp.err.negative'))
        const { itemId, variantId, unitFactor, unitName } = line
        const unit = { ...(unitFactor && { unitFactor }), ...(unitName && { unitName }) }
        // An empty cost field sends no cost, but a typed 0 is the text `'0'`, which isn't empty,
        // and is sent as a cost of 0.
        const cost = values[`cost-${index}`] ? { cost: typedNumber('cost') } : {}
        // Lines with nothing received or damaged are left out. With 0 received and 2 damaged the
        // sum is 2, so the line is still sent and the damage is recorded.
        return quantity + damaged > 0
          ? [{ itemId, ...(variantId && { variantId }), quantity, damaged, ...cost, ...unit }]
          : []
      })
      if (!lines.length) throw new Error(t('rp.err.nothingReceived'))
      const note = String(values.note ?? '').trim()
      const { charges, allocation } = readCharges(form)
      // Just the delivery fields come from `latestOrder`. Lines, note and charges were read once
      // from the form, so a second try sends them as typed.
      const saveDelivery = async (latestOrder: PurchaseOrder) => {
        await client.command('document.save', {
          id: client.uid(),
          type: 'purchase_receipt',
          status: 'received',
          purchaseId: order.id,
          storeId: order.storeId,
          supplierId: order.supplierId ?? null,
          lines,
          ...nextDeliveryFields(latestOrder),
          ...(note && { note }),
          ...(charges.length > 0 && { charges, allocation }),
        })
        client.closeModal()
        resetPage()
        client.toast(t('rp.received'))
      }
      try {
        // The first try uses the order as it was when the sheet opened.
        await saveDelivery(order)
      } catch (error) {
        // Just this refusal can be answered by confirming another delivery. Other errors go on to
        // the caller.
        if ((error as { code?: string }).code !== 'DELIVERY_RECEIVED') throw error
        // Looks the order up when the dialog is confirmed, so that `nextDeliveryFields` counts
        // from its state at that moment.
        const retry = () => saveDelivery(findPurchaseOrder(client, id) ?? order)
        const options = { kind: 'dialog', name: 'another-van', submit: t('syncStatus.anotherVan') } as const
        client.showModal(t('rp.receive'), html`<p>${t('error.DELIVERY_RECEIVED')}</p>`, retry, options)
      }
    }
    const body = html`<div class="list-group">${rows}</div>${chargeFields()}${field('note', t('common.notes'), '', 'textarea', { full: true })}`
    client.showModal(t('rp.receive'), body, submit, {
      name: 'replenish-receive',
      wide: true,
      submit: t('rp.receiveSave'),
    })
  }

  function askCloseOrder(id: string | undefined): void {
    async function submit(form: HTMLFormElement): Promise<void> {
      const closeReason = formText(form, 'reason')
      // The error names the field it belongs to. A reason of 2 characters is refused, one of 3 is
      // accepted.
      if (closeReason.length < MIN_REASON_LENGTH) throw new FieldError('reason', t('rp.err.reason'))
      // Read again, since a delivery may have arrived while the reason was typed.
      const order = findPurchaseOrder(client, id)
      // The command carries the order's own fields, including its id, and not just the changes.
      // Those the engine sets have to go first, or it would refuse the command.
      const fields = Object.entries(order ?? {}).filter(([name]) => !ENGINE_FIELDS.includes(name))
      // The new status comes after the spread, so it replaces the one the order had.
      await client.command('document.save', { ...Object.fromEntries(fields), status: 'closed', closeReason })
      client.closeModal()
      resetPage()
      client.toast(t('rp.closed'))
    }
    // Checks before the dialog opens, so nobody types a reason for an order that can't be found.
    if (!findPurchaseOrder(client, id)) return
    const reason = field('reason', t('rp.closeReason'), '', 'text', { required: true, full: true })
    client.showModal(t('rp.closePo'), html`<p>${t('rp.closeHelp')}</p>${reason}`, submit, {
      kind: 'dialog',
      name: 'replenish-close',
      danger: true,
      submit: t('rp.closePo'),
    })
  }

  return { openReceiveSheet, askCloseOrder }
}
