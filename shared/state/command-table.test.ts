/*
 * Checks that `defineCommands` and `declareCommands` refuse a faulty table while it loads, each
 * case with its full message. Two cases register a type twice, and three have a row whose
 * permission and senders contradict each other.
 */
import { expect, test } from 'vitest'
import { refusal } from '../testing/shop.ts'
import { type CommandTable, declareCommands, defineCommands } from './command-table.ts'
import { anyShop } from './shops.ts'

/**
 * With `needs: null` no contradiction is looked for, so the plain row fails only as a duplicate.
 * The other cases override `needs`.
 */
const row = { run: () => null, needs: null, only: 'managers', shops: anyShop } as const

// `load` is a function, so that the error is thrown inside `refusal` and not while the cases are
// listed.
test.each<[name: string, load: () => unknown, detail: string]>([
  [
    'stands in two tables',
    () => defineCommands({ 'salon.book': row }, { 'salon.book': row }),
    'Command type registered twice: salon.book',
  ],
  [
    'is also an operation of the server',
    () => declareCommands(defineCommands({ 'salon.book': row }), { 'salon.book': row }),
    'Command type registered twice: salon.book',
  ],
  [
    'lets a cashier return money without approval',
    () => defineCommands({ 'salon.refund': { ...row, needs: 'sale.refund', cashier: 'self' } } satisfies CommandTable),
    'salon.refund lets a cashier return money: `givesBack` tells how much, so that a manager approves it',
  ],
  [
    'has no rule for cashiers who can have its permission',
    () => defineCommands({ 'salon.book': { ...row, needs: 'sale.complete' } }),
    'salon.book needs sale.complete, which a cashier may hold: `cashier` tells how they send it, or `needs` names a right of the office',
  ],
  [
    'allows waiters, but needs a permission that they can’t have',
    () => defineCommands({ 'salon.book': { ...row, needs: 'catalog.write', waiter: 'self' } }),
    "salon.book names `waiter`, whose role can't hold catalog.write",
  ],
])('the command table refuses a command that %s', (_name, load, detail) => {
  expect(refusal(load)).toBe(detail)
})
