import type { Shift } from '../cash/rows.ts'
import { applyCommand } from '../engine/apply.ts'
import type { Item } from '../schemas/items.ts'
import { createState } from '../setup/new-shop.ts'
import type { ClientCommand, Command } from '../state/command.ts'
import type { State } from '../state/model.ts'

/** Small pieces that tests build their shop from. */

/** Freezes a whole state, so that a rule that writes where it must not fails at once. */
export function deepFreeze<T>(value: T): T {
  if (value !== null && typeof value === 'object' && !Object.isFrozen(value)) {
    Object.freeze(value)
    for (const member of Object.values(value)) deepFreeze(member)
  }
  return value
}

let commands = 0

export const NOON = '2026-03-02T04:00:00.000Z'

/** A command record as a till sends it; each has an id of its own unless the test gives one. */
export function command(type: string, data: Command['data'] = {}, more: Partial<ClientCommand> = {}): Command {
  commands += 1
  return { id: `c${commands}`, type, data, actor: 'owner', deviceId: 'till-1', at: NOON, ...more }
}

export function item(id: string, price: number, more: Partial<Item> = {}): Item {
  return { id, name: id, price, cost: 0, categoryId: null, active: true, trackStock: false, ...more }
}

/** A shop with one owner, one cashier, coffee and tea, that sells without an open shift. */
export function shop(more: Partial<State> = {}): State {
  const state = createState()
  return {
    ...state,
    settings: { ...state.settings, requireShift: false, ...more.settings },
    staff: [
      { id: 'owner', name: 'Owner', role: 'owner', active: true },
      { id: 'ana', name: 'Ana', role: 'cashier', active: true },
    ],
    items: [item('coffee', 25_000), item('tea', 15_000)],
    ...Object.fromEntries(Object.entries(more).filter(([name]) => name !== 'settings')),
  }
}

/** The open shift of one member, on the first till. */
export function openShift(id: string, more: Partial<Shift> = {}): Shift {
  const who = { storeId: 'main', staffId: 'ana', deviceId: 'till-1', actor: 'ana' }
  return { id, ...who, startingCash: 0, status: 'open', openedAt: NOON, note: '', ...more }
}

/** Applies commands one after the other, each to a frozen state. */
export function run(state: State, ...records: readonly unknown[]): State {
  return records.reduce<State>((current, record) => applyCommand(deepFreeze(current), record), state)
}

/** The code of a refusal, or what came out instead. */
export function refusal(act: () => unknown): string {
  try {
    return `passed: ${JSON.stringify(act())}`.slice(0, 200)
  } catch (error) {
    return (error as Error).message
  }
}
