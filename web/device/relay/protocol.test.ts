/*
 * Checks the three things that tills rely on to believe each other: a signed text that doesn't
 * depend on key order, frames bound to one key and one store, and grants whose payload can be
 * read.
 */
import { expect, test } from 'vitest'
import { canonical, commandText } from '../../../shared/wire/relay-texts.ts'
import { toBase64 } from '../bytes.ts'
import { grantPayload } from '../pin-crypto.ts'
import { createIdentity, importStoreKey, seal, unseal, verifySignature } from './protocol.ts'

test('a command has the same signed text for any order of its keys, and a wrong signature fails', async () => {
  // JavaScript lists integer-like keys first in rising order, so 9 comes before 10, and then '09',
  // 'B' and 'a' by character code. The undefined `x` is dropped.
  expect(canonical({ a: 1, B: 2, 10: 3, 9: 4, '09': 5, x: undefined })).toBe('{"9":4,"10":3,"09":5,"B":2,"a":1}')
  expect(canonical({ b: 1, a: { d: -0, c: [{ f: 1e21, e: '/\n\u0001é' }] } })).toBe(
    '{"a":{"c":[{"e":"/\\n\\u0001é","f":1e+21}],"d":0},"b":1}',
  )
  const { publicKey, sign } = await createIdentity()
  const text = commandText({ id: 'c1', data: { b: 1, a: 2 } })
  const signature = await sign(text)
  // A P-256 signature from Web Crypto has 64 bytes, which are 88 characters in base64.
  expect(signature).toHaveLength(88)
  const asked = [
    [publicKey, commandText({ data: { a: 2, b: 1 }, id: 'c1' }), signature, true],
    [publicKey, commandText({ id: 'c2' }), signature, false],
    [publicKey, text, signature.slice(0, 40), false],
    ['no key', text, signature, false],
  ] as const
  for (const [key, signed, by, holds] of asked) expect(await verifySignature(key, signed, by)).toBe(holds)
})

test('a relay frame opens only with the key and the store that it was sealed for', async () => {
  const key = await importStoreKey(toBase64(new Uint8Array(32)))
  const place = { keyId: 'k1', storeId: 'main' }
  const frame = await seal(key, place, { t: 'ping' })
  expect(await unseal(key, place, frame)).toEqual({ t: 'ping' })
  // The nonce is random, so equal messages give different frames.
  expect(await seal(key, place, { t: 'ping' })).not.toBe(frame)
  // The key id is compared before decryption. The store is only part of the authenticated data, so
  // a wrong one shows up as a failed decryption.
  const refused = [
    ['nothing', place, 'unreadable frame'],
    [frame, { ...place, keyId: 'k2' }, 'frame of another relay key'],
    [frame, { ...place, storeId: 'beach' }, 'frame refused (altered or foreign)'],
    [frame.replace(/"n":"./, '"n":"*'), place, 'frame refused (altered or foreign)'],
  ] as const
  for (const [line, at, message] of refused) {
    await expect(unseal(key, at, line)).rejects.toMatchObject({ code: 'RELAY_UNAUTHORIZED', message })
  }
})

test('grantPayload returns null for a grant without a readable payload', () => {
  const payload = btoa(JSON.stringify({ staffId: 'ana' })).replaceAll('=', '')
  expect([`${payload}.proof`, payload].map(grantPayload)).toEqual([{ staffId: 'ana' }, { staffId: 'ana' }])
  expect(['', undefined, 'x.y', btoa('7')].map(grantPayload)).toEqual([null, null, null, null])
})
