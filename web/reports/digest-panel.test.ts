/*
 * Checks which text and notice the daily summary shows, and how often it asks the server, using a
 * stub client, a clock moved by hand and a fake form. The helper openPanel builds all of these,
 * and its loadPanel renders, waits for the answer and renders again.
 */
import { expect, test } from 'vitest'
import { busyMonth } from '../../shared/testing/month.ts'
import type { Client } from '../client/client.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { t } from '../i18n.ts'
import { createDigestPanel } from './digest-panel.ts'

/**
 * The history makes the panel ask the server. Without it, the text would come from the device at
 * once and no request would be recorded.
 */
const state = { ...busyMonth(3, 3), history: { partial: true } }
const LOCAL_SIGNATURE = '— Tobrena POS'

function openPanel(answer: () => Promise<unknown>, overrides: Partial<Client> = {}) {
  // At this time the last full day comes out as 3 March, which the expected requests below rely
  // on.
  const clock = { now: Date.parse('2026-03-04T04:00:00.000Z') }
  const asked: string[] = []
  const client = {
    state,
    page: createPageMemory(),
    envelope: {},
    networkDown: () => false,
    render: () => {},
    now: () => new Date(clock.now).toISOString(),
    errorText: (error: Error) => error.message,
    request: (_: string, path: string) => {
      asked.push(path)
      return answer()
    },
    ...overrides,
  } as unknown as Client
  const fields: Record<string, string> = {}
  const document = { querySelector: (selector: string) => ({ value: fields[selector] }) }
  const { panel, actions } = createDigestPanel(client, {
    document: document as unknown as Document,
    openExternal: () => {},
    storeAllowed: () => true,
  })
  // The first render starts the request. The timeout runs after the settled promises have updated
  // the cache, so the second render reads the result.
  const loadPanel = async () => {
    panel('')
    await new Promise((resolve) => setTimeout(resolve))
    return panel('').text
  }
  return { loadPanel, asked, clock, fields, actions }
}

const FAILED_MAIL = { text: 'Words', deliveries: [{ day: '2026-03-03', to: 'a@b.id', status: 'failed' }] }

test.each([
  ['the text of the server', async () => ({ text: 'From the server' }), {}, 'From the server', null],
  [
    'the device’s own text without a network',
    async () => ({}),
    { networkDown: () => true },
    LOCAL_SIGNATURE,
    t('digest.local'),
  ],
  ['that a failed email is sent again', async () => FAILED_MAIL, {}, 'Words', t('digest.sentAgain')],
  [
    'the device’s own text after an error of the server',
    () => Promise.reject(new Error('Full')),
    {},
    LOCAL_SIGNATURE,
    t('digest.failed', { error: 'Full' }),
  ],
])('the daily summary shows %s', async (_, answer, more, text, notice) => {
  const words = await openPanel(answer, more).loadPanel()
  expect(words).toContain(text)
  if (notice) expect(words).toContain(notice)
})

test('the daily summary doesn’t say that a third-party server sends a failed email again', async () => {
  const words = await openPanel(async () => FAILED_MAIL, { state: { ...state, thirdParty: true } }).loadPanel()
  expect([words.includes('a@b.id'), words.includes(t('digest.sentAgain'))]).toEqual([true, false])
})

test('the daily summary of the last full day is requested once a minute at most', async () => {
  const { loadPanel, asked, clock } = openPanel(async () => ({ text: 'Words' }))
  await loadPanel()
  await loadPanel()
  expect(asked).toEqual([expect.stringContaining('day=2026-03-03')])
  // A text that is exactly 60,000 ms old already counts as stale.
  clock.now += 60_000
  expect(await loadPanel()).toContain('Words')
  expect(asked).toHaveLength(2)
})

test('the daily summary shows the last full day on the next day too, after another store was chosen', async () => {
  const { loadPanel, asked, clock, fields, actions } = openPanel(async () => ({ text: 'Words' }))
  // This is the last full day at that moment, so the panel doesn't store it. A stored day would
  // still ask for 3 March after the clock moves on.
  Object.assign(fields, { '#field-digest-day': '2026-03-03', '#field-digest-store': 'main' })
  actions['digest-show']?.({} as HTMLElement)
  clock.now += 86_400_000
  await loadPanel()
  expect(asked).toEqual([expect.stringContaining('day=2026-03-04')])
})
