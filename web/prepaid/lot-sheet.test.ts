/*
 * Checks the markup of the lot sheet without a browser: a stub client catches the body passed to
 * `showModal`, and the tests search its text.
 */
import { expect, test } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import { command, openShift, run } from '../../shared/testing/shop.ts'
import { sell, studio } from '../../shared/testing/studio.ts'
import { prepaidLots } from '../../shared/value/lots.ts'
import { t } from '../i18n.ts'
import { createLotSheet } from './lot-sheet.ts'

/**
 * The stub grants every right and acts as owner, since the sheet throws for a user who may not
 * refund. `as never` lets it stand in with only the members used here.
 */
function openFirstLot(state: State): string {
  let sheet = ''
  const showModal = (_: string, body: unknown) => {
    sheet = String(body)
  }
  const client = { state, showModal, money: String, now: () => new Date().toISOString(), can: () => true }
  createLotSheet({ ...client, role: () => 'owner' } as never)(prepaidLots(state)[0]?.lotId ?? '')
  return sheet
}

test('the sheet of a prepaid balance opens a keyboard with a minus, also on an iPhone', () => {
  const sheet = openFirstLot(run(studio(), sell(['pass'], 95_000)))
  // `[^>]*` keeps the match inside one tag, so a name is never paired with the `inputmode` of the
  // next field.
  const keyboards = [...sheet.matchAll(/name="(amount|units)"[^>]* inputmode="(\w+)"/g)]
  expect(keyboards.map(([, ...keyboard]) => keyboard)).toEqual([
    ['amount', 'text'],
    ['units', 'text'],
  ])
})

test('the sheet of a cash top-up says that an adjustment doesn’t change the open drawer', () => {
  // The two runs differ only in the payment method. The shift is open in both, so the method alone
  // decides about the help text.
  const topUp = (methodId: string) => {
    const data = { customerId: 'sari', amount: 50_000, payments: [{ methodId, amount: 50_000 }], shiftId: 'today' }
    return run(studio({ shifts: [openShift('today')] }), command('prepaid.issue', data))
  }
  const hasHelp = (methodId: string) => openFirstLot(topUp(methodId)).includes(t('prepaid.adjust.drawerHelp'))
  expect([hasHelp('cash'), hasHelp('transfer')]).toEqual([true, false])
})
