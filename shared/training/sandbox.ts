import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { sum } from '../core/money.ts'
import { findById, isPlainObject, type PlainObject } from '../core/validate.ts'
import { commandIs } from '../state/command-table.ts'
import { listsWhere } from '../state/lists.ts'
import type { State } from '../state/model.ts'
import type { TrainingCounts, TrainingMarker } from './rows.ts'
import { trainingOptions } from './sessions.ts'

/** What somebody practises on: the shop as it is, without a sale in it, and with nothing that leaves the till. */

/** Calls to the app that print, open a drawer or charge a card. */
export const TRAINING_OUTPUTS: readonly string[] = [
  ...['print', 'printRaw', 'openDrawer', 'hardwareSubmit', 'paymentStart', 'terminalStart'],
  // Only slips go this way, to the printer of their station.
  'printAsync',
]

const STARTS_EMPTY = listsWhere('training', 'emptied')
const LEFT_OUT = ['history', ...listsWhere('training', 'leftOut')]

export function trainingSandbox(real: State, session: Omit<TrainingMarker, 'options'>): State {
  const kept = Object.entries(real).filter(([key]) => !LEFT_OUT.includes(key))
  const emptied = kept.map(([key, value]) => [key, STARTS_EMPTY.includes(key) ? [] : value])
  const sandbox = clone(Object.fromEntries(emptied)) as State
  sandbox.training = { ...session, options: trainingOptions(real, session.storeId) }
  return sandbox
}

export function isTrainingState(state: State | null | undefined): state is State & { training: TrainingMarker } {
  return isPlainObject(state?.training) && typeof state.training.sessionId === 'string'
}

/** Refuses what practice may not do, before anything is queued or charged. */
export function trainingGuard(sandbox: State, type: string, data: PlainObject): void {
  if (!commandIs(type, 'practised')) fail('TRAINING_BLOCKED', `${type} is not available in training mode`)
  if (type !== 'sale.complete' && type !== 'sale.refund') return
  const payments = Array.isArray(data.payments) ? data.payments : []
  const charges = payments.some((payment) => {
    const method = findById(sandbox.paymentMethods, isPlainObject(payment) ? (payment.methodId as string) : null)
    return Boolean(method?.provider) && method?.provider !== 'manual'
  })
  if (charges) fail('TRAINING_REAL_PAYMENT', 'A connected payment terminal never charges in training mode')
}

function isSlip(job: unknown): boolean {
  let read = job
  try {
    if (typeof job === 'string') read = JSON.parse(job)
  } catch {
    return false
  }
  if (!isPlainObject(read)) return false
  return [read.source, read.document, read].some((part) => isPlainObject(part) && part.kind === 'kitchen')
}

/** Whether a call may reach the device: of all that prints, only practice slips where the shop wants them. */
export function trainingOutputAllowed(sandbox: State, name: string, job?: unknown): boolean {
  if (!TRAINING_OUTPUTS.includes(name)) return true
  const prints = sandbox.training?.options.printKitchen === true
  return prints && (name === 'printAsync' || (name === 'hardwareSubmit' && isSlip(job)))
}

/** Paid tickets are no longer among the open ones; the record of what was done still names them. */
export function trainingCounts({ sales, tickets, audit }: State): TrainingCounts {
  const sold = sales.filter((row) => row.type === 'SALE')
  const refunded = sales.filter((row) => row.type === 'REFUND')
  const named = (type: string) => audit.flatMap((row) => (row.type === type ? (row.refId ?? []) : []))
  const deleted = named('ticket.delete')
  const opened = [...named('ticket.save'), ...named('ticket.lines.add')]
  const saved = opened.filter((id) => !deleted.includes(id))
  const total = (rows: typeof sales) => sum(rows, (row) => Number(row.total) || 0)
  return {
    tickets: new Set([...saved, ...tickets.map((ticket) => ticket.id)]).size,
    sales: sold.length,
    refunds: refunded.length,
    total: total(sold) - total(refunded),
  }
}
