import { clone } from '../core/json.ts'
import { copyRows, freezeRows, shrinkRows } from '../core/row-index.ts'
import { isPlainObject } from '../core/validate.ts'
import { collectionNames } from './collections.ts'
import type { State } from './model.ts'

/** Collections whose rows are never edited once written. */
export const HISTORY_COLLECTIONS: readonly string[] = collectionNames('history')

/** Has an entry for each item and shop. The first change of a command copies it. */
const SHARED_MEMBER = 'stockCosts' satisfies keyof State

function copyState(state: State, isShared: (name: string) => boolean): State {
  if (!isPlainObject(state)) return clone(state)
  const copy: Record<string, unknown> = {}
  for (const [name, member] of Object.entries(state)) {
    if (name === SHARED_MEMBER) copy[name] = member
    else copy[name] = Array.isArray(member) && isShared(name) ? copyRows<object>(member) : clone(member)
  }
  return copy as State
}

/** A deep copy, except for history rows: their lists are new, and the rows are shared. */
export function cloneState(state: State): State {
  return copyState(state, (name) => HISTORY_COLLECTIONS.includes(name))
}

/**
 * The copy that a command changes. All lists are new, and all rows are shared: commands replace rows and never edit
 * them (`editRow`). So the time of a sale doesn't grow with the rows.
 */
export function workingCopy(state: State): State {
  return copyState(state, () => true)
}

/** Lists that commands only add to. */
const APPEND_ONLY: readonly string[] = [...HISTORY_COLLECTIONS, 'receiptDocuments']

/**
 * A working copy for the owner of the only state. Lists that only grow are shared and changed in place, since copying
 * years of rows would slow down each sale.
 */
export function inPlaceCopy(state: State, sharedLists: readonly string[] = []): State {
  const members = Object.entries(state).filter(([name]) => !APPEND_ONLY.includes(name) && !sharedLists.includes(name))
  return { ...state, ...workingCopy(Object.fromEntries(members) as State) }
}

/**
 * The state as it is now, also after further commands: for work in steps, between which the shop goes on. Only lists that
 * are changed in place need a copy.
 */
export function frozenState(state: State): State {
  const shared = Object.entries(state).filter(([name, rows]) => APPEND_ONLY.includes(name) && Array.isArray(rows))
  return { ...state, ...Object.fromEntries(shared.map(([name, rows]) => [name, freezeRows(rows as object[])])) }
}

const replayedStates = new WeakSet<State>()

/**
 * Marks a state in which accepted commands are applied again. Rules that are newer than a command must not refuse it
 * there: nobody can be asked for what it lacks.
 */
export function markReplayed(state: State): State {
  replayedStates.add(state)
  return state
}
export const isReplayed = (state: State): boolean => replayedStates.has(state)

/** Returns a function that removes all rows that are appended to these lists after this call. */
export function createAppendUndo(state: State): () => void {
  const lists = APPEND_ONLY.flatMap((name) => {
    const rows = state[name as keyof State]
    return Array.isArray(rows) ? [[rows as object[], rows.length] as const] : []
  })
  return () => {
    for (const [rows, length] of lists) shrinkRows(rows, length)
  }
}
