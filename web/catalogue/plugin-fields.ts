import { isPlainObject } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { formValues } from '../ui/forms.ts'
import type { Content } from '../ui/html.ts'
import type { ItemPart } from './item-form.ts'

/** Matches `ext.<plugin>.<field>`. */
const FIELD_NAME = /^ext\.([^.]+)\.([^.]+)$/

/** Fields that plugins add to the item form. Each is saved under the plugin in its name. */
export const pluginFields = (draw: (item: Item | undefined) => Content): ItemPart => ({
  itemSection: draw,
  applyItem(form, fields, stored) {
    for (const [name, value] of Object.entries(formValues(form))) {
      const [, plugin, field] = FIELD_NAME.exec(name) ?? []
      if (!plugin || !field) continue
      const ext = isPlainObject(fields.ext) ? fields.ext : { ...stored?.ext }
      const pluginValues = isPlainObject(ext[plugin]) ? ext[plugin] : {}
      fields.ext = { ...ext, [plugin]: { ...pluginValues, [field]: value } }
    }
  },
})
