import { vi } from 'vitest'

/** As much of a form as handlers read, for tests without a page. */

interface FakeField {
  name: string
  value: string
  type: string
  checked: boolean
}

/**
 * Also replaces the global `FormData`, until the next test file. Takes a text for a text field or radio button, a
 * boolean for a switch, and a list for ticked boxes with the same name.
 */
export function fakeForm(values: Readonly<Record<string, string | boolean | readonly string[]>>): HTMLFormElement {
  const elements = Object.entries(values).flatMap(([name, value]): FakeField[] => {
    if (typeof value === 'string') return [{ name, value, type: 'text', checked: false }]
    if (typeof value === 'boolean') return [{ name, value: 'on', type: 'checkbox', checked: value }]
    return value.map((id) => ({ name, value: id, type: 'checkbox', checked: true }))
  })
  const boxes = elements.filter(({ type }) => type === 'checkbox')
  vi.stubGlobal('FormData', FakeFormData)
  return { elements, querySelectorAll: () => boxes, querySelector: () => null } as unknown as HTMLFormElement
}

class FakeFormData {
  readonly fields: readonly FakeField[]
  constructor(form: HTMLFormElement) {
    this.fields = [...form.elements] as unknown as FakeField[]
  }
  *[Symbol.iterator]() {
    for (const { name, value, type, checked } of this.fields) if (type !== 'checkbox' || checked) yield [name, value]
  }
}
