/*
 * Checks advice that depends on the shop's state and not just on the refusal code. The states are
 * built by running commands, so deposits and accounts get there as they would in use. The rows are
 * cast because `valueAdvice` reads nothing but their code and command.
 */
import { expect, test } from 'vitest'
import { command, run, shop } from '../../shared/testing/shop.ts'
import type { RejectedRow } from '../device/envelope.ts'
import { valueAdvice } from './refused-value.ts'

test('a refused deposit refund says whether the deposit was used for a sale or already returned', () => {
  const cash = [{ methodId: 'cash', amount: 25_000 }]
  // Both outcomes below branch off from this state, in which the deposit of 25,000 is still whole.
  const held = run(
    { ...shop(), customers: [{ id: 'sari', name: 'Sari' }] } as ReturnType<typeof shop>,
    command('deposit.take', { id: 'd', customerId: 'sari', amount: 25_000, payments: cash }),
  )
  const refund = command('deposit.refund', { depositId: 'd', reason: 'Scooter is back', payments: cash })
  // Pays with the full 25,000 of the deposit, so that nothing is left to refund.
  const payments = [{ methodId: 'value:deposit', amount: 25_000, depositId: 'd' }]
  const sale = command('sale.complete', { customerId: 'sari', lines: [{ itemId: 'coffee', quantity: 1 }], payments })
  const row = { code: 'DEPOSIT_INSUFFICIENT', command: refund } as unknown as RejectedRow
  // The row is the same in both checks. Only the state tells whether a sale or an earlier refund
  // used up the deposit.
  expect(valueAdvice(run(held, sale), row, String)).toContain('already paid')
  expect(valueAdvice(run(held, refund), row, String)).toContain('already given this money back')
})

test('a refused charge to a closed room account names the guest of that account', () => {
  // The id serves as both account and customer, and both stays are labelled Villa 1, so only the
  // guest's name tells the accounts apart.
  const stay = (id: string) => command('account.open', { id, kind: 'folio', label: 'Villa 1', customerId: id })
  const customers = [
    { id: 'anna', name: 'Anna' },
    { id: 'bo', name: 'Bo' },
  ]
  // Anna's account is closed before Bo's is opened. The advice must follow the account id in the
  // payment, not the label, which by now also belongs to an open account.
  const state = run(shop({ customers } as never), stay('anna'), command('account.close', { id: 'anna' }), stay('bo'))
  const sale = command('sale.complete', { payments: [{ methodId: 'room', amount: 25_000, accountId: 'anna' }] })
  const row = { code: 'ACCOUNT_CLOSED', command: sale } as unknown as RejectedRow
  expect(valueAdvice(state, row, String)).toContain('Villa 1 (Anna)')
})
