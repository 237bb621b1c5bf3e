import { findById } from '../../shared/core/validate.ts'
import { sizesToCount } from '../../shared/stock/counts.ts'
import type { SimpleType, StockDocument } from '../../shared/stock/document-rows.ts'
import { type DocumentSaving, documentKeys, isFinal } from '../../shared/stock/documents.ts'
import type { Client, SubmitHandler } from '../app/client.ts'
import { t, tIf } from '../i18n.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { formChoice, formText } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { ghost } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import type { DocumentLines, LineDraft } from './document-lines.ts'
import { writtenStores } from './stock-access.ts'

/** A count, a delivery, a shipment: written down first, and applied to the stock once. */

/** Orders, invoices and receipts have sheets of their own. */
export const WRITTEN_TYPES = [
  'inventory_count',
  'reception',
  'transfer_request',
  'transfer_shipment',
  'stock_op',
  'purchase',
] as const satisfies readonly (SimpleType | 'transfer_shipment')[]

const STATUSES = ['draft', 'ordered', 'sent', 'received', 'applied', 'cancelled'] as const

export function documentTypeName(type: string): string {
  if (type === 'purchase_receipt') return t('stockcard.receipt')
  return type === 'purchase_order' ? t('rp.poTitle') : (tIf(`docType.${type}`) ?? type)
}

export const documentStatusName = (status: string): string =>
  tIf(`docStatus.${status}`) ?? tIf(`rp.status.${status}`) ?? tIf(`common.${status}`) ?? status

type SheetClient = Pick<
  Client,
  'state' | 'actor' | 'page' | 'command' | 'render' | 'showModal' | 'closeModal' | 'toast' | 'uid' | 'mediaSrc'
>

export interface DocumentSheetDeps {
  lines: Pick<DocumentLines, 'lineList' | 'readLines' | 'scanDocument'>
  pickPhoto(name: string): unknown
}

/** What a command may say again of a stored document; the rest the rules keep themselves. */
const ownFields = (document: StockDocument | undefined): DocumentSaving =>
  Object.fromEntries(Object.entries(document ?? {}).filter(([name]) => documentKeys.includes(name)))

export function createDocumentSheet(client: SheetClient, { lines, pickPhoto }: DocumentSheetDeps) {
  function details(document: StockDocument | undefined, type: string): Markup {
    const { state, page } = client
    const choice = ({ id, name }: { id: string; name: string }) => ({ id, name })
    const named = (ids: readonly string[], name: (id: string) => string) => ids.map((id) => ({ id, name: name(id) }))
    const stores = state.stores.map(choice)
    const storeId = document?.storeId ?? page.activeStore
    const own = writtenStores(client)
    // A paper that came from another shop goes on naming it.
    const homes = findById(own, storeId) ? own : stores.filter(({ id }) => id === storeId || findById(own, id))
    const status = document?.status ?? 'draft'
    const toStoreId = document && 'toStoreId' in document ? document.toStoreId : ''
    return fieldGroup(t('doc.section.details'), [
      field('reference', t('doc.reference'), document?.reference, 'text', { attrs: { maxlength: 120 } }),
      field('type', t('doc.type'), type, 'select', { options: named(WRITTEN_TYPES, documentTypeName) }),
      field('supplierId', t('common.supplier'), document?.supplierId, 'select', {
        options: [{ id: '', name: t('common.none') }, ...state.suppliers.map(choice)],
      }),
      field('status', t('common.status'), status, 'select', {
        options: named([...new Set([...STATUSES, status])], documentStatusName),
      }),
      field('storeId', t('common.store'), storeId, 'select', { options: homes }),
      field('toStoreId', t('doc.toStore'), toStoreId, 'select', {
        options: [{ id: '', name: t('common.notApplicable') }, ...stores],
      }),
      field('note', t('common.notes'), document?.note, 'textarea', { full: true }),
    ])
  }

  function proof(photo: string | null | undefined): Markup {
    const shown = html`<img class="document-photo" data-photo-preview="photo" alt="${t('doc.photo')}" ${photo ? html`src="${client.mediaSrc(photo)}"` : html`hidden`}>`
    const link = html`<details class="fold"><summary>${t('item.photoUrl')}${uiIcon('expand')}</summary>${field('photo', t('doc.photo'), photo)}</details>`
    const add = ghost(t('doc.addProof'), 'document-photo', { icon: 'camera' })
    return fieldGroup(t('doc.photo'), html`${shown}${add}${link}`)
  }

  function open(document: StockDocument | undefined, type: string): void {
    const stored = (document && 'lines' in document ? document.lines : []) as readonly LineDraft[]
    const received = document && ['reception', 'purchase'].includes(document.type) && stored.length > 0
    const labels = received && ghost(t('labels.printReceived'), 'labels-document', { id: document.id, icon: 'barcode' })
    const applied = document !== undefined && ['applied', 'received'].includes(document.status)

    /** Left empty it takes away what was stored. */
    const given = (name: 'supplierId' | 'toStoreId', value: string) => (value || document) && { [name]: value || null }

    const submit: SubmitHandler = async (form) => {
      const text = (name: string) => formText(form, name)
      const [type, status] = [formChoice(form, 'type', WRITTEN_TYPES), formChoice(form, 'status', STATUSES)]
      const storeId = text('storeId')
      const data = {
        ...ownFields(document),
        ...(type && { type }),
        ...(status && { status }),
        reference: text('reference'),
        storeId,
        note: text('note'),
        photo: text('photo'),
        ...given('supplierId', text('supplierId')),
        ...given('toStoreId', text('toStoreId')),
        lines: lines.readLines(form, { isCount: type === 'inventory_count' }),
      }
      if (document) await client.command('document.update', { ...data, id: document.id })
      else await client.command('document.save', { ...data, id: client.uid() })
      client.closeModal()
      client.render()
      const counted = type === 'inventory_count' && status === 'applied'
      const missing = counted ? sizesToCount(client.state, { storeId, lines: data.lines }) : []
      client.toast(missing.length ? t('doc.countOthers', { names: missing.join(', ') }) : t('doc.saved'))
    }

    const body = html`${applied && notice(t('doc.appliedNotice'), 'ok')}${details(document, type)}
      ${fieldGroup(t('doc.lines'), html`${lines.lineList(stored, { costs: true, signed: true })}${labels}`)}${proof(document?.photo)}`
    client.showModal(t(document ? 'doc.title' : 'doc.newTitle'), body, submit, {
      name: 'stock-document',
      wide: true,
      scan: lines.scanDocument,
      submit: t(document && isFinal(document) ? 'common.save' : 'doc.saveSubmit'),
    })
  }

  return {
    actions: {
      'new-document': ({ dataset }: HTMLElement) => open(undefined, dataset.type ?? 'reception'),
      'edit-document': ({ dataset }: HTMLElement) => {
        const document = findById(client.state.documents, dataset.id)
        if (document) open(document, document.type)
      },
      'document-photo': () => pickPhoto('photo'),
    },
  }
}
