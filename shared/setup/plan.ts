import type { PlainObject } from '../core/validate.ts'

/** Setup is planned as ordinary commands, which pass the same checks as any other. */

export interface PlanCommand {
  type: 'entity.upsert' | 'entity.import' | 'plugins.enable' | 'plugins.configure'
  data: PlainObject
  /** The collection that an entity command writes. */
  entity?: string
  /** The part of the setup that `ref`, a row or setting, belongs to. */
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
