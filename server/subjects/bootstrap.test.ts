import { expect, test } from 'vitest'
import { EngineError } from '../../shared/core/errors.ts'
import type { State } from '../../shared/state/model.ts'
import { busyShop, dice, nextCommand } from '../../shared/testing/random-day.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { createTestShop } from '../testing.ts'
import { createWindow } from '../window.ts'
import { createView } from './bootstrap.ts'

const DAYS = 50
const STEP_MS = 3_600_000

/** The order of sums depends on when late sales arrived. */
function sortLists(value: unknown): unknown {
  if (value === null || typeof value !== 'object') return value
  if (Array.isArray(value)) return value.map((entry) => JSON.stringify(sortLists(entry))).sort()
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, sortLists(member)]))
}

const asSent = (view: State) => ({ ...JSON.parse(JSON.stringify(view)), history: sortLists(view.history) })

const CALLERS: readonly Principal[] = [
  { kind: 'device', deviceId: 'till-1', storeId: 'main' },
  { kind: 'device', deviceId: 'till-2', storeId: 'annex' },
  { kind: 'owner' },
  { kind: 'staff', staffId: 'mia' },
]

test.each([1, 2])('what was taken over from the last answers is what a new server sends (%i)', (seed) => {
  const draw = dice(seed)
  const mia = { id: 'mia', name: 'Mia', role: 'manager', storeIds: ['annex'], active: true }
  const start = busyShop(seed % 2 ? 'average' : 'standard')
  const { shop, clock } = createTestShop({ ...start, staff: [...start.staff, mia] })
  const createAnswers = () => createView(shop(), createWindow(shop()))
  const viewFor = createAnswers()
  for (let step = 0; step < (DAYS * 86_400_000) / STEP_MS; step++) {
    clock.now += STEP_MS
    // Some commands arrive days late.
    const at = new Date(clock.now - (draw.chance(0.05) ? draw.below(40) * 24 * STEP_MS : 0)).toISOString()
    try {
      shop().record({ kind: 'command', command: nextCommand(shop().state, draw, at) })
    } catch (error) {
      if (!(error instanceof EngineError)) throw error
    }
    const caller = CALLERS[step % CALLERS.length] as Principal
    const view = viewFor(caller, 30)
    if (step % 61 === 0) expect(asSent(view)).toEqual(asSent(createAnswers()(caller, 30)))
  }
  expect(shop().state.sales.length).toBeGreaterThan(100)
})
