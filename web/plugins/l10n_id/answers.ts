import type { FiscalTransaction } from '../../../shared/plugins/l10n_id/exports.ts'
import type { GapReport } from '../../../shared/plugins/l10n_id/gaps.ts'
import type { PpnRecap } from '../../../shared/plugins/l10n_id/ppn.ts'
import type { FiscalRecap } from '../../../shared/plugins/l10n_id/recap.ts'

/** Types of the shop server's answers about a month's tax. */

export const API_ROOT = '/api/p/l10n_id'

export interface Monthly {
  status: string
  closedAt: string | null
  recap: Omit<FiscalRecap, 'saleIds'> & { documents: number }
  head?: { seq?: number }
}

export interface ClosedMonth {
  month: string
  closedAt: string
  documents: number
  declared?: { pbjt?: number }
}

export interface Access {
  id: string
  label: string
  prefix: string
  storeIds: readonly string[]
  createdAt?: string
  expiresAt?: string
  lastUsedAt?: string
  lastIp?: string
  revokedAt?: string
}

export interface LoggedCall {
  at: string
  route: string
  status: number
  storeId?: string
  code?: string
  rows?: number
}

export interface Verification {
  ok: boolean
  from: string
  to: string
  chain?: { checked?: number; break?: { seq?: number } }
}

export interface TransactionsPage {
  storeId: string
  from: string
  to: string
  rows: FiscalTransaction[]
  next?: string
}

/** Parts of the page. They are loaded separately, so that one that fails hides no other. */
export interface Answers {
  monthly: Monthly
  periods: { periods?: ClosedMonth[] }
  gaps: GapReport
  auditors: { auditors?: Access[] }
  log: { rows?: LoggedCall[] }
  ppn: { recap: PpnRecap | null }
}

export type Answer<T> = { value: T } | { error: string }
type LoadedParts = { [Name in keyof Answers]?: Answer<Answers[Name]> }

/** The parts that were loaded for one store and month. */
export interface FiscalRecord extends LoadedParts {
  storeId: string
  month: string
}
