/*
 * Checks that the notice needs both a lost connection or sign-in and a ticket created before the
 * last sync.
 */
import { expect, test } from 'vitest'
import type { SyncingClient } from '../client/sync-briefly.ts'
import { sentByOthersNotice } from './sent-by-others.ts'

test.each<[string, { isDown?: boolean; signedOut?: boolean }, string, boolean]>([
  ['is shown without a connection', { isDown: true }, '2026-03-02T05:00:00.000Z', true],
  ['is shown if the server requires a new sign-in', { signedOut: true }, '2026-03-02T05:00:00.000Z', true],
  ['is hidden for a ticket that is newer than the last sync', { isDown: true }, '2026-03-02T07:30:00.000Z', false],
  ['is hidden with a connection', {}, '2026-03-02T05:00:00.000Z', false],
])(
  'the notice that others may have sent dishes %s',
  (_name, { isDown = false, signedOut = false }, createdAt, isShown) => {
    // Holds just the fields that the notice reads, hence the cast below.
    const client = {
      envelope: { lastSync: '2026-03-02T07:05:00.000Z' },
      page: { signedOut },
      networkDown: () => isDown,
    }
    const shown = sentByOthersNotice(client as unknown as SyncingClient, { id: 't', lines: [], createdAt })
    // The sync at 07:05 UTC must read 15.05, so this needs a UTC+8 time zone. A hidden notice is
    // `false`, which passes through `&&` unchanged.
    expect(shown && /No connection since 15.05: dishes/.test(shown.text)).toBe(isShown)
  },
)
