import { expect, test } from 'vitest'
import { EngineError } from '../../shared/core/errors.ts'
import type { Approval, ClientCommand } from '../../shared/engine/command.ts'
import { command, run, shop } from '../../shared/testing/shop.ts'
import type { EnqueueOptions } from '../device/enqueue.ts'
import type { Envelope } from '../device/envelope.ts'
import { MAX_COMMAND_BYTES } from '../device/sync.ts'
import { createDispatcher } from './dispatch.ts'
import { createErrorText } from './error-text.ts'
import { createIdentity } from './identity.ts'
import { createPageMemory } from './page-memory.ts'

const NOW = '2026-03-02T04:00:00.000Z'
const approval = { staffId: 'owner', actions: ['discount'], offline: true } as unknown as Approval
const coffee = { lines: [{ id: 'l1', itemId: 'coffee', quantity: 1 }], storeId: 'main' }
const sale = { ...coffee, payments: [{ methodId: 'cash', amount: 25_000 }] }

/** A till at work: what it queues, what it asked a manager, and whether its basket may be saved. */
function till(envelope: Partial<Envelope> = { demo: true }, staffId = 'ana') {
  const stored = { version: 1, state: shop(), outbox: [], deviceId: 'till-1', ...envelope } as Envelope
  const page = Object.assign(createPageMemory('2026-03-02'), { currentStaff: staffId })
  const identity = createIdentity({ page, envelope: () => stored, host: 'app' })
  const queued: Array<[ClientCommand, EnqueueOptions | undefined]> = []
  const seen = { asked: [] as unknown[], frozen: false, syncs: 0, fails: false }
  const { command } = createDispatcher({
    page,
    envelope: () => stored,
    identity,
    async enqueue(record, options) {
      if (seen.fails) throw new EngineError('INSUFFICIENT_STOCK', 'none left')
      queued.push([record, options])
    },
    async askApproval(needs) {
      seen.asked.push(needs)
      await expect(command('shift.open', {})).rejects.toThrow('Another operation')
      return approval
    },
    freezeCart(on) {
      seen.frozen = on
    },
    receiptPrefix: () => 'AB',
    async sync() {
      seen.syncs += 1
    },
    online: () => true,
    uid: () => 'command-1',
    now: () => NOW,
  })
  return { command, page, queued, seen }
}

const device = { principal: { kind: 'device', deviceId: 'till-1', storeId: 'main' } } as const
const grant = (expiresAt: number) => ({ staffId: 'ana', grant: 'signed', expiresAt, rightsVersion: '' })

test('a sale is queued whole, and its basket stays away until the till starts a new one', async () => {
  const { command, queued, seen, page } = till()
  page.basketCatalogVersion = 'v1'
  const record = await command('sale.complete', { ...sale, number: 'AB-1' })
  expect(Object.keys(record)).toEqual(['id', 'type', 'data', 'actor', 'deviceId', 'at', 'catalogVersion'])
  expect(record).toMatchObject({ actor: 'ana', catalogVersion: 'v1', at: NOW })
  expect(queued[0]?.[1]).toMatchObject({ clearCart: true, receiptPrefix: 'AB', serverApplied: false })
  expect(seen).toMatchObject({ frozen: true, syncs: 0 })
  expect(page.busy).toBe(false)
})

test('a refusal writes nothing, and the basket can be saved again', async () => {
  const { command, seen, page } = till()
  seen.fails = true
  await expect(command('sale.complete', sale)).rejects.toThrow('INSUFFICIENT_STOCK')
  expect([seen.frozen, page.busy]).toEqual([false, false])
})

test('what passes the operator’s ceiling asks a manager once, and nothing else runs meanwhile', async () => {
  const { command, seen, queued } = till()
  const discount = { type: 'percent', value: 50, name: 'Friends' }
  await command('sale.complete', { ...sale, discount, payments: [{ methodId: 'cash', amount: 12_500 }] })
  expect(seen.asked).toHaveLength(1)
  expect(queued[0]?.[0].approval).toEqual(approval)
})

test.each<[why: string, grant: ReturnType<typeof grant> | null, text: string]>([
  ['nobody has typed a PIN', null, 'Sign in a staff member'],
  ['the grant ends this very moment', grant(Date.parse(NOW)), 'Your access has expired'],
])('an enrolled till sends nothing when %s', async (_why, open, text) => {
  const { command, page, queued } = till(device)
  page.currentGrant = open
  await expect(command('sale.complete', sale)).rejects.toThrow(text)
  expect(queued).toEqual([])
  page.currentGrant = grant(Date.parse(NOW) + 1)
  expect(await command('sale.complete', sale)).toMatchObject({ grant: 'signed' })
})

test('the largest command still goes, one byte more is refused', async () => {
  const { command, queued } = till({ demo: true }, 'owner')
  const size = (note: string) => command('settings.update', { note })
  await size('')
  const room = MAX_COMMAND_BYTES - JSON.stringify(queued[0]?.[0]).length
  await size('x'.repeat(room))
  await expect(size('x'.repeat(room + 1))).rejects.toThrow('too large')
})

test('errors are shown in words, by who raised them', () => {
  const maySetUp = { on: false }
  const text = createErrorText({ state: () => shop(), maySetUp: () => maySetUp.on })
  const stock = new EngineError('INSUFFICIENT_STOCK', '"Iced "tea"" at main has -1, needs 2')
  const answer = (status: number, message: string, code?: string) =>
    Object.assign(new Error(message), { status, ...(code && { code }) })
  expect(text(stock)).toContain('Iced "tea"')
  expect(text(answer(409, 'INSUFFICIENT_STOCK', 'INSUFFICIENT_STOCK'))).not.toContain('INSUFFICIENT')
  expect(text(answer(502, 'HTTP 502'))).toContain('502')
  expect(text(Object.assign(new Error('Ask a manager.'), { code: 'APPROVAL_REQUIRED' }))).toBe('Ask a manager.')
  expect(text('odd')).toBe('odd')
})

test.each<[session: string, envelope: Partial<Envelope>, actor: string]>([
  ['the owner key without a PIN', { principal: { kind: 'owner' } }, 'owner'],
  ['an account', { principal: { kind: 'staff', staffId: 'owner' } }, 'owner'],
  ['an enrolled till', device, 'ana'],
  ['the demo', { demo: true }, 'ana'],
])('%s acts as the right person', (_session, more, actor) => {
  const page = Object.assign(createPageMemory('2026-03-02'), { currentStaff: 'ana' })
  const envelope = () => ({ version: 1, state: shop(), outbox: [], deviceId: 'd', ...more }) as Envelope
  expect(createIdentity({ page, envelope, host: 'app' }).actor()).toBe(actor)
})

test('a manager sells into the drawer at hand, also when another till opened first', () => {
  const openAt = (deviceId: string, staffId: string) =>
    command('shift.open', { id: `at-${deviceId}`, staffId }, { deviceId })
  const state = run(shop(), openAt('till-1', 'ana'), openAt('till-2', 'owner'))
  const page = Object.assign(createPageMemory('2026-03-02'), { currentStaff: 'owner' })
  const shiftAt = (deviceId: string) =>
    createIdentity({ page, envelope: () => ({ version: 1, state, outbox: [], deviceId }), host: 'app' }).currentShift()
  expect(['till-1', 'till-2', 'office'].map((deviceId) => shiftAt(deviceId)?.id)).toEqual([
    'at-till-1',
    'at-till-2',
    'at-till-1',
  ])
})
