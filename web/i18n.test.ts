/*
 * Checks how texts are looked up and filled in, how the language is chosen, and how money and
 * dates are written. The dictionaries and the current language are state of their modules, so the
 * tests add keys of their own and the language is reset after each one. Tests about the device's
 * settings stub the globals first and then import the module again, since it reads them while
 * loading.
 */
import { afterEach, expect, test, vi } from 'vitest'
import * as i18n from './i18n.ts'
import { DICTIONARIES } from './locales/dictionaries.ts'

const { detectLanguage, formatDate, formatMoney, formatNumber, setLanguage, t, tIf, translate, translator } = i18n

// Keys of the test's own, so that no wording of the shop's texts can break it.
const add = (language: i18n.Language, key: string, text: (typeof DICTIONARIES)['en'][string]) => {
  // This writes to the dictionary that the module itself uses, so the key stays for the rest of
  // the tests. The cast is needed because TextKey doesn't know it.
  DICTIONARIES[language][key] = text
  return key as i18n.TextKey
}
const items = add('en', 'test.items', { one: '{count} item', other: '{count} items' })
add('fr', 'test.items', { one: '{count} article', other: '{count} articles' })
add('id', 'test.items', { other: '{count} produk' })
/**
 * Only English gets this text, which the test of the fallback relies on.
 */
const hello = add('en', 'test.hello', 'Hello {name}, {{shop}}')

afterEach(() => {
  setLanguage('en')
  vi.unstubAllGlobals()
  // Without this, a later import would return the module already loaded, with the language it
  // chose then.
  vi.resetModules()
})

// A formatted count such as "1.000" is printed as it is and takes the plural, although read as a
// plain number it would be 1. French uses the singular for 0. It also has a plural form of its own
// for a million, which this text lacks, so "other" is used.
test.each([
  ['en', 1, '1 item'],
  ['en', '1', '1 item'],
  ['en', 0, '0 items'],
  ['en', '1.000', '1.000 items'],
  ['fr', 0, '0 article'],
  ['fr', 1_000_000, '1\u00a0000\u00a0000 articles'],
  ['id', 1, '1 produk'],
  ['en', undefined, '{count} items'],
])('translate uses the right plural in %s for the count %j: "%s"', (language, count, text) => {
  expect(translate(language, items, { count })).toBe(text)
})

test('placeholders of a text are filled in once, and stay visible without a value', () => {
  expect(t(hello)).toBe('Hello {name}, {{shop}}')
  expect(t(hello, { name: null })).toBe('Hello {name}, {{shop}}')
  expect(t(hello, { name: 0 })).toBe('Hello 0, {{shop}}')
  // The value looks like a placeholder and a replacement pattern, and must come out as typed.
  expect(t(hello, { name: '{name} $&' })).toBe('Hello {name} $&, {{shop}}')
})

test('an unknown text key is a type error', () => {
  // @ts-expect-error no file of rows has it
  expect(t('movement.nothing')).toBe('movement.nothing')
  // The wider type makes the compiler check the keys for both values, though only one is used at
  // run time.
  const type = 'sale' as 'sale' | 'refund'
  expect(t(`movement.${type}`)).toBe('Sale')
})

test('a text that a language lacks is shown in English, and an unknown one as its key', () => {
  expect(translate('fr', hello, { name: 'Sari' })).toBe('Hello Sari, {{shop}}')
  // hasKey looks at the given language alone, without the fallback to English that translate has.
  expect([i18n.hasKey('test.hello', 'fr'), i18n.hasKey('test.hello', 'en'), i18n.hasKey('test.hello', 'de')]).toEqual([
    false,
    true,
    false,
  ])
  expect(t('test.nowhere' as i18n.TextKey)).toBe('test.nowhere')
  // "constructor" is inherited by ordinary objects, so a lookup that doesn't check for own keys
  // would find something here.
  expect([tIf('test.nowhere'), tIf('constructor'), tIf('test.hello', { name: 'A' })]).toEqual([
    undefined,
    undefined,
    'Hello A, {{shop}}',
  ])
})

test('an unsupported language is replaced by English, and in a translator by the screen’s language', () => {
  expect(['fr', 'de'].map(setLanguage)).toEqual(['fr', 'en'])
  // The translator is made while the screen is in English and used after the change to French. It
  // has to read the screen's language at each call, not keep the one from its creation.
  const follow = translator('de')
  setLanguage('fr')
  expect(follow(items, { count: 2 })).toBe('2 articles')
  expect(i18n.localeOf('de')).toBe('en-ID')
})

// The first supported language wins, even after an unsupported one. "in" is an older code for
// Indonesian, and a tag may have an underscore instead of a hyphen.
test.each([
  [['in-ID'], 'id'],
  [['fr_CA'], 'fr'],
  [['de-DE', 'id'], 'id'],
  [['de'], 'en'],
  [[], 'en'],
])('detectLanguage of the device languages %j is %s', (tags, language) => {
  expect(detectLanguage(tags)).toBe(language)
})

test('a supported language that was saved on the device is used instead of the browser’s', async () => {
  const store = new Map([['tobrena-language', 'fr']])
  vi.stubGlobal('navigator', { languages: ['id-ID'] })
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => store.get(key) ?? null,
    setItem: (key: string, value: string) => store.set(key, value),
  })
  const loaded = await import('./i18n.ts')
  expect(loaded.getLanguage()).toBe('fr')
  // An unsupported language is refused and leaves the saved one in place. If one is in the storage
  // anyway, as below, it is ignored and the browser's language counts.
  expect([loaded.saveDeviceLanguage('de'), store.get('tobrena-language')]).toEqual([false, 'fr'])
  store.set('tobrena-language', 'de')
  expect(loaded.deviceLanguage()).toBe('id')
})

test('texts are English without stored settings, and a chosen language works although it can’t be stored', async () => {
  for (const name of ['navigator', 'localStorage', 'document']) vi.stubGlobal(name, undefined)
  const loaded = await import('./i18n.ts')
  // The items run in order: the language is English on loading, saving reports false because there
  // is no storage, and the choice is still kept in memory.
  expect([loaded.getLanguage(), loaded.saveDeviceLanguage('id'), loaded.deviceLanguage()]).toEqual(['en', false, 'id'])
})

test('amounts have no decimals and keep their currency in every language', () => {
  expect(formatMoney(15000)).toBe('Rp\u00a015.000')
  // The amount is rounded, not cut off: 15000.6 becomes 15 001.
  expect(formatMoney(15000.6, { lang: 'fr', currency: '' })).toBe('15\u00a0001\u00a0IDR')
  expect(formatMoney(null)).toBe('Rp\u00a00')
  expect(formatNumber(2500.5, 'id')).toBe('2.500,5')
})

test('dates are in the shop’s time zone, and a missing date is a dash', () => {
  // 16:05 UTC is 00:05 on the next day in the shop's zone. That also turns Sunday into Monday in
  // the line below.
  expect(formatDate('2026-03-01T16:05:00Z', undefined, 'id')).toBe('02 Mar, 00.05')
  expect(formatDate('2026-03-01T16:05:00Z', { weekday: 'long' }, 'fr')).toBe('lundi')
  // Zero counts as a missing date, not as the start of 1970, and text that is no date gives a dash
  // instead of an error.
  expect([null, '', 0, 'soon'].map((value) => formatDate(value))).toEqual(['—', '—', '—', '—'])
})
