/*
 * Passes a copied number through the listener of the phone fields, then through the validation.
 */
import { expect, test } from 'vitest'
import { assertPhone } from '../../shared/core/validate.ts'
import { installPhoneFields } from './phone-field.ts'

test('a phone number copied from the contacts of an iPhone is accepted', () => {
  let paste: (event: object) => void = () => undefined
  // The fake page only hands out its listener.
  installPhoneFields({ addEventListener: (_type: string, run: typeof paste) => (paste = run) } as never)
  const target = { type: 'tel', value: '\u202d+62\u00a0812\u20113456\u20117890\u202c' }
  paste({ target })
  // The no-break space stays, being neither an invisible mark nor a dash.
  expect(assertPhone(target.value, 'phone')).toBe('+62\u00a0812-3456-7890')
})
