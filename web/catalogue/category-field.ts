/*
 * Draws a category select together with a hidden name field, reveals that field while the option
 * for a new category is chosen, and turns the submitted form into a category id. A caller must
 * await saveCategory before it saves the item, since the item needs the id that comes back. The
 * last id created is kept between calls for a repeated save.
 */
import { defaultTaxClass } from '../../shared/catalogue/new-item.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { Client, SheetListener } from '../client/client.ts'
import { t } from '../i18n.ts'
import { saveEntity } from '../shell/entities.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'

/** The category field of the item form, which can also add a new category. */

const NEW_CATEGORY = '+'

type CategoryClient = Pick<Client, 'state' | 'command' | 'roleId' | 'uid'>

export function createCategoryField(client: CategoryClient) {
  /** Used again if the item was refused after its new category had been saved. */
  let lastCreated = { id: '', name: '' }

  function categoryField({ categoryId }: Partial<Item>): Markup {
    const newOption = { id: NEW_CATEGORY, name: t('item.newCategory') }
    const options = [{ id: '', name: t('item.noCategory') }, ...client.state.categories, newOption]
    const name = field('newCategory', t('item.newCategoryName'), '', 'text', {
      required: true,
      attrs: { maxlength: 120 },
    })
    // The fieldset starts disabled as well as hidden: a required input that is merely hidden would
    // still block submitting the form. The toggle therefore changes both together.
    return html`${field('categoryId', t('common.category'), categoryId, 'select', { options })}<fieldset class="new-category" hidden disabled>${name}</fieldset>`
  }

  const toggleNewCategory: SheetListener['run'] = ({ form, value }) => {
    const fieldset = form?.querySelector<HTMLFieldSetElement>('.new-category')
    if (!fieldset) return
    const isNew = value === NEW_CATEGORY
    Object.assign(fieldset, { hidden: !isNew, disabled: !isNew })
    if (isNew) fieldset.querySelector('input')?.focus()
  }

  /** Returns the id of the chosen category. A new one is saved first, unless its name exists. */
  async function saveCategory(form: HTMLFormElement): Promise<string | null> {
    const chosen = formText(form, 'categoryId')
    // The option for no category has an empty id, which is returned as null.
    if (chosen !== NEW_CATEGORY) return chosen || null
    const name = formText(form, 'newCategory')
    // Case and the spaces around a stored name are ignored, so a stored " Tea " is found for "tea"
    // and no second category is made.
    const existing = client.state.categories.find((row) => row.name.trim().toLowerCase() === name.toLowerCase())
    if (existing) return existing.id
    // A repeated call with the same name keeps its id, so it saves the same record again instead
    // of adding another.
    if (lastCreated.name !== name) lastCreated = { id: client.uid(), name }
    const taxClass = defaultTaxClass(client.state)
    await saveEntity(client, 'categories', findById(client.state.categories, lastCreated.id), {
      ...lastCreated,
      ...(taxClass && { taxClass }),
    })
    return lastCreated.id
  }

  return { categoryField, toggleNewCategory, saveCategory }
}
