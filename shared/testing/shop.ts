import type { Shift } from '../cash/rows.ts'
import { omit } from '../core/json.ts'
import { applyCommand } from '../engine/apply.ts'
import type { Item } from '../schemas/items.ts'
import { createState } from '../setup/new-shop.ts'
import type { ClientCommand, Command } from '../state/command.ts'
import type { State } from '../state/model.ts'

/** Helpers with which tests build a shop. */

/** Freezes a value with all its members, so that forbidden writes throw at once. */
export function deepFreeze<T>(value: T): T {
  if (value !== null && typeof value === 'object' && !Object.isFrozen(value)) {
    Object.freeze(value)
    for (const member of Object.values(value)) deepFreeze(member)
  }
  return value
}

/** Begins high, so that all ids have one length: of two commands at the same instant, the later id counts. */
let commandCount = 100_000

export const NOON = '2026-03-02T04:00:00.000Z'

/** A command as a till sends it, with a new id unless the test gives one. */
export function command(type: string, data: Command['data'] = {}, overrides: Partial<ClientCommand> = {}): Command {
  commandCount += 1
  return { id: `c${commandCount}`, type, data, actor: 'owner', deviceId: 'till-1', at: NOON, ...overrides }
}

export function item(id: string, price: number, overrides: Partial<Item> = {}): Item {
  return { id, name: id, price, cost: 0, categoryId: null, active: true, trackStock: false, ...overrides }
}

/** A shop with an owner, a cashier, coffee and tea. Sales need no open shift. */
export function shop(overrides: Partial<State> = {}): State {
  const state = createState()
  return {
    ...state,
    settings: { ...state.settings, requireShift: false, ...overrides.settings },
    staff: [
      { id: 'owner', name: 'Owner', role: 'owner', active: true },
      { id: 'ana', name: 'Ana', role: 'cashier', active: true },
    ],
    items: [item('coffee', 25_000), item('tea', 15_000)],
    ...omit(overrides, ['settings']),
  }
}

/** The open shift of one member, on the first till. */
export function openShift(id: string, overrides: Partial<Shift> = {}): Shift {
  const origin = { storeId: 'main', staffId: 'ana', deviceId: 'till-1', actor: 'ana' }
  return { id, ...origin, startingCash: 0, status: 'open', openedAt: NOON, note: '', ...overrides }
}

/** Applies commands one after the other. States are frozen, so that a handler that changes one throws. */
export function run(state: State, ...records: readonly unknown[]): State {
  return records.reduce<State>((current, record) => applyCommand(deepFreeze(current), record), state)
}

/** The message of the error that `act` throws, or "passed: …" with its result. */
export function refusal(act: () => unknown): string {
  try {
    return `passed: ${JSON.stringify(act())}`.slice(0, 200)
  } catch (error) {
    return (error as Error).message
  }
}
