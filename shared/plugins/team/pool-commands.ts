/*
 * Validates and voids service pools. `poolCommand` sends each command to its handler, which makes
 * all its checks before it replaces `state.servicePools`, so a refused command leaves the pools as
 * they were. Validation computes the pool again from the current state and stores that result, not
 * figures sent by the client. The pools of a store form a chain in time: they are added in order
 * and voided from the latest back.
 */
import { fail } from '../../core/errors.ts'
import { allowKeys, assertId, assertString, findById } from '../../core/validate.ts'
import type { Command } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import { requireAnyStore } from '../../state/require-row.ts'
import { parseVoidReason, type StatementValidation, type Void } from './commission-statements.ts'
import { OPTION_KEYS, POOL_PRESETS, type PoolOptions, poolOptions } from './pool-options.ts'
import type { ServicePool } from './rows.ts'
import { computeServicePool, standingPools } from './service-pool.ts'

/** Validated pools are never recalculated: money that their period collects later goes into the next pool. */

/** @public */
export const POOL_COMMANDS = ['team.pool.validate', 'team.pool.void'] as const

/**
 * Includes every key of `OPTION_KEYS`, so a new pool option is accepted here without another edit.
 */
const VALIDATION_FIELDS = ['id', 'storeId', 'from', 'to', 'fingerprint', 'note', ...OPTION_KEYS] as const

/**
 * Retentions travel as one number per key, while `PoolOptions` holds them as a parsed list.
 */
export type PoolValidation = Omit<StatementValidation, 'adjustments'> &
  Partial<Omit<PoolOptions, 'from' | 'to' | 'retentions'>> &
  Partial<Record<'retention' | 'breakage' | 'training', number>>

/** `team.pool.validate`: stores the pool that a manager previewed. Refused if its figures have changed since. */
function validatePool(state: State, { data: payload, actor, at }: Command<PoolValidation>): void {
  const data = allowKeys(payload, VALIDATION_FIELDS, 'data')
  const id = assertId(data.id, 'data.id')
  const pools = state.servicePools ?? []
  if (findById(pools, id)) fail('DUPLICATE', 'Pool already exists')
  const storeId = requireAnyStore(state, data.storeId).id
  // The rest must hold just the pool options, as in the preview, for both calculations to start
  // from the same input.
  const { id: _id, fingerprint: previewFingerprint, note: noteInput, ...input } = data
  const { preset, from, to } = poolOptions(input)
  if (!POOL_PRESETS[preset].enabled) fail('TEAM_POOL_PRESET_PENDING', 'This preset is not validated yet')
  const validated = standingPools(state, storeId)
  // Days are YYYY-MM-DD strings, so comparing them as text follows the calendar. Both ends are
  // inclusive: 1–15 March and 16–31 March do not overlap, but a pool from 15 March would.
  if (validated.some((pool) => pool.from <= to && pool.to >= from)) {
    fail('TEAM_POOL_OVERLAP', 'This period overlaps a validated pool')
  }
  if (validated.some((pool) => pool.from > to)) {
    fail('TEAM_POOL_PERIOD_INVALID', 'A later period is already validated: void it first')
  }
  const { empty, presetPending: _pending, fingerprint, ...preview } = computeServicePool(state, input)
  // A sale or punch recorded after the preview changes the computed fingerprint, and the manager
  // must look at the new figures first.
  if (assertString(previewFingerprint, 'data.fingerprint', { min: 1, max: 64 }) !== fingerprint) {
    fail('TEAM_POOL_STALE', 'Sales, punches or pools changed since the preview: preview again')
  }
  if (empty) fail('TEAM_POOL_EMPTY', 'Nothing to share in this period')
  const note = noteInput === undefined ? '' : assertString(noteInput, 'data.note', { max: 500 })
  const pool: ServicePool = {
    id,
    ...preview,
    from,
    to,
    fingerprint,
    note,
    status: 'validated',
    validatedBy: actor,
    at,
  }
  state.servicePools = [...pools, pool]
}

/** `team.pool.void`: only the latest pool of a store can be voided. */
function voidPool(state: State, { data: payload, actor, at }: Command<Void>): void {
  const data = allowKeys(payload, ['id', 'storeId', 'reason'], 'data')
  const pools = state.servicePools ?? []
  const pool = findById(pools, data.id)
  if (!pool || (data.storeId != null && data.storeId !== pool.storeId)) fail('TEAM_POOL_UNKNOWN', 'Unknown pool')
  if (pool.status === 'voided') fail('TEAM_POOL_VOIDED', 'This pool was voided')
  // A later pool may have taken this one's remainder and late money, so it has to be voided first.
  if (standingPools(state, pool.storeId).some(({ from }) => from > pool.to)) {
    fail('TEAM_POOL_PERIOD_INVALID', 'A later period is validated: void it first')
  }
  const changes = { status: 'voided', voidedBy: actor, voidedAt: at, voidReason: parseVoidReason(data.reason) } as const
  // The row stays in the list with its figures, marked as voided, so its id cannot be used again.
  state.servicePools = pools.map((row) => (row === pool ? { ...row, ...changes } : row))
}

/** Runs any command of the service pool. */
export function poolCommand(state: State, command: Command): void {
  if (command.type === 'team.pool.validate') validatePool(state, command)
  else if (command.type === 'team.pool.void') voidPool(state, command)
  else fail('UNKNOWN_COMMAND', `Unknown command: ${command.type}`)
}
