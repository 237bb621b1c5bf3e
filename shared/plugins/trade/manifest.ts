import type { PluginManifest } from '../bundle.ts'

export const manifest = {
  id: 'trade',
  version: '1.0.0',
  engineApi: '^1.0.0',
  dataVersion: 1,
  scope: 'store',
  order: 500,
  // Set when the opening stock was counted, and when all purchase costs are known. Both are true of this shop alone:
  // `secret` leaves them out when its settings are copied to another.
  settings: {
    inventoryReady: { kind: 'bool', default: false, secret: true },
    costsReady: { kind: 'bool', default: false, secret: true },
  },
  hooks: ['report.section'],
  ui: ['till.panel', 'report.tab'],
  bootstrapBudgetBytes: 1000,
} satisfies PluginManifest
