/*
 * Declares the restaurant plugin as plain data: its settings, the two state lists it uses, its
 * interface entries, and the roles that may merge tables, which is not possible offline.
 */
import type { PluginManifest } from '../bundle.ts'

export const manifest = {
  id: 'restaurant',
  version: '1.0.0',
  engineApi: '^1.0.0',
  dataVersion: 1,
  scope: 'store',
  order: 300,
  settings: {
    claimMinutes: { kind: 'int', default: 10, min: 1, max: 240 },
    askCovers: { kind: 'bool', default: true },
  },
  data: ['restaurantZones', 'restaurantTables'],
  commands: {
    'restaurant.table.merge': { roles: ['owner', 'manager', 'cashier', 'waiter'], offline: false },
  },
  ui: ['page:floor', 'settings.row:restaurant'],
  bootstrapBudgetBytes: 50_000,
} satisfies PluginManifest
