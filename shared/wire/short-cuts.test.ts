import { expect, test } from 'vitest'
import { shortCut } from './short-cuts.ts'

test.each([
  ['/console', 'view=sales', '/?mode=console&view=sales'],
  ['/console', 'mode=console', '/?mode=console'],
  ['/shop/enroll/', '', '/shop/?enroll=1'],
  ['/other', '', null],
  // Sent as a redirection, these would lead to another site.
  ['//elsewhere.example/console', '', null],
  ['/\\elsewhere.example/console', '', null],
])('%s leads to its page, and never off this site', (path, query, target) => {
  expect(shortCut(path, query)).toBe(target)
})
