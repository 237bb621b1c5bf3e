import { vi } from 'vitest'

/**
 * A form as `formValues` and `checkedValues` read it, for tests without a browser: texts as typed, boxes as ticked, and
 * of boxes that share a name the ticked ones.
 */
export function fakeForm(values: Readonly<Record<string, string | boolean | readonly string[]>>): HTMLFormElement {
  const entries = Object.entries(values)
  const texts = entries.filter(([, value]) => typeof value === 'string')
  vi.stubGlobal('FormData', function entries() {
    return texts
  })
  const fields = entries.flatMap(([name, checked]) => (typeof checked === 'boolean' ? { name, checked } : []))
  const elements = entries.flatMap(([name, ticked]) =>
    Array.isArray(ticked) ? ticked.map((value) => ({ name, value, checked: true })) : [],
  )
  return { elements, querySelectorAll: () => fields, querySelector: () => null } as unknown as HTMLFormElement
}
