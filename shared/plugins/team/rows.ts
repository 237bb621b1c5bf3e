/** Who worked when, and what they earn beside their wage. Key order is part of the format. */

export interface Break {
  start: string
  /** Null while it runs. */
  end: string | null
  storeId?: string
  deviceId?: string
}

/** What a correction can change of an entry. */
export interface TimeSnapshot {
  storeId: string
  clockIn: string
  clockOut: string | null
  breaks: Break[]
  voided: boolean
}

export interface TimeCorrection {
  id: string
  at: string
  actor: string
  actorName: string
  deviceId: string
  reason: string
  /** Null where the correction made the entry. */
  before: TimeSnapshot | null
  after: TimeSnapshot
}

/** One stretch of work. */
export interface TimeEntry {
  id: string
  staffId: string
  staffName: string
  storeId: string
  deviceId: string
  clockIn: string
  /** Null while somebody works. */
  clockOut: string | null
  breaks: Break[]
  /** The selfie, if there is one. */
  photos: string[]
  source: 'pin' | 'manual'
  corrections: TimeCorrection[]
  createdAt: string
  updatedAt: string
  /** Where they left, which may be another store. */
  outStoreId?: string
  outDeviceId?: string
  corrected?: true
  voided?: true
}

export interface TimeclockConfig {
  /** By store; a store without one takes no selfies. */
  selfie: Record<string, 'off' | 'optional' | 'required'>
  /** When a member's day starts, as 08:00. */
  plannedStart: Record<string, string>
  lateGraceMinutes: number
}

type CommissionBasis = 'net' | 'margin'
export type CommissionType = 'percent' | 'fixed'

/** A rule as it applies from one day on, until its next version does. Empty lists restrict nothing. */
export interface CommissionRule {
  id: string
  ruleId: string
  name: string
  effectiveFrom: string
  /** An inactive version ends the rule. */
  active: boolean
  staffIds: string[]
  roles: string[]
  storeIds: string[]
  itemIds: string[]
  categoryIds: string[]
  basis: CommissionBasis
  type: CommissionType
  value: number
  tiers: Array<{ from: number; value: number }>
  tierMode: 'progressive' | 'retroactive'
  by: string
  at: string
}

/** What a member earned under one version of a rule. */
interface RuleCommission {
  ruleId: string
  versionId: string
  name: string
  basis: CommissionBasis
  type: CommissionType
  value: number
  base: number
  units: number
  commission: number
}

/** What a member earned in a period. */
export interface StaffCommission {
  staffId: string
  /** Sold less returned; returns are 0 or below. */
  base: number
  sold: number
  returns: number
  commission: number
  lines: number
  rules: RuleCommission[]
}

export interface CommissionAdjustment {
  staffId: string
  amount: number
  reason: string
  by: string
}

/** What a manager has settled of a period: it is never worked out again. */
interface Settled {
  id: string
  storeId: string
  from: string
  to: string
  fingerprint: string
  note: string
  validatedBy: string
  at: string
  voidedBy?: string
  voidedAt?: string
  voidReason?: string
}

/** The commissions of a period as they are owed. */
export interface CommissionStatement extends Settled {
  rows: Array<StaffCommission & { adjustments: CommissionAdjustment[]; total: number }>
  /** Before adjustments. */
  commission: number
  total: number
  status: 'validated' | 'paid' | 'voided'
  paidBy?: string
  paidAt?: string
  reference?: string
}

/** What a manager sets by hand for one member of a pool. */
export interface PoolOverride {
  staffId: string
  points?: number
  coefficient?: number
  days?: number
  hours?: number
  exclude?: boolean
}

export interface PoolShare {
  staffId: string
  name: string
  days: number
  minutes: number
  points: number
  coefficient: number
  /** Days or hours were set by hand. */
  manual?: true
  /** Still clocked in: that time doesn't count. */
  open?: true
  equal: number
  weighted: number
  total: number
}

/** The service charge of a period, shared between those who worked it. */
export interface ServicePool extends Settled {
  period: { from: string; to: string }
  preset: 'restaurant' | 'hotel'
  options: {
    basis: 'hours' | 'days'
    rounding: 1 | 100 | 500 | 1000
    includeUnsettled: boolean
    equalShare: number
    participants: PoolOverride[]
  }
  base: {
    serviceCharge: number
    refunds: number
    /** On tabs that are not paid yet. */
    unsettledExcluded: number
    tips: number
    tipsPooled: boolean
    collected: number
  }
  /** What earlier periods collected after they were shared. */
  late: Array<{ poolId: string; from: string; to: string; amount: number }>
  /** What the last pool left over. */
  carriedIn: number
  retentions: Array<{ key: 'retention' | 'breakage' | 'training'; percent: number; amount: number }>
  distributable: number
  participants: PoolShare[]
  shared: number
  carriedOut: number
  status: 'validated' | 'voided'
}
