/*
 * Checks a manager's change to the staff settings and merges it into `state.staffConfig`. Flags
 * must be booleans, and each list that is sent goes through its own check. Everything is checked
 * before the single assignment at the end, so a refused command leaves the settings as they were.
 * A list that is sent replaces the stored one whole.
 */
import { fail } from '../core/errors.ts'
import {
  allowKeys,
  assertArray,
  assertBoolean,
  assertEnum,
  assertId,
  assertPlainObject,
  assertString,
  assertUnique,
} from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { requireOpenStore } from '../state/require-row.ts'
import { STAFF_FLAGS, type StaffConfig } from './config.ts'
import { requireManager } from './staff-documents.ts'

/** Settings of the staff app, as managers change them. */

const LIST_KEYS = ['stockOpsTypes', 'stockOpsReasons', 'anomalyTypes', 'transferRoutes'] as const
const MAX_TYPES = 50
const MAX_REASONS = 100
const MAX_ROUTES = 1000

function parsePolicy(value: unknown, path: string) {
  // An absent or empty policy counts as `optional`, and `disabled` is taken as another word for
  // `hidden`.
  const parsed = assertEnum(value || 'optional', ['required', 'optional', 'hidden', 'disabled'], path)
  return parsed === 'disabled' ? 'hidden' : parsed
}

/**
 * Each row gets a value for every key in `policyKeys`: a type sent without `photo` is stored with
 * `photo: 'optional'`.
 */
function parseTypes(value: unknown, path: string, policyKeys: readonly string[]) {
  const rows = assertArray(value, path, { min: 1, max: MAX_TYPES }).map((entry) => {
    const row = allowKeys(entry, ['code', 'label', ...policyKeys], path) as Record<string, unknown>
    return {
      code: assertId(row.code, 'code'),
      label: assertString(row.label, 'label', { min: 1, max: 100 }),
      ...Object.fromEntries(policyKeys.map((key) => [key, parsePolicy(row[key], key)])),
    }
  })
  return assertUnique(rows, path, 'id', ({ code }) => code)
}

/**
 * Only checks, and returns the value as it came. Null skips the checks and replaces the stored
 * reasons.
 */
function validateReasons(value: unknown) {
  if (!value) return value
  for (const [type, reasons] of Object.entries(assertPlainObject(value, 'stockOpsReasons'))) {
    assertId(type, 'opType')
    for (const reason of assertArray(reasons, 'reasons', { max: MAX_REASONS })) {
      assertString(reason, 'reason', { min: 1, max: 300 })
    }
  }
  return value
}

function parseRoutes(state: State, value: unknown) {
  return assertArray(value, 'transferRoutes', { max: MAX_ROUTES }).map((entry) => {
    const route = allowKeys(entry, ['requesterStoreId', 'sourceStoreId'], 'route')
    const requesterStoreId = requireOpenStore(state, route.requesterStoreId).id
    const sourceStoreId = requireOpenStore(state, route.sourceStoreId).id
    // Compares the ids of the stores that were found, not the raw input.
    if (requesterStoreId === sourceStoreId) fail('SAME_STORE', 'Transfer route needs different stores')
    return { requesterStoreId, sourceStoreId }
  })
}

interface StaffRules {
  settings: Partial<StaffConfig>
}

export function updateStaffConfig(state: State, command: Command<StaffRules>): void {
  const data = allowKeys(command.data, ['settings'], 'data')
  requireManager(state, command)
  const settings: Partial<Record<string, unknown>> = allowKeys(
    data.settings,
    [...STAFF_FLAGS, ...LIST_KEYS],
    'settings',
  )
  for (const flag of STAFF_FLAGS) if (settings[flag] !== undefined) assertBoolean(settings[flag], flag)
  const parsers = {
    stockOpsTypes: () => parseTypes(settings.stockOpsTypes, 'stockOpsTypes', ['photo', 'reason', 'note']),
    anomalyTypes: () => parseTypes(settings.anomalyTypes, 'anomalyTypes', ['photo']),
    stockOpsReasons: () => validateReasons(settings.stockOpsReasons),
    transferRoutes: () => parseRoutes(state, settings.transferRoutes),
  }
  // Keys that weren't sent are dropped, so their stored lists survive the merge.
  const lists = Object.entries(parsers).flatMap(([key, parse]) => (settings[key] === undefined ? [] : [[key, parse()]]))
  // Later spreads win: the parsed lists must follow `settings`, which still has them raw.
  // Otherwise a `disabled` policy would be stored instead of `hidden`.
  state.staffConfig = { ...state.staffConfig, ...settings, ...Object.fromEntries(lists) }
}
