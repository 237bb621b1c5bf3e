import { vi } from 'vitest'

/** A form as `formValues` reads it, for tests without a browser: texts as typed, boxes as ticked. */
export function fakeForm(values: Readonly<Record<string, string | boolean>>): HTMLFormElement {
  const boxes = Object.entries(values).filter(([, value]) => typeof value === 'boolean')
  const texts = Object.entries(values).filter(([, value]) => typeof value === 'string')
  vi.stubGlobal('FormData', function entries() {
    return texts
  })
  const fields = boxes.map(([name, checked]) => ({ name, checked }))
  return { querySelectorAll: () => fields, querySelector: () => null } as unknown as HTMLFormElement
}
