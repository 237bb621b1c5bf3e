import { expect, test } from 'vitest'
import { createTillPreferences } from './preferences.ts'

const viewport = (innerWidth: number, innerHeight: number) => ({ innerWidth, innerHeight, addEventListener() {} })

test.each([
  ['a phone', 390, 844, false, 'list', false],
  ['a tablet in the app', 1280, 800, true, 'compact', true],
  ['a tablet in a browser', 1280, 800, false, 'normal', false],
  ['a page not laid out yet', 0, 0, false, 'normal', false],
])('%s starts with what suits it', (_, width, height, native, size, focus) => {
  const preferences = createTillPreferences({
    preferences: undefined,
    viewport: viewport(width, height),
    native: () => native,
  })
  expect([preferences.tileSize(), preferences.tillFocus()]).toEqual([size, focus])
})

test('a store that is full or forbidden never stops a switch', () => {
  const saved = new Map([['tobrena-till-tiles', 'list']])
  const full = {
    getItem: (key: string) => saved.get(key) ?? null,
    setItem: () => {
      throw new Error('full')
    },
  }
  const preferences = createTillPreferences({ preferences: full, viewport: undefined, native: () => false })
  preferences.saveTileSize('compact')
  preferences.saveTileSize('huge')
  expect(preferences.tileSize()).toBe('compact')
  expect(preferences.saveFastCheckout(true)).toBe(false)
  expect(preferences.fastCheckout()).toBe(true)
})
