/*
 * Declares the production plugin as plain data: the defaults and limits of its settings, the
 * collections it names and the places in the interface where it appears; `satisfies` checks the
 * shape but keeps the object's own narrower type.
 */
import type { PluginManifest } from '../bundle.ts'

export const manifest = {
  id: 'production',
  version: '1.0.0',
  engineApi: '^1.0.0',
  dataVersion: 1,
  scope: 'store',
  order: 200,
  settings: {
    defaultStationId: { kind: 'str', default: 'kitchen', max: 64, scope: 'shop' },
    autoSlips: { kind: 'bool', default: true, scope: 'shop' },
    autoPrint: { kind: 'bool', default: true, scope: 'shop' },
    sentCounters: { kind: 'bool', default: false, scope: 'shop' },
    sendOnPayment: { kind: 'bool', default: false, scope: 'shop' },
  },
  data: ['kitchenOrders', 'stations'],
  ui: ['settings.row:stations', 'item.editorSection', 'kitchen.send', 'ticket.afterSave'],
  bootstrapBudgetBytes: 60_000,
} satisfies PluginManifest
