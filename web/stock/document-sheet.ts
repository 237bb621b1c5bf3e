import { findById } from '../../shared/core/validate.ts'
import { sizesToCount } from '../../shared/stock/counts.ts'
import type { SimpleType, StockDocument } from '../../shared/stock/document-rows.ts'
import { type DocumentSaving, documentKeys, isFinal } from '../../shared/stock/documents.ts'
import type { Client, OpensSheets, SubmitHandler } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { t, tIf } from '../i18n.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { formChoice, formText, formValues } from '../ui/forms.ts'
import { fill, html, type Markup } from '../ui/html.ts'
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

type WrittenType = (typeof WRITTEN_TYPES)[number]

/** What a paper of each type has beside its lines. What was counted or corrected applies at once, unless somebody waits. */
const ASKS: Record<WrittenType, { supplier?: true; toStore?: true; costs?: true; atOnce?: true }> = {
  inventory_count: { atOnce: true },
  stock_op: { atOnce: true },
  reception: { supplier: true, costs: true },
  purchase: { supplier: true, costs: true },
  transfer_request: { toStore: true },
  transfer_shipment: { toStore: true },
}
const asksOf = (type: string) => ASKS[type as WrittenType] ?? {}

const STATUSES = ['draft', 'ordered', 'sent', 'received', 'applied', 'cancelled'] as const
const DETAILS = '[data-document-details] .field-group-body'
const AT_ONCE = ['applied', 'draft'] as const

export function documentTypeName(type: string): string {
  if (type === 'purchase_receipt') return t('stockcard.receipt')
  return type === 'purchase_order' ? t('rp.poTitle') : (tIf(`docType.${type}`) ?? type)
}

export const documentStatusName = (status: string): string =>
  tIf(`docStatus.${status}`) ?? tIf(`rp.status.${status}`) ?? tIf(`common.${status}`) ?? status

type SheetClient = Pick<Client, 'state' | 'actor' | 'page' | 'command' | 'uid' | 'mediaSrc' | OpensSheets>

interface DocumentSheetDeps {
  lines: Pick<DocumentLines, 'lineList' | 'readLines' | 'scanDocument'>
  pickPhoto(name: string): unknown
}

/** What a command may say again of a stored document; the rest the rules keep themselves. */
const ownFields = (document: StockDocument | undefined): DocumentSaving =>
  Object.fromEntries(Object.entries(document ?? {}).filter(([name]) => documentKeys.includes(name)))

export function createDocumentSheet(client: SheetClient, { lines, pickPhoto }: DocumentSheetDeps) {
  /** Without a choice of its type where somebody came to count. */
  function details(values: DocumentSaving, type: string, isCounting: boolean): Markup {
    const { state } = client
    const { supplier, toStore, atOnce } = asksOf(type)
    const named = (ids: readonly string[], name: (id: string) => string) => ids.map((id) => ({ id, name: name(id) }))
    const { stores, suppliers } = state
    const storeId = String(values.storeId ?? client.page.activeStore)
    const own = writtenStores(client)
    // A paper that came from another shop goes on naming it.
    const homes = findById(own, storeId) ? own : stores.filter(({ id }) => id === storeId || findById(own, id))
    const status = String(values.status ?? (atOnce ? 'applied' : 'draft'))
    // What was put aside may be given up.
    const ends = values.status === 'draft' ? [...AT_ONCE, 'cancelled'] : AT_ONCE
    const statuses: readonly string[] = atOnce ? ends : STATUSES
    const hidden = (name: string, value: string) => html`<input type="hidden" name="${name}" value="${value}">`
    return html`${
      isCounting
        ? hidden('type', type)
        : html`${field('reference', t('doc.reference'), values.reference, 'text', { attrs: { maxlength: 120 } })}${field('type', t('doc.type'), type, 'select', { options: named(WRITTEN_TYPES, documentTypeName) })}`
    }${
      (supplier || values.supplierId) &&
      field('supplierId', t('common.supplier'), values.supplierId, 'select', {
        options: [{ id: '', name: t('common.none') }, ...suppliers],
      })
    }${field('status', t('common.status'), status, 'select', {
      options: named([...new Set([...statuses, status])], documentStatusName),
    })}${
      isCounting && homes.length === 1
        ? hidden('storeId', storeId)
        : field('storeId', t('common.store'), storeId, 'select', { options: homes })
    }${
      (toStore || values.toStoreId) &&
      field('toStoreId', t('doc.toStore'), values.toStoreId, 'select', {
        options: [{ id: '', name: t('common.notApplicable') }, ...stores],
      })
    }${field('note', t('common.notes'), values.note, 'textarea', { full: true })}`
  }

  function proof(photo: string | null | undefined): Markup {
    const shown = html`<img class="document-photo" data-photo-preview="photo" alt="${t('doc.photo')}" ${photo ? html`src="${client.mediaSrc(photo)}"` : html`hidden`}>`
    const link = html`<details class="fold"><summary>${t('item.photoUrl')}${uiIcon('expand')}</summary>${field('photo', t('doc.photo'), photo)}</details>`
    const add = ghost(t('doc.addProof'), 'document-photo', { icon: 'camera' })
    return fieldGroup(t('doc.photo'), html`${shown}${add}${link}`)
  }

  function open(document: StockDocument | undefined, type: string, isCounting = false): void {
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
      // What is on its way is received as it was sent: papers of before priced every line.
      const priced = !type || asksOf(type).costs || stored.some(({ cost }) => cost != null)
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
        lines: lines.readLines(form, { isCount: type === 'inventory_count', costs: Boolean(priced) }),
      }
      if (document) await client.command('document.update', { ...data, id: document.id })
      else await client.command('document.save', { ...data, id: client.uid() })
      const counted = type === 'inventory_count' && status === 'applied'
      const missing = counted ? sizesToCount(client.state, { storeId, lines: data.lines }) : []
      finishSheet(client, missing.length ? t('doc.countOthers', { names: missing.join(', ') }) : t('doc.saved'))
    }

    /** Another type asks for other things; what was typed stays. */
    function follow({ form, value }: HTMLInputElement): void {
      const place = form?.querySelector(DETAILS)
      if (!form || !place) return
      const { status, ...typed } = formValues(form)
      fill(place, details({ ...typed, ...(document && { status }) } as DocumentSaving, value, false))
      const list = form.querySelector('.document-lines')
      const { costs, atOnce } = asksOf(value)
      list?.toggleAttribute('data-unpriced', !costs)
      list?.toggleAttribute('data-at-once', Boolean(atOnce))
      place.querySelector<HTMLElement>('[name="type"]')?.focus()
    }

    const group = fieldGroup(
      isCounting ? '' : t('doc.section.details'),
      details(ownFields(document), type, isCounting),
      {
        attrs: { 'data-document-details': true },
      },
    )
    const { costs, atOnce = false } = asksOf(type)
    const options = { costs: true, signed: true, unpriced: !costs, atOnce }
    const list = fieldGroup(isCounting ? '' : t('doc.lines'), html`${lines.lineList(stored, options)}${labels}`)
    const body = html`${applied && notice(t('doc.appliedNotice'), 'ok')}${isCounting ? [list, group] : [group, list]}${proof(document?.photo)}`
    const title = t(document ? 'doc.title' : 'doc.newTitle')
    client.showModal(isCounting ? documentTypeName(type) : title, body, submit, {
      name: 'stock-document',
      wide: true,
      scan: lines.scanDocument,
      submit: t(isCounting || (document && isFinal(document)) ? 'common.save' : 'doc.saveSubmit'),
      change: [{ on: `${DETAILS} [name="type"]`, run: follow }],
    })
  }

  return {
    actions: {
      'new-document': ({ dataset: { type = 'reception' } }: HTMLElement) =>
        open(undefined, type, type === 'inventory_count'),
      'edit-document': ({ dataset }: HTMLElement) => {
        const document = findById(client.state.documents, dataset.id)
        if (document) open(document, document.type)
      },
      'document-photo': () => pickPhoto('photo'),
    },
  }
}
