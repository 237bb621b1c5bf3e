import { fail } from '../../core/errors.ts'
import { allowKeys, assertId, assertString, findById } from '../../core/validate.ts'
import type { Command } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import { storeNamed } from '../../state/named.ts'
import { type StatementValidation, type Void, voidReason } from './commission-statements.ts'
import { OPTION_KEYS, POOL_PRESETS, type PoolOptions, poolOptions } from './pool-options.ts'
import type { ServicePool } from './rows.ts'
import { computeServicePool, standingPools } from './service-pool.ts'

/** A pool that somebody validated is never worked out again: what its period still collects reaches the next one. */

/** @public */
export const POOL_COMMANDS = ['team.pool.validate', 'team.pool.void'] as const

const VALIDATION = ['id', 'storeId', 'from', 'to', 'fingerprint', 'note', ...OPTION_KEYS] as const

export type PoolValidation = Omit<StatementValidation, 'adjustments'> &
  Partial<Omit<PoolOptions, 'from' | 'to' | 'retentions'>> &
  Partial<Record<'retention' | 'breakage' | 'training', number>>

function validate(state: State, { data: sent, actor, at }: Command<PoolValidation>): void {
  const data = allowKeys(sent, VALIDATION, 'data')
  const id = assertId(data.id, 'data.id')
  const pools = state.servicePools ?? []
  if (findById(pools, id)) fail('DUPLICATE', 'Pool already exists')
  const storeId = storeNamed(state, data.storeId).id
  const { id: _id, fingerprint: shown, note: noted, ...input } = data
  const { preset, from, to } = poolOptions(input)
  if (!POOL_PRESETS[preset].enabled) fail('TEAM_POOL_PRESET_PENDING', 'This preset is not validated yet')
  const standing = standingPools(state, storeId)
  if (standing.some((pool) => pool.from <= to && pool.to >= from)) {
    fail('TEAM_POOL_OVERLAP', 'This period overlaps a validated pool')
  }
  if (standing.some((pool) => pool.from > to)) {
    fail('TEAM_POOL_PERIOD_INVALID', 'A later period is already validated: void it first')
  }
  const { empty, presetPending: _pending, fingerprint, ...preview } = computeServicePool(state, input)
  if (assertString(shown, 'data.fingerprint', { min: 1, max: 64 }) !== fingerprint) {
    fail('TEAM_POOL_STALE', 'Sales, punches or pools changed since the preview: preview again')
  }
  if (empty) fail('TEAM_POOL_EMPTY', 'Nothing to share in this period')
  const note = noted === undefined ? '' : assertString(noted, 'data.note', { max: 500 })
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

function takeBack(state: State, { data: sent, actor, at }: Command<Void>): void {
  const data = allowKeys(sent, ['id', 'storeId', 'reason'], 'data')
  const pools = state.servicePools ?? []
  const pool = findById(pools, data.id)
  if (!pool || (data.storeId != null && data.storeId !== pool.storeId)) fail('TEAM_POOL_UNKNOWN', 'Unknown pool')
  if (pool.status === 'voided') fail('TEAM_POOL_VOIDED', 'This pool was voided')
  if (standingPools(state, pool.storeId).some(({ from }) => from > pool.to)) {
    fail('TEAM_POOL_PERIOD_INVALID', 'A later period is validated: void it first')
  }
  const ended = { status: 'voided', voidedBy: actor, voidedAt: at, voidReason: voidReason(data.reason) } as const
  state.servicePools = pools.map((row) => (row === pool ? { ...row, ...ended } : row))
}

export function poolCommand(state: State, command: Command): void {
  if (command.type === 'team.pool.validate') validate(state, command)
  else if (command.type === 'team.pool.void') takeBack(state, command)
  else fail('UNKNOWN_COMMAND', `Unknown command: ${command.type}`)
}
