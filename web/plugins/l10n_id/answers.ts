import type { FiscalTransaction } from '../../../shared/plugins/l10n_id/exports.ts'
import type { GapReport } from '../../../shared/plugins/l10n_id/gaps.ts'
import type { PpnRecap } from '../../../shared/plugins/l10n_id/ppn.ts'
import type { FiscalRecap } from '../../../shared/plugins/l10n_id/recap.ts'

/** What the shop server answers about the month's tax. */

export const ROOT = '/api/p/l10n_id'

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

export interface Verified {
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

/** What the page is made of: each part comes by itself, and one that failed hides no other. */
export interface Answers {
  monthly: Monthly
  periods: { periods?: ClosedMonth[] }
  gaps: GapReport
  auditors: { auditors?: Access[] }
  log: { rows?: LoggedCall[] }
  ppn: { recap: PpnRecap | null }
}

export type Part<T> = { value: T } | { error: string }
type Parts = { [Name in keyof Answers]?: Part<Answers[Name]> }

/** What was read of one shop and one month. */
export interface FiscalRecord extends Parts {
  storeId: string
  month: string
}
