/*
 * Checks which account takes over each category, and splits a sale's account payments to match.
 * Rules come from the payment if it carries any, else from the charged account. The basket's lines
 * give each target account a weight, the payment's amount is shared out by these weights, and the
 * rest stays with the charged account. Routing goes one step: the routes of a target aren't
 * followed.
 */
import { fail } from '../core/errors.ts'
import { allocate } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { allowKeys, assertArray, assertEach, assertId, findById, isPlainObject } from '../core/validate.ts'
import type { AccountRoute, PaymentRow, PricedBasket, SaleLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { rowAccount } from './ledger.ts'
import { assertOpen, requireAccount } from './named-account.ts'

/** Routes: an account may pass charges of a category on to another, such as the room to the agency. */

const MAX_ROUTES = 50
const ROUTE_KEYS = ['categoryId', 'accountId'] as const

/** Validates the routes of an account. */
export function routeRules(state: State, value: unknown, ownId: string): AccountRoute[] {
  if (value === null) return []
  const routes: AccountRoute[] = []
  for (const [index, entry] of assertArray(value, 'data.routes', { max: MAX_ROUTES }).entries()) {
    const at = `data.routes[${index}]`
    if (!isPlainObject(entry)) fail('INVALID_FIELD', `${at} must be an object`)
    const data = allowKeys(entry, ROUTE_KEYS, at)
    const categoryId = assertId(data.categoryId, `${at}.categoryId`)
    if (!findById(state.categories, categoryId)) {
      fail('UNKNOWN_REFERENCE', `${at}.categoryId references unknown category "${categoryId}"`)
    }
    // The split takes the first route that fits a category, so a second one would never apply.
    if (routes.some((route) => route.categoryId === categoryId)) fail('DUPLICATE', `${at}.categoryId is routed twice`)
    const target = requireAccount(state, data.accountId, `${at}.accountId`)
    if (target.id === ownId) fail('ACCOUNT_TRANSFER_SAME', `${at}: an account routes to another account`)
    assertOpen(target)
    routes.push({ categoryId, accountId: target.id })
  }
  return routes
}

/** Routes as the till saw them. They aren't checked against the current accounts. */
export function frozenRoutes(_state: State, value: unknown, path: string): AccountRoute[] {
  // Checks only the shape and the ids, so a route to an account that was closed or removed since
  // is still accepted.
  return assertEach(value, path, { max: MAX_ROUTES }, (entry, at) => {
    const data = allowKeys(entry, ROUTE_KEYS, at)
    return {
      categoryId: assertId(data.categoryId, `${at}.categoryId`),
      accountId: assertId(data.accountId, `${at}.accountId`),
    }
  })
}

interface RouteTarget {
  accountId: string
  categories: string[]
  weight: number
}

/** Amounts of the lines for each routed account, and for the one that was charged. */
function weighTargets(lines: readonly SaleLine[], routes: readonly AccountRoute[], chargedId: string | null) {
  const targets = new Map<string, RouteTarget>()
  let ownWeight = 0
  for (const { categoryId, total } of lines) {
    // Negative, missing or NaN totals weigh nothing. Lines of 60 (routed), 40 (not routed) and -10
    // (routed) give the target 60 and the charged account 40.
    const weight = Math.max(0, total || 0)
    const route = routes.find((rule) => rule.categoryId === categoryId)
    // A route that leads back to the charged account moves nothing, so its lines count as that
    // account's own.
    if (!route || route.accountId === chargedId) {
      ownWeight += weight
      continue
    }
    const target = targets.get(route.accountId) ?? { accountId: route.accountId, categories: [], weight: 0 }
    if (!target.categories.includes(route.categoryId)) target.categories.push(route.categoryId)
    target.weight += weight
    targets.set(route.accountId, target)
  }
  return { targets: [...targets.values()].filter((target) => target.weight > 0), ownWeight }
}

function splitPayment(state: State, payment: PaymentRow, basket: PricedBasket): PaymentRow[] {
  // Parts and rows that were already routed pass through unchanged, so an amount that has moved
  // isn't moved again.
  if (payment.type !== 'account' || payment.part || payment.routedFrom) return [payment]
  const chargedId = rowAccount(basket, payment)
  const { routes, ...row } = payment
  const account = rowById(state.accounts, chargedId)
  // An empty list on the payment counts as its rules too: the account's current ones apply only if
  // the payment has none at all.
  const rules = routes ?? (account && 'routes' in account ? account.routes : undefined) ?? []
  if (!rules.length) return [row]
  const { targets, ownWeight } = weighTargets(basket.lines, rules, chargedId)
  if (!targets.length) return [payment]
  // The charged account's weight goes last, so that each target's share has the same index as the
  // target.
  const shares = allocate(row.amount, [...targets.map((target) => target.weight), ownWeight])
  const ownShare = shares.at(-1) ?? 0
  // These fields describe the charged account only.
  const { balanceSeen: _seen, dueAt: _due, overLimit: _over, accountName: _name, ...shared } = row
  // The rules are copied, so the row shares no rule objects with the account.
  return [
    ...(ownShare > 0 ? [{ ...row, amount: ownShare, routes: rules.map((rule) => ({ ...rule })) }] : []),
    ...targets.flatMap(({ accountId, categories }, index): PaymentRow[] => {
      const amount = shares[index] ?? 0
      if (amount <= 0) return []
      return [
        { ...shared, amount, accountId, ...(chargedId && { routedFrom: chargedId }), routeCategoryIds: categories },
      ]
    }),
  ]
}

/** Splits account payments by the routes of their accounts. */
export function routeAccountRows(state: State, rows: PaymentRow[], basket: PricedBasket): PaymentRow[] {
  // Routes on a row are enough to split it, even if the state has no accounts.
  if (!state.accounts && !rows.some((row) => row.routes)) return rows
  return rows.flatMap((row) => splitPayment(state, row, basket))
}
