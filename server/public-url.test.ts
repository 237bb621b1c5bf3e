/*
 * Restarts one test shop again and again, and checks that each start of `resolvePublicUrl` sees
 * the address that earlier starts saved.
 */
import { expect, test } from 'vitest'
import { resolvePublicUrl } from './public-url.ts'
import { createTestShop } from './testing.ts'

test('a server keeps its public address after restarts, until another one or "none" is given', () => {
  const testShop = createTestShop()
  const startedWith = (text?: string) => {
    testShop.restart()
    return resolvePublicUrl(testShop.shop(), text)?.href
  }
  const address = 'https://kasir.example.id/'
  // The calls run from left to right: the last two, without an address, read back the one saved by
  // the second.
  expect([startedWith(), startedWith(address), startedWith(), startedWith('')]).toEqual([
    undefined,
    address,
    address,
    address,
  ])
  expect([startedWith('https://192.168.1.20'), startedWith()]).toEqual(Array(2).fill('https://192.168.1.20/'))
  // `none` removes the saved row, so the next start finds nothing.
  expect([startedWith('none'), startedWith()]).toEqual([undefined, undefined])
  expect(() => startedWith('http://kasir.example.id')).toThrow('must be an address like')
})
