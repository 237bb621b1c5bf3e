/*
 * Proposes goods to move from a source store to the shown shop, lets the quantities be changed,
 * and sends them as a transfer request. Source and method are worked out on each call from the
 * view and the store's settings, and both are parameters of the report. Drawing, heading and
 * sending thus read the same cached proposal. Typed quantities are kept in the view by line, so
 * they are cleared when source or method changes, and the page is reset after sending.
 */
import { findById, isActive } from '../../shared/core/validate.ts'
import { REPLENISH_METHODS } from '../../shared/schemas/stores.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import type { RefillLine, RefillProposal } from '../../shared/stock/refill.ts'
import { REPLENISH_DEFAULTS } from '../../shared/stock/replenish.ts'
import type { Client } from '../client/client.ts'
import { managedStores } from '../client/managed-stores.ts'
import type { FieldListener } from '../client/screen.ts'
import { DAY_MONTH_YEAR, formatDate, formatNumber, type TextKey, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { type Buttons, listRow, primary } from '../ui/kit.ts'
import type { Piece } from '../ui/live.ts'
import { empty, notice } from '../ui/states.ts'
import { createProposedLines, linesCard, renderReport, slotKey, slotLabel } from './replenish-lines.ts'
import type { ReplenishReportsReader, ReportResult } from './replenish-reports.ts'
import type { ReplenishView } from './replenish-view.ts'

/** Tab for requesting goods from the store that supplies a shop. */

const MAX_BASIS_LENGTH = 120
/** Quantities are sums of thousandths, with floating-point errors. */
const TOLERANCE = 1e-9

interface RefillDeps {
  reports: ReplenishReportsReader
  /** Typed quantities belong to the lines that were shown. */
  clearTyped(): void
  /** Called after a command, which has used the typed quantities. */
  resetPage(): void
}

export function createRefillTab(
  client: Pick<Client, 'state' | 'actor' | 'command' | 'uid' | 'toast' | 'render'>,
  view: ReplenishView,
  { reports, clearTyped, resetPage }: RefillDeps,
) {
  const storeName = (storeId: string) => nameOfStore(client.state, storeId)
  const currentStore = () => findById(client.state.stores, view.storeId)
  /** Managers send goods from their own shops to others, and ask for goods from any. */
  function sourceStores() {
    const ownStores = managedStores(client)
    const stores = findById(ownStores, view.storeId) ? client.state.stores.filter(isActive) : ownStores
    // A shop can't be its own source.
    return stores.filter(({ id }) => id !== view.storeId)
  }
  // Looks up the choice in the view, or else the store's `replenishFrom`, among the permitted
  // sources only. If that finds nothing, a single permitted store is taken; with two or more the
  // result is an empty string, which the callers treat as no source.
  function currentSourceId(): string {
    const stores = sourceStores()
    const chosen = findById(stores, view.sourceId || currentStore()?.replenishFrom)
    return (chosen ?? (stores.length === 1 ? stores[0] : undefined))?.id ?? ''
  }
  // `||` also passes over an empty string, so a blank choice falls back to the store's method and
  // then to the default.
  const currentMethod = () => view.method || currentStore()?.replenishMethod || REPLENISH_DEFAULTS.method
  // The prefix starts the id of each quantity box, such as `r:beans|_` for an item without a
  // variant, and typed texts are found by that id.
  const proposedLines = createProposedLines(client, view, 'r')

  const proposal = (): ReportResult<RefillProposal> =>
    reports.getReport('replenish', { storeId: view.storeId, sourceId: currentSourceId(), method: currentMethod() })

  /** Transfers need a variant if the item has any. */
  const hasRequiredVariant = ({ itemId, variantId }: RefillLine) =>
    variantId !== null || !findById(client.state.items, itemId)?.variants?.length

  // Heading, list and request all use this filter, so a line that isn't shown isn't sent. Without
  // a report it gives an empty list.
  const sendableLines = (report: RefillProposal | undefined) => report?.lines.filter(hasRequiredVariant) ?? []

  function choices(): Markup {
    const method = currentMethod()
    // The entry with the empty id is the selected one while no source is settled.
    const options = [{ id: '', name: t('rp.chooseSource') }, ...sourceStores()]
    return html`<div class="form-grid">${field('rpSource', t('rp.source'), currentSourceId(), 'select', { options })}${field(
      'rpMethod',
      t('rp.method'),
      method,
      'select',
      {
        options: REPLENISH_METHODS.map((id) => ({ id, name: t(`rp.method.${id}`) })),
        help: t(`rp.method.${method}.help` as TextKey),
      },
    )}</div>`
  }

  function line(row: RefillLine): Markup {
    const [stock, incoming, source, need] = [row.stock, row.incoming, row.sourceStock, row.need].map((value) =>
      formatNumber(value),
    )
    // The source's stock becomes the `max` of the box. `requestTransfer` compares the quantities
    // with it again before sending.
    return proposedLines.line(row, t('rp.lineHelp', { stock, incoming, source, need }), row.sourceStock)
  }

  /** Counts only those lines that the tab for orders lists too: of the others, the shop has enough. */
  function countMissing({ toOrder }: RefillProposal): number {
    // Returning here avoids loading the second report when there is nothing to count.
    if (!toOrder.length) return 0
    // While that report is loading, both lists are empty and the count is 0. The link appears with
    // the render that follows the loading.
    const { suppliers = [], insufficient = [] } = reports.getReport('to-order', { storeId: view.storeId }).value ?? {}
    const suggestedKeys = new Set([...suppliers.flatMap(({ lines }) => lines), ...insufficient].map(slotKey))
    return toOrder.filter((row) => suggestedKeys.has(slotKey(row))).length
  }

  function toOrderLink(count: number): Piece {
    return html`<div class="list-group">${listRow({
      title: t('rp.toOrderLeft', { count }),
      subtitle: t('rp.toOrderLeftHelp'),
      leading: uiIcon('delivery'),
      action: 'rp-tab',
      id: 'toorder',
    })}</div>`
  }

  function renderProposal(report: RefillProposal): Piece {
    const lines = sendableLines(report)
    const skipped = report.lines.length - lines.length
    const missing = countMissing(report)
    const basis = report.method === 'max' ? 'rp.basis.max' : 'rp.basis.sales'
    return [
      lines.length > 0
        ? linesCard({
            title: t('rp.proposal', { source: storeName(report.sourceId) }),
            help: t(basis, { since: formatDate(report.since, DAY_MONTH_YEAR) }),
            lines: lines.map(line),
          })
        : !missing && empty(t('rp.nothing'), '', { icon: 'check' }),
      skipped > 0 && notice(t('rp.skipped', { count: skipped })),
      missing > 0 && toOrderLink(missing),
    ]
  }

  const content = (): Piece => [
    choices(),
    currentSourceId() ? renderReport(proposal(), renderProposal) : notice(t('rp.noSource'), 'warn'),
  ]

  // The button needs a source and at least one line that can be sent, so it is absent during the
  // first loading.
  const heading = (): Buttons =>
    currentSourceId() && sendableLines(proposal().value).length > 0 && primary(t('rp.send'), 'rp-send')

  async function requestTransfer(): Promise<void> {
    const { value } = proposal()
    // Throws if no line has a quantity above 0, which includes the case that no report is there
    // yet.
    const lines = proposedLines.requestedLines(sendableLines(value))
    // Example: a stock of 0.7 + 0.1 is stored as 0.7999999999999999. Without the tolerance, a
    // request for 0.8 would be refused.
    const excessLine = lines.find(({ quantity, sourceStock }) => quantity > sourceStock + TOLERANCE)
    if (excessLine) {
      throw new Error(
        t('rp.err.aboveSource', { name: slotLabel(excessLine), max: formatNumber(excessLine.sourceStock) }),
      )
    }
    // If the command fails, the lines below don't run, so the typed quantities are kept for
    // another try.
    await client.command('staff.transfer.request', {
      id: client.uid(),
      storeId: view.storeId,
      sourceStoreId: currentSourceId(),
      lines: lines.map(({ itemId, variantId, quantity }) => ({
        itemId,
        ...(variantId !== null && { variantId }),
        quantity,
      })),
      origin: 'replenish',
      basis: (value?.basis ?? currentMethod()).slice(0, MAX_BASIS_LENGTH),
    })
    resetPage()
    client.toast(t('rp.sent', { count: lines.length }))
  }

  const updateChoice = (key: 'sourceId' | 'method') => (select: HTMLInputElement) => {
    view[key] = select.value
    // Must come before the render, or quantities typed for the old proposal could fill the boxes
    // of the new one.
    clearTyped()
    client.render()
  }

  return {
    content,
    heading,
    actions: { 'rp-send': requestTransfer },
    change: [
      { in: 'page:replenish', on: '[name="rpSource"]', run: updateChoice('sourceId') },
      { in: 'page:replenish', on: '[name="rpMethod"]', run: updateChoice('method') },
    ] satisfies FieldListener[],
  }
}
