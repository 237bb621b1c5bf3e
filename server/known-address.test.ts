/*
 * Checks which address holds after each start, the given or the saved one.
 */
import { expect, test } from 'vitest'
import { knownAddress } from './known-address.ts'
import { opened } from './testing.ts'

test('a shop remembers where tills find it, whoever starts it next, until it gets another address or none', () => {
  const made = opened()
  // Restarts first, so a remembered address must come from what the shop saved.
  const startedWith = (text?: string) => {
    made.restart()
    return knownAddress(made.shop(), text)?.href
  }
  const home = 'https://kasir.example.id/'
  // An empty text changes nothing: the saved address holds.
  expect([startedWith(), startedWith(home), startedWith(), startedWith('')]).toEqual([undefined, home, home, home])
  expect([startedWith('https://192.168.1.20'), startedWith()]).toEqual(Array(2).fill('https://192.168.1.20/'))
  // `none` deletes the saved row, so the next start finds nothing.
  expect([startedWith('none'), startedWith()]).toEqual([undefined, undefined])
  expect(() => startedWith('http://kasir.example.id')).toThrow('must be an address like')
})
