/*
 * Builds a fake client from each table row, and checks on it both who may load reports from the
 * server and whose grant goes with the request.
 */
import { expect, test } from 'vitest'
import type { Client } from '../client/client.ts'
import { reportGrant, serverReports } from './report-access.ts'

const DEVICE = { kind: 'device', deviceId: 'till-1' }

test.each([
  ['the owner’s key', { principal: { kind: 'owner' } }, {}, true],
  ['a demo', { principal: { kind: 'owner' }, demo: true }, {}, false],
  ['a manager’s account', { principal: { kind: 'staff', staffId: 'ana' } }, {}, true],
  ['a cashier’s account', { principal: { kind: 'staff', staffId: 'ana' } }, { role: 'cashier' }, false],
  ['a manager signed in at a till', { principal: DEVICE }, { grantOf: 'ana' }, true],
  ['a till whose signed-in member has no grant', { principal: DEVICE }, { grantOf: 'budi' }, false],
  ['no workspace', null, {}, false],
])(
  'only owners and managers can load older reports from the server: %s',
  (_, envelope, { role = 'manager', grantOf = '' }: { role?: string; grantOf?: string }, reads) => {
    const client = {
      envelope,
      page: { currentGrant: grantOf ? { staffId: grantOf, grant: 'g', expiresAt: 0 } : null },
      // The person at work is 'ana' throughout, so a grant of 'budi' doesn't match and that till
      // may read nothing.
      actor: () => 'ana',
      role: () => role,
      // Granted in all rows, which leaves envelope, role and grant to decide the result.
      can: () => true,
    } as unknown as Client
    expect(serverReports(client)).toBe(reads)
    expect(reportGrant(client)?.staffId).toBe(grantOf === 'ana' ? 'ana' : undefined)
  },
)
