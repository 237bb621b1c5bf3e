/*
 * Lets the owner edit a copy of the transcribed draft and turns the result into commands for the
 * shop. One variable, review, holds the draft, the selection and the bulk choices; handlers change
 * it and mostly redraw the sheet from it, while typing in a field updates just the summary and the
 * button. Values that the draft has no place for are kept in extras by line key and merged into
 * the records at the end. Creating issues the commands, makes sure that the server has accepted
 * them, marks the job as applied and then ends the review.
 */
import { createTaxDefaults, defaultTaxClass } from '../../shared/catalogue/new-item.ts'
import { clone } from '../../shared/core/json.ts'
import { findById } from '../../shared/core/validate.ts'
import type { DraftCategory, DraftItem, MenuDraft } from '../../shared/setup/menu-document.ts'
import {
  contentTag,
  type DraftProblem,
  type DraftRecord,
  draftCommands,
  draftSummary,
  importPrefix,
  validateDraft,
} from '../../shared/setup/menu-review.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { type TextKey, t, tIf } from '../i18n.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { attributes, type Content, classes, html, type Markup } from '../ui/html.ts'
import { dataAttr, ghost } from '../ui/kit.ts'
import { notice, tag } from '../ui/states.ts'
import type { MenuJob } from './menu-job.ts'

/** Review of a transcribed menu: the owner corrects lines or leaves them out, and creates the rest. */

type ReviewClient = Pick<Client, 'state' | 'command' | 'money' | 'mediaSrc' | 'now' | OpensSheets>

interface ReviewDeps {
  sheet: string
  /** The answer lists the ids of the commands that the server has accepted. */
  sendCommands(records: readonly object[]): Promise<unknown>
  /**
   * Called after the server has accepted all the commands, with those same commands.
   */
  markApplied(jobId: string, records: readonly object[]): Promise<unknown>
}

/** Values that bulk actions set on a line, and that the menu doesn't contain. */
interface Extras {
  /**
   * Missing means the shop's usual taxes; an empty list means that the owner chose none.
   */
  taxIds?: string[]
  active?: false
}

interface Review {
  job: MenuJob
  draft: MenuDraft
  /**
   * Keys of the lines that bulk actions change. It is separate from a line's include switch.
   */
  selected: Set<string>
  extras: Map<string, Extras>
  /** Key of the line whose photo is shown. */
  source: string
  /**
   * The category is a key from the draft, or a shop category's id behind the prefix. Empty means
   * that nothing has been chosen yet.
   */
  bulk: { category: string; tax: string }
  /**
   * True while commands are being sent; it blocks a second submission.
   */
  creating: boolean
}

/** Marks ids of the shop's categories among the keys of the menu's. */
const EXISTING_PREFIX = 'e:'
/**
 * Number of commands per request: 120 commands go out as 50, 50 and 20.
 */
const CONFIRM_BATCH_SIZE = 50

const isImportable = ({ action }: DraftItem) => action !== 'skip' && action !== 'unchanged'
/**
 * Lines that fail this are shown as plain text, without fields for name and price.
 */
const isEditable = (line: DraftItem) => line.include && isImportable(line)

export function createMenuReview(client: ReviewClient, { sheet, sendCommands, markApplied }: ReviewDeps) {
  const { money } = client
  let review: Review | null = null

  // ---------- a line ----------

  function lineTags(line: DraftItem, { extras }: Review): Content {
    const colour = { create: undefined, update: 'orange', unchanged: undefined, skip: 'red' } as const
    // Field names without a translation are shown as they are. An empty list gives an empty text,
    // which leaves the tag out.
    const low = line.low.map((name) => tIf(`mi.field.${name}`) ?? name).join(', ')
    return [
      tag(t(`mi.action.${line.action}`), colour[line.action]),
      extras.get(line.key)?.active === false && tag(t('mi.inactive'), 'orange'),
      low && tag(t('mi.low', { fields: low }), 'orange'),
    ]
  }

  function sizeList({ variants }: DraftItem): Markup {
    // A size without a price gets a question mark, so that it can't be mistaken for a free one.
    const sizesText = variants.map(({ name, price }) => `${name} ${price === null ? '?' : money(price)}`).join(' · ')
    return html`<p class="menu-sizes">${t('mi.sizes', { count: variants.length })}${t('common.colon')}${sizesText}</p>`
  }

  /** Shows the photo that a line was read from, or links to its PDF page. */
  function sourcePage(page: number, { job }: Review): Markup | false {
    // Pages count from 0 across all sources. If no source covers the page, the job's plain list of
    // page ids is used, and without an id there nothing is shown.
    const source = job.sources?.find(({ startPage, pageCount }) => startPage <= page && page < startPage + pageCount)
    const id = source?.id ?? job.pages?.[page]
    if (!id) return false
    const address = client.mediaSrc(`media:${id}`)
    if (source?.mime === 'application/pdf') {
      // Turns the job's page into the PDF's own, which counts from 1: page 5 in a source that
      // starts at 3 is PDF page 3.
      const pdfPage = page - source.startPage + 1
      return html`<a class="ghost" href="${address}#page=${pdfPage}" target="_blank" rel="noopener">${t('mi.openPdf', { page: pdfPage })}</a>`
    }
    return html`<img class="menu-source" src="${address}" alt="${t('mi.sourceAlt', { page: page + 1 })}">`
  }

  /** Why the line can't be created; empty if it can. */
  function problemText(line: DraftItem, problems: readonly DraftProblem[]): string {
    // A problem found by validation goes first. The line's own error is shown just for skipped
    // lines, and a code without a translation appears as it is.
    const problem = problems.find(({ key }) => key === line.key)
    const code = problem?.code ?? (line.action === 'skip' && line.error)
    return code ? (tIf(`error.${code}`) ?? code) : ''
  }

  function lineRow(line: DraftItem, currentReview: Review, problems: readonly DraftProblem[]): Markup {
    const { key, name, page, include, low, variants } = line
    const editable = isEditable(line)
    const switchAttrs = {
      'data-mi-include': key,
      'aria-label': name || t('mi.noName'),
      checked: include && isImportable(line),
    }
    const selected = currentReview.selected.has(key)
    // A line with sizes lists their prices and has no price field of its own.
    const price = variants.length
      ? sizeList(line)
      : field(`price-${key}`, t('mi.price'), line.price, 'number', {
          min: 0,
          money: true,
          attrs: { 'data-mi-price': key },
        })
    // The data attributes carry the line's key to the handlers. The paragraph for problems is
    // there even when empty, because updateProblems fills it later without a redraw.
    return html`<div class="${classes('menu-line', include && low.length > 0 && 'is-low', !editable && 'is-out')}">
      <input type="checkbox" role="switch" id="field-include-${key}" ${attributes({ ...switchAttrs, disabled: !isImportable(line) })}>
      ${editable ? html`${field(`name-${key}`, t('mi.name'), name, 'text', { attrs: { 'data-mi-name': key, maxlength: 120 } })}${price}` : html`<b>${name || t('mi.noName')}</b><span class="amount">${line.price !== null && money(line.price)}</span>`}
      <div class="menu-marks wrap">${lineTags(line, currentReview)}${
        page !== undefined &&
        html`<button type="button" class="chip" id="mi-source-${key}" aria-expanded="${String(currentReview.source === key)}" ${dataAttr('mi-source', key)}>${t('mi.page', { page: page + 1 })}</button>`
      }<button type="button" class="${classes('chip', selected && 'active')}" id="mi-select-${key}" aria-pressed="${String(selected)}" ${dataAttr('mi-select', key)}>${t('mi.select')}</button></div>
      <p class="menu-fault" data-mi-fault="${key}">${problemText(line, problems)}</p>${currentReview.source === key && page !== undefined && sourcePage(page, currentReview)}</div>`
  }

  // ---------- the sheet ----------

  const selectableLines = ({ draft }: Review) => draft.items.filter((line) => line.include && line.action !== 'skip')

  function categoryChoices({ draft }: Review) {
    // Shop categories that the draft already refers to are left out of the second part, so the
    // same category isn't offered twice.
    const usedIds = new Set(draft.categories.map(({ existingId }) => existingId))
    const otherCategories = client.state.categories.filter(({ id }) => !usedIds.has(id))
    return [
      ...draft.categories.map(({ key, name }) => ({ id: key, name })),
      ...otherCategories.map(({ id, name }) => ({ id: `${EXISTING_PREFIX}${id}`, name })),
    ]
  }

  function bulkGroup(currentReview: Review): Markup {
    const { selected, bulk } = currentReview
    const lines = selectableLines(currentReview)
    // The length is checked because every() is true for an empty list, which would show the button
    // as active with nothing to select.
    const isAllSelected = lines.length > 0 && lines.every(({ key }) => selected.has(key))
    // The dash has an empty id; applying it gives the selected lines an empty tax list.
    const taxes = [{ id: '', name: '—' }, ...client.state.taxes]
    const selectField = (name: 'category' | 'tax', label: TextKey, options: ReturnType<typeof categoryChoices>) =>
      field(`bulk-${name}`, t(label), bulk[name], 'select', { options, attrs: { 'data-mi-bulk': name } })
    return fieldGroup(t('mi.bulk'), [
      html`<div class="menu-marks wrap"><button type="button" class="${classes('chip', isAllSelected && 'active')}" aria-pressed="${String(isAllSelected)}" ${dataAttr('mi-all')}>${t('mi.selectAll')}</button><span class="muted">${t('mi.selected', { count: selected.size })}</span></div>`,
      html`<div class="menu-bulk wrap">${selectField('category', 'mi.bulkCategory', categoryChoices(currentReview))}${ghost(t('mi.applyCategory'), 'mi-category')}${selectField('tax', 'mi.bulkTax', taxes)}${ghost(t('mi.applyTax'), 'mi-tax')}</div>`,
      html`<div class="menu-marks wrap">${ghost(t('mi.deactivate'), 'mi-off', { small: true })}${ghost(t('mi.activate'), 'mi-on', { small: true })}</div>`,
    ])
  }

  const summaryText = ({ draft }: Review) => {
    const { create, update, low } = draftSummary(draft)
    return t('mi.summary', { create, update, low })
  }

  // Used for the full drawing and while somebody types, so label and button follow the same rule
  // in both. One problem anywhere in the draft is enough to disable the button.
  function submitState(currentReview: Review): { label: string; disabled: boolean } {
    const { items } = draftSummary(currentReview.draft)
    const isBlocked = items === 0 || currentReview.creating || validateDraft(currentReview.draft).length > 0
    return { label: t('mi.create', { count: items }), disabled: isBlocked }
  }

  function showReview(): void {
    const currentReview = review
    if (!currentReview) return
    const { draft } = currentReview
    const problems = validateDraft(draft)
    const { mode } = draft.charges
    const groups = draft.categories.flatMap(({ key, name }) => {
      // Lines are shown under the draft category whose key they carry, and categories without
      // lines are left out. A shop category must therefore join the draft before lines moved to it
      // can appear.
      const lines = draft.items.filter((line) => line.categoryKey === key)
      if (!lines.length) return []
      const rows = lines.map((line) => lineRow(line, currentReview, problems))
      return fieldGroup(name, rows, { help: t('mi.catCount', { count: lines.length }) })
    })
    const body = html`<p>${t('mi.reviewHint')}</p>${draft.scaled && notice(t('mi.scaled'))}${mode && notice(t(`mi.charges.${mode}`), 'warn')}
      <p data-mi-summary><b>${summaryText(currentReview)}</b></p>${bulkGroup(currentReview)}${groups}`
    const { label, disabled } = submitState(currentReview)
    // Name and price have two handlers each: input events store the value and update the summary,
    // and the change event on leaving the field updates the problem texts.
    client.showModal(t('mi.reviewTitle'), body, createItems, {
      wide: true,
      name: sheet,
      submit: label,
      disabled,
      input: [
        { on: '[data-mi-name]', run: changeName },
        { on: '[data-mi-price]', run: changePrice },
      ],
      change: [
        { on: '[data-mi-include]', run: changeInclude },
        { on: '[data-mi-price], [data-mi-name]', run: updateProblems },
        { on: '[data-mi-bulk]', run: chooseBulkValue },
      ],
    })
  }

  /** Updates summary and button while somebody types, without redrawing the field. */
  function refreshSummary({ form }: HTMLInputElement): void {
    if (!review || !form) return
    const { label, disabled } = submitState(review)
    const submit = form.querySelector<HTMLButtonElement>('[type="submit"]')
    if (submit) Object.assign(submit, { textContent: label, disabled })
    const summary = form.querySelector('[data-mi-summary] b')
    if (summary) summary.textContent = summaryText(review)
  }

  /** Doesn't redraw the sheet: that would remove the button that is being pressed after leaving a field. */
  function updateProblems({ form }: HTMLInputElement): void {
    if (!review || !form) return
    const problems = validateDraft(review.draft)
    for (const element of form.querySelectorAll<HTMLElement>('[data-mi-fault]')) {
      const line = findLine(element.dataset.miFault)
      element.textContent = line ? problemText(line, problems) : ''
    }
  }

  // Returns the draft's own object, so a handler that changes it changes the draft.
  const findLine = (key: string | undefined) => review?.draft.items.find((line) => line.key === key)

  function changeName(input: HTMLInputElement): void {
    const line = findLine(input.dataset.miName)
    if (!line) return
    line.name = input.value
    // A name that isn't blank settles just this error; others stay on the line.
    if (line.error === 'IMPORT_NAME_MISSING' && line.name.trim()) delete line.error
    refreshSummary(input)
  }

  function changePrice(input: HTMLInputElement): void {
    const line = findLine(input.dataset.miPrice)
    if (!line) return
    // Number('') is 0, so an emptied field would turn into a free dish. It becomes NaN and then
    // null, as do -5 and 12.5, while 0 stays a valid price.
    const price = input.value.trim() === '' ? Number.NaN : Number(input.value)
    line.price = Number.isSafeInteger(price) && price >= 0 ? price : null
    refreshSummary(input)
  }

  // Needs a redraw, because the line switches between input fields and plain text.
  function changeInclude(input: HTMLInputElement): void {
    const line = findLine(input.dataset.miInclude)
    if (line) line.include = input.checked
    showReview()
  }

  // No redraw is needed: the select already shows the value, and later drawings take it from
  // review.bulk.
  function chooseBulkValue(input: HTMLInputElement): void {
    const name = input.dataset.miBulk
    if (review && (name === 'category' || name === 'tax')) review.bulk[name] = input.value
  }

  // ---------- several lines at once ----------

  /** Changes all selected lines, or shows an error if none is selected. */
  function changeSelected(change: (line: DraftItem, currentReview: Review) => void): void {
    if (!review) return
    if (!review.selected.size) {
      client.toast(t('mi.nothingSelected'), { error: true })
      return
    }
    // Selected lines are changed in draft order, and the sheet is redrawn once after all of them.
    for (const line of review.draft.items) if (review.selected.has(line.key)) change(line, review)
    showReview()
  }

  /** Returns the key of the chosen category, and adds it to the draft if only the shop has it. */
  function ensureChosenCategory({ draft, bulk }: Review): string {
    // Without a choice, the draft's first category is taken, which is also the first one that
    // categoryChoices lists.
    const chosen = bulk.category || draft.categories[0]?.key || ''
    if (!chosen.startsWith(EXISTING_PREFIX)) return chosen
    const existingId = chosen.slice(EXISTING_PREFIX.length)
    const existing = draft.categories.find((category) => category.existingId === existingId)
    if (existing) return existing.key
    const name = findById(client.state.categories, existingId)?.name ?? existingId
    const action: DraftCategory['action'] = 'existing'
    // For the choice e:c7 the shop's id is c7 and the new key is xc7. Storing that key as the bulk
    // choice makes the calls for the remaining lines return it at once, so the category is added a
    // single time.
    const category: DraftCategory = { key: `x${existingId}`, name, action, existingId, low: [] }
    draft.categories.push(category)
    bulk.category = category.key
    return category.key
  }

  function setExtras(line: DraftItem, { extras }: Review, changes: { taxIds?: string[]; active?: boolean }): void {
    // Keeps what other bulk actions have set. Activating removes the entry instead of storing
    // true: taxes t1 with active false become just taxes t1.
    const { active, ...otherExtras } = { ...extras.get(line.key), ...changes }
    extras.set(line.key, { ...otherExtras, ...(active === false && { active }) })
  }

  // ---------- creating ----------

  /**
   * Adds what the menu doesn't contain: to new dishes their taxes, as chosen in the review or usual in the shop, and
   * whether they are inactive; to new categories the usual tax class.
   */
  function completeRecord(record: DraftRecord, currentReview: Review): DraftRecord {
    const { state } = client
    const prefix = importPrefix(currentReview.job.id)
    const { entity, data } = record
    // Items created by this import have an id made of the job's prefix and the line number. An
    // item record with any other id finds no line here and is returned as it came.
    const line = entity === 'items' && currentReview.draft.items.find((row) => data.id === `${prefix}-item-${row.line}`)
    let additions: object = {}
    if (line) {
      const categoryId = (data.categoryId as string | undefined) ?? null
      // The default applies when taxIds is missing, so an empty list chosen by the owner is kept
      // and isn't replaced by the shop's usual taxes.
      const { taxIds = createTaxDefaults(state)({ categoryId }), active } = currentReview.extras.get(line.key) ?? {}
      additions = { ...(taxIds.length && { taxIds }), ...(active === false && { active }) }
    } else if (entity === 'categories') {
      const taxClass = defaultTaxClass(state, 'food_beverage')
      additions = taxClass ? { taxClass } : {}
    }
    if (!Object.keys(additions).length) return record
    const changed = { entity, data: { ...data, ...additions } }
    // The last part of the id is a tag computed from the content. Since the data has changed, that
    // part is cut off at the last hyphen and computed anew.
    const idPrefix = record.id.slice(0, record.id.lastIndexOf('-'))
    return { ...record, ...changed, id: `${idPrefix}-${contentTag(changed)}` }
  }

  /** The commands that create the menu under review. */
  function commands(): DraftRecord[] {
    if (!review) return []
    const { draft, job } = review
    // The draft's own time has priority, so building the commands again gives the same time; the
    // clock is used if the draft has none.
    const records = draftCommands(draft, { jobId: job.id, at: draft.at ?? client.now() })
    return records.map((record) => completeRecord(record, review as Review))
  }

  /**
   * Sends the commands to the server without waiting for the till's sync, and throws unless it has accepted them all.
   */
  async function ensureAccepted(sent: readonly { id: string }[]): Promise<void> {
    for (let start = 0; start < sent.length; start += CONFIRM_BATCH_SIZE) {
      const batch = sent.slice(start, start + CONFIRM_BATCH_SIZE)
      // An answer without a list counts as nothing accepted, so the batch fails.
      const { accepted = [] } = (await sendCommands(batch)) as { accepted?: readonly string[] }
      if (batch.some(({ id }) => !accepted.includes(id))) throw new Error(t('mi.failedGeneric'))
    }
  }

  async function createItems(): Promise<void> {
    const currentReview = review
    // Stops a second submission while the first is still waiting for the server.
    if (!currentReview || currentReview.creating) return
    currentReview.creating = true
    try {
      const records = commands()
      // Counted before the first await, so the message at the end matches the records built just
      // above, even if the draft is edited meanwhile.
      const { items } = draftSummary(currentReview.draft)
      const sent = []
      // One command at a time, which keeps the order that draftCommands gave the records.
      for (const { entity, data } of records) sent.push(await client.command('entity.upsert', data, { entity }))
      await ensureAccepted(sent)
      // Must follow ensureAccepted: if a command wasn't accepted, the error skips this step and
      // the job isn't marked as applied.
      await markApplied(currentReview.job.id, sent)
      review = null
      finishSheet(client, t('mi.created', { count: items }))
    } finally {
      // Uses the local variable because review is null after success. After a failure the review
      // is still there and can be submitted again.
      currentReview.creating = false
    }
  }

  const actions: ActionTable = {
    'mi-select': ({ dataset }) => {
      const { id = '' } = dataset
      // delete() returns false if the key wasn't selected, and then it is added, so one press
      // selects and the next deselects.
      if (review && !review.selected.delete(id)) review.selected.add(id)
      showReview()
    },
    'mi-all': () => {
      if (!review) return
      const keys = selectableLines(review).map(({ key }) => key)
      const { selected } = review
      // Clears the selection if all selectable lines are in it, and otherwise selects exactly
      // those. Keys of lines that have since been switched off drop out.
      review.selected = new Set(keys.every((key) => selected.has(key)) ? [] : keys)
      showReview()
    },
    'mi-source': ({ dataset }) => {
      // Pressing the same line again closes its photo, and pressing another moves it there, so one
      // at most is open.
      if (review) review.source = review.source === dataset.id ? '' : (dataset.id ?? '')
      showReview()
    },
    'mi-category': () =>
      changeSelected((line, currentReview) => {
        line.categoryKey = ensureChosenCategory(currentReview)
      }),
    'mi-tax': () =>
      changeSelected((line, currentReview) =>
        setExtras(line, currentReview, { taxIds: currentReview.bulk.tax ? [currentReview.bulk.tax] : [] }),
      ),
    'mi-off': () => changeSelected((line, currentReview) => setExtras(line, currentReview, { active: false })),
    'mi-on': () => changeSelected((line, currentReview) => setExtras(line, currentReview, { active: true })),
  }

  return {
    actions,
    open(job: MenuJob): void {
      // A job without a draft opens nothing and leaves the current review as it is.
      if (!job.draft) return
      const bulk = { category: '', tax: '' }
      // Edits go to a copy, so the job keeps the draft as the server sent it.
      const draft = clone(job.draft)
      review = { job, draft, selected: new Set(), extras: new Map(), source: '', bulk, creating: false }
      showReview()
    },
  }
}
