import { expect, test, vi } from 'vitest'
import { invalidField } from './form-check.ts'

vi.stubGlobal('CSS', { escape: String })

function fieldOf(name: string, fault: Partial<ValidityState>, more = {}) {
  const attributes: Record<string, string> = { min: '1000', max: '2' }
  return {
    id: `field-${name}`,
    type: 'number',
    willValidate: true,
    validity: { valid: !Object.keys(fault).length, ...fault },
    ownerDocument: { querySelector: (selector: string) => selector.includes(name) && { textContent: ` ${name} ` } },
    getAttribute: (attribute: string) => attributes[attribute] ?? null,
    closest: () => null,
    focus: vi.fn(),
    ...more,
  }
}

function check(elements: object[], form = {}) {
  const said: string[] = []
  const found = invalidField(
    { noValidate: true, elements, querySelector: () => null, ...form } as unknown as HTMLFormElement,
    (text) => said.push(text),
  )
  return { found, said }
}

test.each([
  [{ valueMissing: true }, 'Price: required.'],
  [{ rangeUnderflow: true }, 'Price: at least 1.000.'],
  [{ rangeOverflow: true }, 'Price: 2 at most.'],
  [{ badInput: true }, 'Price: invalid value.'],
])('%o reads "%s"', (fault, text) => {
  expect(check([fieldOf('Price', fault)]).said).toEqual([text])
})

test('the first wrong field speaks and takes the focus; one that takes no part is left alone', () => {
  const [off, good, wrong, later] = [
    fieldOf('Off', { valueMissing: true }, { willValidate: false }),
    fieldOf('Good', {}),
    fieldOf('Name', { valueMissing: true }),
    fieldOf('Note', { valueMissing: true }),
  ]
  expect(check([off, good, wrong, later])).toEqual({ found: true, said: ['Name: required.'] })
  expect(wrong.focus).toHaveBeenCalledOnce()
  expect(later.focus).not.toHaveBeenCalled()
  expect(check([wrong], { noValidate: false }).found).toBe(false)
})
