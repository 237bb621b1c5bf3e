/*
 * Checks that a short path becomes a query on its own folder, that a parameter already present
 * isn't repeated, and that other paths give null.
 */
import { expect, test } from 'vitest'
import { resolveShortCut } from './short-cuts.ts'

test.each([
  ['/console', 'view=sales', '/?mode=console&view=sales'],
  ['/console', 'mode=console', '/?mode=console'],
  ['/shop/enroll/', '', '/shop/?enroll=1'],
  ['/other', '', null],
  // As redirects, these would lead to another site.
  ['//elsewhere.example/console', '', null],
  ['/\\elsewhere.example/console', '', null],
])('the shortcut %s with the query %j opens %s', (path, query, target) => {
  expect(resolveShortCut(path, query)).toBe(target)
})
