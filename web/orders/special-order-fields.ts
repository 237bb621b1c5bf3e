import { rowById } from '../../shared/core/row-index.ts'
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import type { OrderLineInput } from '../../shared/orders/changes-since.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import { documentsFor, type LinkedDocument } from '../../shared/orders/special-lines.ts'
import type { State } from '../../shared/state/model.ts'
import { availableStock } from '../../shared/stock/ledger.ts'
import { DAY_MONTH, formatDate, formatNumber, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'

/**
 * Fields of a special order: the quantity that a supplier or another shop delivers, and the document that orders it.
 */

type SpecialOrder = Pick<Engagement, 'storeId' | 'lines'>

/**
 * The quantities that aren't in stock. All quantities if nothing seems to be missing, as in a shop that doesn't count
 * its stock.
 */
function proposedQuantities(state: State, lines: readonly OrderLineInput[], storeId: string): number[] {
  const missing = lines.map(({ itemId = '', variantId, quantity = 0 }) => {
    if (rowById(state.items, itemId)?.trackStock === false) return 0
    return Math.max(0, roundQuantity(quantity - Math.max(0, availableStock(state, itemId, storeId, variantId))))
  })
  return missing.some(Boolean) ? missing : lines.map(({ quantity = 0 }) => quantity)
}

/** The supplier or the other shop, and the day of the request. */
function documentName(state: State, { id, type }: LinkedDocument): string {
  if (type === 'transfer_request') {
    const { sourceStoreName, createdAt } = findById(state.staffTransfers, id) ?? {}
    return `${sourceStoreName} · ${formatDate(createdAt, DAY_MONTH)}`
  }
  const { supplierId, createdAt } = rowById(state.documents, id) ?? {}
  return `${findById(state.suppliers, supplierId)?.name ?? t('docType.purchase')} · ${formatDate(createdAt, DAY_MONTH)}`
}

export function specialOrderFields(
  state: State,
  { storeId, lines: stored }: SpecialOrder,
  lines: readonly OrderLineInput[],
): Markup {
  const proposed = proposedQuantities(state, lines, storeId)
  const rows = lines.map((line, index) => {
    const storedLine = stored.find(({ id }) => id === line.id)
    const { itemId = '', variantId, quantity } = line
    const item = rowById(state.items, itemId)
    const name = [item?.name, findById(item?.variants, variantId)?.name].filter(Boolean).join(' ')
    const documents = documentsFor(state, { itemId, variantId }, storeId)
    const linkedId = storedLine ? storedLine.documentId : documents[0]?.id
    const isListed = !linkedId || documents.some(({ id }) => id === linkedId)
    const options = [
      { id: '', name: t('orders.in.not_ordered') },
      ...(isListed ? [] : [{ id: linkedId, name: t('orders.in.ordered') }]),
      ...documents.map((document) => ({ id: document.id, name: documentName(state, document) })),
    ]
    const toOrder = storedLine ? (storedLine.toOrder ?? 0) : proposed[index]
    const bounds = { min: storedLine?.received ?? 0, max: quantity, step: item?.soldByWeight ? 0.001 : 1 }
    return html`<li><b>${formatNumber(quantity)} × ${name}</b>${field(`toOrder${index}`, t('orders.in.quantity'), toOrder, 'number', bounds)}${field(`paper${index}`, t('orders.in.with'), linkedId, 'select', { options })}</li>`
  })
  return html`<section class="ordered-in"><h3>${t('orders.in.title')}</h3><ul>${rows}</ul></section>`
}

/** Returns the lines with the values of their fields. */
export function readSpecialOrderFields(form: HTMLFormElement, lines: readonly OrderLineInput[]): OrderLineInput[] {
  return lines.map((line, index) => {
    const toOrder = Number(formText(form, `toOrder${index}`))
    // A new line leaves the member out; null removes it from a stored line.
    if (!toOrder) return line.id === undefined ? line : { ...line, toOrder: null }
    return { ...line, toOrder, documentId: formText(form, `paper${index}`) || null }
  })
}
