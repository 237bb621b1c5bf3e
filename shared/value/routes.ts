import { fail } from '../core/errors.ts'
import { allocate } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { allowKeys, assertArray, assertEach, assertId, findById, isPlainObject } from '../core/validate.ts'
import type { AccountRoute, PaymentRow, PricedBasket, SaleLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { rowAccount } from './ledger.ts'
import { accountNamed, assertOpen } from './named-account.ts'

/** Who pays what: an account may send the charges of a category on to another, such as the room to the agency. */

const MAX_ROUTES = 50
const ROUTE_KEYS = ['categoryId', 'accountId'] as const

/** The rules that an account is given. */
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
    if (routes.some((route) => route.categoryId === categoryId)) fail('DUPLICATE', `${at}.categoryId is routed twice`)
    const target = accountNamed(state, data.accountId, `${at}.accountId`)
    if (target.id === ownId) fail('ACCOUNT_TRANSFER_SAME', `${at}: an account routes to another account`)
    assertOpen(target)
    routes.push({ categoryId, accountId: target.id })
  }
  return routes
}

/** The rules that a till saw; they are kept as they were and not looked up again. */
export function frozenRoutes(_state: State, value: unknown, path: string): AccountRoute[] {
  return assertEach(value, path, { max: MAX_ROUTES }, (entry, at) => {
    const data = allowKeys(entry, ROUTE_KEYS, at)
    return {
      categoryId: assertId(data.categoryId, `${at}.categoryId`),
      accountId: assertId(data.accountId, `${at}.accountId`),
    }
  })
}

interface Target {
  accountId: string
  categories: string[]
  weight: number
}

/** What the lines of a sale weigh for each account that they are sent on to, and for the one that was charged. */
function weigh(lines: readonly SaleLine[], routes: readonly AccountRoute[], own: string | null) {
  const targets = new Map<string, Target>()
  let kept = 0
  for (const { categoryId, total } of lines) {
    const weight = Math.max(0, total || 0)
    const route = routes.find((rule) => rule.categoryId === categoryId)
    if (!route || route.accountId === own) {
      kept += weight
      continue
    }
    const target = targets.get(route.accountId) ?? { accountId: route.accountId, categories: [], weight: 0 }
    if (!target.categories.includes(route.categoryId)) target.categories.push(route.categoryId)
    target.weight += weight
    targets.set(route.accountId, target)
  }
  return { targets: [...targets.values()].filter((target) => target.weight > 0), kept }
}

function routedRows(state: State, stored: PaymentRow, basket: PricedBasket): PaymentRow[] {
  if (stored.type !== 'account' || stored.part || stored.routedFrom) return [stored]
  const own = rowAccount(basket, stored)
  const { routes, ...row } = stored
  const account = rowById(state.accounts, own)
  const rules = routes ?? (account && 'routes' in account ? account.routes : undefined) ?? []
  if (!rules.length) return [row]
  const { targets, kept } = weigh(basket.lines, rules, own)
  if (!targets.length) return [stored]
  const shares = allocate(row.amount, [...targets.map((target) => target.weight), kept])
  const ownShare = shares.at(-1) ?? 0
  // What the till saw of the account that it charged says nothing of the others.
  const { balanceSeen: _seen, dueAt: _due, overLimit: _over, accountName: _name, ...shared } = row
  return [
    ...(ownShare > 0 ? [{ ...row, amount: ownShare, routes: rules.map((rule) => ({ ...rule })) }] : []),
    ...targets.flatMap(({ accountId, categories }, index): PaymentRow[] => {
      const amount = shares[index] ?? 0
      if (amount <= 0) return []
      return [{ ...shared, amount, accountId, ...(own && { routedFrom: own }), routeCategoryIds: categories }]
    }),
  ]
}

/** Cuts account rows along the rules of their accounts. */
export function routeAccountRows(state: State, rows: PaymentRow[], basket: PricedBasket): PaymentRow[] {
  if (!state.accounts && !rows.some((row) => row.routes)) return rows
  return rows.flatMap((row) => routedRows(state, row, basket))
}
