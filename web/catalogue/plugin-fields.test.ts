/*
 * Checks how `applyItem` files dotted form names under their plugin, with a stubbed form in place
 * of a page.
 */
import { expect, test, vi } from 'vitest'
import type { PlainObject } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { pluginFields } from './plugin-fields.ts'

test('saving an item stores its plugin fields, and keeps those of other plugins', () => {
  const boxes = [{ name: 'ext.loyalty.double', checked: true }]
  const form = { querySelectorAll: () => boxes } as unknown as HTMLFormElement
  const fields: PlainObject = { name: 'Kopi' }
  const stored = { ext: { production: { stationIds: ['bar'] } } } as unknown as Item
  const typed = new Map([
    ['name', 'Kopi'],
    ['ext.loyalty.note', 'Monday'],
  ])
  // A regular function, because `FormData` is called with `new`, which an arrow function doesn't
  // allow. The map it returns becomes the result of that call.
  vi.stubGlobal('FormData', function entries() {
    return typed
  })
  pluginFields(() => '').applyItem(form, fields, stored)
  vi.unstubAllGlobals()
  expect(fields.ext).toEqual({ production: { stationIds: ['bar'] }, loyalty: { note: 'Monday', double: true } })
})
