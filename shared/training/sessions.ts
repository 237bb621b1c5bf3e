/*
 * Switches training mode on or off for each store and keeps a log of practice sessions, through
 * the three commands in the table at the end. A session can start only while its store has
 * training enabled. It stays open until a stop command brings its counts or until the same device
 * starts another session. `trainingStores` and `trainingSessions` may both be missing from the
 * state, so reads fall back to empty values.
 */
import { fail } from '../core/errors.ts'
import { editRow } from '../core/row-index.ts'
import { allowKeys, assertBoolean, assertId, assertInteger, findById, MAX_MONEY } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { CommandTable, ShopsOf } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { requireAnyStore } from '../state/require-row.ts'
import { shopInData } from '../state/shops.ts'
import type { TrainingCounts, TrainingOptions, TrainingSession } from './rows.ts'

/** Training options of each store, and a log of sessions. Only a few counts of each session are stored. */

const MAX_COUNT = 100_000

/**
 * Whatever is not exactly `true` reads as `false`, so training is off for a store that was never
 * configured.
 */
export function trainingOptions(state: State, storeId: string): TrainingOptions {
  const { enabled, printKitchen } = state.trainingStores?.[storeId] ?? {}
  return { enabled: enabled === true, printKitchen: printKitchen === true }
}

/** Finds the session that a till has not ended yet. @public */
export function openTrainingSession(state: State, deviceId: string): Readonly<TrainingSession> | null {
  // `startTraining` closes the open rows of a device before it adds a new one, so there is no
  // second match to choose from.
  return state.trainingSessions?.find((row) => row.deviceId === deviceId && !row.stoppedAt) ?? null
}

type ConfigureData = { storeId: string; enabled?: boolean | null; printKitchen?: boolean | null }

function configureTraining(state: State, { data, actor, at }: Command<ConfigureData>): void {
  allowKeys(data, ['storeId', 'enabled', 'printKitchen'], 'data')
  const storeId = requireAnyStore(state, data.storeId).id
  const previous = trainingOptions(state, storeId)
  const readOption = (name: 'enabled' | 'printKitchen') => {
    // Turns null into undefined, so both keep the stored option, while `false` is a real value and
    // switches it off. With `enabled: true` stored, sending only `printKitchen: true` leaves
    // training enabled.
    const value = data[name] ?? undefined
    return value === undefined ? previous[name] : assertBoolean(value, `data.${name}`)
  }
  const options = { enabled: readOption('enabled'), printKitchen: readOption('printKitchen'), by: actor, at }
  state.trainingStores = { ...state.trainingStores, [storeId]: options }
}

function startTraining(state: State, { data, actor, deviceId, at }: Command<{ id: string; storeId: string }>): void {
  allowKeys(data, ['id', 'storeId'], 'data')
  const id = assertId(data.id, 'data.id')
  const storeId = requireAnyStore(state, data.storeId).id
  if (!trainingOptions(state, storeId).enabled) {
    fail('TRAINING_DISABLED', 'Training mode is turned off for this store')
  }
  const sessions = state.trainingSessions ?? []
  // Ids of finished sessions and of other devices count too. Checking before the loop means that a
  // refused start interrupts nothing.
  if (findById(sessions, id)) fail('DUPLICATE', 'Training session already exists')
  // An open session of the same till was lost, without its counts.
  for (const row of sessions.filter((session) => session.deviceId === deviceId && !session.stoppedAt)) {
    // No counts are written here, which lets a late stop command still deliver them.
    Object.assign(editRow(sessions, row), { stoppedAt: at, stoppedBy: actor, interrupted: true })
  }
  // Spread after the loop, so that the new list includes the rows just marked as interrupted.
  state.trainingSessions = [...sessions, { id, storeId, deviceId, startedBy: actor, startedAt: at }]
}

type StopData = { id: string; storeId?: string } & Partial<TrainingCounts>

function stopTraining(state: State, { data, actor, at }: Command<StopData>): void {
  allowKeys(data, ['id', 'storeId', 'tickets', 'sales', 'refunds', 'total'], 'data')
  const sessions = state.trainingSessions ?? []
  const session = findById(sessions, assertId(data.id, 'data.id'))
  if (!session) fail('TRAINING_UNKNOWN', 'Unknown training session')
  if (data.storeId && data.storeId !== session.storeId) {
    fail('TRAINING_UNKNOWN', 'This training session belongs to another store')
  }
  // Tests the counts and not `stoppedAt`: an interrupted session already has an end, but its
  // counts may still arrive once.
  if (session.counts) fail('TRAINING_STOPPED', 'This training session is already over')
  // A count that was not sent is stored as 0. Only the total may be negative, as when refunds
  // exceed sales.
  const assertCount = (name: keyof TrainingCounts, min: number, max: number) =>
    assertInteger(data[name] ?? 0, `data.${name}`, { min, max })
  const counts = {
    tickets: assertCount('tickets', 0, MAX_COUNT),
    sales: assertCount('sales', 0, MAX_COUNT),
    refunds: assertCount('refunds', 0, MAX_COUNT),
    total: assertCount('total', -MAX_MONEY, MAX_MONEY),
  }
  // For a late stop, this replaces the end time and actor set by the interruption, while
  // `interrupted` stays true.
  Object.assign(editRow(sessions, session), { stoppedAt: at, stoppedBy: actor, counts })
}

/**
 * Takes the store from the logged session, because a stop command may omit `storeId`. An id that
 * is no string or is unknown gives a list holding undefined.
 */
const shopOfSession: ShopsOf = ({ id }, state) => {
  const sessions = (state as Partial<State>).trainingSessions ?? []
  return [findById(sessions, typeof id === 'string' ? id : null)?.storeId]
}

export const TRAINING_COMMANDS = {
  'training.configure': { run: configureTraining, needs: null, only: 'managers', shops: shopInData },
  'training.start': { run: startTraining, needs: null, only: 'managers', shops: shopInData },
  'training.stop': { run: stopTraining, needs: null, only: 'managers', shops: shopOfSession },
} satisfies CommandTable
