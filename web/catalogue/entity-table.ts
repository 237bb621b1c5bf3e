/*
 * Renders a collection as a table whose columns come from the field descriptions that also make
 * its edit form. The title cell shows the name, two more columns follow the form's next fields,
 * and the last holds the edit button. createEntityTable returns a function that reads the records,
 * the search text and the permission at each call, so that rendering again is enough to show a
 * change.
 */
import { searchText } from '../../shared/core/search-text.ts'
import { rowsOf } from '../../shared/schemas/fields.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { empty, tag } from '../ui/states.ts'
import { type ListColumn, rowButton, table } from '../ui/tables.ts'
import { colorDot } from './color-choice.ts'
import type { EntityForms, FormField, FormRow } from './entity-forms.ts'

/** Lists of simple records. Their columns are among the first fields of the form. */

export const editButton = (entity: string, id: string): Markup =>
  rowButton(t('common.edit'), 'edit-entity', { id, attrs: { 'data-entity': entity } })

/** Types of fields that have a label on a phone's cards: a figure needs one, a phone number or a choice doesn't. */
const LABELLED_TYPES: readonly (string | undefined)[] = [undefined, 'text', 'number', 'checkbox', 'password', 'color']

function renderCell({ name, type = 'text', options }: FormField, row: FormRow): Content {
  const value = row[name]
  if (type === 'password') return '—'
  if (type === 'color') return colorDot(String(value))
  if (type === 'checkbox') return t(value ? 'common.yes' : 'common.no')
  // Compares as text, so a stored 5 matches an option with the id '5'. Options that are plain
  // texts are passed over, and the value itself is shown.
  const choice = options?.options?.find((option) => typeof option === 'object' && String(option.id) === String(value))
  const text = (typeof choice === 'object' && choice.name) || String(value ?? '')
  // Marks a text that repeats the name, so that cards can hide it.
  if (text && text === row.name) return html`<span class="said">${text}</span>`
  // Zero and empty values are dimmed: 0 shows as a dimmed 0, null as a dimmed dash.
  return text && text !== '0' ? text : html`<span class="nil">${text || '—'}</span>`
}

export function createEntityTable(client: Pick<Client, 'state' | 'page' | 'can'>, forms: EntityForms) {
  // Counts in a single pass over the items, rather than one pass for each category row. Deleted
  // items don't count.
  function itemCountsByCategory(): Map<unknown, number> {
    const counts = new Map<unknown, number>()
    for (const { categoryId, deleted } of client.state.items) {
      if (!deleted) counts.set(categoryId, (counts.get(categoryId) ?? 0) + 1)
    }
    return counts
  }

  return function entityTable(entity: string): Markup {
    const form = forms[entity]?.()
    if (!form) throw new Error(t('edit.unknownType'))
    // The first field is left out, as the title column stands for it. A form with four fields
    // shows its second and third.
    const fields = form.fields.slice(1, 3)
    const query = client.page.search.trim().toLowerCase()
    const rows = rowsOf<FormRow>({ ...client.state }, entity).filter((row) => !query || searchText(row).includes(query))
    const canEdit = client.can('catalog.write')
    const counts = entity === 'categories' ? itemCountsByCategory() : null
    const titleCell = (row: FormRow): Content =>
      form.icon ? html`<span class="card-icon">${form.icon(row)}</span>${nameCell(row)}` : nameCell(row)
    const nameCell = (row: FormRow): Content => {
      // Only a stored false means inactive. Records without this field are shown as usual.
      if (row.active === false) return html`<span class="muted">${row.name}</span> ${tag(t('roles.inactive'))}`
      return counts
        ? html`${row.name}<small>${t('common.items', { count: counts.get(row.id) ?? 0 })}</small>`
        : row.name
    }
    // Applies only to a search. A collection without records still gets its table, with no rows.
    if (query && !rows.length) return empty(t('list.noResults'), '')
    const columns: readonly ListColumn<FormRow>[] = [
      { label: form.label, card: 'title', cell: titleCell, initials: (row) => row.name },
      ...fields.map((field) => ({
        label: field.label,
        named: LABELLED_TYPES.includes(field.type),
        cell: (row: FormRow) => renderCell(field, row),
      })),
      { label: '', card: 'action', cell: ({ id }) => canEdit && editButton(entity, id) },
    ]
    return table(columns, rows)
  }
}
