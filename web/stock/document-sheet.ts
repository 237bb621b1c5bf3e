/*
 * Builds the modal form that creates or edits a stock document, and turns what was entered into a
 * document.save or document.update command. openSheet draws the details, the line list and the
 * photo, and passes submit and changeType to the modal. Picking another type makes changeType draw
 * the details again from the form's current values, while the line list is only adjusted in place.
 * No state is kept between sheets: a sheet's data lives in its form and in the closure of one
 * openSheet call.
 */
import { findById } from '../../shared/core/validate.ts'
import { editedMembers } from '../../shared/schemas/changes.ts'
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
import { ghost, textButton } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import type { DocumentLines, LineDraft, LineListOptions } from './document-lines.ts'
import { writableStores } from './stock-access.ts'

/** Sheet for counts, deliveries and shipments, which are applied to the stock once. */

/** Orders, invoices and receipts have sheets of their own. */
export const SHEET_TYPES = [
  'inventory_count',
  'reception',
  'transfer_request',
  'transfer_shipment',
  'stock_op',
  'purchase',
] as const satisfies readonly (SimpleType | 'transfer_shipment')[]

type SheetType = (typeof SHEET_TYPES)[number]

/** Fields of each type beside its lines. Counts and corrections apply as soon as they are saved, unless as a draft. */
const TYPE_FIELDS: Record<SheetType, { supplier?: true; toStore?: true; costs?: true; atOnce?: true }> = {
  inventory_count: { atOnce: true },
  stock_op: { atOnce: true },
  reception: { supplier: true, costs: true },
  purchase: { supplier: true, costs: true },
  transfer_request: { toStore: true },
  transfer_shipment: { toStore: true },
}
/**
 * A type without a row above gives an empty object, so callers can destructure the result and such
 * a type has none of the extra fields.
 */
const typeFields = (type: string) => TYPE_FIELDS[type as SheetType] ?? {}
/** True if its quantities may be negative. */
const isSigned = (type: string): boolean => type === 'stock_op'

/**
 * Statuses that submit accepts from the form, and the choices for types that don't apply at once.
 * details also offers the document's present status when it isn't in this list.
 */
const STATUSES = ['draft', 'ordered', 'sent', 'received', 'applied', 'cancelled'] as const
const DETAILS_SELECTOR = '[data-document-details] .field-group-body'
const AT_ONCE_STATUSES = ['applied', 'draft'] as const

/**
 * Two purchase types take their names from other translation keys. The rest are looked up under
 * docType, and a type without a translation is shown as its raw key.
 */
export function documentTypeName(type: string): string {
  if (type === 'purchase_receipt') return t('stockcard.receipt')
  return type === 'purchase_order' ? t('rp.poTitle') : (tIf(`docType.${type}`) ?? type)
}

export const documentStatusName = (status: string): string =>
  tIf(`docStatus.${status}`) ?? tIf(`rp.status.${status}`) ?? tIf(`common.${status}`) ?? status

type SheetClient = Pick<Client, 'state' | 'actor' | 'page' | 'command' | 'uid' | 'mediaSrc' | OpensSheets>

interface DocumentSheetDeps {
  lines: Pick<DocumentLines, 'lineList' | 'setSigned' | 'readLines' | 'scanDocument'>
  pickPhoto(name: string): unknown
}

/** Fields of a stored document that commands may send; the engine sets the others. */
const sendableFields = (document: StockDocument | undefined): DocumentSaving =>
  Object.fromEntries(Object.entries(document ?? {}).filter(([name]) => documentKeys.includes(name)))

export function createDocumentSheet(client: SheetClient, { lines, pickPhoto }: DocumentSheetDeps) {
  /** The fields beside the lines. Counts don't offer another type. */
  function details(values: DocumentSaving, type: string, isCounting: boolean): Markup {
    const { state } = client
    const { supplier, toStore, atOnce } = typeFields(type)
    const toChoices = (ids: readonly string[], name: (id: string) => string) =>
      ids.map((id) => ({ id, name: name(id) }))
    const { stores, suppliers } = state
    const storeId = String(values.storeId ?? client.page.activeStore)
    const writableShops = writableStores(client)
    // A document of another shop keeps that shop among the choices.
    const storeChoices = findById(writableShops, storeId)
      ? writableShops
      : stores.filter(({ id }) => id === storeId || findById(writableShops, id))
    // Without a status, a count or correction starts as applied and the other types as draft.
    // changeType relies on this default when it leaves the status out.
    const status = String(values.status ?? (atOnce ? 'applied' : 'draft'))
    // A draft can also be cancelled.
    const atOnceStatuses = values.status === 'draft' ? [...AT_ONCE_STATUSES, 'cancelled'] : AT_ONCE_STATUSES
    const statuses: readonly string[] = atOnce ? atOnceStatuses : STATUSES
    const hiddenInput = (name: string, value: string) => html`<input type="hidden" name="${name}" value="${value}">`
    // A supplier or target shop already in the values keeps its field even when the type has none,
    // so it can still be seen and cleared. The Set adds the present status once: a count with
    // status sent offers applied, draft and sent.
    return html`${
      isCounting
        ? hiddenInput('type', type)
        : html`${field('reference', t('doc.reference'), values.reference, 'text', { attrs: { maxlength: 120 } })}${field('type', t('doc.type'), type, 'select', { options: toChoices(SHEET_TYPES, documentTypeName) })}`
    }${
      (supplier || values.supplierId) &&
      field('supplierId', t('common.supplier'), values.supplierId, 'select', {
        options: [{ id: '', name: t('common.none') }, ...suppliers],
      })
    }${field('status', t('common.status'), status, 'select', {
      options: toChoices([...new Set([...statuses, status])], documentStatusName),
    })}${
      isCounting && storeChoices.length === 1
        ? hiddenInput('storeId', storeId)
        : field('storeId', t('common.store'), storeId, 'select', { options: storeChoices })
    }${
      (toStore || values.toStoreId) &&
      field('toStoreId', t('doc.toStore'), values.toStoreId, 'select', {
        options: [{ id: '', name: t('common.notApplicable') }, ...stores],
      })
    }${field('note', t('common.notes'), values.note, 'textarea', { full: true })}`
  }

  // The preview is drawn even without a photo, then hidden and without a src. The name photo ties
  // together the preview, the field that submit reads and the call of pickPhoto.
  function photoGroup(photo: string | null | undefined): Markup {
    const preview = html`<img class="document-photo" data-photo-preview="photo" alt="${t('doc.photo')}" ${photo ? html`src="${client.mediaSrc(photo)}"` : html`hidden`}>`
    const link = html`<details class="fold"><summary>${t('item.photoUrl')}${uiIcon('expand')}</summary>${field('photo', t('doc.photo'), photo)}</details>`
    const add = ghost(t('doc.addProof'), 'document-photo', { icon: 'camera' })
    return fieldGroup(t('doc.photo'), html`${preview}${add}${link}`)
  }

  // Without a document the sheet is for a new one. isCounting is set just for a new count, which
  // gets the short layout with its lines first; a stored count opens in the full layout with the
  // type field.
  function openSheet(document: StockDocument | undefined, type: string, isCounting = false): void {
    const storedLines = (document && 'lines' in document ? document.lines : []) as readonly LineDraft[]
    const canPrintLabels = document && ['reception', 'purchase'].includes(document.type) && storedLines.length > 0
    const labels =
      canPrintLabels && ghost(t('labels.printReceived'), 'labels-document', { id: document.id, icon: 'barcode' })
    const isApplied = document !== undefined && ['applied', 'received'].includes(document.status)

    /** An empty field clears the stored value. */
    const optionalField = (name: 'supplierId' | 'toStoreId', value: string) =>
      (value || document) && { [name]: value || null }

    // Reads type and status from the form, and this type hides the outer one, because changeType
    // may have run since the sheet was opened. Both commands are awaited before finishSheet, so if
    // one rejects, the sheet isn't finished.
    const submit: SubmitHandler = async (form) => {
      const text = (name: string) => formText(form, name)
      const [type, status] = [formChoice(form, 'type', SHEET_TYPES), formChoice(form, 'status', STATUSES)]
      const storeId = text('storeId')
      // A shipment must be received as it was sent, and older ones have costs on every line.
      const hasCosts = !type || typeFields(type).costs || storedLines.some(({ cost }) => cost != null)
      // An empty type or status is left out instead of being sent. An empty supplier is left out
      // of a new document but sent as null for a stored one, and the same goes for the target
      // shop.
      const data = {
        ...(type && { type }),
        ...(status && { status }),
        reference: text('reference'),
        storeId,
        note: text('note'),
        photo: text('photo'),
        ...optionalField('supplierId', text('supplierId')),
        ...optionalField('toStoreId', text('toStoreId')),
        lines: lines.readLines(form, { isCount: type === 'inventory_count', costs: Boolean(hasCosts) }),
      }
      if (document) {
        const changes = { id: document.id, ...editedMembers(document, data), known: { lines: storedLines } }
        await client.command('document.update', changes)
      } else await client.command('document.save', { ...data, id: client.uid() })
      // Only a count saved as applied names the sizes still to count; a draft count gets the plain
      // message. The lookup runs after the command and affects nothing but the text.
      const isAppliedCount = type === 'inventory_count' && status === 'applied'
      const uncountedSizes = isAppliedCount ? sizesToCount(client.state, { storeId, lines: data.lines }) : []
      finishSheet(
        client,
        uncountedSizes.length ? t('doc.countOthers', { names: uncountedSizes.join(', ') }) : t('doc.saved'),
      )
    }

    /** Shows the fields of another type, and keeps what was typed. */
    function changeType({ form, value }: HTMLInputElement): void {
      const container = form?.querySelector(DETAILS_SELECTOR)
      if (!form || !container) return
      // For a new document the status is dropped, so details picks the default of the new type:
      // going from a count to a reception turns applied into draft. A stored document keeps the
      // status chosen in the form.
      const { status, ...typed } = formValues(form)
      fill(container, details({ ...typed, ...(document && { status }) } as DocumentSaving, value, false))
      // The lines aren't drawn again, so typed quantities and costs stay. Attributes switch the
      // list to the new type, and setSigned is told whether quantities may be negative.
      const list = form.querySelector<HTMLElement>('.document-lines')
      const { costs, atOnce } = typeFields(value)
      list?.toggleAttribute('data-unpriced', !costs)
      list?.toggleAttribute('data-at-once', Boolean(atOnce))
      if (list) lines.setSigned(list, isSigned(value))
      // fill has replaced the type field that was in use, so the focus has to be set on the new
      // one.
      container.querySelector<HTMLElement>('[name="type"]')?.focus()
    }

    const group = fieldGroup(
      isCounting ? '' : t('doc.section.details'),
      details(sendableFields(document), type, isCounting),
      {
        attrs: { 'data-document-details': true },
      },
    )
    const { costs, atOnce = false } = typeFields(type)
    // Costs are asked for with every type and hidden where they don't apply, because changeType
    // only toggles an attribute and adds no fields to the lines.
    const options: LineListOptions = { costs: true, signed: isSigned(type), hidesCosts: !costs, atOnce }
    const list = fieldGroup(isCounting ? '' : t('doc.lines'), html`${lines.lineList(storedLines, options)}${labels}`)
    // It can't change any more, so mistakes in it are corrected in the stock, which is that of the active shop.
    const isOfThisShop = document?.storeId === client.page.activeStore
    const actions = isOfThisShop && textButton(t('inventory.adjust'), 'stock-adjust')
    const body = html`${isApplied && notice(t('doc.appliedNotice'), 'ok', { actions })}${isCounting ? [list, group] : [group, list]}${photoGroup(document?.photo)}`
    const title = t(document ? 'doc.title' : 'doc.newTitle')
    client.showModal(isCounting ? documentTypeName(type) : title, body, submit, {
      name: 'stock-document',
      wide: true,
      scan: lines.scanDocument,
      submit: t(isCounting || (document && isFinal(document)) ? 'common.save' : 'doc.saveSubmit'),
      change: [{ on: `${DETAILS_SELECTOR} [name="type"]`, run: changeType }],
    })
  }

  return {
    actions: {
      'new-document': ({ dataset: { type = 'reception' } }: HTMLElement) =>
        openSheet(undefined, type, type === 'inventory_count'),
      'edit-document': ({ dataset }: HTMLElement) => {
        // Looked up at the click, so the sheet starts from the document as the state has it then;
        // nothing opens if the id isn't found.
        const document = findById(client.state.documents, dataset.id)
        if (document) openSheet(document, document.type)
      },
      'document-photo': () => pickPhoto('photo'),
    },
  }
}
