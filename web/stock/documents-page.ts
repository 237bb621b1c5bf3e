import { searchText } from '../../shared/core/search-text.ts'
import { findById } from '../../shared/core/validate.ts'
import type { StockDocument } from '../../shared/stock/document-rows.ts'
import type { Client } from '../app/client.ts'
import type { Screen } from '../app/screen.ts'
import { formatDate, t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost, primary, segmented, textButton } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { pageSearch, showMore, tag } from '../ui/states.ts'
import { pageHeading, table } from '../ui/tables.ts'
import { documentStatusName, documentTypeName, WRITTEN_TYPES } from './document-sheet.ts'
import { paperName } from './stock-words.ts'

/** Every paper of the stock room, and whom the goods come from. */

const TABS = ['documents', 'suppliers'] as const

export interface DocumentsDeps {
  supplierTable(): Markup
}

const isWritten = ({ type }: StockDocument): boolean => (WRITTEN_TYPES as readonly string[]).includes(type)

export function createDocumentsPage(client: Pick<Client, 'state' | 'page' | 'can' | 'canView'>, deps: DocumentsDeps) {
  /** Each opens where something can be done about it; what has no such place is only listed. */
  function opener(document: StockDocument): Markup | false {
    const { id, type, status } = document
    const open = (action: string, attrs = {}) => textButton(t('common.open'), action, { id, small: true, attrs })
    if (type === 'purchase_receipt') return open('stock-receipt', { 'data-stock-card': 'receipt', 'data-doc': id })
    if (type === 'purchase_order') return status !== 'cancelled' && open('rp-open')
    return isWritten(document) && open('edit-document')
  }

  function row(document: StockDocument): Markup {
    const { type, status, supplierId, note, createdAt } = document
    const under = supplierId ? (findById(client.state.suppliers, supplierId)?.name ?? supplierId) : note
    const state = tag(documentStatusName(status), status === 'draft' ? 'orange' : undefined)
    return html`<tr><td><b>${paperName(document)}</b><small>${under}</small></td><td>${documentTypeName(type)}</td><td>${formatDate(createdAt)}</td><td>${state}</td><td>${opener(document)}</td></tr>`
  }

  function documentList(): readonly (Markup | '')[] {
    const { state, page } = client
    const words = page.search.trim().toLowerCase()
    const found = state.documents
      .filter((document) => !words || searchText(document).includes(words))
      .sort((one, other) => (one.createdAt < other.createdAt ? 1 : -1))
    const shown = found.slice(0, page.listLimit)
    const headers = [t('documents.document'), t('common.type'), t('common.date'), t('common.status'), '']
    return [
      table(
        headers,
        shown.map((document) => () => row(document)),
      ),
      showMore(found.length, shown.length),
    ]
  }

  function renderDocuments(): Markup {
    const tab = TABS.find((id) => id === client.page.tab) ?? 'documents'
    const suppliers = tab === 'suppliers'
    const severalStores = client.state.stores.length > 1
    const transfer = ghost(t('nav.directTransfer'), 'stock-transfer', { icon: 'transfer' })
    const add = suppliers
      ? client.can('catalog.write') && primary(t('documents.newSupplier'), 'new-entity', 'suppliers', { icon: 'plus' })
      : [primary(t('documents.document'), 'new-document', '', { icon: 'plus' }), severalStores && transfer]
    const labels = { documents: t('tab.documents'), suppliers: t('schema.suppliers') }
    return live(
      'main',
      { class: 'main office catalogue', 'data-page': `documents/${tab}` },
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
