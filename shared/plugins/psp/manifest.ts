/*
 * Declares the payment provider plugin as plain data: bounded settings, server routes with the
 * scopes that may call them, and a worker. The one function here, perMinute, builds the rate of a
 * route.
 */
import type { PluginManifest, RouteRate } from '../bundle.ts'

/**
 * The window is fixed at one minute, so perMinute(20) gives { limit: 20, windowMs: 60000 }.
 */
const perMinute = (limit: number): RouteRate => ({ limit, windowMs: 60_000 })

/**
 * Each default must stay within its own min and max. satisfies checks the shape but keeps the
 * literal types.
 */
export const manifest = {
  id: 'psp',
  version: '1.0.0',
  engineApi: '^1.0.0',
  dataVersion: 1,
  scope: 'store',
  order: 400,
  // Read by the shop server alone.
  settings: {
    expiryMinutes: { kind: 'int', default: 10, min: 1, max: 60 },
    pollAfterSeconds: { kind: 'int', default: 5, min: 2, max: 120 },
    staticWindowMinutes: { kind: 'int', default: 15, min: 1, max: 120 },
  },
  ui: ['settings.row:psp-reconcile'],
  bootstrapBudgetBytes: 1000,
  server: {
    routes: {
      'PUT /accounts/:account': { scopes: ['owner'], rate: perMinute(20) },
      'GET /accounts': { scopes: ['owner'] },
      'POST /intents': { scopes: ['device', 'owner'], rate: perMinute(60) },
      'GET /intents/:id': { scopes: ['device', 'owner'], rate: perMinute(300) },
      'DELETE /intents/:id': { scopes: ['device', 'owner'], rate: perMinute(60) },
      // The provider does not sign in: the signature of its notification is checked instead.
      'POST /webhook/:provider/:account': { scopes: ['public'], rate: perMinute(120) },
      'GET /reconcile': { scopes: ['owner'] },
    },
    afterCommit: true,
    worker: { everyMs: 2000, maxAttempts: 12, idempotent: true },
  },
} satisfies PluginManifest
