/*
 * Shows what to order from one supplier at a time and turns it into a purchase order. The report
 * for the view's store holds a suggestion for each supplier, and `selectedSuggestion` picks the
 * one that the card, the heading button and the new order all use. `proposedLines` draws the lines
 * and later returns the ones to order. The order is saved when the dialog is submitted, not when
 * it opens.
 */
import { sum } from '../../shared/core/money.ts'
import { stockValue } from '../../shared/stock/average-cost.ts'
import type {
  InsufficientRow,
  OrderSuggestions,
  SuggestedLine,
  SupplierSuggestion,
} from '../../shared/stock/order-suggestions.ts'
import type { Client } from '../client/client.ts'
import { formatNumber, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { type Buttons, chips, listGroup, listRow, primary, summaryRow } from '../ui/kit.ts'
import type { Piece } from '../ui/live.ts'
import { empty, notice } from '../ui/states.ts'
import { createProposedLines, linesCard, renderReport, slotLabel } from './replenish-lines.ts'
import type { ReplenishReportsReader } from './replenish-reports.ts'
import type { ReplenishView } from './replenish-view.ts'
import { nextOrderNumber } from './stock-words.ts'

/** Tab for suggested purchase orders, by supplier. */

const MAX_INSUFFICIENT_ROWS = 20

interface SuggestionsDeps {
  reports: ReplenishReportsReader
  /** Opens the new order. */
  showOrder(id: string): void
}

export function createSuggestionsTab(
  client: Pick<Client, 'state' | 'command' | 'uid' | 'toast' | 'money' | 'showModal' | 'closeModal'>,
  view: ReplenishView,
  { reports, showOrder }: SuggestionsDeps,
) {
  const currentReport = () => reports.getReport('to-order', { storeId: view.storeId })
  const proposedLines = createProposedLines(client, view, 'o')

  /** The suggestion for the selected supplier, or the first one if there is none for them. */
  function selectedSuggestion(): SupplierSuggestion | undefined {
    // While the report has no value, the list is empty and the result is undefined, so the heading
    // has no button and `makePo` returns early.
    const suppliers = currentReport().value?.suppliers ?? []
    // Goods without a supplier match the empty string. Null in the view matches nothing, so the
    // first suggestion is taken.
    return suppliers.find(({ supplierId }) => (supplierId ?? '') === view.supplierId) ?? suppliers[0]
  }

  const supplierLabel = ({ supplierId, supplierName }: SupplierSuggestion) =>
    supplierName || supplierId || t('rp.noSupplier')

  function line(row: SuggestedLine): Markup {
    const [stock, incoming, target, pack] = [row.stock, row.incoming, row.target, row.pack].map((value) =>
      formatNumber(value),
    )
    const cost = client.money(row.unitCost)
    return proposedLines.line(row, t('rp.orderLineHelp', { stock, incoming, target, pack, cost }))
  }

  function supplierCard(suggestion: SupplierSuggestion): Piece {
    const { supplierId, leadTimeDays, orderNote, lines, total } = suggestion
    // Empty parts are filtered out before joining, so a supplier without a note gets no trailing
    // separator.
    const help = [
      supplierId ? t('rp.leadTime', { days: leadTimeDays }) : '',
      orderNote && `${t('rp.orderNote')}${t('common.colon')}${orderNote}`,
    ]
    return [
      !supplierId && notice(t('rp.noSupplierHelp'), 'warn'),
      linesCard({
        title: supplierLabel(suggestion),
        help: help.filter(Boolean).join(' · '),
        lines: lines.map(line),
        foot: summaryRow(t('common.total'), client.money(total), 'total'),
      }),
    ]
  }

  function insufficientCard(rows: readonly InsufficientRow[]): Piece {
    const lines = rows.slice(0, MAX_INSUFFICIENT_ROWS).map((row) =>
      listRow({
        title: slotLabel(row),
        subtitle: t('rp.insufficientRow', { sold: formatNumber(row.sold), days: row.usableDays }),
      }),
    )
    // Without rows this gives false instead of a card with only a title.
    return lines.length > 0 && linesCard({ title: t('rp.insufficient'), help: t('rp.insufficientHelp'), lines })
  }

  function renderSuggestions(report: OrderSuggestions): Piece {
    const suggestion = selectedSuggestion()
    if (!suggestion)
      return [empty(t('rp.nothingToOrder'), '', { icon: 'check' }), insufficientCard(report.insufficient)]
    // The marked chip comes from the suggestion that was found, not from `view.supplierId`, so it
    // agrees with the card below even if the first supplier was taken as a fallback.
    const suppliers = chips({
      label: t('rp.suppliers'),
      action: 'rp-supplier',
      value: suggestion.supplierId ?? '',
      options: report.suppliers.map((supplier) => ({
        id: supplier.supplierId ?? '',
        label: `${supplierLabel(supplier)} · ${supplier.lines.length}`,
      })),
    })
    return [suppliers, supplierCard(suggestion), insufficientCard(report.insufficient)]
  }

  const content = (): Piece => renderReport(currentReport(), renderSuggestions)

  // Goods without a supplier get no button, since an order needs a `supplierId`; `makePo` checks
  // the same.
  const heading = (): Buttons => selectedSuggestion()?.supplierId && primary(t('rp.makePo'), 'rp-make-po')

  /** Opens a dialog that creates the purchase order. */
  function makePo(): void {
    const suggestion = selectedSuggestion()
    const supplierId = suggestion?.supplierId
    if (!suggestion || !supplierId) return
    // The lines and the store are read once, when the dialog opens. The summary and the saved
    // order therefore rest on the same lines.
    const lines = proposedLines.requestedLines(suggestion.lines)
    const { storeId } = view
    // Added up from the lines to be ordered, because the suggestion's `total` goes with its own
    // lines.
    const total = sum(lines, ({ quantity, unitCost }) => stockValue(quantity, unitCost))

    const submit = async (form: HTMLFormElement): Promise<void> => {
      const reference = formText(form, 'reference')
      // The id is made here, since `showOrder` needs it after the command.
      const id = client.uid()
      // A unit cost is rounded to a whole number, so 1250.6 is sent as 1251. A cost of 0 is left
      // out of the line.
      await client.command('document.save', {
        id,
        type: 'purchase_order',
        status: 'ordered',
        storeId,
        supplierId,
        ...(reference && { reference }),
        lines: lines.map(({ itemId, variantId, quantity, unitCost }) => ({
          itemId,
          ...(variantId !== null && { variantId }),
          quantity,
          ...(unitCost > 0 && { cost: Math.round(unitCost) }),
        })),
      })
      // These steps wait for the command, so a rejected one leaves the dialog open. The page's
      // `showOrder` also clears the typed quantities.
      client.closeModal()
      showOrder(id)
      client.toast(t('rp.poCreated'))
    }
    const summary = t('rp.poSummary', { count: lines.length, total: client.money(total) })
    client.showModal(
      t('rp.makePo'),
      html`${listGroup(listRow({ title: supplierLabel(suggestion), subtitle: summary }))}${field('reference', t('doc.reference'), nextOrderNumber(client.state))}`,
      submit,
      { kind: 'dialog', name: 'replenish-po', submit: t('rp.makePo') },
    )
  }

  return { content, heading, actions: { 'rp-make-po': makePo } }
}
