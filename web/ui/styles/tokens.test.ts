/*
 * Reads the colour tokens out of the style sheet as text and computes the contrast of each listed
 * text colour on each surface beside it. `luminance` looks the names up in the shared map
 * `colours`.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'

const sheet = readFileSync(new URL('./tokens.css', import.meta.url), 'utf8')
/**
 * Takes only six-digit lowercase hex values. A name that is declared twice keeps its last value.
 */
const colours = new Map([...sheet.matchAll(/--([\w-]+): (#[0-9a-f]{6});/g)].map(([, name, colour]) => [name, colour]))

function luminance(name: string): number {
  const channels = (colours.get(name) ?? '').match(/[0-9a-f]{2}/g)?.map((pair) => Number.parseInt(pair, 16) / 255) ?? []
  // Undoes the sRGB curve, since luminance adds up linear light. A name that isn't in the map
  // counts as black.
  const [red = 0, green = 0, blue = 0] = channels.map((c) => (c <= 0.04045 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4))
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}

test.each([
  [
    ['ink', 'ink-soft', 'ink-faint', 'ok', 'warn', 'danger'],
    ['card', 'paper', 'sunken'],
  ],
  [['on-brand', 'on-brand-soft'], ['brand']],
  [['ok'], ['ok-soft']],
  [
    ['warn', 'ink-faint'],
    ['warn-soft', 'accent-soft'],
  ],
  [['danger'], ['danger-soft']],
  [['brand', 'ink-faint'], ['brand-soft']],
  [['ink', 'brand-press'], ['accent']],
])('the text colours %j have enough contrast on %j', (inks, surfaces) => {
  const contrast = (a: string, b: string) => {
    const [dark = 0, light = 0] = [luminance(a), luminance(b)].sort((a, b) => a - b)
    // Black on white gives (1 + 0.05) / (0 + 0.05) = 21.
    return (light + 0.05) / (dark + 0.05)
  }
  const pairs = inks.flatMap((ink) => surfaces.map((surface) => [ink, surface, contrast(ink, surface)] as const))
  // Comparing the failing pairs with an empty list shows their names and ratios when the test
  // fails.
  expect(pairs.filter(([, , value]) => !(value >= 4.5))).toEqual([])
})
