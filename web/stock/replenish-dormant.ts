/*
 * Draws a store's goods without recent sales as a table with a total, and exports them as CSV. The
 * store and the period come from the view and are part of the report request, so a new period
 * leads to another report. Table, notice and export read it through one function, which returns
 * what is cached and starts loading if that is missing or old. The first draw can therefore be a
 * placeholder, until the client renders again.
 */
import { toCSV } from '../../shared/core/csv.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import type { DormantRow, DormantStock } from '../../shared/stock/dormant.ts'
import type { Client } from '../client/client.ts'
import type { FieldListener } from '../client/screen.ts'
import { formatDate, formatNumber, t } from '../i18n.ts'
import { download } from '../shell/files.ts'
import { columnTable } from '../ui/column-table.ts'
import { field } from '../ui/fields.ts'
import { html } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import type { Piece } from '../ui/live.ts'
import { empty, notice } from '../ui/states.ts'
import { renderReport, slotLabel } from './replenish-lines.ts'
import type { ReplenishReportsReader } from './replenish-reports.ts'
import type { ReplenishView } from './replenish-view.ts'

/** Tab for goods that don't sell here: what they are worth, and where they would sell. */

const PERIOD_DAYS = [30, 60, 90, 180]

interface DormantDeps {
  document: Document
  reports: ReplenishReportsReader
}

export function createDormantTab(
  client: Pick<Client, 'state' | 'money' | 'render'>,
  view: ReplenishView,
  { document, reports }: DormantDeps,
) {
  const currentReport = () => reports.getReport('dormant', { storeId: view.storeId, days: view.dormantDays })

  function bestStoreText({ bestStore: best }: DormantRow): string {
    if (!best) return '—'
    return `${nameOfStore(client.state, best.storeId)} (${formatNumber(best.sold)})`
  }

  function reportContent(report: DormantStock): Piece {
    // Returns before the total and the CSV button are made, so an empty report offers no export.
    if (!report.rows.length) return empty(t('rp.noDormant'), '', { icon: 'check' })
    const total = t('rp.dormantTotal', { count: report.rows.length, value: client.money(report.total) })
    const file = ghost(t('rp.csv'), 'rp-dormant-csv', { icon: 'download', small: true })
    const table = columnTable<DormantRow>({
      caption: t('rp.tab.dormant'),
      rows: report.rows,
      money: client.money,
      columns: [
        { label: t('common.item'), value: slotLabel, type: 'text' },
        { label: t('inventory.current'), value: (row) => row.quantity, type: 'number' },
        { label: t('rp.value'), value: (row) => row.value, type: 'money', main: true },
        {
          label: t('rp.lastSale'),
          value: ({ lastSale }) => (lastSale ? formatDate(lastSale) : t('rp.neverSold')),
          type: 'text',
          named: true,
        },
        { label: t('rp.bestStore'), value: bestStoreText, type: 'text', named: true },
      ],
    })
    // Without a history `stockFrom` is undefined and no notice appears. Example: a report made on
    // day 200 for 90 days reaches back to day 110. If stock records start on day 150, the notice
    // is shown; if they start on day 100, it isn't.
    const { stockFrom } = client.state.history ?? {}
    // Older sales of the other stores aren't on this device.
    const isPartial =
      currentReport().isLocal && stockFrom && Date.parse(stockFrom) > Date.parse(report.at) - report.days * DAY_MS
    const partialNotice = isPartial && notice(t('rp.bestStoreSince', { date: formatDate(stockFrom) }))
    return [html`<div class="restock-total"><b>${total}</b>${file}</div>`, partialNotice, table]
  }

  // The period field stays outside `renderReport`, so another period can be chosen while a report
  // loads or has failed.
  function content(): Piece {
    const options = PERIOD_DAYS.map((days) => ({ id: days, name: t('rp.daysOption', { days }) }))
    const period = field('rpDays', t('rp.dormantDays'), view.dormantDays, 'select', { options })
    return [html`<div class="form-grid">${period}</div>`, renderReport(currentReport(), reportContent)]
  }

  function exportCsv(): void {
    const { value } = currentReport()
    // Nothing is downloaded before the first result or after an error. During a reload the
    // previous value is still there and is exported.
    if (!value) return
    // These names are not translated, and their order must match the cells of each row below.
    const head = ['item', 'variant', 'quantity', 'unit_cost', 'value', 'last_sale', 'last_receipt']
    const rows = value.rows.map((row) => [
      ...[row.name, row.variantName, row.quantity, row.unitCost, row.value],
      ...[row.lastSale, row.lastReceipt],
    ])
    download(document, `dormant-${view.storeId}.csv`, toCSV([head, ...rows]), 'text/csv;charset=utf-8')
  }

  function choosePeriod(select: HTMLInputElement): void {
    // The number matters for the cache too: its key is JSON, where "90" and 90 differ.
    view.dormantDays = Number(select.value)
    client.render()
  }

  return {
    content,
    actions: { 'rp-dormant-csv': exportCsv },
    change: [{ in: 'page:replenish', on: '[name="rpDays"]', run: choosePeriod }] satisfies FieldListener[],
  }
}
