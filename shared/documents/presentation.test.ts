/*
 * Checks the presentation of receipts: its hash, how issued texts override current settings, the
 * tax lines of templates and the shop's name and address. It also checks the preview of prices
 * with taxes. Expected hashes and amounts are written out, so a change in how they are computed
 * fails here.
 */
import { expect, test } from 'vitest'
import { defaultSettings, type Settings } from '../schemas/settings.ts'
import type { Store } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { run, shop } from '../testing/shop.ts'
import { fingerprint } from './fingerprint.ts'
import { fiscalPreview } from './fiscal-preview.ts'
import {
  presentationHash,
  presentationSettings,
  receiptPresentation,
  withShopDetails,
  withTaxLines,
} from './presentation.ts'

const settings: Settings = defaultSettings()

// The exact values matter because hashes are stored with receipts and compared later: with another
// algorithm, the logo hash of an old receipt would no longer match.
test.each([
  ['', 'cbf29ce484222325'],
  ['abc', '89af2a6c3eab602e'],
])('the fingerprint of "%s" is %s', (text, expected) => {
  expect(fingerprint(text)).toBe(expected)
})

test('a receipt keeps the name, footer and language with which it was issued', () => {
  // Depends on the default settings, the order of the presentation's fields and the fingerprint,
  // so a change to any of them shows up here.
  expect(presentationHash(receiptPresentation(settings))).toBe('525409d7cf19dc62')

  const issuedSettings: Settings = {
    ...settings,
    businessName: '',
    receiptFooter: '',
    logoDataUrl: 'data:old',
    reviewUrl: 'x'.repeat(600),
  }
  // The language passed in goes before the one in the settings, and the empty business name gets
  // the default.
  const issued = receiptPresentation(issuedSettings, { language: 'fr' })
  expect(issued).toMatchObject({ businessName: 'Tobrena', paperWidth: 80, language: 'fr' })
  expect(issued.reviewUrl).toHaveLength(500)

  const currentSettings: Settings = {
    ...issuedSettings,
    businessName: 'New name',
    receiptFooter: 'New footer',
    receiptLanguage: 'id',
  }
  // The issued footer is empty and still replaces 'New footer'. The logo stays because the current
  // one has the same fingerprint.
  expect(presentationSettings(issued, currentSettings)).toMatchObject({
    businessName: 'Tobrena',
    receiptFooter: '',
    receiptLanguage: 'fr',
    logoDataUrl: 'data:old',
  })
  // A different logo is left out rather than shown on a receipt that was issued with the old one.
  expect(presentationSettings(issued, { ...currentSettings, logoDataUrl: 'data:new' }).logoDataUrl).toBe('')
  const plain = receiptPresentation({ ...issuedSettings, logoDataUrl: '' })
  expect(presentationSettings(plain, currentSettings)).toMatchObject({ logoDataUrl: '', receiptLanguage: 'id' })
})

// Trailing line breaks are dropped before the tag is added. Spaces inside the braces are accepted,
// but the tag is case-sensitive, so `{{Charges}}` doesn't count.
test.each([
  ['Total {{total}}\n\n', 'Total {{total}}\n{{taxLines}}'],
  ['{{ charges }}\n', '{{ charges }}\n'],
  ['{{Charges}}', '{{Charges}}\n{{taxLines}}'],
])('withTaxLines adds the taxes to the template %j unless it has them', (template, expected) => {
  expect(withTaxLines(template)).toBe(expected)
})

test('fiscalPreview shows a price both with taxes on top and with taxes included', () => {
  const state = shop()
  expect(fiscalPreview(state, 'main')).toBeNull()
  const taxes = [{ id: 'pb1', name: 'PB1', rate: 10, kind: 'pb1' as const }]
  const stores = state.stores.map((store) => ({ ...store, serviceChargeRate: 5 }))
  // On top: 5% of 100,000 is 5,000, and 10% of 105,000 is 10,500. Included: 100,000 / 1.155 is
  // 86,580 net, and the three parts add up to 100,000 again.
  expect(fiscalPreview(run({ ...state, taxes, stores }), 'main', 100_000)).toEqual({
    amount: 100_000,
    none: { total: 115_500, net: 100_000, service: 5_000, tax: 10_500 },
    all: { total: 100_000, net: 86_580, service: 4_329, tax: 9_091 },
  })
})

test('a receipt shows name and address of its store, unless the business has only one store', () => {
  const settings = { businessName: 'Ombak Group', address: 'Ubud', phone: '0361' } as State['settings']
  const stores = [
    { id: 'main', name: 'Dapur Ombak' },
    { id: 'beach', name: 'Toko Ombak', address: 'Canggu', phone: '0362' },
  ] as State['stores']
  const place = (storeId: string, allStores = stores) => {
    const { address, phone } = withShopDetails({ settings, stores: allStores }, storeId).settings
    return [address, phone]
  }
  expect(place('beach')).toEqual(['Toko Ombak\nCanggu', '0362'])
  expect(place('main')).toEqual(['Dapur Ombak\nUbud', '0361'])
  const depot = { id: 'depot', name: 'Gudang', kind: 'warehouse' } as Store
  // A warehouse isn't another shop, so the name of the only real store is left out.
  expect(place('main', [...stores.slice(0, 1), depot])).toEqual(['Ubud', '0361'])
})
