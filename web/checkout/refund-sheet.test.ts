/*
 * A stub client collects the commands that voiding sends, and the test replays them on the sale's
 * state to see which shift the void is booked in. The client's own shift is undefined, so `of-ana`
 * can only come from the sale.
 */
import { expect, test } from 'vitest'
import { command, NOON, openShift, run, shop } from '../../shared/testing/shop.ts'
import { t } from '../i18n.ts'
import { createRefundUI, type RefundClient, type RefundDeps } from './refund-sheet.ts'

test('a manager without a drawer of their own voids a sale out of the one that took its money', async () => {
  const settings = { ...shop().settings, requireShift: true, personalShifts: true }
  const payments = [{ methodId: 'cash', amount: 25_000 }]
  const lines = [{ itemId: 'coffee', quantity: 1 }]
  const state = run(
    shop({ settings, shifts: [openShift('of-ana')] }),
    command('sale.complete', { id: 's1', lines, payments, shiftId: 'of-ana' }),
  )
  const sent: unknown[] = []
  const client = {
    ...{ state, page: { activeStore: 'main' }, t, money: String, now: () => NOON, currentShift: () => undefined },
    command(type: string, data: object) {
      sent.push(command(type, { ...data }))
      // Never settles, so code that awaits the command goes no further and the stub needs nothing
      // for what would follow.
      return new Promise(() => undefined)
    },
  }
  const deps: Pick<RefundDeps, 'canVoid' | 'askReason'> = {
    canVoid: () => true,
    askReason: (_type, _options, answered) => void answered({ reason: 'Twice' }),
  }
  createRefundUI(client as unknown as RefundClient, deps as RefundDeps).voidSale('s1')
  expect(run(state, ...sent).sales.at(-1)).toMatchObject({ void: true, shiftId: 'of-ana' })
})
