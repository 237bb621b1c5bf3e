/*
 * Checks the raw options of a pool and fills in the defaults. `poolOptions` is the entry point: it
 * checks the period first, then the preset, because the preset decides which retentions apply and
 * whether a part is shared equally. Any bad value ends in `fail`, so callers get a complete set of
 * options or none.
 */
import { fail } from '../../core/errors.ts'
import {
  allowKeys,
  assertBoolean,
  assertEach,
  assertEnum,
  assertFiniteNumber,
  assertId,
  assertInteger,
  isDayString,
  isPlainObject,
} from '../../core/validate.ts'
import { hasAtMostTwoDecimals } from './commission-rules.ts'
import type { PoolOverride, ServicePool } from './rows.ts'
import { countDays } from './wita.ts'

/** Options of a service-charge pool, with the same checks for its preview and its validation. */

export const POOL_PRESETS = {
  restaurant: { enabled: true },
  /** Off until the clauses of its regulation are confirmed: it can be previewed, but not validated. */
  hotel: { enabled: false, breakage: 3, training: 2, equalShare: 50 },
} as const
export const POOL_BASES = ['hours', 'days'] as const
export const POOL_ROUNDINGS = [1, 100, 500, 1000] as const
/**
 * Also caps the values set by hand: at most 31 days, or 24 × 31 = 744 hours, per member.
 */
export const MAX_POOL_DAYS = 31
/**
 * Applies to the restaurant preset; each hotel retention may go up to 100 as long as their sum
 * stays below it.
 */
export const MAX_RETENTION = 10

const PRESET_NAMES = Object.keys(POOL_PRESETS) as Array<keyof typeof POOL_PRESETS>
const MAX_PARTICIPANTS = 300

/**
 * `pool-commands.ts` builds its list of accepted fields from these keys, and `as const` keeps them
 * as literals for the types.
 */
export const OPTION_KEYS = [
  ...(['preset', 'basis', 'retention', 'rounding', 'includeUnsettled'] as const),
  ...(['breakage', 'training', 'equalShare', 'participants'] as const),
]

/** Unchecked options of a command or a query. */
export type PoolInput = Partial<Record<(typeof OPTION_KEYS)[number] | 'storeId' | 'from' | 'to' | 'exceptId', unknown>>

/**
 * The wide range of the first check lets slightly wrong values through to the second, which names
 * the real limit. With a `max` of 10, both 10.5 and 9.123 are refused: one is too high, the other
 * has three decimals.
 */
function parsePercent(value: unknown, key: string, max: number): number {
  const percent = assertFiniteNumber(value, key, { min: -1000, max: 1000 })
  return percent >= 0 && percent <= max && hasAtMostTwoDecimals(percent)
    ? percent
    : fail('TEAM_POOL_RETENTION_INVALID', `${key} must be 0–${max} % with at most 2 decimals`)
}

/**
 * Options of the other preset are ignored, not refused: `breakage` has no effect on a restaurant
 * pool.
 */
function parseRetentions(input: PoolInput, preset: ServicePool['preset']) {
  const { breakage, training } = POOL_PRESETS.hotel
  const rows =
    preset === 'hotel'
      ? [
          { key: 'breakage', percent: parsePercent(input.breakage ?? breakage, 'breakage', 100) } as const,
          { key: 'training', percent: parsePercent(input.training ?? training, 'training', 100) } as const,
        ]
      : [{ key: 'retention', percent: parsePercent(input.retention ?? 0, 'retention', MAX_RETENTION) } as const]
  const totalPercent = rows.reduce((sum, { percent }) => sum + percent, 0)
  // Breakage of 60 and training of 40 make 100 and leave nothing to share, so they are refused.
  return totalPercent >= 100 ? fail('TEAM_POOL_RETENTION_INVALID', 'The retentions take the whole pot') : rows
}

/** Keeps only the fields that were set by hand. */
function parseOverride(value: unknown, path: string): PoolOverride {
  if (!isPlainObject(value)) return fail('INVALID_FIELD', `${path} must be an object`)
  const row = allowKeys(value, ['staffId', 'points', 'coefficient', 'days', 'hours', 'exclude'], path)
  const staffId = assertId(row.staffId, `${path}.staffId`)
  // A field that is absent adds no key, while an explicit 0 is kept. The two differ: 0 points is a
  // choice, no points means that the usual value applies.
  return {
    staffId,
    ...(row.points !== undefined && { points: assertInteger(row.points, `${path}.points`, { min: 0, max: 10 }) }),
    ...(row.coefficient !== undefined && {
      coefficient: assertFiniteNumber(row.coefficient, `${path}.coefficient`, { min: 0, max: 10 }),
    }),
    ...(row.days !== undefined && { days: assertInteger(row.days, `${path}.days`, { min: 0, max: MAX_POOL_DAYS }) }),
    ...(row.hours !== undefined && {
      hours: assertFiniteNumber(row.hours, `${path}.hours`, { min: 0, max: 24 * MAX_POOL_DAYS }),
    }),
    ...(row.exclude !== undefined && { exclude: assertBoolean(row.exclude, `${path}.exclude`) }),
  }
}

function parseOverrides(value: unknown): PoolOverride[] {
  if (value === undefined) return []
  const rows = assertEach(value, 'participants', { max: MAX_PARTICIPANTS }, parseOverride)
  // For ana, ana and budi the set has 2 members against 3 rows. Two overrides for one person would
  // leave it open which one counts.
  const hasDuplicates = new Set(rows.map(({ staffId }) => staffId)).size < rows.length
  return hasDuplicates ? fail('INVALID_FIELD', 'participants lists a staff member twice') : rows
}

export function poolOptions(input: PoolInput) {
  const { from, to } = input
  // Text order equals date order for this format. A period of a single day, with `from` equal to
  // `to`, passes.
  if (!isDayString(from) || !isDayString(to) || from > to) {
    return fail('TEAM_POOL_PERIOD_INVALID', 'from and to must be YYYY-MM-DD days, from first')
  }
  if (countDays(from, to) > MAX_POOL_DAYS) {
    fail('TEAM_POOL_PERIOD_INVALID', `A pool covers at most ${MAX_POOL_DAYS} days`)
  }
  const preset = assertEnum(input.preset ?? 'restaurant', PRESET_NAMES, 'preset')
  const basis = assertEnum(input.basis ?? 'hours', POOL_BASES, 'basis')
  // The comparison is strict, so the text `'1000'` is refused; query strings have to be converted
  // before they get here.
  const rounding =
    POOL_ROUNDINGS.find((step) => step === (input.rounding ?? 1000)) ??
    fail('INVALID_ENUM', `rounding must be one of ${POOL_ROUNDINGS.join(', ')}`)
  const includeUnsettled = assertBoolean(input.includeUnsettled ?? false, 'includeUnsettled')
  const retentions = parseRetentions(input, preset)
  const hotelShare = input.equalShare ?? POOL_PRESETS.hotel.equalShare
  const equalShare = preset === 'hotel' ? parsePercent(hotelShare, 'equalShare', 100) : 0
  const participants = parseOverrides(input.participants)
  return { from, to, preset, basis, rounding, includeUnsettled, retentions, equalShare, participants }
}

/**
 * Derived from the return value, so an option added above also reaches the command's type.
 */
export type PoolOptions = ReturnType<typeof poolOptions>
