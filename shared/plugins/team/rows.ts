/** Time entries, commissions and service pools. Key order is part of the format. */

export interface Break {
  start: string
  /** Null while the break runs. */
  end: string | null
  storeId?: string
  deviceId?: string
}

/** Fields of an entry that a correction can change. */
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
  /** Null if the correction created the entry. */
  before: TimeSnapshot | null
  after: TimeSnapshot
}

/** A stay at work, from clock-in to clock-out. */
export interface TimeEntry {
  id: string
  staffId: string
  staffName: string
  storeId: string
  deviceId: string
  clockIn: string
  /** Null while the member is at work. */
  clockOut: string | null
  breaks: Break[]
  /** The selfie, if there is one. */
  photos: string[]
  source: 'pin' | 'manual'
  corrections: TimeCorrection[]
  createdAt: string
  updatedAt: string
  /** Store of the clock-out, which may be another one. */
  outStoreId?: string
  outDeviceId?: string
  corrected?: true
  voided?: true
}

export interface TimeclockConfig {
  /** By store id; off where a store has none. */
  selfie: Record<string, 'off' | 'optional' | 'required'>
  /** By staff id, as `08:00`. */
  plannedStart: Record<string, string>
  lateGraceMinutes: number
}

type CommissionBasis = 'net' | 'margin'
export type CommissionType = 'percent' | 'fixed'

/** A version of a rule, which applies from its day until the next version does. Empty lists restrict nothing. */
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

/** Earnings of a member under one version of a rule. */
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

/** Earnings of a member in a period. */
export interface StaffCommission {
  staffId: string
  /** `sold` plus `returns`, which are 0 or below. */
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

/** A manager has validated this period: it is never recalculated. */
interface ValidatedPeriod {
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

/** Commissions that the shop owes for a period. */
export interface CommissionStatement extends ValidatedPeriod {
  rows: Array<StaffCommission & { adjustments: CommissionAdjustment[]; total: number }>
  /** Before adjustments. */
  commission: number
  total: number
  status: 'validated' | 'paid' | 'voided'
  paidBy?: string
  paidAt?: string
  reference?: string
}

/** Values that a manager sets by hand for one member of a pool. */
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
  /** Still clocked in: an open entry adds its day, but no minutes. */
  open?: true
  equal: number
  weighted: number
  total: number
}

/** The service charge of a period, shared between those who worked it. */
export interface ServicePool extends ValidatedPeriod {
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
    /** Service of sales on account that is still owed. */
    unsettledExcluded: number
    tips: number
    tipsPooled: boolean
    collected: number
  }
  /** Money that earlier periods collected after their pools were validated. */
  late: Array<{ poolId: string; from: string; to: string; amount: number }>
  /** Remainder of the previous pool. */
  carriedIn: number
  retentions: Array<{ key: 'retention' | 'breakage' | 'training'; percent: number; amount: number }>
  distributable: number
  participants: PoolShare[]
  shared: number
  carriedOut: number
  status: 'validated' | 'voided'
}
