import { recentRows } from '../../shared/core/long-list.ts'
import { DEFAULT_TIME_ZONE } from '../../shared/core/time.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Device } from '../records.ts'
import type { Shop } from '../shop.ts'

/** Names and descriptions by which owners tell tills apart. */

const isSameName = (a: string, b: string) => a.trim().toLowerCase() === b.trim().toLowerCase()

export const tillsNamed = (tills: readonly Device[], name: string): Device[] =>
  tills.filter((till) => isSameName(till.name, name))

/** Returns the name, with a number if another till has it: "Main till 2". */
export function findFreeName({ devices }: Pick<Shop, 'devices'>, id: string, name: string): string {
  const others = [...devices.values()].filter((device) => device.active && device.id !== id)
  let free = name
  for (let turn = 2; tillsNamed(others, free).length; turn++) free = `${name} ${turn}`
  return free
}

const formatTime = (at: string) =>
  new Date(at).toLocaleString('en-GB', { dateStyle: 'medium', timeStyle: 'short', timeZone: DEFAULT_TIME_ZONE })

/** Describes a till by its last use and users, since nobody knows its id. */
export function describeTill({ state }: Pick<Shop, 'state'>, { id, name }: Device): string {
  const work = recentRows(state.audit).filter(({ deviceId }) => deviceId === id)
  const last = work.at(-1)
  const people = new Set(work.map(({ actor }) => findById(state.staff, actor)?.name ?? actor))
  const use = last ? `last used ${formatTime(last.at)}, by ${[...people].join(', ')}` : 'not used lately'
  return `  ${name} (${id}): ${use}`
}
