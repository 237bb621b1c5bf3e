import { clone } from '../core/json.ts'
import { copyRows } from '../core/row-index.ts'
import { isPlainObject } from '../core/validate.ts'
import { collectionNames } from './collections.ts'
import type { State } from './model.ts'

/** Collections whose rows are never edited once written, and so are shared between copies of the state. */
export const HISTORY_COLLECTIONS: readonly string[] = collectionNames('history')

/** Long lists as well, whose rows a command replaces and never edits: `editRow` gives it the one to write to. */
const LONG_COLLECTIONS = [
  ...HISTORY_COLLECTIONS,
  'items',
  'customers',
  'voids',
  'cashMovements',
  'drawerOpenings',
  'kitchenOrders',
]

function copyState(state: State, shared: readonly string[]): State {
  if (!isPlainObject(state)) return clone(state)
  const copy: Record<string, unknown> = {}
  for (const [name, member] of Object.entries(state)) {
    copy[name] = Array.isArray(member) && shared.includes(name) ? copyRows<object>(member) : clone(member)
  }
  return copy as State
}

/** A copy to change freely: deep, but for the history, whose lists are new and whose rows are the same. */
export function cloneState(state: State): State {
  return copyState(state, HISTORY_COLLECTIONS)
}

/** The copy that one command works on: thousands of items and years of receipts hardly make it slower. */
export function workingCopy(state: State): State {
  return copyState(state, LONG_COLLECTIONS)
}
