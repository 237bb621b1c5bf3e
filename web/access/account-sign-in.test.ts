/*
 * Tests the remembered reason for an ended session, the stores an account may see, and the
 * grouping of the setup key. `office` builds a login on a stub client that has only an envelope,
 * so code that sends requests or opens sheets can't be tested with it.
 */
import { expect, test } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import { storeAllowed } from '../client/account-session.ts'
import type { Client } from '../client/client.ts'
import type { Envelope } from '../device/envelope.ts'
import { createConsoleLogin } from './account-sign-in.ts'
import { groupKey } from './two-factor-setup.ts'

const principal = { kind: 'staff', staffId: 'ana', deviceId: 'web-1' } as const
/**
 * Has the two fields that `noteFailure` reads: the status and the code.
 */
const unauthorised = (code: string) => Object.assign(new Error('401'), { status: 401, code })

function office(fields: Partial<Envelope> = {}) {
  const client = {
    envelope: { version: 1, state: shop(), outbox: [], deviceId: 'web-1', principal, ...fields } as Envelope,
  } as unknown as Client
  const account = createConsoleLogin(client, {
    connect: async () => {},
    serverUrl: '',
    forgotPasswordUrl: '/console/forgot',
    loadTwoFactorSetup: () => import('./two-factor-setup.ts'),
  })
  return { client, account }
}

test('an account’s session keeps the first reason why the server ended it', () => {
  const { account } = office()
  // Only a 401 ends a session. After the first one, a later code neither returns true nor replaces
  // the reason.
  expect(account.noteFailure(Object.assign(new Error(), { status: 403 }))).toBe(false)
  expect(account.noteFailure(unauthorised('SESSION_EXPIRED'))).toBe(true)
  expect(account.noteFailure(unauthorised('SESSION_REVOKED'))).toBe(false)
  expect(account.ended()).toEqual({ code: 'SESSION_EXPIRED' })
  expect(account.section().text).toContain('Your session expired. Sign in again.')

  // A device's principal isn't an account session, so the same error is ignored.
  const till = office({ principal: { kind: 'device', deviceId: 'till-1' } }).account
  expect(till.noteFailure(unauthorised('SESSION_EXPIRED'))).toBe(false)
})

test('an account sees only the stores where its member may read reports', () => {
  const staff = [{ id: 'ana', name: 'Ana', role: 'cashier', active: true, storeRoles: { main: 'manager' } }]
  const stores = ['main', 'other'].map((id) => ({ id, name: id, active: true }))
  const state = shop({ staff, stores })
  const { client } = office()
  // Ana is a manager in `main` only; in `other` her general role, cashier, applies.
  expect(stores.map(({ id }) => storeAllowed(state, client.envelope, id))).toEqual([true, false])
  expect(storeAllowed(state, null, 'other')).toBe(true)
})

test('the setup key for two-factor sign-in is shown in groups of four characters', () => {
  expect(groupKey('ABCDEFGHIJ')).toBe('ABCD EFGH IJ')
})
