import { usualClass, usualTaxes } from '../../shared/catalogue/new-item.ts'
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

/** The menu as it was read: its owner mends what is wrong, leaves out what isn't sold, and puts the rest on sale. */

type ReviewClient = Pick<Client, 'state' | 'command' | 'money' | 'mediaSrc' | 'now' | OpensSheets>

interface ReviewDeps {
  sheet: string
  /** Gives the commands that the server has. */
  confirm(records: readonly object[]): Promise<unknown>
  applied(jobId: string, records: readonly object[]): Promise<unknown>
}

/** What a bulk action gave a line beside what the card says. */
interface Extras {
  taxIds?: string[]
  active?: false
}

interface Review {
  job: MenuJob
  draft: MenuDraft
  selected: Set<string>
  extras: Map<string, Extras>
  /** The line whose photo is open below it. */
  source: string
  bulk: { category: string; tax: string }
  creating: boolean
}

/** A category of the shop, beside those of the card. */
const OWN = 'e:'
const CONFIRMED_AT_ONCE = 50

const isOpen = ({ action }: DraftItem) => action !== 'skip' && action !== 'unchanged'
const isEditable = (line: DraftItem) => line.include && isOpen(line)

export function createMenuReview(client: ReviewClient, { sheet, confirm, applied }: ReviewDeps) {
  const { money } = client
  let review: Review | null = null

  // ---------- a line ----------

  function tags(line: DraftItem, { extras }: Review): Content {
    const colour = { create: undefined, update: 'orange', unchanged: undefined, skip: 'red' } as const
    const low = line.low.map((name) => tIf(`mi.field.${name}`) ?? name).join(', ')
    return [
      tag(t(`mi.action.${line.action}`), colour[line.action]),
      extras.get(line.key)?.active === false && tag(t('mi.inactive'), 'orange'),
      low && tag(t('mi.low', { fields: low }), 'orange'),
    ]
  }

  function sizes({ variants }: DraftItem): Markup {
    const each = variants.map(({ name, price }) => `${name} ${price === null ? '?' : money(price)}`).join(' · ')
    return html`<p class="menu-sizes">${t('mi.sizes', { count: variants.length })}${t('common.colon')}${each}</p>`
  }

  /** The photo on which the line stands, to compare. */
  function sourceOf(page: number, { job }: Review): Markup | false {
    const found = job.sources?.find(({ startPage, pageCount }) => startPage <= page && page < startPage + pageCount)
    const id = found?.id ?? job.pages?.[page]
    if (!id) return false
    const address = client.mediaSrc(`media:${id}`)
    if (found?.mime === 'application/pdf') {
      const place = page - found.startPage + 1
      return html`<a class="ghost" href="${address}#page=${place}" target="_blank" rel="noopener">${t('mi.openPdf', { page: place })}</a>`
    }
    return html`<img class="menu-source" src="${address}" alt="${t('mi.sourceAlt', { page: page + 1 })}">`
  }

  /** Why a line can't be created as it stands. */
  function faultOf(line: DraftItem, problems: readonly DraftProblem[]): string {
    const problem = problems.find(({ key }) => key === line.key)
    const code = problem?.code ?? (line.action === 'skip' && line.error)
    return code ? (tIf(`error.${code}`) ?? code) : ''
  }

  function lineRow(line: DraftItem, open: Review, problems: readonly DraftProblem[]): Markup {
    const { key, name, page, include, low, variants } = line
    const editable = isEditable(line)
    const own = { 'data-mi-include': key, 'aria-label': name || t('mi.noName'), checked: include && isOpen(line) }
    const selected = open.selected.has(key)
    const price = variants.length
      ? sizes(line)
      : field(`price-${key}`, t('mi.price'), line.price, 'number', {
          min: 0,
          money: true,
          attrs: { 'data-mi-price': key },
        })
    return html`<div class="${classes('menu-line', include && low.length > 0 && 'is-low', !editable && 'is-out')}">
      <input type="checkbox" role="switch" id="field-include-${key}" ${attributes({ ...own, disabled: !isOpen(line) })}>
      ${editable ? html`${field(`name-${key}`, t('mi.name'), name, 'text', { attrs: { 'data-mi-name': key, maxlength: 120 } })}${price}` : html`<b>${name || t('mi.noName')}</b><span class="amount">${line.price !== null && money(line.price)}</span>`}
      <div class="menu-marks wrap">${tags(line, open)}${
        page !== undefined &&
        html`<button type="button" class="chip" id="mi-source-${key}" aria-expanded="${String(open.source === key)}" ${dataAttr('mi-source', key)}>${t('mi.page', { page: page + 1 })}</button>`
      }<button type="button" class="${classes('chip', selected && 'active')}" id="mi-select-${key}" aria-pressed="${String(selected)}" ${dataAttr('mi-select', key)}>${t('mi.select')}</button></div>
      <p class="menu-fault" data-mi-fault="${key}">${faultOf(line, problems)}</p>${open.source === key && page !== undefined && sourceOf(page, open)}</div>`
  }

  // ---------- the sheet ----------

  const selectable = ({ draft }: Review) => draft.items.filter((line) => line.include && line.action !== 'skip')

  function categoryChoices({ draft }: Review) {
    const lent = new Set(draft.categories.map(({ existingId }) => existingId))
    const own = client.state.categories.filter(({ id }) => !lent.has(id))
    return [
      ...draft.categories.map(({ key, name }) => ({ id: key, name })),
      ...own.map(({ id, name }) => ({ id: `${OWN}${id}`, name })),
    ]
  }

  function bulkGroup(open: Review): Markup {
    const { selected, bulk } = open
    const all = selectable(open)
    const isAll = all.length > 0 && all.every(({ key }) => selected.has(key))
    const taxes = [{ id: '', name: '—' }, ...client.state.taxes]
    const choice = (name: 'category' | 'tax', label: TextKey, options: ReturnType<typeof categoryChoices>) =>
      field(`bulk-${name}`, t(label), bulk[name], 'select', { options, attrs: { 'data-mi-bulk': name } })
    return fieldGroup(t('mi.bulk'), [
      html`<div class="menu-marks wrap"><button type="button" class="${classes('chip', isAll && 'active')}" aria-pressed="${String(isAll)}" ${dataAttr('mi-all')}>${t('mi.selectAll')}</button><span class="muted">${t('mi.selected', { count: selected.size })}</span></div>`,
      html`<div class="menu-bulk wrap">${choice('category', 'mi.bulkCategory', categoryChoices(open))}${ghost(t('mi.applyCategory'), 'mi-category')}${choice('tax', 'mi.bulkTax', taxes)}${ghost(t('mi.applyTax'), 'mi-tax')}</div>`,
      html`<div class="menu-marks wrap">${ghost(t('mi.deactivate'), 'mi-off', { small: true })}${ghost(t('mi.activate'), 'mi-on', { small: true })}</div>`,
    ])
  }

  const summaryText = ({ draft }: Review) => {
    const { create, update, low } = draftSummary(draft)
    return t('mi.summary', { create, update, low })
  }

  function submitState(open: Review): { label: string; disabled: boolean } {
    const { items } = draftSummary(open.draft)
    const blocked = items === 0 || open.creating || validateDraft(open.draft).length > 0
    return { label: t('mi.create', { count: items }), disabled: blocked }
  }

  function show(): void {
    const open = review
    if (!open) return
    const { draft } = open
    const problems = validateDraft(draft)
    const { mode } = draft.charges
    const groups = draft.categories.flatMap(({ key, name }) => {
      const lines = draft.items.filter((line) => line.categoryKey === key)
      if (!lines.length) return []
      const rows = lines.map((line) => lineRow(line, open, problems))
      return fieldGroup(name, rows, { help: t('mi.catCount', { count: lines.length }) })
    })
    const body = html`<p>${t('mi.reviewHint')}</p>${draft.scaled && notice(t('mi.scaled'))}${mode && notice(t(`mi.charges.${mode}`), 'warn')}
      <p data-mi-summary><b>${summaryText(open)}</b></p>${bulkGroup(open)}${groups}`
    const { label, disabled } = submitState(open)
    client.showModal(t('mi.reviewTitle'), body, create, {
      wide: true,
      name: sheet,
      submit: label,
      disabled,
      input: [
        { on: '[data-mi-name]', run: typeName },
        { on: '[data-mi-price]', run: typePrice },
      ],
      change: [
        { on: '[data-mi-include]', run: include },
        { on: '[data-mi-price], [data-mi-name]', run: showFaults },
        { on: '[data-mi-bulk]', run: chooseBulk },
      ],
    })
  }

  /** What follows from a letter that was typed, while the field stays in its owner's hands. */
  function refresh({ form }: HTMLInputElement): void {
    if (!review || !form) return
    const { label, disabled } = submitState(review)
    const submit = form.querySelector<HTMLButtonElement>('[type="submit"]')
    if (submit) Object.assign(submit, { textContent: label, disabled })
    const summary = form.querySelector('[data-mi-summary] b')
    if (summary) summary.textContent = summaryText(review)
  }

  /** Drawn anew, the sheet would take away the button that somebody goes on to from the field. */
  function showFaults({ form }: HTMLInputElement): void {
    if (!review || !form) return
    const problems = validateDraft(review.draft)
    for (const place of form.querySelectorAll<HTMLElement>('[data-mi-fault]')) {
      const line = lineOf(place.dataset.miFault)
      place.textContent = line ? faultOf(line, problems) : ''
    }
  }

  const lineOf = (key: string | undefined) => review?.draft.items.find((line) => line.key === key)

  function typeName(input: HTMLInputElement): void {
    const line = lineOf(input.dataset.miName)
    if (!line) return
    line.name = input.value
    if (line.error === 'IMPORT_NAME_MISSING' && line.name.trim()) delete line.error
    refresh(input)
  }

  function typePrice(input: HTMLInputElement): void {
    const line = lineOf(input.dataset.miPrice)
    if (!line) return
    const price = input.value.trim() === '' ? Number.NaN : Number(input.value)
    line.price = Number.isSafeInteger(price) && price >= 0 ? price : null
    refresh(input)
  }

  function include(input: HTMLInputElement): void {
    const line = lineOf(input.dataset.miInclude)
    if (line) line.include = input.checked
    show()
  }

  function chooseBulk(input: HTMLInputElement): void {
    const name = input.dataset.miBulk
    if (review && (name === 'category' || name === 'tax')) review.bulk[name] = input.value
  }

  // ---------- several lines at once ----------

  function eachSelected(change: (line: DraftItem, open: Review) => void): void {
    if (!review) return
    if (!review.selected.size) {
      client.toast(t('mi.nothingSelected'), { error: true })
      return
    }
    for (const line of review.draft.items) if (review.selected.has(line.key)) change(line, review)
    show()
  }

  /** The chosen category in the draft, where one of the shop may not stand yet. */
  function chosenCategory({ draft, bulk }: Review): string {
    const chosen = bulk.category || draft.categories[0]?.key || ''
    if (!chosen.startsWith(OWN)) return chosen
    const existingId = chosen.slice(OWN.length)
    const known = draft.categories.find((category) => category.existingId === existingId)
    if (known) return known.key
    const name = findById(client.state.categories, existingId)?.name ?? existingId
    const action: DraftCategory['action'] = 'existing'
    const category: DraftCategory = { key: `x${existingId}`, name, action, existingId, low: [] }
    draft.categories.push(category)
    bulk.category = category.key
    return category.key
  }

  function setExtras(line: DraftItem, { extras }: Review, more: { taxIds?: string[]; active?: boolean }): void {
    const { active, ...kept } = { ...extras.get(line.key), ...more }
    extras.set(line.key, { ...kept, ...(active === false && { active }) })
  }

  // ---------- creating ----------

  /** New dishes start as the shop's others: with their taxes, and in a class that the region taxes. */
  function withTerms(record: DraftRecord, open: Review): DraftRecord {
    const { state } = client
    const prefix = importPrefix(open.job.id)
    const { entity, data } = record
    const line = entity === 'items' && open.draft.items.find((row) => data.id === `${prefix}-item-${row.line}`)
    let more: object = {}
    if (line) {
      const categoryId = (data.categoryId as string | undefined) ?? null
      const { taxIds = usualTaxes(state)({ categoryId }), active } = open.extras.get(line.key) ?? {}
      more = { ...(taxIds.length && { taxIds }), ...(active === false && { active }) }
    } else if (entity === 'categories') {
      const taxClass = usualClass(state, 'food_beverage')
      more = taxClass ? { taxClass } : {}
    }
    if (!Object.keys(more).length) return record
    const changed = { entity, data: { ...data, ...more } }
    const start = record.id.slice(0, record.id.lastIndexOf('-'))
    return { ...record, ...changed, id: `${start}-${contentTag(changed)}` }
  }

  /** What creation would send for the menu under review. */
  function commands(): DraftRecord[] {
    if (!review) return []
    const { draft, job } = review
    const records = draftCommands(draft, { jobId: job.id, at: draft.at ?? client.now() })
    return records.map((record) => withTerms(record, review as Review))
  }

  /** The server has each of them, also where the till's own sync was quicker. */
  async function assertTaken(sent: readonly { id: string }[]): Promise<void> {
    for (let from = 0; from < sent.length; from += CONFIRMED_AT_ONCE) {
      const some = sent.slice(from, from + CONFIRMED_AT_ONCE)
      const { accepted = [] } = (await confirm(some)) as { accepted?: readonly string[] }
      if (some.some(({ id }) => !accepted.includes(id))) throw new Error(t('mi.failedGeneric'))
    }
  }

  async function create(): Promise<void> {
    const open = review
    if (!open || open.creating) return
    open.creating = true
    try {
      const records = commands()
      const { items } = draftSummary(open.draft)
      const sent = []
      for (const { entity, data } of records) sent.push(await client.command('entity.upsert', data, { entity }))
      await assertTaken(sent)
      await applied(open.job.id, sent)
      review = null
      finishSheet(client, t('mi.created', { count: items }))
    } finally {
      open.creating = false
    }
  }

  const actions: ActionTable = {
    'mi-select': ({ dataset }) => {
      const { id = '' } = dataset
      if (review && !review.selected.delete(id)) review.selected.add(id)
      show()
    },
    'mi-all': () => {
      if (!review) return
      const keys = selectable(review).map(({ key }) => key)
      const { selected } = review
      review.selected = new Set(keys.every((key) => selected.has(key)) ? [] : keys)
      show()
    },
    'mi-source': ({ dataset }) => {
      if (review) review.source = review.source === dataset.id ? '' : (dataset.id ?? '')
      show()
    },
    'mi-category': () =>
      eachSelected((line, open) => {
        line.categoryKey = chosenCategory(open)
      }),
    'mi-tax': () =>
      eachSelected((line, open) => setExtras(line, open, { taxIds: open.bulk.tax ? [open.bulk.tax] : [] })),
    'mi-off': () => eachSelected((line, open) => setExtras(line, open, { active: false })),
    'mi-on': () => eachSelected((line, open) => setExtras(line, open, { active: true })),
  }

  return {
    actions,
    commands,
    open(job: MenuJob): void {
      if (!job.draft) return
      const bulk = { category: '', tax: '' }
      const draft = clone(job.draft)
      review = { job, draft, selected: new Set(), extras: new Map(), source: '', bulk, creating: false }
      show()
    },
  }
}
