/*
 * Checks the translation rows against wording rules. Most rules run on the raw rows, flattened
 * from the subjects; the French spacing rule reads the built dictionary instead, since the
 * no-break spaces are put in there.
 */
import { expect, test } from 'vitest'
import type { Text, TextRow } from '../../shared/core/texts.ts'
import { DICTIONARIES, SUBJECTS } from './dictionaries.ts'

/** The shortest labels stand under an icon, in a rail or a tab of a phone. */
const SHORT_LABEL = 12

/**
 * Taken from the subjects before they are merged, because merging keeps one row per key and would
 * hide duplicates.
 */
const rows = SUBJECTS.flatMap((subject) => Object.entries<TextRow>(subject))
const formsOf = (text: Text) => (typeof text === 'string' ? [text] : Object.values(text))

/**
 * Sorted and without repeats, so languages may order or repeat names freely: "{n} · {name}" gives
 * "n,name".
 */
const namesIn = (form: string) => [...new Set([...form.matchAll(/\{(\w+)\}/g)].map(([, name]) => name))].sort().join()

/** The form for one thing may spell its count out ("One item"); every other name stands in each form. */
function placeholders(text: Text): string {
  if (typeof text === 'string') return namesIn(text)
  // "One item" and "{count} items" both reduce to no names here, so they agree.
  const sameNames = new Set(Object.values(text).map((form) => namesIn(form.replaceAll('{count}', '')))).size === 1
  return sameNames ? namesIn(text.other) : 'not the same in its plural forms'
}

const faults: Record<string, (key: string, row: TextRow) => unknown> = {
  'is empty in a language': (_, row) => Object.values(row).some((text) => formsOf(text).some((form) => !form?.trim())),
  'has a plural without its general form': (_, row) =>
    Object.values(row).some((text) => typeof text !== 'string' && !text.other),
  'has other placeholders in another language': (_, row) =>
    new Set([row.en, row.id, row.fr].map(placeholders)).size > 1,
  'is too long for a short label': (key, row) =>
    key.startsWith('nav.short.') &&
    Object.values(row).some((text) => formsOf(text).some((form) => form.length > SHORT_LABEL)),
}

test.each(Object.entries(faults))('no text %s', (_, isFault) => {
  // Comparing keys with an empty list makes a failure name the offending texts.
  expect(rows.filter(([key, row]) => isFault(key, row)).map(([key]) => key)).toEqual([])
})

test('no text key is defined twice', () => {
  const keys = rows.map(([key]) => key)
  // A key at 3 and 9 is reported at 9, where indexOf still gives 3.
  expect(keys.filter((key, at) => keys.indexOf(key) !== at)).toEqual([])
})

test('French texts have no breaking space before a punctuation mark', () => {
  const isBroken = (text: Text) => formsOf(text).some((form) => / [:;?!%»]|« /.test(form))
  expect(Object.entries(DICTIONARIES.fr).filter(([, text]) => isBroken(text))).toEqual([])
})
