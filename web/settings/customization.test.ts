/*
 * Types a search into the settings page in several languages and checks which cards stay visible.
 * The input listener stores the search, and the next `body()` applies it to the rows.
 */
import { expect, test } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import { type Language, setLanguage } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { createCustomizationUI } from './customization.ts'

test.each<[Language, string, string[]]>([
  ['id', 'pajak', ['taxes']],
  ['en', 'qris', ['paymentMethods', 'proofPhoto']],
  ['fr', 'especes', ['paymentMethods']],
  ['en', 'payment  photo', ['proofPhoto']],
  ['en', 'elephant', []],
])('searching the settings in %s for "%s" shows the matching cards', (language, search, found) => {
  setLanguage(language)
  const client = { state: shop(), render() {} }
  // This document finds no elements, so the listener hides nothing by itself; the result must come
  // from the search it remembers.
  const document = { querySelectorAll: () => [], querySelector: () => null } as unknown as Document
  const { page, input } = createCustomizationUI(client, { document, orderTypesSubtitle: () => '' })
  input[0]?.run({ value: search } as HTMLInputElement, new Event('input'))
  const rows = html`${page.body()}`.text.match(/<button[^>]*data-cus-card[^>]*>/g) ?? []
  const shown = rows.filter((row) => !/ hidden/.test(row)).map((row) => /data-id="(\w+)"/.exec(row)?.[1])
  expect(shown).toEqual(found)
  setLanguage('en')
})
