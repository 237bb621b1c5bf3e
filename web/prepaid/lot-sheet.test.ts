import { expect, test } from 'vitest'
import { run } from '../../shared/testing/shop.ts'
import { sell, studio } from '../../shared/testing/studio.ts'
import { prepaidLots } from '../../shared/value/lots.ts'
import { createLotSheet } from './lot-sheet.ts'

test('the sheet of a prepaid balance opens a keyboard with a minus, also on an iPhone', () => {
  const state = run(studio(), sell(['pass'], 95_000))
  let sheet = ''
  const showModal = (_: string, body: unknown) => {
    sheet = String(body)
  }
  const client = { state, showModal, money: String, now: () => new Date().toISOString(), can: () => true }
  createLotSheet({ ...client, role: () => 'owner' } as never)(prepaidLots(state)[0]?.lotId ?? '')
  const keyboards = [...sheet.matchAll(/name="(amount|units)"[^>]* inputmode="(\w+)"/g)]
  expect(keyboards.map(([, ...keyboard]) => keyboard)).toEqual([
    ['amount', 'text'],
    ['units', 'text'],
  ])
})
