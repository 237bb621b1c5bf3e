/*
 * Runs whole commands through a small shop and checks what they leave behind: the balance of an
 * account, the fields stored on a payment row, or the code of a refusal. Each test builds its
 * state first and then applies charges in order, so later ones meet the balance that earlier ones
 * left. The last test calls the refund check directly on rows of its own.
 */
import { describe, expect, it } from 'vitest'
import type { SaleCustomerRow } from '../customers/rows.ts'
import { chargeNotes } from '../documents/charge-notes.ts'
import type { SaleRow } from '../receipts/rows.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { Customer } from '../schemas/people.ts'
import type { State } from '../state/model.ts'
import { command, refusal, run, shop } from '../testing/shop.ts'
import { refundAccountRows } from './charges.ts'
import { accountBalance } from './ledger.ts'

const tab = { id: 'tab', name: 'Tab', type: 'account' as const, active: true }

/**
 * Without a credit limit or terms in `more`, a charge that names no account stays plain: its row
 * gets no due date and no limit is checked.
 */
function withCustomer(more: Partial<Customer> = {}): State {
  const state = shop({ customers: [{ id: 'budi', name: 'Budi', ...more }] })
  return { ...state, paymentMethods: [...state.paymentMethods, tab] }
}

/** A coffee of 25,000 on Budi's account. */
function charge(payment: object = {}, data: object = {}, approver?: string) {
  const payments = [{ methodId: 'tab', amount: 25_000, ...payment }]
  const lines = [{ itemId: 'coffee', quantity: 1 }]
  const approval = approver ? { approval: { staffId: approver, actions: ['customer' as const] } } : {}
  return command('sale.complete', { lines, customerId: 'budi', payments, ...data }, approval)
}

const charged = (state: State) => (state.sales.at(-1) as SaleRow).payments[0]

describe('charging the account of a customer', () => {
  it('increases its balance, and stores payment terms only if the customer has any', () => {
    const plain = run(withCustomer(), charge(), charge())
    expect(accountBalance(plain, 'budi')).toBe(50_000)
    expect(charged(plain)).toEqual({ methodId: 'tab', name: 'Tab', type: 'account', amount: 25_000 })

    const [note] = chargeNotes(plain, plain.sales[0] as SaleRow)
    expect(note).toEqual({ accountId: 'cust:budi', label: 'Budi', kind: 'customer', amount: 25_000, balance: 50_000 })
    const [first] = plain.sales
    const given = { id: 'change', saleId: first?.id, to: 'citra', points: { earned: 0 } } as SaleCustomerRow
    // This row gives the first sale to Citra, so its 25,000 of debt moves to her although the sale
    // itself still names Budi.
    const elsewhere = { ...plain, saleCustomers: [given] }
    expect([accountBalance(elsewhere, 'budi'), accountBalance(elsewhere, 'citra')]).toEqual([25_000, 25_000])

    // The name is stored because the payment names its account. Terms alone would add only the due
    // date, 30 days after the command.
    const terms = run(withCustomer({ termsDays: 30 }), charge({ accountId: 'cust:budi' }))
    expect(charged(terms)).toMatchObject({ accountName: 'Budi', dueAt: '2026-04-01T04:00:00.000Z' })
  })

  it('keeps the payment method and its type, since refunds need it', () => {
    const remove = command('entity.delete', { id: 'tab' }, { entity: 'paymentMethods' })
    const reuse = command('entity.upsert', { id: 'tab', type: 'ewallet' }, { entity: 'paymentMethods' })
    for (const change of [remove, reuse]) {
      expect(refusal(() => run(withCustomer(), charge(), change))).toContain('DELETE_BLOCKED: receipts were charged')
    }
    expect(run(withCustomer(), remove).paymentMethods).not.toContainEqual(tab)
  })

  it('above the credit limit needs a manager, unless the till was offline', () => {
    const open = withCustomer({ creditLimit: 40_000, limitPolicy: 'block' })
    const lia = { id: 'lia', name: 'Lia', role: 'cashier', storeRoles: { main: 'manager' } }
    // The first 25,000 fits under 40,000, so each attempt below starts there and would reach
    // 50,000.
    const start = run({ ...open, staff: [...open.staff, lia] }, charge())
    const attempt = (...args: Parameters<typeof charge>) => {
      const message = refusal(() => run(start, charge(...args)))
      return message.startsWith('passed') ? charged(run(start, charge(...args)))?.overLimit : message
    }
    const over = { limit: 40_000, balance: 50_000, policy: 'block' }
    expect(attempt()).toBe('ACCOUNT_LIMIT_EXCEEDED: account "Budi": 50000 exceeds its 40000 limit')
    expect(attempt({}, { limitOverride: true }, 'ana')).toContain('needs the approval of a manager')
    for (const staffId of ['owner', 'lia']) {
      expect(attempt({}, { limitOverride: true }, staffId)).toEqual({ ...over, override: staffId })
    }
    const byLia = charge({}, { limitOverride: true }, 'lia')
    // Lia is a cashier by her main role and a manager only in this shop. With `thirdParty` set,
    // only the main role counts, so the approval accepted above fails here.
    expect(refusal(() => run({ ...start, thirdParty: true }, byLia))).toContain('needs the approval of a manager')
    // Another till charged the account while this one was offline.
    expect(attempt({ balanceSeen: 0 })).toEqual({ ...over, replay: true })
  })

  // Naming an account makes a charge more than plain, so the last two cases are checked even
  // though Budi has no limit.
  it.each([
    ['a sale without a customer', {}, { customerId: null }, 'ACCOUNT_CUSTOMER_REQUIRED'],
    ['the account of another customer', { accountId: 'cust:ana' }, {}, 'INVALID_PAYMENT'],
    ['an unknown account', { accountId: 'folio-1' }, {}, 'UNKNOWN_ACCOUNT'],
  ])('refuses %s', (_name, payment, data, code) => {
    expect(refusal(() => run(withCustomer(), charge(payment, data)))).toContain(code)
  })

  it('counts a debt once after the payment of its receipt is corrected', () => {
    const repay = (saleId: string, ...payments: object[]) =>
      command('sale.repay', { saleId, payments, reason: 'Wrong button' })
    const tabOf = (amount: number) => ({ methodId: 'tab', amount })
    const open = withCustomer({ creditLimit: 50_000, limitPolicy: 'block' })
    const state = run(open, charge({}, { id: 's1' }), charge({}, { id: 's2' }))
    const half = run(state, repay('s2', tabOf(20_000), { methodId: 'cash', amount: 5_000 }))
    expect(accountBalance(half, 'budi')).toBe(45_000)
    // The 20,000 being replaced is taken off first: 45,000 - 20,000 + 25,000 = 50,000, which just
    // meets the limit. Counted twice, it would give 70,000 and a refusal.
    expect(accountBalance(run(half, repay('s2', tabOf(25_000))), 'budi')).toBe(50_000)
  })

  it('limits a refund to the amount that the sale charged', () => {
    const state = run(withCustomer(), charge({ accountId: 'cust:budi' }))
    const sale = state.sales[0] as SaleRow
    const row = (amount: number): PaymentRow => ({ methodId: 'tab', name: 'Tab', type: 'account', amount })
    const rows = [row(20_000)]
    expect(refundAccountRows(state, sale, rows)).toBe(true)
    expect(rows[0]?.accountId).toBe('cust:budi')
    // Rows of one refund share what is left: 20,000 of the 25,000 leaves 5,000, so 5,001 is one
    // too many.
    expect(refusal(() => refundAccountRows(state, sale, [row(20_000), row(5_001)]))).toContain(
      'exceeds the 5000 charged',
    )
  })
})
