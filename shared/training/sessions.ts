import { fail } from '../core/errors.ts'
import { editRow } from '../core/row-index.ts'
import { allowKeys, assertBoolean, assertId, assertInteger, findById, MAX_MONEY } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { CommandTable, ShopsOf } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { storeNamed } from '../state/named.ts'
import { ofData } from '../state/shops.ts'
import type { TrainingCounts, TrainingOptions, TrainingSession } from './rows.ts'

/** Where a new employee may practise, and when somebody did. Of what they practised only a few counts are kept. */

const MOST_COUNTED = 100_000

export function trainingOptions(state: State, storeId: string): TrainingOptions {
  const { enabled, printKitchen } = state.trainingStores?.[storeId] ?? {}
  return { enabled: enabled === true, printKitchen: printKitchen === true }
}

/** @public */
export function openTrainingSession(state: State, deviceId: string): Readonly<TrainingSession> | null {
  return state.trainingSessions?.find((row) => row.deviceId === deviceId && !row.stoppedAt) ?? null
}

type ConfigureData = { storeId: string; enabled?: boolean | null; printKitchen?: boolean | null }

function configure(state: State, { data, actor, at }: Command<ConfigureData>): void {
  allowKeys(data, ['storeId', 'enabled', 'printKitchen'], 'data')
  const storeId = storeNamed(state, data.storeId).id
  const before = trainingOptions(state, storeId)
  const choice = (name: 'enabled' | 'printKitchen') => {
    const value = data[name] ?? undefined
    return value === undefined ? before[name] : assertBoolean(value, `data.${name}`)
  }
  const chosen = { enabled: choice('enabled'), printKitchen: choice('printKitchen'), by: actor, at }
  state.trainingStores = { ...state.trainingStores, [storeId]: chosen }
}

function start(state: State, { data, actor, deviceId, at }: Command<{ id: string; storeId: string }>): void {
  allowKeys(data, ['id', 'storeId'], 'data')
  const id = assertId(data.id, 'data.id')
  const storeId = storeNamed(state, data.storeId).id
  if (!trainingOptions(state, storeId).enabled) {
    fail('TRAINING_DISABLED', 'Training mode is turned off for this store')
  }
  const sessions = state.trainingSessions ?? []
  if (findById(sessions, id)) fail('DUPLICATE', 'Training session already exists')
  // The till lost its last session, and with it what was practised.
  for (const row of sessions.filter((other) => other.deviceId === deviceId && !other.stoppedAt)) {
    Object.assign(editRow(sessions, row), { stoppedAt: at, stoppedBy: actor, interrupted: true })
  }
  state.trainingSessions = [...sessions, { id, storeId, deviceId, startedBy: actor, startedAt: at }]
}

type StopData = { id: string; storeId?: string } & Partial<TrainingCounts>

function stop(state: State, { data, actor, at }: Command<StopData>): void {
  allowKeys(data, ['id', 'storeId', 'tickets', 'sales', 'refunds', 'total'], 'data')
  const sessions = state.trainingSessions ?? []
  const session = findById(sessions, assertId(data.id, 'data.id'))
  if (!session) fail('TRAINING_UNKNOWN', 'Unknown training session')
  if (data.storeId && data.storeId !== session.storeId) {
    fail('TRAINING_UNKNOWN', 'This training session belongs to another store')
  }
  if (session.counts) fail('TRAINING_STOPPED', 'This training session is already over')
  const count = (name: keyof TrainingCounts, min: number, max: number) =>
    assertInteger(data[name] ?? 0, `data.${name}`, { min, max })
  const counts = {
    tickets: count('tickets', 0, MOST_COUNTED),
    sales: count('sales', 0, MOST_COUNTED),
    refunds: count('refunds', 0, MOST_COUNTED),
    total: count('total', -MAX_MONEY, MAX_MONEY),
  }
  Object.assign(editRow(sessions, session), { stoppedAt: at, stoppedBy: actor, counts })
}

const ofSession: ShopsOf = ({ id }, state) => {
  const sessions = (state as Partial<State>).trainingSessions ?? []
  return [findById(sessions, typeof id === 'string' ? id : null)?.storeId]
}

export const TRAINING_COMMANDS = {
  'training.configure': { run: configure, needs: null, only: 'managers', shops: ofData },
  'training.start': { run: start, needs: null, only: 'managers', shops: ofData },
  'training.stop': { run: stop, needs: null, only: 'managers', shops: ofSession },
} satisfies CommandTable
