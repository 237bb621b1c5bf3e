/*
 * Runs commands through the real dispatcher, access rules and engine against a sample shop, and
 * checks which ones are queued, refused or held up for a PIN. The `till` helper supplies the
 * stored envelope, the page memory and fakes for the queue, the PIN sheets, the clock and the
 * connection. Tests steer a till through its envelope, its page and the switches in `seen`, then
 * read the outcome from `queued` and `seen`. The fake queue only records, so later commands of a
 * test meet the same shop state as the first.
 */
import { expect, test, vi } from 'vitest'
import { EngineError } from '../../shared/core/errors.ts'
import type { Approval, ClientCommand } from '../../shared/state/command.ts'
import { command as engineCommand, openShift, run, shop } from '../../shared/testing/shop.ts'
import { applyOnDevice } from '../client/apply-on-device.ts'
import { createIdentity } from '../client/identity.ts'
import { createPageMemory } from '../client/page-memory.ts'
import type { Envelope } from '../device/envelope.ts'
import type { EnqueueOptions } from '../device/sync/enqueue.ts'
import { MAX_COMMAND_BYTES } from '../device/sync/sync.ts'
import { createDispatcher } from './dispatch.ts'

/**
 * Serves as the time of each record and as the clock that grants are compared with. A grant must
 * expire later than this to count: one millisecond more is valid, the same instant has expired.
 */
const NOW = '2026-03-02T04:00:00.000Z'
/**
 * The manager's answer in these tests. One test compares it by identity, to prove that this answer
 * and not an earlier approval reaches the queue.
 */
const approval = { staffId: 'owner', actions: ['discount'], offline: true } as unknown as Approval
const coffee = { lines: [{ id: 'l1', itemId: 'coffee', quantity: 1 }], storeId: 'main' }
/**
 * Pays for one coffee exactly. With the 50 percent discount of later tests 12,500 is due, so
 * paying 12,000 is too little.
 */
const sale = { ...coffee, payments: [{ methodId: 'cash', amount: 25_000 }] }

/** A till that records queued commands, approval requests, and whether its basket may be saved. */
function till(envelope: Partial<Envelope> = { demo: true }, staffId = 'ana') {
  // Passing an envelope replaces the default argument as a whole, so `till({})` isn't a demo. Its
  // fields come last here and win over the sample ones.
  const stored = { version: 1, state: shop(), outbox: [], deviceId: 'till-1', ...envelope } as Envelope
  const page = Object.assign(createPageMemory(), { currentStaff: staffId })
  const identity = createIdentity({
    page,
    envelope: () => stored,
    host: 'app',
    preferences: undefined,
    hasScreen: () => true,
    showsAllSurfaces: () => false,
  })
  const queued: Array<[ClientCommand, EnqueueOptions | undefined]> = []
  // `fails`, `clockError` and `alone` are switches for a test to set, even after the till was
  // made, because the fakes read them at each call. The others record what the dispatcher did.
  const seen = { asked: [] as unknown[], frozen: false, syncs: 0, fails: false, clockError: 0, alone: false }
  const { command } = createDispatcher({
    page,
    envelope: () => stored,
    identity,
    async enqueue(record, options) {
      // Throws before recording, so `queued` holds accepted commands only.
      if (seen.fails) throw new EngineError('INSUFFICIENT_STOCK', 'none left')
      queued.push([record, options])
    },
    keepRefused: async () => undefined,
    apply: applyOnDevice,
    async askApproval(needs) {
      seen.asked.push(needs)
      // While the manager is being asked, the first command still holds the page busy, so a second
      // one must be turned away. This runs in each test that reaches the approval sheet.
      await expect(command('shift.open', {})).rejects.toThrow('Another operation')
      return approval
    },
    async signOn() {
      // The new grant lasts one millisecond beyond the fixed clock, and belongs to the default
      // operator. A grant of somebody else wouldn't sign their command.
      page.currentGrant = grant(Date.parse(NOW) + 1)
    },
    freezeCart(on) {
      seen.frozen = on
    },
    receiptPrefix: () => 'AB',
    async sync() {
      seen.syncs += 1
    },
    online: () => true,
    alone: () => seen.alone,
    clockError: () => seen.clockError,
    uid: () => 'command-1',
    now: () => NOW,
  })
  return { command, page, queued, seen }
}

/**
 * Outside the demo, this principal makes a signed grant compulsory. A till without it can sell
 * with no PIN, as the sync test does.
 */
const device = { principal: { kind: 'device', deviceId: 'till-1', storeId: 'main' } } as const
const grant = (expiresAt: number) => ({ staffId: 'ana', grant: 'signed', expiresAt, rightsVersion: '' })

test('queuing a sale clears the stored basket, and stops saving the one on screen', async () => {
  const { command, queued, seen, page } = till()
  page.basketCatalogVersion = 'v1'
  const record = await command('sale.complete', { ...sale, number: 'AB-1' })
  // Compares the exact list of keys, in order: optional fields such as `entity`, `grant`,
  // `approval` and `unheard` must be absent, not present as undefined.
  expect(Object.keys(record)).toEqual(['id', 'type', 'data', 'actor', 'deviceId', 'at', 'catalogVersion'])
  expect(record).toMatchObject({ actor: 'ana', catalogVersion: 'v1', at: NOW })
  // The prefix is passed because the sale carries a number. Without one it would be null.
  expect(queued[0]?.[1]).toMatchObject({ clearCart: true, receiptPrefix: 'AB', serverApplied: false })
  // The basket stays frozen after success. Only a failure releases it.
  expect(seen.frozen).toBe(true)
  expect(page.busy).toBe(false)
})

test('selling during a colleague’s shift is refused to a cashier only with a third-party server', async () => {
  const settings = { ...shop().settings, requireShift: false }
  const state = shop({ settings, shifts: [openShift('of-mia', { staffId: 'owner', deviceId: 'till-1' })] })
  // The two states differ in `thirdParty` alone. The valid grant gets both sales past the PIN
  // check, and `String` turns a refusal into text, so that both results fit in one list.
  const selling = [state, { ...state, thirdParty: true as const }].map((of) => {
    const { command, page } = till({ ...device, state: of })
    page.currentGrant = grant(Date.parse(NOW) + 1)
    return command('sale.complete', { ...sale, shiftId: null }).then(() => 'sold', String)
  })
  expect(await Promise.all(selling)).toEqual(['sold', 'Error: Your role does not allow this.'])
})

test('a sale is sent after its receipt is shown, but not in the demo', async () => {
  // Only `setTimeout` is faked, and the animation frame below runs at once, so the sync waits for
  // nothing but the timer that `runAllTimers` releases.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  vi.stubGlobal('requestAnimationFrame', (seen: () => void) => seen())
  const tills = [till(), till({})]
  for (const { command } of tills) await command('sale.complete', sale)
  const syncs = () => tills.map(({ seen }) => seen.syncs)
  expect(syncs()).toEqual([0, 0])
  vi.runAllTimers()
  expect(syncs()).toEqual([0, 1])
  vi.useRealTimers()
})

test('lowering the price of a sent dish needs approval, also if others have changed the ticket since', async () => {
  // The variable price lets the line's own price count instead of the item's zero.
  const item = { id: 'open', name: 'Open', price: 0, cost: 0, active: true, trackStock: false, variablePrice: true }
  const lines = [{ id: 'a', itemId: 'open', quantity: 1, price: 80_000 }]
  const save = (more: object[] = []) =>
    engineCommand('ticket.save', { id: 't1', name: '1', lines: [...lines, ...more] })
  const start = shop()
  const opened = run(
    { ...start, items: [...start.items, item] },
    save(),
    engineCommand('kitchen.send', { ticketId: 't1' }),
  )
  // A colleague adds tea, which gives the ticket a newer version than the one this till opened.
  const state = run(opened, save([{ id: 'b', itemId: 'tea', quantity: 1 }]))
  const { command, page, seen } = till({ demo: true, state })
  // Taken from `opened`, not from `state`. The mismatch makes the dispatcher judge the sale
  // against the remembered lines.
  const { version } = opened.tickets[0] ?? {}
  Object.assign(page, { currentTicket: 't1', ticketLines: lines, ticketVersion: version })
  const cheap = [{ ...lines[0], price: 1_000 }]
  // Only the question put to the manager matters, so the outcome of the sale is ignored. The dish
  // falls from 80,000 to 1,000, hence the 79,000 to approve.
  await command('sale.complete', { ...sale, ticketId: 't1', expectedVersion: version, lines: cheap }).catch(
    () => undefined,
  )
  expect(seen.asked).toMatchObject([[{ action: 'void', amount: 79_000 }]])
})

test('a refused command isn’t queued, and the basket can be saved again', async () => {
  const { command, seen, page } = till()
  // The queue refuses after the basket was frozen, so this exercises the release in the error
  // path.
  seen.fails = true
  await expect(command('sale.complete', sale)).rejects.toThrow('INSUFFICIENT_STOCK')
  expect([seen.frozen, page.busy]).toEqual([false, false])
})

test('a kitchen slip sent without a connection is marked as not received by its station', async () => {
  const { command, queued, seen } = till({
    demo: true,
    state: run(shop(), engineCommand('ticket.save', { id: 't1', name: 'Table 1', ...coffee })),
  })
  await command('kitchen.send', { ticketId: 't1' })
  seen.alone = true
  await command('kitchen.send', { ticketId: 't1' })
  await command('sale.complete', sale)
  // The first slip had a connection. The sale was also made without one, but it isn't a kitchen
  // command and carries no mark.
  expect(queued.map(([{ unheard }]) => unheard)).toEqual([undefined, true, undefined])
})

test('saving an order for another table doesn’t stop the saving of the basket', async () => {
  const { command, seen } = till()
  await command('ticket.save', { id: 't7', name: 'Table 7', lines: [{ id: 'other', itemId: 'tea', quantity: 1 }] })
  // A freeze would outlast a successful command, so false here proves that none took place.
  expect(seen.frozen).toBe(false)
})

test('a background command doesn’t delay a sale', async () => {
  const { command, page, queued } = till()
  // Deliberately not awaited, so that the sale starts while this one is under way. The types are
  // sorted below because either may be queued first.
  const note = command('receipt.issue', { saleId: 's0' }, { background: true })
  await command('sale.complete', sale)
  await note
  expect(queued.map(([{ type }]) => type).sort()).toEqual(['receipt.issue', 'sale.complete'])
  expect(page.busy).toBe(false)
})

test('a sale that needs a second approval asks for both at once', async () => {
  const { command, seen, queued } = till()
  // Covers a permission but not the discount. The dispatcher puts the missing need first and adds
  // the actions approved earlier, so one PIN answers for both.
  const raised: Approval = { staffId: 'mia', actions: [{ action: 'permission', permissions: ['account.settle'] }] }
  const discount = { type: 'percent', value: 50, name: 'Friends' }
  const paid = { ...sale, discount, payments: [{ methodId: 'cash', amount: 12_500 }] }
  await command('sale.complete', paid, { approval: raised })
  expect(seen.asked).toMatchObject([[{ action: 'discount' }, { action: 'permission' }]])
  expect(queued[0]?.[0].approval).toBe(approval)
})

// That other commands are blocked is checked inside the helper's `askApproval`.
test('a discount above the user’s limit asks for approval once, and blocks other commands meanwhile', async () => {
  const { command, seen, queued } = till()
  const discount = { type: 'percent', value: 50, name: 'Friends' }
  await command('sale.complete', { ...sale, discount, payments: [{ methodId: 'cash', amount: 12_500 }] })
  expect(seen.asked).toHaveLength(1)
  expect(queued[0]?.[0].approval).toEqual(approval)
})

test('trying a sale queues nothing, and its approval is used for the real sale', async () => {
  const { command, seen, queued } = till()
  const discount = { type: 'percent', value: 50, name: 'Friends' }
  const short = { ...sale, discount, payments: [{ methodId: 'cash', amount: 12_000 }] }
  for (const rehearse of [true, false]) {
    // The dispatcher tries the sale on a copy before it asks for approval, so the short payment is
    // refused first, in a rehearsal as well as for real.
    await expect(command('sale.complete', short, { rehearse })).rejects.toThrow('PAYMENT')
  }
  // Managers aren't asked about commands that would be refused anyway.
  expect(seen.asked).toEqual([])
  const paid = { ...short, payments: [{ methodId: 'cash', amount: 12_500 }] }
  const tried = await command('sale.complete', paid, { rehearse: true })
  // A rehearsal returns its record with the approval and never freezes the basket. Handing that
  // approval to the real sale below keeps the count of requests at one.
  expect([queued, seen.frozen, tried.approval]).toEqual([[], false, approval])
  await command('sale.complete', paid, { approval })
  expect([queued.length, seen.asked.length]).toEqual([1, 1])
})

test('a till refuses sales without a PIN, and asks for the PIN if the access has expired', async () => {
  const { command, page, queued } = till(device)
  await expect(command('sale.complete', sale)).rejects.toThrow('Sign in a staff member')
  page.currentGrant = grant(Date.parse(NOW))
  // A background command can't interrupt anybody for a PIN, so it fails. The same sale in the
  // foreground signs on and continues with the new grant.
  await expect(command('sale.complete', sale, { background: true })).rejects.toThrow('Your access has expired')
  expect(queued).toEqual([])
  expect(await command('sale.complete', sale)).toMatchObject({ grant: 'signed' })
})

test('a sale that is refused for a wrong clock names the date of the device', async () => {
  const { command, page, seen } = till(device)
  // The clock is examined only once a grant seems to have expired, so a valid grant would hide the
  // error. Eight days ahead, the sale fails instead of asking for a PIN.
  page.currentGrant = grant(Date.parse(NOW))
  seen.clockError = 8 * 86_400_000
  await expect(command('sale.complete', sale)).rejects.toThrow('on this device is 2 March 2026')
})

test('a command of the maximum size is queued, and one byte more is refused', async () => {
  const { command, queued } = till({ demo: true }, 'owner')
  const size = (note: string) => command('settings.update', { note })
  await size('')
  // Measures the record around an empty note. Id and time are fixed and each "x" takes one byte,
  // so the note alone decides the size.
  const room = MAX_COMMAND_BYTES - JSON.stringify(queued[0]?.[0]).length
  await size('x'.repeat(room))
  await expect(size('x'.repeat(room + 1))).rejects.toThrow('too large')
})
