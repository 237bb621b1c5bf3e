import { sum } from '../../shared/core/money.ts'
import { searchText } from '../../shared/core/search-text.ts'
import { findById } from '../../shared/core/validate.ts'
import { stockValue } from '../../shared/stock/average-cost.ts'
import type { StockDocument } from '../../shared/stock/document-rows.ts'
import { paperName } from '../../shared/stock/purchase-orders.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { formatDate, t } from '../i18n.ts'
import { listEnd } from '../shell/list-end.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost, primary, segmented } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { empty, pageSearch, tag } from '../ui/states.ts'
import { type ListColumn, pageHeading, rowButton, table } from '../ui/tables.ts'
import { documentStatusName, documentTypeName, WRITTEN_TYPES } from './document-sheet.ts'
import { seesCosts, writtenStores } from './stock-access.ts'

/** Every paper of the stock room, and whom the goods come from. */

const PRICED: readonly string[] = ['purchase_order', 'purchase_receipt', 'purchase', 'reception']
const TABS = ['documents', 'suppliers'] as const

interface DocumentsDeps {
  supplierTable(): Markup
}

const WAITING: readonly string[] = ['draft', 'ordered', 'sent', 'partial', 'submitted']

/** What the goods of a paper cost, or what it asks to be paid; 0 where it names no price. */
function documentTotal(document: StockDocument): number {
  if (document.type === 'supplier_invoice' || document.type === 'supplier_payment') return document.amount
  if (document.type === 'purchase_receipt' && document.payable !== undefined) return document.payable
  if (!PRICED.includes(document.type)) return 0
  const lines = document.lines as ReadonlyArray<{ quantity: number; cost?: number | null }>
  return sum(lines, ({ quantity, cost }) => stockValue(quantity, cost ?? 0))
}

const isWritten = ({ type }: StockDocument): boolean => (WRITTEN_TYPES as readonly string[]).includes(type)

export function createDocumentsPage(
  client: Pick<Client, 'state' | 'actor' | 'page' | 'can' | 'canView' | 'money' | 'envelope'>,
  deps: DocumentsDeps,
) {
  /** Each opens where something can be done about it; what has no such place is only listed. */
  function opener(document: StockDocument): Markup | false {
    const { id, type, status } = document
    const open = (action: string, attrs = {}) => rowButton(t('common.open'), action, { id, attrs })
    if (type === 'purchase_receipt') return open('stock-receipt', { 'data-stock-card': 'receipt', 'data-doc': id })
    if (type === 'purchase_order') return status !== 'cancelled' && open('rp-open')
    return isWritten(document) && open('edit-document')
  }

  const supplierOf = ({ supplierId }: StockDocument) =>
    supplierId ? (findById(client.state.suppliers, supplierId)?.name ?? t('rp.noSupplier')) : ''

  function columns(): readonly ListColumn<StockDocument>[] {
    const total = (document: StockDocument) => {
      const worth = documentTotal(document)
      return worth ? client.money(worth) : '—'
    }
    return [
      {
        label: t('documents.document'),
        card: 'title',
        cell: (document) => html`<b>${paperName(document)}</b><small>${supplierOf(document) || document.note}</small>`,
      },
      { label: t('common.type'), cell: ({ type }) => documentTypeName(type) },
      { label: t('common.date'), cell: ({ createdAt }) => formatDate(createdAt) },
      ...(seesCosts(client) ? [{ label: t('common.total'), card: 'amount', cell: total } as const] : []),
      {
        label: t('common.status'),
        cell: ({ status }) => tag(documentStatusName(status), WAITING.includes(status) ? 'orange' : undefined),
      },
      { label: '', card: 'action', cell: opener },
    ]
  }

  /** By what the list shows, and by all that the paper holds. */
  const textOf = (document: Readonly<StockDocument>): string =>
    [documentTypeName(document.type), documentStatusName(document.status), supplierOf(document), searchText(document)]
      .join(' ')
      .toLowerCase()

  function documentList(): readonly (Markup | '')[] {
    const { state, page } = client
    const words = page.search.trim().toLowerCase()
    const found = state.documents
      .filter((document) => !words || textOf(document).includes(words))
      .sort((a, b) => (a.createdAt < b.createdAt ? 1 : -1))
    const shown = found.slice(0, page.listLimit)
    const none = words ? empty(t('list.noResults'), '') : empty(t('doc.none'), t('doc.noneHelp'))
    const list = found.length ? table(columns(), shown) : none
    return [list, listEnd(state, 'documents', found.length, shown.length)]
  }

  function renderDocuments(): Markup {
    const tab = TABS.find((id) => id === client.page.tab) ?? 'documents'
    const suppliers = tab === 'suppliers'
    const severalStores = writtenStores(client).length > 1
    const transfer = ghost(t('nav.directTransfer'), 'stock-transfer', { icon: 'transfer' })
    const add = suppliers
      ? client.can('catalog.write') && primary(t('documents.newSupplier'), 'new-entity', 'suppliers', { icon: 'plus' })
      : [
          primary(t('documents.document'), 'new-document', '', { icon: 'plus' }),
          ghost(t('rp.newPo'), 'new-purchase-order', { icon: 'delivery' }),
          severalStores && transfer,
        ]
    const labels = { documents: t('tab.documents'), suppliers: t('schema.suppliers') }
    return live(
      'main',
      { class: 'main office headed catalogue', 'data-page': `documents/${tab}` },
      pageHeading('', '', add),
      segmented({
        label: t('nav.documents'),
        action: 'tab',
        value: tab,
        options: TABS.map((id) => ({ id, label: labels[id] })),
      }),
      pageSearch(t('common.search')),
      suppliers ? deps.supplierTable() : documentList(),
    )
  }

  return { pages: { documents: renderDocuments } } satisfies Screen
}
