/*
 * Turns the option group cards into modifier groups and lists the faults by card. readGroups reads
 * a card's rows first, builds the group from them and then checks its limits. It returns a group
 * even for a faulty card, so callers must look at errors before they use groups.
 */
import { Fault } from '../core/errors.ts'
import { findById } from '../core/validate.ts'
import type { ModifierGroup } from '../schemas/modifiers.ts'
import { filledRows, type RowCells, type RowError, readOptions } from './item-rows.ts'

/** Option groups in the item form: one card per group, with its limits and options. */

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

export const MAX_GROUP_PICKS = 100

/** Checks how many options may be chosen. */
function findRuleFault({ min = 0, max = 0, selection, options }: ModifierGroup): GroupFault | null {
  // Without options, min isn't compared with their number, so an empty card gets just
  // optionsRequired for them.
  if (!Number.isInteger(min) || min < 0 || (options.length > 0 && min > options.length)) return 'group.minInvalid'
  if (selection === 'single') return min > 1 ? 'group.singleMin' : null
  // A max of 0 skips the comparison with min: min 2 passes with max 0, but not with max 1.
  return !Number.isInteger(max) || max < 0 || max > MAX_GROUP_PICKS || (max > 0 && max < min)
    ? 'group.maxInvalid'
    : null
}

export function readGroups(
  cards: readonly GroupCells[],
  stored: readonly ModifierGroup[],
): { groups: ModifierGroup[]; errors: GroupError[] } {
  const errors: GroupError[] = []
  const groups = cards.map(({ id, name, selection, min, max, options: optionCells }): ModifierGroup => {
    const previousOptions = findById(stored, id)?.options
    const { rows: options, errors: rowErrors } = readOptions(filledRows(optionCells, previousOptions), previousOptions)
    const isSingle = selection === 'single'
    const group: ModifierGroup = {
      id,
      name: name.trim(),
      selection: isSingle ? 'single' : 'multiple',
      min: Number(min),
      max: isSingle ? 1 : Number(max),
      options,
    }
    const faults = [
      !group.name && 'group.nameRequired',
      !options.length && 'group.optionsRequired',
      findRuleFault(group),
    ].flatMap((key) => (key ? new Fault(key as GroupFault) : []))
    // A card with a bad row is listed even if its own faults are empty.
    if (faults.length || rowErrors.length) errors.push({ id, faults, rows: rowErrors })
    return group
  })
  return { groups, errors }
}
