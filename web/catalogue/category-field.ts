import { usualClass } from '../../shared/catalogue/new-item.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { Client, SheetListener } from '../client/client.ts'
import { t } from '../i18n.ts'
import { saveEntity } from '../shell/entities.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'

/** What an item is sorted under. Whoever writes their first ones names a new category where they need it. */

const NEW = '+'

type CategoryClient = Pick<Client, 'state' | 'command' | 'roleId' | 'uid'>

export function createCategoryField(client: CategoryClient) {
  /** The same one again, when the item was refused after its category was stored. */
  let created = { id: '', name: '' }

  function categoryField({ categoryId }: Partial<Item>): Markup {
    const added = { id: NEW, name: t('item.newCategory') }
    const options = [{ id: '', name: t('item.noCategory') }, ...client.state.categories, added]
    const name = field('newCategory', t('item.newCategoryName'), '', 'text', {
      required: true,
      attrs: { maxlength: 120 },
    })
    return html`${field('categoryId', t('common.category'), categoryId, 'select', { options })}<fieldset class="new-category" hidden disabled>${name}</fieldset>`
  }

  const syncNew: SheetListener['run'] = ({ form, value }) => {
    const part = form?.querySelector<HTMLFieldSetElement>('.new-category')
    if (!part) return
    const isNew = value === NEW
    Object.assign(part, { hidden: !isNew, disabled: !isNew })
    if (isNew) part.querySelector('input')?.focus()
  }

  /** The category that the form names, stored first where there is none of that name. */
  async function storeCategory(form: HTMLFormElement): Promise<string | null> {
    const chosen = formText(form, 'categoryId')
    if (chosen !== NEW) return chosen || null
    const name = formText(form, 'newCategory')
    const same = client.state.categories.find((row) => row.name.trim().toLowerCase() === name.toLowerCase())
    if (same) return same.id
    if (created.name !== name) created = { id: client.uid(), name }
    const taxClass = usualClass(client.state)
    await saveEntity(client, 'categories', findById(client.state.categories, created.id), {
      ...created,
      ...(taxClass && { taxClass }),
    })
    return created.id
  }

  return { categoryField, syncNew, storeCategory }
}
