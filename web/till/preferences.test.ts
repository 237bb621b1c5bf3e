/*
 * Checks the till's device settings against a fake window and store: the defaults that follow from
 * the window size and the app, and changes made while saving fails.
 */
import { expect, test } from 'vitest'
import { createTillPreferences } from './preferences.ts'

const viewport = (innerWidth: number, innerHeight: number) => ({ innerWidth, innerHeight, addEventListener() {} })

test.each([
  ['a phone', 390, 844, false, 'list', false],
  ['a tablet in the app', 1280, 800, true, 'compact', true],
  ['a tablet in a browser', 1280, 800, false, 'normal', false],
  ['a page that isn’t laid out yet', 0, 0, false, 'normal', false],
])('the default tile size and full screen mode suit %s', (_, width, height, native, size, focus) => {
  // With nothing saved, the defaults decide. A width of 390 is below the phone limit of 699 and
  // gives the list, while a width of 0 counts as not measured yet, not as a phone.
  const preferences = createTillPreferences({
    preferences: undefined,
    viewport: viewport(width, height),
    native: () => native,
  })
  expect([preferences.tileSize(), preferences.tillFocus()]).toEqual([size, focus])
})

test('preferences can be changed while the browser’s storage is full', () => {
  const saved = new Map([['tobrena-till-tiles', 'list']])
  const full = {
    getItem: (key: string) => saved.get(key) ?? null,
    setItem: () => {
      throw new Error('full')
    },
  }
  const preferences = createTillPreferences({ preferences: full, viewport: undefined, native: () => false })
  preferences.saveTileSize('compact')
  // `huge` isn't one of the known sizes, so it is ignored and `compact` stays.
  preferences.saveTileSize('huge')
  expect(preferences.tileSize()).toBe('compact')
  // False reports that nothing was stored, though the new value is still read back.
  expect(preferences.saveFastCheckout(true)).toBe(false)
  expect(preferences.fastCheckout()).toBe(true)
})
