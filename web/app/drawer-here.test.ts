/*
 * Checks which shift takes the money at a till; each other row changes one condition of the row
 * where a colleague's shift is used.
 */
import { expect, test } from 'vitest'
import { openShift, shop } from '../../shared/testing/shop.ts'
import { drawerHere } from './drawer-here.ts'

const colleagues = openShift('of-ana', { deviceId: 'till-1' })

test.each([
  ['of their own', {}, 'till-1', { ...colleagues, id: 'own' }, 'own'],
  ['that a colleague opened at this till', {}, 'till-1', undefined, 'of-ana'],
  ['that is open at another till', {}, 'till-2', undefined, undefined],
  ['where each has their own', { personalShifts: true }, 'till-1', undefined, undefined],
  ['where one is needed', { requireShift: true }, 'till-1', undefined, undefined],
])('money goes into the shift %s', (_, more, deviceId, own, expected) => {
  // Sharing is possible by default, and `more` comes last so that a row can rule it out.
  const settings = { ...shop().settings, requireShift: false, ...more }
  const state = shop({ settings, shifts: [colleagues] })
  // Holds just the members that `drawerHere` reads, hence the cast.
  const client = { state, envelope: { deviceId }, page: { activeStore: 'main' }, currentShift: () => own }
  expect(drawerHere(client as never)?.id).toBe(expected)
})
