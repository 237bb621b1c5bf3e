import { recentRows } from '../../shared/core/long-list.ts'
import { DEFAULT_TIME_ZONE } from '../../shared/core/time.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Device } from '../records.ts'
import type { Shop } from '../shop.ts'

/** How its owner tells one till from another. */

const sameName = (a: string, b: string) => a.trim().toLowerCase() === b.trim().toLowerCase()

export const tillsCalled = (tills: readonly Device[], name: string): Device[] =>
  tills.filter((till) => sameName(till.name, name))

/** The name, or the first one like it that no other till has: “Main till 2”. */
export function freeName({ devices }: Pick<Shop, 'devices'>, id: string, name: string): string {
  const others = [...devices.values()].filter((device) => device.active && device.id !== id)
  let free = name
  for (let turn = 2; tillsCalled(others, free).length; turn++) free = `${name} ${turn}`
  return free
}

const moment = (at: string) =>
  new Date(at).toLocaleString('en-GB', { dateStyle: 'medium', timeStyle: 'short', timeZone: DEFAULT_TIME_ZONE })

/** What was done there lately, and by whom: nobody knows a till by its id. */
export function tillLine({ state }: Pick<Shop, 'state'>, { id, name }: Device): string {
  const work = recentRows(state.audit).filter(({ deviceId }) => deviceId === id)
  const last = work.at(-1)
  const people = new Set(work.map(({ actor }) => findById(state.staff, actor)?.name ?? actor))
  const use = last ? `last used ${moment(last.at)}, by ${[...people].join(', ')}` : 'not used lately'
  return `  ${name} (${id}): ${use}`
}
