import { clone } from '../core/json.ts'
import { copyRows, shrinkRows } from '../core/row-index.ts'
import { isPlainObject } from '../core/validate.ts'
import { collectionNames } from './collections.ts'
import type { State } from './model.ts'

/** Collections whose rows are never edited once written. */
export const HISTORY_COLLECTIONS: readonly string[] = collectionNames('history')

function copyState(state: State, shared: (name: string) => boolean): State {
  if (!isPlainObject(state)) return clone(state)
  const copy: Record<string, unknown> = {}
  for (const [name, member] of Object.entries(state)) {
    copy[name] = Array.isArray(member) && shared(name) ? copyRows<object>(member) : clone(member)
  }
  return copy as State
}

/** A copy to change freely: deep, but for the history, whose lists are new and whose rows are the same. */
export function cloneState(state: State): State {
  return copyState(state, (name) => HISTORY_COLLECTIONS.includes(name))
}

/**
 * The copy that one command works on. Its lists are new, whichever they are, and its rows the same: a command replaces
 * rows and never edits them (`editRow`), so that no list that is added later slows every sale.
 */
export function workingCopy(state: State): State {
  return copyState(state, () => true)
}

/** Lists that commands only add to. */
const GROWING: readonly string[] = [...HISTORY_COLLECTIONS, 'receiptDocuments']

/**
 * The same for whoever holds the only copy of the state: what lists grow for ever, it shares. Years of them would be copied
 * for each sale.
 */
export function growingCopy(state: State, alsoShared: readonly string[] = []): State {
  const members = Object.entries(state).filter(([name]) => !GROWING.includes(name) && !alsoShared.includes(name))
  return { ...state, ...workingCopy(Object.fromEntries(members) as State) }
}

const replayed = new WeakSet<State>()

/** A copy in which something is done again that was accepted once: nobody can be asked for what its rules want to know since. */
export function replayedIn(state: State): State {
  replayed.add(state)
  return state
}
export const isReplayed = (state: State): boolean => replayed.has(state)

/** Gives what takes back all that such lists get from now on. */
export function growthOf(state: State): () => void {
  const lists = GROWING.flatMap((name) => {
    const rows = state[name as keyof State]
    return Array.isArray(rows) ? [[rows as object[], rows.length] as const] : []
  })
  return () => {
    for (const [rows, length] of lists) shrinkRows(rows, length)
  }
}
