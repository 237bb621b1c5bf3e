/*
 * Checks how requests find routes, with handlers that return their own key to show which one
 * matched, and that list rows survive a restart.
 */
import { expect, test } from 'vitest'
import type { Routes } from './call.ts'
import { defineList } from './lists.ts'
import { createRouter } from './router.ts'
import { createTestShop } from './testing.ts'

const table = (...names: string[]): Routes => Object.fromEntries(names.map((name) => [name, [['anyone'], () => name]]))

test('a request finds its route, and a fixed path comes before one with a parameter', () => {
  const attempts = table('GET /api/attempts/:id', 'POST /api/attempts/:id/cancel')
  // The fixed path stands in the later table, so it can't win by order alone.
  const find = createRouter([attempts, table('GET /api/attempts/open')])
  const answer = (asked: string) => {
    const found = find(asked)
    return found && [found.row[1]({} as never), found.params]
  }
  // The pattern sees the encoded text, where `%2F` is no slash. Decoding to `a/b` follows the
  // match.
  expect(answer('POST /api/attempts/a%2Fb/cancel')).toEqual(['POST /api/attempts/:id/cancel', { id: 'a/b' }])
  expect(answer('GET /api/attempts/open')).toEqual(['GET /api/attempts/open', {}])
  // A parameter needs at least one character and can't span a slash.
  expect([find('GET /api/attempts/'), find('GET /api/attempts/a/b'), find('GET /api/constructor')]).toEqual(
    Array(3).fill(null),
  )
  expect(() => find('GET /api/attempts/%')).toThrow('not valid')
  // Both keys shorten to `GET /api/attempts/:`, so they collide despite different parameter names.
  expect(() => createRouter([attempts, table('GET /api/attempts/:attempt')])).toThrow('Two subjects answer')
})

test('rows in a list made with defineList are kept after a restart', () => {
  const { shop, restart } = createTestShop()
  const attemptsOf = defineList<{ state: string }>('attempts')
  const attempts = () => attemptsOf(shop())
  attempts().put('a', { state: 'open' })
  attempts().put('b', { state: 'open' })
  attempts().put('a', { state: 'paid' })
  // Putting null deletes the row, so only `a` is left in `all()`.
  attempts().put('b', null)
  restart()
  expect([attempts().get('a'), attempts().all()]).toEqual([{ state: 'paid' }, [{ state: 'paid' }]])
  expect(() => defineList('attempts')).toThrow('Two lists')
})
