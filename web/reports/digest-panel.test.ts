import { expect, test } from 'vitest'
import { busyMonth } from '../../shared/testing/month.ts'
import type { Client } from '../client/client.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { t } from '../i18n.ts'
import { createDigestPanel } from './digest-panel.ts'

const state = { ...busyMonth(3, 3), history: { partial: true } }
const LOCAL_SIGNATURE = '— Tobrena POS'

function openPanel(answer: () => Promise<unknown>, overrides: Partial<Client> = {}) {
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
  const { panel } = createDigestPanel(client, {
    document: {} as Document,
    openExternal: () => {},
    storeAllowed: () => true,
  })
  const loadPanel = async () => {
    panel('')
    await new Promise((resolve) => setTimeout(resolve))
    return panel('').text
  }
  return { loadPanel, asked, clock }
}

const FAILED_MAIL = { text: 'Words', deliveries: [{ day: '2026-03-03', to: 'a@b.id', status: 'failed' }] }

test.each([
  ['the server’s words', async () => ({ text: 'From the server' }), {}, 'From the server', null],
  ['its own without a network', async () => ({}), { networkDown: () => true }, LOCAL_SIGNATURE, t('digest.local')],
  ['that nobody got the mail', async () => FAILED_MAIL, {}, 'Words', t('digest.sentAgain')],
  [
    'its own after a failure',
    () => Promise.reject(new Error('Full')),
    {},
    LOCAL_SIGNATURE,
    t('digest.failed', { error: 'Full' }),
  ],
])('a device shows %s', async (_, answer, more, text, notice) => {
  const words = await openPanel(answer, more).loadPanel()
  expect(words).toContain(text)
  if (notice) expect(words).toContain(notice)
})

test('nobody is told that a third-party server sends a failed mail again', async () => {
  const words = await openPanel(async () => FAILED_MAIL, { state: { ...state, thirdParty: true } }).loadPanel()
  expect([words.includes('a@b.id'), words.includes(t('digest.sentAgain'))]).toEqual([true, false])
})

test('the day that ended last is asked for once a minute, however often the page is drawn', async () => {
  const { loadPanel, asked, clock } = openPanel(async () => ({ text: 'Words' }))
  await loadPanel()
  await loadPanel()
  expect(asked).toEqual([expect.stringContaining('day=2026-03-03')])
  clock.now += 60_000
  expect(await loadPanel()).toContain('Words')
  expect(asked).toHaveLength(2)
})
