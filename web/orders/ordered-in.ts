/*
 * Renders, for each line of an order, how much has to be ordered in and with which document, and
 * reads the answers back into the lines. Fields are named by the position of their line, toOrder0
 * and paper0 for the first, so orderedInFields and readOrderedIn must get the same lines in the
 * same order. Lines already stored show what was saved, while new ones get a proposal from the
 * stock.
 */
import { rowById } from '../../shared/core/row-index.ts'
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import type { SentLine } from '../../shared/orders/changes-since.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import { documentsFor, type LinkedDocument } from '../../shared/orders/special-lines.ts'
import type { State } from '../../shared/state/model.ts'
import { availableStock } from '../../shared/stock/ledger.ts'
import { formatDate, formatNumber, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'

/** What of a special order a supplier or another shop brings, and with which of their deliveries. */

type Ordered = Pick<Engagement, 'storeId' | 'lines'>

/** Of each line what isn't here; all of them, where nobody counts. */
function lacking(state: State, lines: readonly SentLine[], storeId: string): number[] {
  // Negative stock counts as none: of 5 wanted, 2 in stock lacks 3, and -4 in stock lacks 5, not
  // 9. Items with tracking switched off lack nothing at this step.
  const missing = lines.map(({ itemId = '', variantId, quantity = 0 }) => {
    if (rowById(state.items, itemId)?.trackStock === false) return 0
    return Math.max(0, roundQuantity(quantity - Math.max(0, availableStock(state, itemId, storeId, variantId))))
  })
  // If each line came out as 0, whether untracked or covered by stock, the full quantities are
  // returned instead.
  return missing.some(Boolean) ? missing : lines.map(({ quantity = 0 }) => quantity)
}

const DAY: Intl.DateTimeFormatOptions = { day: 'numeric', month: 'short' }

/** From whom it comes, and since when it is asked for. */
function nameOf(state: State, { id, type }: LinkedDocument): string {
  // Requests between shops are looked up in the staff transfers, other types in the documents.
  // Without a known supplier, the general word for a purchase stands in for the name.
  if (type === 'transfer_request') {
    const { sourceStoreName, createdAt } = findById(state.staffTransfers, id) ?? {}
    return `${sourceStoreName} · ${formatDate(createdAt, DAY)}`
  }
  const { supplierId, createdAt } = rowById(state.documents, id) ?? {}
  return `${findById(state.suppliers, supplierId)?.name ?? t('docType.purchase')} · ${formatDate(createdAt, DAY)}`
}

export function orderedInFields(state: State, { storeId, lines: stored }: Ordered, lines: readonly SentLine[]): Markup {
  const missing = lacking(state, lines, storeId)
  const rows = lines.map((line, at) => {
    const known = stored.find(({ id }) => id === line.id)
    const { itemId = '', variantId, quantity } = line
    const item = rowById(state.items, itemId)
    const name = [item?.name, findById(item?.variants, variantId)?.name].filter(Boolean).join(' ')
    const papers = documentsFor(state, { itemId, variantId }, storeId)
    // A stored line keeps its own link, even if it has none; a new line gets the first paper on
    // offer.
    const linked = known ? known.documentId : papers[0]?.id
    // A linked document that is no longer among the papers gets an option of its own. Without it
    // the select couldn't show the link, and saving would lose it.
    const isListed = !linked || papers.some(({ id }) => id === linked)
    const options = [
      { id: '', name: t('orders.in.not_ordered') },
      ...(isListed ? [] : [{ id: linked, name: t('orders.in.ordered') }]),
      ...papers.map((paper) => ({ id: paper.id, name: nameOf(state, paper) })),
    ]
    const toOrder = known ? (known.toOrder ?? 0) : missing[at]
    // The quantity can't go below what has already been received or above what the line orders.
    const bounds = { min: known?.received ?? 0, max: quantity, step: item?.soldByWeight ? 0.001 : 1 }
    return html`<li><b>${formatNumber(quantity)} × ${name}</b>${field(`toOrder${at}`, t('orders.in.quantity'), toOrder, 'number', bounds)}${field(`paper${at}`, t('orders.in.with'), linked, 'select', { options })}</li>`
  })
  return html`<section class="ordered-in"><h3>${t('orders.in.title')}</h3><ul>${rows}</ul></section>`
}

/** The lines with what was said of them. */
export function readOrderedIn(form: HTMLFormElement, lines: readonly SentLine[]): SentLine[] {
  return lines.map((line, at) => {
    // An empty field and 0 read alike. A line with an id then carries an explicit null, so that it
    // differs from a line that says nothing.
    const toOrder = Number(formText(form, `toOrder${at}`))
    // A line that never was ordered in says nothing of it.
    if (!toOrder) return line.id === undefined ? line : { ...line, toOrder: null }
    return { ...line, toOrder, documentId: formText(form, `paper${at}`) || null }
  })
}
