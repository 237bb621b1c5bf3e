import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { sum } from '../core/money.ts'
import { findById, isPlainObject, type PlainObject } from '../core/validate.ts'
import { hasCommandTrait } from '../state/command-table.ts'
import { listsWhere } from '../state/lists.ts'
import type { State } from '../state/model.ts'
import type { TrainingCounts, TrainingMarker } from './rows.ts'
import { trainingOptions } from './sessions.ts'

/** The state on which staff train: a copy of the shop without its sales. Nothing in it leaves the till. */

/** Functions of the native app that print, open a drawer or charge a card. */
export const TRAINING_OUTPUTS: readonly string[] = [
  ...['print', 'printRaw', 'openDrawer', 'hardwareSubmit', 'paymentStart', 'terminalStart'],
  // Used only for kitchen slips.
  'printAsync',
]

const EMPTIED_LISTS = listsWhere('training', 'emptied')
const OMITTED_KEYS = ['history', ...listsWhere('training', 'leftOut')]

export function trainingSandbox(real: State, session: Omit<TrainingMarker, 'options'>): State {
  const entries = Object.entries(real).filter(([key]) => !OMITTED_KEYS.includes(key))
  const sandboxEntries = entries.map(([key, value]) => [key, EMPTIED_LISTS.includes(key) ? [] : value])
  const sandbox = clone(Object.fromEntries(sandboxEntries)) as State
  sandbox.training = { ...session, options: trainingOptions(real, session.storeId) }
  return sandbox
}

export function isTrainingState(state: State | null | undefined): state is State & { training: TrainingMarker } {
  return isPlainObject(state?.training) && typeof state.training.sessionId === 'string'
}

/**
 * Refuses commands that aren't allowed in training, and payments by a connected terminal, before anything is queued or
 * charged.
 */
export function trainingGuard(sandbox: State, type: string, data: PlainObject): void {
  if (!hasCommandTrait(type, 'practised')) fail('TRAINING_BLOCKED', `${type} is not available in training mode`)
  if (type !== 'sale.complete' && type !== 'sale.refund') return
  const payments = Array.isArray(data.payments) ? data.payments : []
  const chargesTerminal = payments.some((payment) => {
    const method = findById(sandbox.paymentMethods, isPlainObject(payment) ? (payment.methodId as string) : null)
    return Boolean(method?.provider) && method?.provider !== 'manual'
  })
  if (chargesTerminal) fail('TRAINING_REAL_PAYMENT', 'A connected payment terminal never charges in training mode')
}

function isKitchenSlip(job: unknown): boolean {
  let parsed = job
  try {
    if (typeof job === 'string') parsed = JSON.parse(job)
  } catch {
    return false
  }
  if (!isPlainObject(parsed)) return false
  return [parsed.source, parsed.document, parsed].some((part) => isPlainObject(part) && part.kind === 'kitchen')
}

/**
 * Decides whether a call of the native app is allowed in training. Of all outputs, only kitchen slips may be, if the
 * shop wants them printed.
 */
export function trainingOutputAllowed(sandbox: State, name: string, job?: unknown): boolean {
  if (!TRAINING_OUTPUTS.includes(name)) return true
  const printsSlips = sandbox.training?.options.printKitchen === true
  return printsSlips && (name === 'printAsync' || (name === 'hardwareSubmit' && isKitchenSlip(job)))
}

/** Counts tickets by the audit log too, since paid ones are no longer in `tickets`. */
export function trainingCounts({ sales, tickets, audit }: State): TrainingCounts {
  const sold = sales.filter((row) => row.type === 'SALE')
  const refunded = sales.filter((row) => row.type === 'REFUND')
  const idsOf = (type: string) => audit.flatMap((row) => (row.type === type ? (row.refId ?? []) : []))
  const deleted = idsOf('ticket.delete')
  const opened = [...idsOf('ticket.save'), ...idsOf('ticket.lines.add')]
  const saved = opened.filter((id) => !deleted.includes(id))
  const sumTotals = (rows: typeof sales) => sum(rows, (row) => Number(row.total) || 0)
  return {
    tickets: new Set([...saved, ...tickets.map((ticket) => ticket.id)]).size,
    sales: sold.length,
    refunds: refunded.length,
    total: sumTotals(sold) - sumTotals(refunded),
  }
}
