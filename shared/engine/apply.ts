import { approvalRecord, entityApproval, freezesApproval } from '../access/approval-record.ts'
import { firstReceiptAt } from '../cash/expected.ts'
import { fail } from '../core/errors.ts'
import { editRow, rowById } from '../core/row-index.ts'
import {
  allowKeys,
  assertArray,
  assertId,
  assertISODate,
  assertPlainObject,
  assertSafeJson,
  assertString,
  findById,
  isPlainObject,
} from '../core/validate.ts'
import { engagementReception } from '../orders/reception.ts'
import { assertPluginActive, commandStore } from '../plugins/switches.ts'
import { runHooks } from '../schemas/hooks.ts'
import { describeChange } from '../setup/logged-changes.ts'
import { initializeStaffState } from '../staff/config.ts'
import { APPROVAL_ACTIONS, type Approval, type ApprovalAction, type Command } from '../state/command.ts'
import { type CommandEntry, findCommand } from '../state/command-table.ts'
import { inPlaceCopy, markReplayed, workingCopy } from '../state/copies.ts'
import type { AuditRow, State } from '../state/model.ts'
import { tablesPaid } from '../tickets/ticket-paid.ts'
import { COMMANDS } from './commands.ts'

const COMMAND_KEYS = ['id', 'type', 'entity', 'data', 'actor', 'deviceId', 'at', 'approval', 'unheard'] as const
const APPROVAL_KEYS = ['staffId', 'grant', 'actions', 'offline', 'self'] as const

export function assertApproval(value: unknown): void {
  const path = 'command.approval'
  const approval = allowKeys(value, APPROVAL_KEYS, path)
  assertId(approval.staffId, `${path}.staffId`)
  const actions = assertArray(approval.actions, `${path}.actions`, { min: 1, max: APPROVAL_ACTIONS.length })
  for (const [index, entry] of actions.entries()) {
    const action = isPlainObject(entry) ? entry.action : entry
    if (!APPROVAL_ACTIONS.includes(action as ApprovalAction)) {
      fail('INVALID_APPROVAL', `${path}.actions[${index}] is not a known action`)
    }
  }
  if (approval.grant !== undefined && approval.grant !== null) {
    assertString(approval.grant, `${path}.grant`, { max: 2048 })
  }
}

function assertCommand(value: unknown): Command {
  const command = allowKeys(assertSafeJson(value, 'command'), COMMAND_KEYS, 'command')
  assertId(command.id, 'command.id', { command: true })
  assertString(command.type, 'command.type', { min: 1, max: 100 })
  assertPlainObject(command.data, 'command.data')
  assertISODate(command.at, 'command.at')
  assertString(command.actor, 'command.actor', { min: 1, max: 160 })
  assertId(command.deviceId, 'command.deviceId', { command: true })
  if ('approval' in command) assertApproval(command.approval)
  return command as unknown as Command
}

function auditRow(command: Command, entry: CommandEntry): AuditRow {
  const staff = entry.audit === 'staff'
  const { id, type, actor, deviceId, at, data } = command
  const refId = data.id || (!staff && data.saleId) || null
  return { id, type, entity: (!staff && command.entity) || null, actor, deviceId, at, refId: refId as string | null }
}

/** Counted before a command, to find the rows that it adds. */
const countRows = ({ sales, voids }: State) => ({ sales: sales.length, voids: voids?.length ?? 0 })

/** Saves the approval on each receipt and void that the command added, and on the shift that it closed. */
function freezeApproval(
  before: ReturnType<typeof countRows>,
  after: State,
  command: Command & { approval: Approval },
): void {
  const approvalCopy = () => entityApproval(command.approval, command.at)
  for (const collection of ['sales', 'voids'] as const) {
    for (const row of (after[collection] ?? []).slice(before[collection])) {
      // Safe to edit: the command has just created the row.
      Object.assign(row, { approval: approvalCopy() })
    }
  }
  const shift = command.type === 'shift.close' ? findById(after.shifts, command.data.id) : undefined
  if (shift) editRow(after.shifts, shift).approval = approvalCopy()
}

/**
 * Tills load receipts by date. A shift notes the time of a receipt dated before it, so that tills load all of its
 * receipts.
 */
function noteEarlierSale({ sales: soldBefore }: ReturnType<typeof countRows>, after: State): void {
  for (const { at, shiftId } of after.sales.slice(soldBefore)) {
    const shift = shiftId && rowById(after.shifts, shiftId)
    if (shift && at < firstReceiptAt(shift)) editRow(after.shifts, shift).soldFrom = at
  }
}

function applyTo(state: State, record: unknown, copyOf: (state: State) => State): State {
  assertPlainObject(state, 'state')
  const command = assertCommand(record)
  if (rowById(state.audit, command.id)) fail('COMMAND_EXISTS', 'Command already applied')

  const before = countRows(state)
  const next = initializeStaffState(copyOf(state))
  const entry = findCommand(COMMANDS, command.type)
  if (!entry) return fail('UNKNOWN_COMMAND', `Unknown command: ${command.type}`)
  assertPluginActive(next, entry, command)
  runHooks('state.init', next, next, { storeId: commandStore(command), command })

  entry.run(next, command)
  noteEarlierSale(before, next)
  engagementReception(next, command)

  const audit = auditRow(command, entry)
  const auditData = describeChange(state, next, command) ?? tablesPaid(state, command)
  if (auditData) audit.data = { ...auditData }
  next.audit ??= []
  next.audit.push(audit)
  if (command.approval) {
    audit.approval = approvalRecord(command.approval)
    if (freezesApproval(command.approval)) freezeApproval(before, next, command as Command & { approval: Approval })
  }
  return next
}

/**
 * Applies a command to a copy of the state. Time, actor and ids come from the command, so tills and the server reach
 * the same state. A refusal changes nothing.
 */
export const applyCommand = (state: State, record: unknown): State => applyTo(state, record, workingCopy)

/**
 * Like `applyCommand`, but adds to the growing lists in place, to save memory. After a refusal the caller removes the
 * added rows.
 */
export const applyInPlace = (state: State, record: unknown): State => applyTo(state, record, inPlaceCopy)

/** Replays an accepted command without copying old slips. After a refusal the state is unusable. */
export const replayCommand = (state: State, record: unknown): State =>
  applyTo(state, record, (current) => markReplayed(inPlaceCopy(current, ['kitchenOrders'])))

/** Replays an accepted command. A refusal changes nothing. */
export const replayAtomically = (state: State, record: unknown): State =>
  applyTo(state, record, (current) => markReplayed(inPlaceCopy(current)))
