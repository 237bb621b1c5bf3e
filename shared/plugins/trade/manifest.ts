import type { PluginManifest } from '../bundle.ts'

export const manifest: PluginManifest = {
  id: 'trade',
  version: '1.0.0',
  engineApi: '^1.0.0',
  dataVersion: 1,
  enabledByDefault: false,
  scope: 'store',
  order: 500,
  requires: {},
  // Raised once the opening stock was counted, and once every purchase cost is known: true of one shop alone.
  settings: {
    inventoryReady: { kind: 'bool', default: false, secret: true },
    costsReady: { kind: 'bool', default: false, secret: true },
  },
  data: [],
  commands: {},
  hooks: ['report.section'],
  ui: ['till.panel', 'report.tab'],
  native: [],
  bootstrapBudgetBytes: 1000,
}
