/*
 * Declares the team plugin as plain data: its settings with defaults and limits, the state it
 * owns, its commands, hooks and screens. The labor report reads its settings through this object,
 * so the default rate of 0 means no report until a rate is set.
 */
import type { CommandDeclaration, PluginManifest } from '../bundle.ts'

/**
 * Punches must work on a till without a connection, and for all four roles listed here.
 */
const PUNCH: CommandDeclaration = { roles: ['owner', 'manager', 'cashier', 'stock'], offline: true }
/** For commands that need the whole history, which only the server has. */
const OFFICE_ONLINE: CommandDeclaration = { roles: ['owner', 'manager'], offline: false }

/**
 * `satisfies` checks the shape but keeps the literal types of the keys and values.
 */
export const manifest = {
  id: 'team',
  version: '1.0.0',
  engineApi: '^1.0.0',
  dataVersion: 1,
  enabledByDefault: true,
  scope: 'store',
  order: 100,
  settings: {
    laborCosts: { kind: 'int', default: 0, min: 0, max: 100_000_000 },
    shiftAttendance: { kind: 'bool', default: true },
  },
  data: ['timeEntries', 'timeclockConfig', 'commissionRules', 'commissionStatements', 'servicePools'],
  // Tills of earlier versions queue their punches under these names.
  legacyCommands: ['staff.clock.*'],
  commands: {
    'staff.clock.in': PUNCH,
    'staff.clock.breakStart': PUNCH,
    'staff.clock.breakEnd': PUNCH,
    'staff.clock.out': PUNCH,
    'team.commission.validate': OFFICE_ONLINE,
    'team.commission.void': OFFICE_ONLINE,
    'team.commission.pay': OFFICE_ONLINE,
    'team.pool.validate': OFFICE_ONLINE,
    'team.pool.void': OFFICE_ONLINE,
  },
  hooks: ['report.section'],
  ui: [
    'console.page:timeclock',
    'lock.punch',
    'shift.attendance',
    'console.page:team-commissions',
    'console.page:service-pool',
  ],
  bootstrapBudgetBytes: 200_000,
} satisfies PluginManifest
