import { Fault } from '../core/errors.ts'
import { findById } from '../core/validate.ts'
import type { ModifierGroup } from '../schemas/modifiers.ts'
import { filledRows, type RowCells, type RowError, readOptions } from './item-rows.ts'

/** The option groups of an item as somebody edits them: a card each, with its rule and its options. */

export type GroupFault =
  'group.nameRequired' | 'group.optionsRequired' | 'group.minInvalid' | 'group.singleMin' | 'group.maxInvalid'

export interface GroupCells {
  id: string
  name: string
  selection: string
  min: string
  max: string
  options: readonly RowCells[]
}

export interface GroupError {
  id: string
  faults: Fault<GroupFault>[]
  rows: RowError[]
}

const MOST = 100

/** The first thing that is wrong with how many may be picked. */
function ruleFault({ min = 0, max = 0, selection, options }: ModifierGroup): GroupFault | null {
  if (!Number.isInteger(min) || min < 0 || (options.length > 0 && min > options.length)) return 'group.minInvalid'
  if (selection === 'single') return min > 1 ? 'group.singleMin' : null
  return !Number.isInteger(max) || max < 0 || max > MOST || (max > 0 && max < min) ? 'group.maxInvalid' : null
}

export function readGroups(
  cards: readonly GroupCells[],
  stored: readonly ModifierGroup[],
): { groups: ModifierGroup[]; errors: GroupError[] } {
  const errors: GroupError[] = []
  const groups = cards.map(({ id, name, selection, min, max, options: given }): ModifierGroup => {
    const before = findById(stored, id)?.options
    const { rows: options, errors: rows } = readOptions(filledRows(given, before), before)
    const single = selection === 'single'
    const group: ModifierGroup = {
      id,
      name: name.trim(),
      selection: single ? 'single' : 'multiple',
      min: Number(min),
      max: single ? 1 : Number(max),
      options,
    }
    const faults = [
      !group.name && 'group.nameRequired',
      !options.length && 'group.optionsRequired',
      ruleFault(group),
    ].flatMap((key) => (key ? new Fault(key as GroupFault) : []))
    if (faults.length || rows.length) errors.push({ id, faults, rows })
    return group
  })
  return { groups, errors }
}
