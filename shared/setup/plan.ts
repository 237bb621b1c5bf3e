import type { PlainObject } from '../core/validate.ts'

/** Setting up a shop writes nothing of its own: it plans ordinary commands, which pass every check as any other. */

export interface PlanCommand {
  type: 'entity.upsert' | 'entity.import' | 'plugins.enable' | 'plugins.configure'
  data: PlainObject
  /** The collection that an entity command writes. */
  entity?: string
  /** What part of the setup it belongs to, and the row or setting that it is about. */
  area: string
  ref: string
}

/** A row or setting that the plan leaves as it is, and why. */
export interface IgnoredEntry {
  area: string
  ref: string
  field?: string
  reason?: 'store' | 'customer' | 'owner' | 'unknown' | 'setting'
}

export const planUpsert = (entity: string, data: PlainObject & { id: string }, area = entity): PlanCommand => ({
  type: 'entity.upsert',
  entity,
  data,
  area,
  ref: data.id,
})
