import { searchText } from '../../shared/core/search-text.ts'
import { rowsOf } from '../../shared/schemas/fields.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { empty, tag } from '../ui/states.ts'
import { type ListColumn, rowButton, table } from '../ui/tables.ts'
import { colorDot } from './color-choice.ts'
import type { EntityForms, FormField, FormRow } from './entity-forms.ts'

/** The list of any simple record, with the columns that its form names first. */

export const editButton = (entity: string, id: string): Markup =>
  rowButton(t('common.edit'), 'edit-entity', { id, attrs: { 'data-entity': entity } })

/** A card names them: a phone number or a choice in words speaks for itself, a figure doesn't. */
const NAMED: readonly (string | undefined)[] = [undefined, 'text', 'number', 'checkbox', 'password', 'color']

function cell({ name, type = 'text', options }: FormField, row: FormRow): Content {
  const value = row[name]
  if (type === 'password') return '—'
  if (type === 'color') return colorDot(String(value))
  if (type === 'checkbox') return t(value ? 'common.yes' : 'common.no')
  const choice = options?.options?.find((one) => typeof one === 'object' && String(one.id) === String(value))
  const text = (typeof choice === 'object' && choice.name) || String(value ?? '')
  // A card that says "Tunai" needs no second line that says it again.
  if (text && text === row.name) return html`<span class="said">${text}</span>`
  return text && text !== '0' ? text : html`<span class="nil">${text || '—'}</span>`
}

export function createEntityTable(client: Pick<Client, 'state' | 'page' | 'can'>, forms: EntityForms) {
  function itemCounts(): Map<unknown, number> {
    const counts = new Map<unknown, number>()
    for (const { categoryId, deleted } of client.state.items) {
      if (!deleted) counts.set(categoryId, (counts.get(categoryId) ?? 0) + 1)
    }
    return counts
  }

  return function entityTable(entity: string): Markup {
    const form = forms[entity]?.()
    if (!form) throw new Error(t('edit.unknownType'))
    const fields = form.fields.slice(1, 3)
    const words = client.page.search.toLowerCase()
    const found = rowsOf<FormRow>({ ...client.state }, entity).filter(
      (row) => !words || searchText(row).includes(words),
    )
    const edits = client.can('catalog.write')
    const counts = entity === 'categories' ? itemCounts() : null
    const titled = (row: FormRow): Content =>
      form.icon ? html`<span class="card-icon">${form.icon(row)}</span>${name(row)}` : name(row)
    const name = (row: FormRow): Content => {
      if (row.active === false) return html`<span class="muted">${row.name}</span> ${tag(t('roles.inactive'))}`
      return counts
        ? html`${row.name}<small>${t('common.items', { count: counts.get(row.id) ?? 0 })}</small>`
        : row.name
    }
    if (words && !found.length) return empty(t('list.noResults'), '')
    const columns: readonly ListColumn<FormRow>[] = [
      { label: form.label, card: 'title', cell: titled, initials: (row) => row.name },
      ...fields.map((field) => ({
        label: field.label,
        named: NAMED.includes(field.type),
        cell: (row: FormRow) => cell(field, row),
      })),
      { label: '', card: 'action', cell: ({ id }) => edits && editButton(entity, id) },
    ]
    return table(columns, found)
  }
}
