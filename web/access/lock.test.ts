/*
 * Renders the lock screen once for a client with the display profile and checks that the pairing
 * screen is drawn and the enrolment link followed. The client stub has no networkDown or
 * isServerOnline, since that branch returns before either is called.
 */
import { expect, test, vi } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import { pageWith } from '../ui/fake-page.ts'
import { createDeviceLock, type LockDeps } from './lock.ts'

test('a customer display, where nobody signs in, opens the setup link that makes it a till', () => {
  const page = pageWith()
  page.body.innerHTML = '<div id="app"></div>'
  const client = { envelope: { principal: { profile: 'display' } }, state: shop(), page: { activeStore: 'main' } }
  const followEnrollLink = vi.fn()
  const deps: LockDeps = { page, lockLinks: () => '', enrolment: { followEnrollLink } }
  createDeviceLock(client as unknown as Parameters<typeof createDeviceLock>[0], deps)()
  expect(page.querySelector('main')?.dataset.screen).toBe('display-device')
  expect(followEnrollLink).toHaveBeenCalledOnce()
})
