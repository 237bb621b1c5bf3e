/*
 * Declares to the engine what the plugin needs: its settings with their defaults, the hooks it
 * joins, and the server routes with their scopes and rate limits. It is plain data, and the only
 * logic is `route`, which builds the entry of each route. The owner's routes and the public ones
 * under `/v1` offer similar reports, but set their limits separately.
 */
import type { PluginManifest, RouteScope } from '../bundle.ts'

/** A route with the calls a minute that each caller may make. */
function route(scope: RouteScope, limit = 60) {
  // The window is fixed at 60 seconds, so `limit` is a count per minute: `route('owner', 20)`
  // allows 20 calls, and a route without a number gets 60.
  return { scopes: [scope], rate: { limit, windowMs: 60_000 } }
}

/**
 * `satisfies` checks the object against `PluginManifest` but keeps its inferred type, so a wrong
 * key fails at compile time while importers still see the exact names.
 */
export const manifest = {
  id: 'l10n_id',
  version: '1.0.0',
  engineApi: '^1.0.0',
  dataVersion: 1,
  scope: 'store',
  order: 500,
  settings: {
    dailyExport: { kind: 'bool', default: false, scope: 'shop' },
    regency: {
      kind: 'enum',
      default: '',
      values: ['', 'lombok_utara', 'lombok_barat', 'mataram', 'denpasar', 'gianyar', 'badung'],
    },
    serviceInBase: { kind: 'enum', default: 'rule', values: ['rule', 'yes', 'no'] },
    thresholdAlert: { kind: 'bool', default: true },
    emeterai: { kind: 'bool', default: true },
    pkp: { kind: 'bool', default: false },
    npwp: { kind: 'str', default: '', max: 40 },
    ppnTaxId: { kind: 'str', default: '', max: 64 },
  },
  hooks: ['pricing.orderCharges', 'receipt.sections', 'digest.section'],
  server: {
    routes: {
      'GET /transactions': route('owner'),
      'GET /transactions.csv': route('owner', 20),
      'GET /daily': route('owner'),
      'GET /monthly': route('owner'),
      'GET /monthly.csv': route('owner', 20),
      'GET /ppn': route('owner'),
      'GET /ppn.csv': route('owner', 20),
      'GET /gaps': route('owner'),
      'GET /verify': route('owner', 10),
      'GET /periods': route('owner'),
      'POST /periods/close': route('owner', 10),
      'GET /auditors': route('owner'),
      'POST /auditors': route('owner', 10),
      'DELETE /auditors/:id': route('owner', 20),
      'GET /auditors/log': route('owner'),
      // The tax office reads these with an access of its own, which the handler checks.
      'GET /v1/transactions': route('public', 120),
      'GET /v1/transactions.csv': route('public', 30),
      'GET /v1/daily': route('public', 120),
      'GET /v1/monthly': route('public', 120),
      'GET /v1/monthly.csv': route('public', 30),
      'GET /v1/gaps': route('public', 60),
      'GET /v1/verify': route('public', 10),
    },
    afterCommit: true,
    worker: { everyMs: 60_000, maxAttempts: 5, idempotent: true },
    validate: true,
  },
} satisfies PluginManifest
