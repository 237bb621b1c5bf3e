/*
 * Checks which defaults complete a plugin's server declaration, and which message refuses a
 * malformed one.
 */
import { expect, test } from 'vitest'
import { refusal } from '../testing/shop.ts'
import { serverManifest } from './server-manifest.ts'

test('serverManifest adds defaults to a declaration', () => {
  // The empty worker object matters: it asks for a worker with default values, whereas leaving
  // `worker` out would give null.
  const server = { routes: { 'GET /v1/transactions.csv': { scopes: ['owner'] } }, worker: {} }
  expect(serverManifest(server)).toEqual({
    routes: [
      {
        key: 'GET /v1/transactions.csv',
        method: 'GET',
        path: '/v1/transactions.csv',
        segments: ['v1', 'transactions.csv'],
        scopes: ['owner'],
        rate: { limit: 60, windowMs: 60_000 },
      },
    ],
    afterCommit: false,
    worker: { everyMs: 5000, maxAttempts: 5, idempotent: false },
    validate: false,
  })
})

/**
 * Builds a declaration with one route that is valid apart from its key. `more` is spread last, so
 * it can replace the scopes or add a faulty field.
 */
const route = (key: string, more: object = {}) => ({ routes: { [key]: { scopes: ['owner'], ...more } } })

// Each row has one fault, so that no earlier check hides the message it expects. The messages are
// partial, since they are looked up inside the full text.
test.each<[server: unknown, detail: string]>([
  [null, 'server must be an object'],
  [{ cron: true }, 'unknown server key cron'],
  [route('GET /Monthly'), 'must be "<METHOD> /path" (lowercase segments or :param)'],
  [route('GET /monthly/'), 'must be "<METHOD> /path"'],
  [route('GET /a/:id/b/:id'), 'route GET /a/:id/b/:id repeats a parameter'],
  [route('GET /', { scopes: ['owner', 'owner'] }), 'needs scopes among owner, device, public'],
  [route('GET /', { scopes: ['public', 'owner'] }), 'is public alone or not public'],
  [route('GET /', { auth: false }), 'route GET / has an unknown key auth'],
  [route('GET /', { rate: { limit: 0, windowMs: 60_000 } }), 'has an invalid rate'],
  [{ validate: 'yes' }, 'server.validate must be a boolean'],
  [{ worker: { every: 1 } }, 'server.worker takes everyMs, maxAttempts, idempotent'],
  [{ worker: { maxAttempts: 0 } }, 'invalid server.worker'],
])('serverManifest refuses %j', (server, detail) => {
  // The first call proves that the given label opens the message; the second does without it and
  // so covers the default label.
  expect(refusal(() => serverManifest(server, 'Plugin salon'))).toMatch(/^Plugin salon: /)
  expect(refusal(() => serverManifest(server))).toContain(detail)
})
