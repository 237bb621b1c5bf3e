/*
 * Renders the documents screen, with one tab for the document list and one for the suppliers table
 * that deps supplies. documentList filters the state's documents by the page's search text, sorts
 * them, cuts them at the page's list limit and hands them to a table built from columns. Opening a
 * document is left to action names on buttons, which differ by type: the sheet, the goods receipt
 * or the purchase order. Nothing is stored here; each render reads the client again.
 */
import { sum } from '../../shared/core/money.ts'
import { searchText } from '../../shared/core/search-text.ts'
import { findById } from '../../shared/core/validate.ts'
import { stockValue } from '../../shared/stock/average-cost.ts'
import type { StockDocument } from '../../shared/stock/document-rows.ts'
import { referenceOrShortId } from '../../shared/stock/purchase-orders.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { formatDate, t } from '../i18n.ts'
import { listEnd } from '../shell/list-end.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost, primary, segmented } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { empty, pageSearch, tag } from '../ui/states.ts'
import { type ListColumn, pageHeading, rowButton, table } from '../ui/tables.ts'
import { documentStatusName, documentTypeName, SHEET_TYPES } from './document-sheet.ts'
import { canSeeCosts, writableStores } from './stock-access.ts'

/** Page of all stock documents, and of the suppliers. */

const PRICED_TYPES: readonly string[] = ['purchase_order', 'purchase_receipt', 'purchase', 'reception']
const TABS = ['documents', 'suppliers'] as const

interface DocumentsDeps {
  supplierTable(): Markup
}

/**
 * These get an orange tag in the list; statuses such as applied, received or cancelled get no
 * colour.
 */
const OPEN_STATUSES: readonly string[] = ['draft', 'ordered', 'sent', 'partial', 'submitted']

/** Cost of a document's goods, or its amount to pay; 0 if it has no prices. */
function documentTotal(document: StockDocument): number {
  if (document.type === 'supplier_invoice' || document.type === 'supplier_payment') return document.amount
  // A receipt without payable goes on to the sum of its lines, since purchase_receipt is also a
  // priced type.
  if (document.type === 'purchase_receipt' && document.payable !== undefined) return document.payable
  if (!PRICED_TYPES.includes(document.type)) return 0
  // Reached only for priced types, which is what the cast relies on. A line without a cost is
  // valued at a cost of 0.
  const lines = document.lines as ReadonlyArray<{ quantity: number; cost?: number | null }>
  return sum(lines, ({ quantity, cost }) => stockValue(quantity, cost ?? 0))
}

const hasSheet = ({ type }: StockDocument): boolean => (SHEET_TYPES as readonly string[]).includes(type)

export function createDocumentsPage(
  client: Pick<Client, 'state' | 'actor' | 'page' | 'can' | 'money' | 'envelope'>,
  deps: DocumentsDeps,
) {
  /** Button that opens a document; false for cancelled orders, and for types without a sheet or page. */
  function openButton(document: StockDocument): Markup | false {
    const { id, type, status } = document
    const open = (action: string, attrs = {}) => rowButton(t('common.open'), action, { id, attrs })
    // The id is passed a second time as data-doc because the stock-receipt action reads it from
    // there.
    if (type === 'purchase_receipt') return open('stock-receipt', { 'data-stock-card': 'receipt', 'data-doc': id })
    if (type === 'purchase_order') return status !== 'cancelled' && open('rp-open')
    return hasSheet(document) && open('edit-document')
  }

  // Empty without a supplier, which makes the document column fall back to the note. An id that
  // isn't among the suppliers gives the noSupplier text instead.
  const supplierName = ({ supplierId }: StockDocument) =>
    supplierId ? (findById(client.state.suppliers, supplierId)?.name ?? t('rp.noSupplier')) : ''

  function columns(): readonly ListColumn<StockDocument>[] {
    const total = (document: StockDocument) => {
      // Zero is shown as a dash, whether the document has no prices or really adds up to nothing.
      const amount = documentTotal(document)
      return amount ? client.money(amount) : '—'
    }
    return [
      {
        label: t('documents.document'),
        card: 'title',
        cell: (document) =>
          html`<b>${referenceOrShortId(document)}</b><small>${supplierName(document) || document.note}</small>`,
      },
      { label: t('common.type'), cell: ({ type }) => documentTypeName(type) },
      { label: t('common.date'), cell: ({ createdAt }) => formatDate(createdAt) },
      ...(canSeeCosts(client) ? [{ label: t('common.total'), card: 'amount', cell: total } as const] : []),
      {
        label: t('common.status'),
        cell: ({ status }) => tag(documentStatusName(status), OPEN_STATUSES.includes(status) ? 'orange' : undefined),
      },
      { label: '', card: 'action', cell: openButton },
    ]
  }

  /** Includes what the list shows, and all fields of the document. */
  const searchableText = (document: Readonly<StockDocument>): string =>
    [documentTypeName(document.type), documentStatusName(document.status), supplierName(document), searchText(document)]
      .join(' ')
      .toLowerCase()

  function documentList(): readonly (Markup | '')[] {
    const { state, page } = client
    const query = page.search.trim().toLowerCase()
    // filter returns a new array, so sorting it leaves the order of state.documents alone. The
    // newest come first, and an empty search keeps them all.
    const matches = state.documents
      .filter((document) => !query || searchableText(document).includes(query))
      .sort((a, b) => (a.createdAt < b.createdAt ? 1 : -1))
    // Cut after filtering and sorting, so the limit applies to matches: with a limit of 50 and 120
    // matches, the newest 50 are shown and listEnd is given both 120 and 50.
    const visible = matches.slice(0, page.listLimit)
    const emptyList = query ? empty(t('list.noResults'), '') : empty(t('doc.none'), t('doc.noneHelp'))
    const list = matches.length ? table(columns(), visible) : emptyList
    return [list, listEnd(state, 'documents', matches.length, visible.length)]
  }

  function renderDocuments(): Markup {
    // A tab name that isn't in TABS falls back to documents.
    const tab = TABS.find((id) => id === client.page.tab) ?? 'documents'
    const isSuppliersTab = tab === 'suppliers'
    // The transfer button is offered only to members who can write to more than one shop.
    const hasSeveralStores = writableStores(client).length > 1
    const transfer = ghost(t('nav.directTransfer'), 'stock-transfer', { icon: 'transfer' })
    const add = isSuppliersTab
      ? client.can('catalog.write') && primary(t('documents.newSupplier'), 'new-entity', 'suppliers', { icon: 'plus' })
      : [
          primary(t('documents.document'), 'new-document', '', { icon: 'plus' }),
          ghost(t('rp.newPo'), 'new-purchase-order', { icon: 'delivery' }),
          hasSeveralStores && transfer,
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
      isSuppliersTab ? deps.supplierTable() : documentList(),
    )
  }

  return { pages: { documents: renderDocuments } } satisfies Screen
}
