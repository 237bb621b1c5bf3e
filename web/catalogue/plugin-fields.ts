import { isPlainObject } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { formValues } from '../ui/forms.ts'
import type { Content } from '../ui/html.ts'
import type { ItemPart } from './item-form.ts'

/** Of a field of a plugin: `ext.<plugin>.<field>`. */
const NAME = /^ext\.([^.]+)\.([^.]+)$/

/** What plugins add to the form of an item: each field is saved under the plugin that its name tells. */
export const pluginFields = (draw: (item: Item | undefined) => Content): ItemPart => ({
  itemSection: draw,
  applyItem(form, fields, stored) {
    for (const [name, value] of Object.entries(formValues(form))) {
      const [, plugin, field] = NAME.exec(name) ?? []
      if (!plugin || !field) continue
      const ext = isPlainObject(fields.ext) ? fields.ext : { ...stored?.ext }
      const own = isPlainObject(ext[plugin]) ? ext[plugin] : {}
      fields.ext = { ...ext, [plugin]: { ...own, [field]: value } }
    }
  },
})
