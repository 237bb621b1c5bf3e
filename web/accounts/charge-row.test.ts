import { expect, test } from 'vitest'
import type { AccountRow } from '../../shared/accounts/rows.ts'
import type { Customer } from '../../shared/schemas/people.ts'
import { shop } from '../../shared/testing/shop.ts'
import { customerAccountId, findAccount } from '../../shared/value/account.ts'
import { addRow, type PaySession } from '../checkout/pay-session.ts'
import { createChargeRow } from './charge-row.ts'

const NOW = '2026-12-30T08:00:00.000Z'
/**
 * By default an account is open, linked to Sari and not tied to particular stores. Each case
 * overrides only what it is about.
 */
const account = (id: string, kind: 'folio' | 'company', overrides: object = {}) =>
  ({ id, kind, label: id, customerId: 'sari', status: 'open', storeIds: [], ...overrides }) as unknown as AccountRow
const company = (overrides?: object) => account('company', 'company', overrides)
const room = (overrides?: object) => account('room', 'folio', overrides)

/** A bill that Sari and a friend pay. `change` chooses another account in the picker. */
function bill(accounts: AccountRow[], orderType: object | null = null) {
  const customers = ['sari', 'budi'].map((id) => ({ id, name: id }) as Customer)
  const state = shop({ customers, accounts })
  const methods = [{ id: 'tab', type: 'account', name: 'Tab' }]
  const session = { rows: [], methods, orderType } as unknown as PaySession
  const rows = [addRow(session, 'tab', 10_000), addRow(session, 'tab', 10_000)] as const
  const page = { customerId: 'sari', activeStore: 'main' }
  // Filled when the picker opens, so `change` has to run the `pay-account` action before it calls
  // this.
  let pick: (id: string) => void = () => undefined
  type Args = Parameters<typeof createChargeRow>
  const extra = createChargeRow(
    { state, page, t: (key: string) => key, money: String, now: () => NOW } as unknown as Args[0],
    {
      sheet: {
        session: () => session,
        row: (id: string) => rows.find((row) => String(row.id) === id),
        // Writes to the same `page` that the charge row reads, so a new customer counts from the
        // next tap on.
        sellTo: (id: string) => Object.assign(page, { customerId: id }),
        useMethod: () => undefined,
      },
      picker: {
        choose({ onPick }: { onPick(picked: object): void }) {
          pick = (id) => {
            const account = findAccount(state, id)
            onPick({ accountId: id, customerId: account?.customerId, account })
          }
        },
      },
    } as unknown as Args[1],
  )
  // `onMethodChosen` returns true when it stops to ask, hence the negation. `own` stands for
  // payment data without an `accountId`.
  return {
    /** Returns whether a tap on the method charges at once, and the account that it charges. */
    tap: (index: 0 | 1 = 0) => [
      !extra.onMethodChosen?.(rows[index], session),
      extra.paymentData?.(rows[index], session).accountId ?? 'own',
    ],
    change(index: 0 | 1, id: string) {
      extra.actions?.['pay-account']?.({ dataset: { id: String(rows[index].id) } } as unknown as HTMLElement)
      pick(id)
    },
  }
}

// With no open room or company in the shop, nothing is unclear. Otherwise exactly one must be
// usable by this customer at this store: zero and two both ask, though with two the room is
// already proposed.
test.each<[who: string, accounts: AccountRow[], atOnce: boolean, charged: string]>([
  ['a shop without rooms or companies', [], true, 'own'],
  ['a customer with a room', [room()], true, 'room'],
  ['a company that isn’t linked to the customer', [company({ customerId: null })], false, 'own'],
  ['a customer with a room and a company', [company(), room()], false, 'room'],
  ['a customer whose room is closed', [room({ status: 'closed' })], true, 'own'],
  ['a customer whose company pays only at another store', [company({ storeIds: ['beach'] })], false, 'own'],
])('a payment on account asks which account to charge, unless it is clear: %s', (_, accounts, atOnce, charged) => {
  expect(bill(accounts).tap()).toEqual([atOnce, charged])
})

test('an order of a delivery platform is charged to the platform’s own account at once', () => {
  expect(bill([company({ customerId: null })], { settlementCustomerId: 'sari' }).tap()).toEqual([true, 'own'])
})

// The second choice is the customer's own account, which must count as chosen even though it
// leaves no `accountId` in the payment data.
test('an account that was chosen in the picker is charged without asking again', () => {
  const { tap, change } = bill([company(), room()])
  change(0, 'company')
  expect(tap()).toEqual([true, 'company'])
  change(0, customerAccountId('sari'))
  expect(tap()).toEqual([true, 'own'])
})

test('a bill can’t be charged to the own accounts of two customers', () => {
  const { tap, change } = bill([room({ customerId: 'budi' })])
  // Row 0 still falls back to Sari's own account, so giving the sale to Budi would move that
  // charge to him too. The error comes before the customer changes, as the next tap shows.
  expect(() => change(1, customerAccountId('budi'))).toThrow('account.oneCustomer')
  expect(tap()).toEqual([false, 'own'])
  change(1, 'room')
  expect(tap(1)).toEqual([true, 'room'])
  // Once row 0 charges the room, no other row depends on the sale's customer, and Budi's own
  // account is accepted.
  change(0, 'room')
  change(1, customerAccountId('budi'))
  expect(tap(1)).toEqual([true, 'own'])
})
