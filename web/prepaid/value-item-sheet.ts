/*
 * Builds the function that opens the sheet of a prepaid item and saves its form. The name field is
 * made here, while a `ValueFieldSet` draws the value fields, adapts them when a control changes
 * and reads them on submit. Submitting merges the form into the stored record or a new one, and
 * the sheet is finished once the save succeeds.
 */
import { type ValueCells, valueFields } from '../../shared/catalogue/value-fields.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { Client, OpensSheets, SheetListener } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { t } from '../i18n.ts'
import { saveEntity } from '../shell/entities.ts'
import { requiredText } from '../shell/form-check.ts'
import { textField } from '../ui/fields.ts'
import { type Content, html } from '../ui/html.ts'

/** Edits an item that sells value, which has fewer fields than other items. */

const MAX_NAME = 120

/** The fields for value in the item form. */
export interface ValueFieldSet {
  valueFieldsHtml(item: Partial<Item>): Content
  syncValue(control: Element): void
  readValue(form: HTMLFormElement): ValueCells
}

type ItemClient = Pick<Client, 'state' | 'can' | 'uid' | 'command' | 'roleId' | OpensSheets>

export function createValueItemSheet(client: ItemClient, { valueFieldsHtml, syncValue, readValue }: ValueFieldSet) {
  /** Opens the sheet of an item, or of a new one if the id is empty. */
  return function itemSheet(id: string): void {
    if (!client.can('catalog.write')) throw new Error(t('auth.ownerOnly'))
    const stored = findById(client.state.items, id)
    const categoryId = client.state.categories[0]?.id
    const name = textField('name', t('common.name'), stored?.name, MAX_NAME, { required: true })

    async function submit(form: HTMLFormElement): Promise<void> {
      const typedName = requiredText(form, 'name', 'prepaid.item.nameRequired')
      // A new item gets its id on submit, and the first category if the shop has one; otherwise
      // the key is left out.
      const record = stored ?? { id: client.uid(), active: true, ...(categoryId && { categoryId }) }
      // Later spreads win, so form values replace those of the record, while fields without an
      // input, such as `active`, are carried over.
      const item = { ...record, name: typedName, ...valueFields(readValue(form), stored) }
      // `stored` is the item as it was when the sheet opened, the base that tells edits made here
      // from a colleague's changes.
      await saveEntity(client, 'items', stored, item)
      finishSheet(client, t('prepaid.item.saved'))
    }
    const change: readonly SheetListener[] = [{ on: '[data-value-type], [data-value-free]', run: syncValue }]
    client.showModal(stored?.name ?? t('prepaid.item.new'), html`${name}${valueFieldsHtml(stored ?? {})}`, submit, {
      cta: true,
      submit: t('common.save'),
      name: 'prepaid-item',
      change,
    })
  }
}
