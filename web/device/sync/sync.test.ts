/*
 * Checks how a till queues commands offline, pushes them to a server and pulls the server's state
 * back. Most tests follow one path: an envelope goes into a memory storage, a fake window opens on
 * it, commands are enqueued or found queued, a sync runs against fake routes, and then the
 * envelope on the screen is compared. Windows opened on the same storage share its envelope, which
 * is how two windows of one till are played. The routes either give fixed answers or come from
 * createServer, which applies the commands with the shared engine, so a refusal there follows from
 * the difference between its state and the till's. Refused commands move from the outbox to the
 * rejected list, and return to the queue through requeue or by themselves in a later sync.
 */
import { expect, test } from 'vitest'
import type { EngineError } from '../../../shared/core/errors.ts'
import { applyCommand } from '../../../shared/engine/apply.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { applyWithCatalog, buildCatalogSnapshot, type CatalogSnapshot } from '../../../shared/state/snapshot.ts'
import { command, item, openShift, shop } from '../../../shared/testing/shop.ts'
import type { PushRequest } from '../../../shared/wire/exchange.ts'
import { refundFacts } from '../../../shared/wire/money-facts.ts'
import type { CartSnapshot, Envelope, RejectedRow } from '../envelope.ts'
import { markExported, withoutQueued } from '../refused/quarantine.ts'
import { pendingRefunds } from '../refused/refused-money.ts'
import { createMemoryStorage } from '../store/memory-storage.ts'
import { takesBasket } from './enqueue.ts'
import { openWindow } from './fake-window.ts'
import { nextReceiptNumber } from './numbering.ts'
import { pendingCount, SYNC_BATCH_BYTES, syncBatch, utf8Size } from './sync.ts'

/**
 * The overrides are spread last and only one level deep, so passing a state or an outbox replaces
 * the default one as a whole. The shop id is 'ours' by default, which is also what the fake
 * servers of our own kind answer. Tests of a third-party server take that key out again.
 */
const workspace = (more: Partial<Envelope> = {}): Envelope => ({
  version: 1,
  state: shop(),
  outbox: [],
  shop: 'ours',
  deviceId: 'till-1',
  principal: { kind: 'owner' },
  writeId: 'first',
  ...more,
})
/**
 * Sells one coffee for 25,000 in cash unless told otherwise. The extra fields replace whole keys,
 * so a test that passes other lines usually has to pass payments too: a coffee and a tea need
 * 25,000 + 15,000 = 40,000. A test that passes only a ticket or shift id keeps the payment of
 * 25,000.
 */
const coffee = (id: string, more: object = {}): ClientCommand =>
  command('sale.complete', {
    id,
    lines: [{ itemId: 'coffee', quantity: 1 }],
    payments: [{ methodId: 'cash', amount: 25_000 }],
    ...more,
  })

/**
 * A sale without a number gives false instead of being left out, so the result still has one entry
 * for each sale and a missing number fails the comparison.
 */
const numbers = (state: State | undefined) => state?.sales.map((sale) => 'number' in sale && sale.number)

test('two windows of a till keep each other’s sales, and give them different receipt numbers', async () => {
  const storage = createMemoryStorage(workspace())
  const [one, other] = [await openWindow(storage), await openWindow(storage)]
  // Both windows were opened before either wrote, so each proposes A-1 from the same empty queue.
  // With the prefix, the window that writes second can be given a new number instead of
  // overwriting the first sale or repeating its number.
  await Promise.all([
    one.enqueue(coffee('s1', { number: 'A-1' }), { receiptPrefix: 'A' }),
    other.enqueue(coffee('s2', { number: 'A-1' }), { receiptPrefix: 'A' }),
  ])
  // The first window may not have seen what the other one wrote last, so it reads the storage
  // again before its screen is compared. The result true says that there was something to take
  // over.
  expect(await one.refresh()).toBe(true)
  expect(numbers(one.screen.envelope?.state)).toEqual(['A-1', 'A-2'])
  expect(one.screen.envelope?.outbox).toHaveLength(2)
})

test('a third-party server gets only the fields that it knows, also of commands queued before', async () => {
  // Destructuring leaves the key out altogether, which differs from setting it to undefined.
  // Together with the thirdParty flag in the state, this makes the workspace one of a server that
  // isn't ours.
  const { shop: _ours, ...plain } = workspace({ state: shop({ thirdParty: true }) })
  // This command is placed straight in the stored outbox and never passes through enqueue. Its
  // clears field must still be gone from what is pushed, so removing fields only while queueing
  // wouldn't be enough.
  const queued = command('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 1_000, clears: true })
  const till = await openWindow(createMemoryStorage({ ...plain, outbox: [queued] }), {
    '/api/commands': (body) => ({ accepted: (body as PushRequest).commands.map(({ id }) => id) }),
  })
  const lines = [{ id: 'l1', itemId: 'coffee', quantity: 1 }]
  await till.enqueue(command('ticket.save', { id: 't1', lines }))
  await till.enqueue(command('ticket.save', { id: 't1', lines, expectedRevision: 1 }))
  // Of these fields, expectedPaid and changedFrom must not reach the server, and neither must the
  // tendered amount inside the payment. The expectedRevision of the ticket saved before is known
  // to such a server and has to stay.
  const paid = { lines, ticketId: 't1', expectedPaid: 0, changedFrom: { lines } }
  await till.enqueue(coffee('s1', { ...paid, payments: [{ methodId: 'cash', amount: 25_000, tendered: 30_000 }] }))
  await till.sync(false)

  const pushed = till.asked.filter(({ path }) => path === '/api/commands').map(({ body }) => body as PushRequest)
  // The envelope of each request is checked as well as the commands: besides the commands it may
  // hold nothing but the device id.
  for (const { commands: _commands, ...more } of pushed) expect(more).toEqual({ deviceId: 'till-1' })
  // The data of all pushes is joined into one list, so the test fixes the order and content of the
  // commands but not how many requests carried them.
  expect(pushed.flatMap(({ commands }) => commands.map(({ data }) => data))).toEqual([
    { ticketId: 't1', methodId: 'cash', amount: 1_000 },
    { id: 't1', lines },
    { id: 't1', lines, expectedRevision: 1 },
    { id: 's1', lines, ticketId: 't1', payments: [{ methodId: 'cash', amount: 25_000 }] },
  ])
})

test('a drawer opening for a sale isn’t listed as refused if a third-party server refuses it', async () => {
  const { shop: _ours, ...plain } = workspace({ state: shop({ thirdParty: true }) })
  const till = await openWindow(createMemoryStorage(plain), {
    '/api/commands': (body) => {
      // The fake server refuses both drawer openings with the same code and accepts the sale. The
      // different outcome for the two openings must therefore come from the till, which looks at
      // their origin: the one for a sale is dropped, the one without a sale is listed. Both leave
      // the outbox.
      const ids = (type: string) =>
        (body as PushRequest).commands.filter((sent) => sent.type === type).map(({ id }) => id)
      const rejected = ids('drawer.open').map((id) => ({ id, code: 'DEVICE_STORE_MISMATCH', status: 403 }))
      return { accepted: ids('sale.complete'), rejected }
    },
  })
  await till.enqueue(coffee('s1'))
  await till.enqueue(command('drawer.open', { origin: 'sale', refId: 's1' }))
  await till.enqueue(command('drawer.open', { origin: 'no_sale' }))
  await till.sync(false)
  expect(till.screen.envelope?.outbox).toEqual([])
  expect(till.screen.envelope?.rejected?.map((row) => row.command.data)).toEqual([{ origin: 'no_sale' }])
})

test('commands queued for our own server are sent without its extra fields if a third-party one replaced it', async () => {
  const lines = [{ id: 'l1', itemId: 'coffee', quantity: 1 }]
  // The command was queued with changedFrom while the workspace belonged to 'ours', but the server
  // now answers with another shop id. The till has to notice the change during the sync.
  const save = command('ticket.save', { id: 't1', lines, changedFrom: { lines } })
  const till = await openWindow(createMemoryStorage(workspace({ outbox: [save] })), {
    '/api/bootstrap': () => ({ state: shop(), shop: 'Warung', etag: '7' }),
    '/api/commands': (body) => {
      const { commands, deviceId: _, ...more } = body as { commands: ClientCommand[]; deviceId: string }
      // Plain means that the request has no keys besides commands and deviceId, and that no
      // command has changedFrom in its data. Anything else gets error 400. The test looks only at
      // the end, where the queue must be empty and no error left, so an earlier attempt may fail
      // as long as the same sync recovers from it.
      const isPlain = !Object.keys(more).length && !commands.some(({ data }) => 'changedFrom' in data)
      if (!isPlain) throw Object.assign(new Error('shop'), { status: 400, code: 'UNKNOWN_FIELD', body: {} })
      return { accepted: commands.map(({ id }) => id) }
    },
  })
  await till.sync(false)
  expect([till.screen.envelope?.outbox, till.status().lastError]).toEqual([[], ''])
})

test('a third-party server gets no sale that counts on a share which it refused', async () => {
  const { shop: _ours, ...plain } = workspace({ state: shop({ thirdParty: true }) })
  const [lines, ticketId] = [[{ id: 'l1', itemId: 'coffee', quantity: 1 }], 't1']
  const share = command('ticket.pay', { ticketId, methodId: 'cash', amount: 15_000 })
  // The guests paid the last 10,000 and got 5,000 back. Without the share, the server would record 15,000.
  const sale = coffee('s1', { ticketId, lines, payments: [{ methodId: 'cash', amount: 15_000 }] })
  // Collects the ids that really reached the server. Three commands are queued, and two must
  // arrive: the share and the unrelated sale s2.
  const sent: string[] = []
  const till = await openWindow(createMemoryStorage({ ...plain, outbox: [share, sale, coffee('s2')] }), {
    '/api/commands': (body) => {
      const { commands } = body as { commands: ClientCommand[] }
      sent.push(...commands.map(({ id }) => id))
      const isRefused = ({ id }: ClientCommand) => id === share.id
      const rejected = commands.filter(isRefused).map(({ id }) => ({ id, code: 'TICKET_OVERPAID' }))
      return { accepted: commands.filter((each) => !isRefused(each)).map(({ id }) => id), rejected }
    },
  })
  await till.sync(false)
  expect(sent).toHaveLength(2)
  // The fake server never answers with TICKET_REVISION_CONFLICT, so that row is made by the till
  // itself. It holds the sale back because the share of 15,000 that it counts on was refused, and
  // lists it so that its money isn't lost from sight.
  expect(till.screen.envelope?.rejected?.map(({ id, code }) => [id, code])).toEqual([
    [share.id, 'TICKET_OVERPAID'],
    [sale.id, 'TICKET_REVISION_CONFLICT'],
  ])
})

test('saving another ticket keeps the basket, and selling the basket clears it', async () => {
  const lines = [{ id: 'l1', itemId: 'coffee', quantity: 1 }]
  const storage = createMemoryStorage(workspace({ cart: { basket: lines } as unknown as CartSnapshot }))
  const till = await openWindow(storage)
  // The same options go with each command, so asking for the cart to be cleared isn't enough. The
  // line ids decide: l2 isn't in the basket, so saving that ticket keeps it, while the sale of l1
  // empties it.
  const options = { clearCart: true, basket: { basket: lines } }
  await till.enqueue(command('ticket.save', { id: 't1', lines: [{ id: 'l2', itemId: 'tea', quantity: 1 }] }), options)
  expect(till.screen.envelope?.cart?.basket).toEqual(lines)
  await till.enqueue(coffee('s1', { lines }), options)
  // The id of the sold line is remembered in endedLines. That is what lets the next call recognise
  // l1 as already sold and reject the second sale, even though the cart is null by then.
  expect(till.screen.envelope).toMatchObject({ cart: null, endedLines: ['l1'] })
  await expect(till.enqueue(coffee('s2', { lines }), options)).rejects.toThrow('sold or saved in another window')
})

test.each([
  ['a new order', { id: 'o1' }, {}, true],
  ['an order whose goods are in the basket', { id: 'o1', changedFrom: {} }, { id: 'o1' }, true],
  ['the date of an order, while others are served', { id: 'o1', changedFrom: {} }, null, false],
])('saving an order takes the basket only if the order’s goods are in it: %s', (_, data, ordering, takes) => {
  // The basket itself is empty in each case, so the answer depends on the other values. An order
  // without changedFrom is new and takes the basket. One with changedFrom takes it only if the
  // basket is being used for that order, as when both ids are o1, and not if ordering is null.
  expect(takesBasket('engagement.save', data, { basket: [], ordering })).toBe(takes)
})

test('a workspace that one window closed or replaced isn’t written back by another window', async () => {
  const storage = createMemoryStorage(workspace())
  const [one, other] = [await openWindow(storage), await openWindow(storage)]
  // This write puts the other window one step behind the storage before the workspace is closed,
  // so its copy is outdated in two ways when it tries to enqueue.
  await one.persist((envelope) => ({ ...envelope, currentStaff: 'ana' }))
  await one.persist(null)
  await expect(other.enqueue(coffee('s1'))).rejects.toThrow('closed in another window')
  // The failed enqueue must not write the old envelope back, so the storage still holds null. The
  // window also takes over the closed state and draws it once, instead of showing a workspace that
  // no longer exists.
  expect([await storage.load(), other.screen.envelope, other.screen.rendered]).toEqual([null, null, 1])

  // Setting up a new workspace where none is stored is allowed, and the other window can pick it
  // up with a refresh. Only then is it replaced a second time, so that the next enqueue meets a
  // different device id rather than an empty storage.
  await one.persist(workspace({ deviceId: 'till-2' }))
  expect(await other.refresh()).toBe(true)
  await one.persist(workspace({ deviceId: 'till-3', demo: true }))
  await expect(other.enqueue(coffee('s1'))).rejects.toThrow('closed in another window')
  // The sale was meant for till-2. It is rejected and not slipped into the queue of till-3,
  // although the window now shows that workspace.
  expect(other.screen.envelope).toMatchObject({ deviceId: 'till-3', outbox: [] })
})

test('signing in again on the same device keeps the queue, and no other workspace can replace it', async () => {
  const storage = createMemoryStorage()
  // Opened before the till was set up in another window.
  const late = await openWindow(storage)
  await storage.save(workspace({ outbox: [coffee('s1')] }))
  // The window was opened on an empty storage and has no queue on its screen. To reject these two,
  // persist has to compare with what is stored now. Another device id is refused, and so is a demo
  // with the same device id.
  for (const next of [workspace({ deviceId: 'other' }), workspace({ demo: true })]) {
    await expect(late.persist(next)).rejects.toThrow('still waits')
    // The rejected call also brings the stored workspace to the screen, so the user sees the sale
    // that still waits.
    expect(late.screen.envelope).toMatchObject({ deviceId: 'till-1', outbox: [{}] })
  }
  // The new envelope has an empty outbox, yet the stored sale stays queued because the device is
  // the same. The pull tag that came with the new state is dropped: that state doesn't contain the
  // queued sale, and a tag that vouches for it could keep the till from asking for the whole
  // state.
  await late.persist(workspace({ pullTag: 'lacks what waits' }))
  expect(late.screen.envelope).toMatchObject({ outbox: [{}], pullTag: null })
})

test('no other workspace can replace sales that were queued before a training', async () => {
  const real = workspace({ outbox: [coffee('s1')] })
  // The waiting sale is one level down, in trainingOf, while the outbox of the practice workspace
  // itself is empty. A check of the outer outbox alone would let the other device replace the real
  // sales.
  const practice = workspace({ demo: true, training: { sessionId: 'x', storeId: 'main' }, trainingOf: real })
  const storage = createMemoryStorage(practice)
  const window = await openWindow(storage)
  await expect(window.persist(workspace({ deviceId: 'other' }))).rejects.toThrow('still waits')
  expect((await storage.load())?.trainingOf?.outbox).toHaveLength(1)
})

test('a refused command leaves the workspace as it was', async () => {
  const till = await openWindow(createMemoryStorage(workspace({ cart: null })))
  const before = till.screen.envelope
  await expect(till.enqueue(coffee('s1', { payments: [] }))).rejects.toThrow()
  // The comparison is by identity, not by content: after a sale without payments fails, the screen
  // must still hold the very same envelope object, so nothing was written or rebuilt halfway.
  expect(till.screen.envelope).toBe(before)
})

test('a push with an error status still removes accepted commands, and lists the refused ones', async () => {
  const [good, bad, paper] = [coffee('s1'), coffee('s2'), command('receipt.issue', { saleId: 's2' })]
  const till = await openWindow(createMemoryStorage(workspace({ pullTag: 'old' })), {
    '/api/commands': () => {
      // The answer comes as a thrown error with status 409, but its body still says what happened
      // to each command. The till has to read the body before it treats the push as failed.
      const rejected = [bad, paper].map(({ id }) => ({ id, code: 'NO_STOCK', message: 'Sold out', status: 409 }))
      throw Object.assign(new Error('Sold out'), { status: 409, body: { accepted: [good.id], rejected } })
    },
    '/api/bootstrap': () => ({ state: applyCommand(shop(), good), etag: 'new', receiptPrefix: '9X' }),
  })
  for (const record of [good, bad]) await till.enqueue(record)
  // The receipt command is written into the queue directly, without enqueue, and refers to the
  // sale that will be refused.
  await till.persist((envelope) => ({ ...envelope, outbox: [...envelope.outbox, paper] }))
  await till.sync(false)

  const { rejected, outbox, state, receiptPrefix } = till.screen.envelope as Envelope
  expect(outbox).toEqual([])
  // The server refused two commands, but one row is expected, since toMatchObject also compares
  // the length of an array. The receipt of the refused sale isn't listed, and the status below
  // accordingly speaks of one operation. The row keeps the sale's total and cash, which were known
  // before the refusal.
  expect(rejected).toMatchObject([{ id: bad.id, code: 'NO_STOCK', sale: { total: 25_000, cash: 25_000 } }])
  expect(state.sales.map((sale) => sale.id)).toEqual(['s1'])
  // The answer to the pull offers a receipt prefix, and the till doesn't store this one.
  expect(receiptPrefix).toBeUndefined()
  expect(till.status().lastError).toBe('1 operation refused by the server')
  // The whole state is requested, to remove the effects of the refused sale.
  expect(till.asked.at(-1)).toMatchObject({ path: '/api/bootstrap', options: {} })

  // Keeping the row for later clears the error message. The row can still be sent again
  // afterwards, here with a new grant.
  await till.keep(bad.id)
  expect(till.status().lastError).toBe('')
  await till.requeue(bad.id, { grant: 'fresh' })
  // The server may use a catalogue that is gone here, so the whole state is requested again.
  const sent = { outbox: [{ id: bad.id, grant: 'fresh' }], rejected: [], pullTag: null }
  expect(till.screen.envelope).toMatchObject(sent)
  // The accepted sale s1 comes from the server's state, and the requeued s2 is applied on top of
  // it again, so the till shows two sales.
  expect(till.screen.envelope?.state.sales).toHaveLength(2)
})

test('a failed push keeps the queue, and shows the server’s error', async () => {
  const till = await openWindow(createMemoryStorage(workspace()), {
    '/api/commands': () => {
      // Unlike the answer with status 409 above, this body names no accepted or refused commands.
      // Nothing is known about the sale, so it has to stay in the queue to be sent again.
      throw Object.assign(new Error('Down'), { status: 500, body: { error: 'Down' } })
    },
  })
  await till.enqueue(coffee('s1'))
  await till.sync(false)
  expect(till.screen.envelope?.outbox).toHaveLength(1)
  expect(till.status()).toEqual({ running: false, lastError: 'Down' })
})

test('a sync requested during another one also sends what was queued meanwhile', async () => {
  const late = shop({ items: [item('coffee', 25_000)] })
  const till = await openWindow(createMemoryStorage(workspace()), {
    '/api/commands': (body) => ({ accepted: (body as { commands: ClientCommand[] }).commands.map(({ id }) => id) }),
    '/api/bootstrap': () => ({ state: late }),
  })
  // The first sync is deliberately not awaited, so the sale is queued while it runs. The second
  // call must not simply return the sync in progress as it was: once it resolves, the new sale has
  // to be gone from the outbox too. The pulled items show that the download was taken over as
  // well.
  void till.sync(false)
  await till.enqueue(coffee('s1'))
  await till.sync(false)
  expect(till.screen.envelope).toMatchObject({ outbox: [], state: { items: late.items } })
})

test('a queued sale that doesn’t fit the downloaded state is a conflict, and stays queued', async () => {
  const sold = coffee('s1')
  // This changes the price of tea to 9,000, whereas the server's answer has 15,000. It still waits
  // in the queue, so it has to be applied again on top of the downloaded state.
  const renamed = command('entity.upsert', item('tea', 9_000), { entity: 'items' })
  const till = await openWindow(createMemoryStorage(workspace()), {
    '/api/commands': () => ({ accepted: ['elsewhere'], rejected: [] }),
    '/api/bootstrap': () => ({ state: shop({ items: [item('tea', 15_000)] }), etag: 't1', catalogVersion: 'v2' }),
  })
  // Queued during the pull.
  const syncing = till.sync(false)
  await Promise.all([till.enqueue(sold), till.enqueue(renamed)])
  await syncing
  // The downloaded state has no coffee, so the sale can't be applied to it. It becomes a conflict
  // but stays in the outbox with the price change, because only the server may decide about it.
  const { conflicts, outbox, state, catalogVersion, sentAgain } = till.screen.envelope as Envelope
  expect(conflicts).toMatchObject([{ id: sold.id, code: 'CATALOG_ITEM_MISSING' }])
  // The money is still known, although the sale can't be priced any more.
  expect(sentAgain).toMatchObject([{ id: sold.id, sale: { cash: 25_000 } }])
  expect(outbox).toHaveLength(2)
  // The downloaded price of 15,000 is overridden by the queued 9,000. As the catalogue now differs
  // from the server's v2, it gets a version of its own, named after the command that changed it.
  expect(state.items[0]?.price).toBe(9_000)
  expect(catalogVersion).toBe(`command:${renamed.id}`)
})

test('a sale queued during a download that removes its item is sent in the same sync', async () => {
  const sold = coffee('s1')
  const till = await openWindow(createMemoryStorage(workspace()), {
    '/api/commands': () => ({
      accepted: [],
      rejected: [{ id: sold.id, code: 'CATALOG_ITEM_MISSING', message: 'Gone' }],
    }),
    '/api/bootstrap': () => ({ state: shop({ items: [item('tea', 15_000)] }) }),
  })
  // The sync starts while the till still has coffee, and the sale is queued before the download
  // without coffee arrives. A till that kept the unfitting sale back would leave it in the outbox.
  // It has to be sent, so that the server can refuse it, and the row still shows 25,000, which
  // can't be worked out from the new items.
  void till.sync(false)
  await till.enqueue(sold)
  await till.sync(false)
  expect(till.screen.envelope).toMatchObject({ outbox: [], rejected: [{ id: sold.id, sale: { total: 25_000 } }] })
})

test('an outdated answer doesn’t remove a sale that another window pushed meanwhile', async () => {
  const storage = createMemoryStorage(workspace())
  const sold = coffee('s1', { number: 'A-1' })
  const old = { state: shop(), etag: 't1' }
  const current = () => ({ state: applyCommand(shop(), sold), etag: 't2' })
  const other = await openWindow(storage, {
    '/api/commands': () => ({ accepted: [sold.id] }),
    '/api/bootstrap': current,
  })
  const answers: unknown[] = [old]
  const one = await openWindow(storage, {
    '/api/bootstrap': async () => {
      // The first request gets the old state and later ones the current state. A till that
      // accepted the first answer would lose A-1, so the expected result can only come from asking
      // again.
      const answer = answers.shift() ?? current()
      if (answer !== old) return answer
      // While the old answer is on its way, the other window sells and pushes. The sale is then no
      // longer in the shared queue, and the old answer doesn't have it either, so neither place
      // would show it.
      await other.enqueue(sold)
      await other.sync(false)
      return answer
    },
  })
  await one.sync(false)
  expect(numbers(one.screen.envelope?.state)).toEqual(['A-1'])
})

test('a refusal is ignored if the command got a new grant meanwhile, and the command is sent again', async () => {
  const sold = coffee('s1')
  const judged: unknown[] = []
  const till = await openWindow(createMemoryStorage(workspace({ outbox: [sold] })), {
    '/api/commands': async (body) => {
      const [sent] = (body as { commands: ClientCommand[] }).commands
      judged.push(sent?.grant)
      if (sent?.grant) return { accepted: [sold.id] }
      // During the request, the queued command is replaced by one with the same id and a new
      // grant. The refusal that follows was about the command without a grant, so it must not
      // remove the new one.
      await till.persist((envelope) => ({ ...envelope, outbox: [{ ...sold, grant: 'fresh' }] }))
      return { rejected: [{ id: sold.id, code: 'STAFF_GRANT_EXPIRED' }] }
    },
  })
  await till.sync(false)
  // Two pushes are expected within one sync, the first without a grant and the second with the
  // fresh one. Matching refusals by id alone would end after the first.
  expect(judged).toEqual([undefined, 'fresh'])
})

test('a refused sale that is sent again keeps its amount and its receipt number', async () => {
  const sold = coffee('s1', { number: 'A-7' })
  const till = await openWindow(createMemoryStorage(workspace({ outbox: [sold] })), {
    '/api/commands': () => ({ rejected: [{ id: sold.id, code: 'NO_STOCK' }] }),
    // Without the item, the sale can't be applied or priced again.
    '/api/bootstrap': () => ({ state: shop({ items: [item('tea', 15_000)] }) }),
  })
  // These amounts were calculated while the workspace still had coffee. After the first sync the
  // item is gone, so the second refusal can show 25,000 only if the money travels along with the
  // command when it is queued again.
  const money = { total: 25_000, cash: 25_000 }
  await till.sync(false)
  expect(till.screen.envelope?.rejected).toMatchObject([{ sale: money }])
  await till.requeue(sold.id)
  await till.sync(false)
  expect(till.screen.envelope?.rejected).toMatchObject([{ sale: money }])

  await till.requeue(sold.id)
  const { outbox, state } = till.screen.envelope as Envelope
  // The sale is queued again but not in the state, because it can't be applied without its item.
  expect([outbox.length, state.sales.length]).toEqual([1, 0])
  await till.persist((envelope) => withoutQueued(envelope, [sold.id]))
  // The sale is now in neither the queue nor the state, and still A-7 counts as used. The next
  // number is therefore 7 + 1 = 8, and no second receipt gets the number of one that guests may
  // already hold.
  expect(nextReceiptNumber(till.screen.envelope as Envelope, 'A')).toBe('A-8')
})

/** A server that applies or refuses commands, and its state. */
function createServer(state: State) {
  // The state sits inside an object so that a test can replace it between two syncs, and the
  // routes then answer from the new state.
  const shop = { state }
  // Gives an empty list if the command was applied, or one row if it was refused, which suits the
  // flatMap below. The state is assigned only after the engine has returned, so a command that
  // throws leaves it as it was. The catalogue is passed in separately from the state, which lets a
  // sale be priced from what the till knew.
  const refused = (sent: ClientCommand, frozen: CatalogSnapshot) => {
    try {
      shop.state = applyWithCatalog(shop.state, sent, frozen, applyCommand)
      return []
    } catch (error) {
      return [{ id: sent.id, code: (error as EngineError).code }]
    }
  }
  const routes = (frozen: CatalogSnapshot) => ({
    '/api/commands': (body: unknown) => {
      const { commands } = body as { commands: ClientCommand[] }
      // Commands are judged one after another on a state that already has the earlier ones. This
      // is why one refused order can cause the slip or the sale that builds on it to be refused
      // too.
      const rejected = commands.flatMap((sent) => refused(sent, frozen))
      return { accepted: commands.flatMap(({ id }) => (rejected.some((row) => row.id === id) ? [] : id)), rejected }
    },
    '/api/bootstrap': () => ({ shop: 'ours', etag: 'ours.1', state: shop.state }),
  })
  return { shop, routes }
}

test('an offline sale can be resent though its item was switched off and its customer deleted', async () => {
  const off = command('entity.upsert', { id: 'coffee', active: false }, { entity: 'items' })
  const customerGroups = [{ id: 'members', name: 'Members' }]
  const customers = [{ id: 'budi', name: 'Budi', groupId: 'members' }]
  // The server differs from the till in two ways: its coffee is switched off, and it has the
  // customer's group but not the customer. The catalogue given to the routes still has coffee
  // active, as the till had when it sold.
  const { shop: server, routes } = createServer(applyCommand(shop({ customerGroups }), off))
  const storage = createMemoryStorage(workspace({ state: shop({ customerGroups, customers }) }))
  const till = await openWindow(storage, routes(buildCatalogSnapshot(shop())))
  await till.enqueue(command('ticket.save', { id: 't1', lines: [{ itemId: 'coffee', quantity: 1 }] }))
  await till.enqueue(coffee('s1', { ticketId: 't1', customerId: 'budi', customerGroupId: 'members' }))
  await till.sync(false)
  const [order, sale] = till.screen.envelope?.rejected ?? []
  expect([order?.code, sale?.code]).toEqual(['ITEM_INACTIVE', 'UNKNOWN_CUSTOMER'])

  // Only the sale is sent again, not the order. The customer is unknown to the server for good, so
  // the sale can be accepted only if it is sent in a form that no longer depends on them.
  await till.requeue(sale?.id ?? '')
  await till.sync(false)
  expect(server.state.sales.map(({ total }) => total)).toEqual([25_000])
  // An order whose table was paid leaves the list automatically.
  expect(till.screen.envelope).toMatchObject({ outbox: [], rejected: [] })
})

/** Opens a till whose commands were refused, and returns a function that sends one again. */
async function openRefusedTill(server: ReturnType<typeof createServer>, state: State, sent: readonly ClientCommand[]) {
  // The till starts from the given state, and the server from its own. The refusals come from that
  // difference, so a test chooses it by what it applies to the server alone. The catalogue is
  // always the till's.
  const till = await openWindow(createMemoryStorage(workspace({ state })), server.routes(buildCatalogSnapshot(state)))
  for (const made of sent) await till.enqueue(made)
  await till.sync(false)
  // Syncs before queueing the command again, so that the till decides on the basis of what the
  // server has by now, and once more to send it. It returns the types of the commands that are
  // still refused, so an empty list means that nothing is left over.
  const sendAgain = async ({ id }: ClientCommand) => {
    await till.sync(false)
    await till.requeue(id)
    await till.sync(false)
    return till.screen.envelope?.rejected?.map(({ command: { type } }) => type)
  }
  return { ...till, sendAgain }
}

/** Guests have a printed bill, whose prices must stay valid. */
const billed = (total: number, revision = 1) => command('ticket.bill', { ticketId: 't1', revision, total })

/**
 * Switches coffee on or off. Tests apply it to the server's state only, which makes orders with
 * coffee fail there while the till still offers it.
 */
const offered = (active: boolean) => command('entity.upsert', { id: 'coffee', active }, { entity: 'items' })

test('a refused order and its slip leave the list once the sale of their ticket is accepted', async () => {
  const order = command('ticket.save', { id: 't1', lines: [{ itemId: 'coffee', quantity: 1 }] })
  const slip = command('kitchen.send', { ticketId: 't1', stationId: 'kitchen' })
  const sale = coffee('s1', { ticketId: 't1' })
  const server = createServer(applyCommand(shop(), offered(false)))
  const till = await openRefusedTill(server, shop(), [order, slip, sale])
  // Only the sale is sent again. Its acceptance closes ticket t1, so the refused order and slip
  // have no purpose any more and must leave the list without being sent.
  expect(await till.sendAgain(sale)).toEqual([])
  expect([server.shop.state.sales.length, server.shop.state.tickets]).toEqual([1, []])
})

test.each([
  ['one dish', ['tea']],
  ['several dishes', ['tea', 'more-tea']],
])('a sale closes its ticket, also with dishes that the server refused to add to it: %s', async (_name, off) => {
  // Each extra dish is a tea with an id of its own, so the second case has two lines of the same
  // item. With one extra dish the total is 25,000 + 15,000 = 40,000, and with two it is 55,000.
  const lines = ['coffee', ...off].map((id) => ({ id, itemId: id === 'coffee' ? id : 'tea', quantity: 1 }))
  const table = applyCommand(shop(), command('ticket.save', { id: 't1', lines: lines.slice(0, 1) }))
  const round = command('ticket.lines.add', { id: 't1', lines: lines.slice(1) })
  // The version is worked out by applying the round locally, as the till did when it took payment.
  // The server refuses the round and so never reaches this version, and the sale has to be
  // accepted all the same.
  const { version: expectedVersion } = applyCommand(table, round).tickets[0] ?? {}
  const total = 25_000 + 15_000 * off.length
  const payments = [{ methodId: 'cash', amount: total }]
  const sale = coffee('s1', { ticketId: 't1', expectedVersion, lines, payments })
  const server = createServer(
    applyCommand(table, command('entity.upsert', { id: 'tea', active: false }, { entity: 'items' })),
  )
  const till = await openRefusedTill(server, table, [round, sale])
  // No command is sent again by hand here. The assertion polls, because the till clears the list
  // in syncs that it starts by itself.
  await expect.poll(() => till.screen.envelope).toMatchObject({ outbox: [], rejected: [] })
  expect([server.shop.state.sales[0]?.total, server.shop.state.tickets]).toEqual([total, []])
})

test('a sale of a ticket that was merged into another one takes its dishes from there', async () => {
  const dish = (id: string, itemId: string) => ({ id, itemId, quantity: 1 })
  const lines = [dish('a', 'coffee'), dish('b', 'tea')]
  const opened = command('ticket.save', { id: 't1', lines: lines.slice(0, 1) })
  const other = command('ticket.save', { id: 't2', lines: [dish('c', 'cola')] })
  const table = [opened, other].reduce(applyCommand, shop({ items: [...shop().items, item('cola', 9_000)] }))
  const round = command('ticket.lines.add', { id: 't1', lines: lines.slice(1) })
  const { version: expectedVersion } = applyCommand(table, round).tickets[0] ?? {}
  const payments = [{ methodId: 'cash', amount: 40_000 }]
  const sale = coffee('s1', { ticketId: 't1', expectedVersion, lines, payments })
  // At the server, t1 has been merged into t2, which now holds the coffee and the cola. The tea of
  // the offline round never got there, as its ticket no longer exists.
  const server = createServer(applyCommand(table, command('ticket.merge', { ids: ['t1', 't2'], targetId: 't2' })))
  const till = await openRefusedTill(server, table, [round, sale])
  expect(await till.sendAgain(sale)).toEqual([])
  // The sale pays for coffee and tea, 40,000 in all, and names t1. Its coffee has to come off t2,
  // while the cola of the other guests stays.
  expect(server.shop.state.tickets.map(({ lines: left }) => left.map(({ itemId }) => itemId))).toEqual([['cola']])
})

test.each(['ticket.save', 'ticket.lines.add'])(
  'a refused first order joins the ticket of a later one, without its deleted customer (%s)',
  async (type) => {
    const lines = [{ id: 'a', itemId: 'coffee', quantity: 1 }]
    const order = command(type, { id: 't1', name: 'Table 4', customerId: 'budi', lines })
    const round = command('ticket.lines.add', { id: 't1', lines: [{ id: 'b', itemId: 'tea', quantity: 1 }] })
    const server = createServer(shop())
    // Only the till knows the customer, so the first order is refused, and the round that follows
    // it opens t1 at the server. Sending the order again must join that ticket, add its name and
    // put line a next to line b, instead of failing on the customer or on a ticket that already
    // exists.
    const till = await openRefusedTill(server, shop({ customers: [{ id: 'budi', name: 'Budi' }] }), [order, round])
    expect(await till.sendAgain(order)).toEqual([])
    expect(server.shop.state.tickets).toMatchObject([{ name: 'Table 4', lines: [{ id: 'a' }, { id: 'b' }] }])
  },
)

test('an order with an inactive item is sent without it, and only that item stays refused', async () => {
  const lines = ['coffee', 'tea'].map((itemId) => ({ id: itemId, itemId, quantity: 1 }))
  const order = command('ticket.lines.add', { id: 't1', name: 'Table 4', lines })
  const server = createServer(applyCommand(shop(), offered(false)))
  const till = await openRefusedTill(server, shop(), [order])
  expect(await till.sendAgain(order)).toEqual(['ticket.lines.add'])
  expect(server.shop.state.tickets).toMatchObject([{ name: 'Table 4', lines: [{ itemId: 'tea' }] }])
  const [refused] = till.screen.envelope?.rejected ?? []
  // The order is divided: tea was accepted, and the row that stays holds coffee alone. Keeping the
  // whole order there would add the tea a second time once coffee is offered again.
  expect(refused).toMatchObject({ code: 'ITEM_INACTIVE', command: { data: { lines: [{ itemId: 'coffee' }] } } })
  server.shop.state = applyCommand(server.shop.state, offered(true))
  expect(await till.sendAgain(refused?.command as ClientCommand)).toEqual([])
  expect(server.shop.state.tickets[0]?.lines.map(({ itemId }) => itemId)).toEqual(['tea', 'coffee'])
})

test.each([
  ['in its first order', false],
  ['in a later order', true],
])('a dish that was refused as inactive opens a new ticket for its table after payment: %s', async (_name, isRound) => {
  const [coke, ...lines] = ['cola', 'coffee', 'tea'].map((itemId) => ({ id: itemId, itemId, quantity: 1 }))
  const guests = { name: 'Table 4', diningOption: 'dine_in' }
  const start = shop({ items: [...shop().items, item('cola', 9_000)] })
  // In the second case the table and its name are already at the server, and the order has only an
  // id and lines. In the first case the order itself brings the name. Either way the dish must
  // later open a ticket with the details of the guests.
  const table = isRound ? applyCommand(start, command('ticket.save', { id: 't1', ...guests, lines: [coke] })) : start
  const server = createServer(applyCommand(table, offered(false)))
  const order = command('ticket.lines.add', { id: 't1', ...(!isRound && guests), lines })
  const till = await openRefusedTill(server, table, [order])
  await till.sendAgain(order)
  const { lines: served } = server.shop.state.tickets[0] ?? {}
  const sale = coffee('s1', { ticketId: 't1', lines: served, payments: [{ methodId: 'cash', amount: 50_000 }] })
  // Payment and the return of coffee are applied to the server directly, so the till learns of
  // both only in its next sync. By then t1 is closed and can't take the dish.
  server.shop.state = [sale, offered(true)].reduce(applyCommand, server.shop.state)
  const [refused] = till.screen.envelope?.rejected ?? []
  // Sending the same command twice must not order the dish twice: one ticket with one coffee is
  // expected after both turns.
  for (let turn = 0; turn < 2; turn++) await till.sendAgain(refused?.command as ClientCommand)
  expect(server.shop.state.tickets).toMatchObject([{ ...guests, lines: [{ itemId: 'coffee' }] }])
})

test('stations get the rest of an order without its inactive dish, and removals from a merged ticket', async () => {
  const dish = (itemId: string, quantity = 1) => ({ id: itemId, itemId, quantity })
  const items = [...shop().items, item('cola', 9_000)]
  const start = applyCommand(shop({ items }), command('plugins.enable', { id: 'production' }))
  const table = applyCommand(start, command('ticket.save', { id: 't1', lines: [dish('cola', 2)] }))
  // Turns the kitchen orders into short texts such as '2 cola', one for each slip, so that
  // quantities below zero are easy to compare too.
  const told = ({ shop: { state } }: ReturnType<typeof createServer>) =>
    state.kitchenOrders.map(({ lines }) => lines.map(({ itemId, quantity }) => `${quantity} ${itemId}`).join())
  const send = (data: object = {}) => command('production.send', { ticketId: 't1', ...data })

  const server = createServer(applyCommand(table, offered(false)))
  const round = command('ticket.lines.add', { id: 't1', lines: [dish('coffee'), dish('tea')] })
  const till = await openRefusedTill(server, table, [round, send()])
  await till.sync(false)
  await expect.poll(() => till.screen.envelope).toMatchObject({ outbox: [], rejected: [{ code: 'ITEM_INACTIVE' }] })
  // The refused coffee isn't on any slip. The tea gets its own slip, because the round was sent
  // without waiting for the inactive dish.
  expect(told(server)).toEqual(['2 cola', '1 tea'])

  const sent = applyCommand(table, send())
  const other = command('ticket.save', { id: 't2', lines: [dish('tea')] })
  const joined = createServer(
    [other, command('ticket.merge', { ids: ['t1', 't2'], targetId: 't2' })].reduce(applyCommand, sent),
  )
  // The till lowers cola from 2 to 1 on t1, which the server has meanwhile merged into t2. The
  // station must be told '-1 cola', the difference, and hears nothing of the tea that was on t2
  // before.
  const off = { id: 't1', lines: [dish('cola')], expectedRevision: 1, voidReason: { reason: 'Cold' } }
  const late = await openRefusedTill(joined, sent, [command('ticket.save', off), send({ mode: 'changes' })])
  await expect.poll(() => late.screen.envelope).toMatchObject({ outbox: [], rejected: [] })
  expect(told(joined)).toEqual(['2 cola', '-1 cola'])
})

test('a dish removed offline but paid at another till stays listed until it is refunded', async () => {
  const lines = ['coffee', 'tea'].map((itemId) => ({ id: itemId, itemId, quantity: 1 }))
  const table = applyCommand(shop(), command('ticket.save', { id: 't1', name: 'Table 4', lines }))
  const claim = command('ticket.claim', { id: 't1' }, { actor: 'ana', deviceId: 'till-2' })
  // At the server the ticket is claimed by another device, while the till knows nothing of the
  // claim and merges its new order into t1. After the join is sent again, a single ticket is left.
  const server = createServer(applyCommand(table, claim))
  const moved = command('ticket.lines.add', { id: 't2', lines: [{ id: 'more', itemId: 'tea', quantity: 1 }] })
  const join = command('ticket.merge', { ids: ['t1', 't2'], targetId: 't1' })
  const till = await openRefusedTill(server, table, [moved, join])
  expect(await till.sendAgain(join)).toEqual([])
  expect(server.shop.state.tickets).toHaveLength(1)

  const paid = createServer(
    applyCommand(table, coffee('s1', { ticketId: 't1', lines, payments: [{ methodId: 'cash', amount: 40_000 }] })),
  )
  const late = await openRefusedTill(paid, table, [
    command('ticket.save', { id: 't1', name: 'Table 4', lines: lines.slice(0, 1), expectedRevision: 1 }),
  ])
  // The guests have paid 40,000 for both dishes at another till, so the tea can't be taken off a
  // closed ticket. The row stays as a reminder that money is owed, with the name of the table for
  // staff to recognise it.
  expect(late.screen.envelope).toMatchObject({ outbox: [], rejected: [{ code: 'TICKET_CLOSED', table: 'Table 4' }] })
  const back = { saleId: 's1', lines: [{ lineId: 2, quantity: 1 }], payments: [{ methodId: 'cash', amount: 15_000 }] }
  paid.shop.state = applyCommand(paid.shop.state, command('sale.refund', { ...back, reason: 'Not served' }))
  await late.sync(false)
  expect(late.screen.envelope?.rejected).toEqual([])
})

test.each([
  ['with other dishes', ['coffee', 'tea'], 2, [['cola'], ['coffee']]],
  ['alone', ['tea'], 2, [['cola', 'coffee']]],
  ['one on each bill', ['tea'], 1, [['cola']]],
])(
  'dishes removed offline are also removed from a bill that was split off meanwhile: %s',
  async (_name, lineIds, kept, left) => {
    const items = [...shop().items, item('cola', 9_000)]
    const lines = ['cola', 'coffee', 'tea'].map((itemId) => ({ id: itemId, itemId, quantity: 1 }))
    const table = applyCommand(shop({ items }), command('ticket.save', { id: 't1', lines }))
    const server = createServer(applyCommand(table, command('ticket.split', { id: 't1', newId: 't2', lineIds })))
    const voidReason = { reason: 'Cold' }
    // The till keeps the first lines of its list and removes the rest. With two kept, only tea
    // goes: from t2, which keeps coffee in the first case and disappears in the second. With one
    // kept, coffee goes from t1 and tea from t2, so that cola alone is left.
    const off = command('ticket.save', { id: 't1', lines: lines.slice(0, kept), expectedRevision: 1, voidReason })
    const till = await openRefusedTill(server, table, [off])
    expect(await till.sendAgain(off)).toEqual([])
    expect(server.shop.state.tickets.map((ticket) => ticket.lines.map(({ itemId }) => itemId))).toEqual(left)
  },
)

test('two tills that each remove one of two equal dishes remove both, though the bill was split', async () => {
  const dish = (id: string, itemId: string, quantity = 1) => ({ id, itemId, quantity })
  const save = (quantity: number) =>
    command('ticket.save', { id: 't1', lines: [dish('a', 'coffee', quantity), dish('b', 'tea')] })
  const table = applyCommand(shop(), save(2))
  const split = command('ticket.split', { id: 't1', newId: 't2', lineIds: ['a'] })
  // The server has the other till's removal, 2 - 1 = 1 coffee, and that one was moved to t2. Both
  // tills saved a quantity of 1, so the till's command must count as one coffee less, not as the
  // quantity to set. 1 - 1 = 0 then removes t2 altogether.
  const server = createServer([save(1), split].reduce(applyCommand, table))
  const till = await openRefusedTill(server, table, [save(1)])
  await expect.poll(() => till.screen.envelope).toMatchObject({ outbox: [], rejected: [] })
  expect(server.shop.state.tickets.map(({ lines }) => lines.map(({ itemId }) => itemId))).toEqual([['tea']])
})

test('dishes removed offline stay removed if their order becomes a new ticket', async () => {
  const dish = (id: string, itemId: string, quantity = 1) => ({ id, itemId, quantity })
  const add = (...lines: object[]) => command('ticket.lines.add', { id: 't1', lines })
  const save = (...lines: object[]) => command('ticket.save', { id: 't1', name: 'Table 4', lines })
  const tea = dish('a', 'tea')
  const table = applyCommand(shop(), save(tea))
  const payments = [{ methodId: 'cash', amount: 15_000 }]
  const server = createServer(applyCommand(table, coffee('s1', { ticketId: 't1', lines: [tea], payments })))
  // Read in order: b is added, b is removed again, two of c are added, and one of them is removed.
  // The server has closed the ticket because its tea was paid. The new ticket must hold the net
  // result, one c, and neither the paid tea nor b.
  const rounds = [add(dish('b', 'coffee')), save(tea), add(dish('c', 'coffee', 2)), save(tea, dish('c', 'coffee'))]
  const till = await openRefusedTill(server, table, rounds)
  await expect.poll(() => till.screen.envelope).toMatchObject({ outbox: [], rejected: [] })
  expect(server.shop.state.tickets.map(({ lines }) => lines)).toMatchObject([[{ id: 'c', quantity: 1 }]])
})

test('a dish removed after an offline merge is removed from the ticket that still has it', async () => {
  const dish = (id: string, itemId: string) => ({ id, itemId, quantity: 1 })
  const open = (id: string, ...lines: object[]) => command('ticket.save', { id, lines })
  const table = [open('t1', dish('a', 'coffee')), open('t2', dish('b', 'tea'), dish('c', 'coffee'))].reduce(
    applyCommand,
    shop(),
  )
  const join = command('ticket.merge', { ids: ['t1', 't2'], targetId: 't1' })
  // The till merged t2 into t1 and then removed the tea, leaving two coffees. The list is taken
  // from the merged ticket, so it has whatever line ids the merge gave.
  const lines = applyCommand(table, join).tickets[0]?.lines.filter(({ itemId }) => itemId !== 'tea')
  const off = command('ticket.save', { id: 't1', lines, expectedRevision: 2 })
  // The server has deleted t1, so the merge can't be repeated there and t2 still has its tea and
  // coffee. The removal names t1 but must reach t2, where coffee alone should remain.
  const server = createServer(
    applyCommand(table, command('ticket.delete', { id: 't1', voidReason: { reason: 'Left' } })),
  )
  const till = await openRefusedTill(server, table, [join, off])
  expect(await till.sendAgain(off)).toEqual([])
  expect(server.shop.state.tickets.map((ticket) => ticket.lines.map(({ itemId }) => itemId))).toEqual([['coffee']])
})

test('a removal from a split bill waits until the server has the split', async () => {
  const lines = [{ id: 'a', itemId: 'coffee', quantity: 3 }]
  const table = applyCommand(shop(), command('ticket.save', { id: 't1', lines }))
  // The printed bill for 3 x 25,000 = 75,000 makes the server refuse the split, and the removal
  // from t2 fails with it because there is no t2 yet.
  const server = createServer(applyCommand(table, billed(75_000)))
  const half = { id: 't1', newId: 't2', lines: [{ lineId: 'a', quantity: 2 }], expectedRevision: 1 }
  const split = command('ticket.split', half)
  const off = command('ticket.save', {
    id: 't2',
    lines: [{ id: 't2:a', itemId: 'coffee', quantity: 1 }],
    expectedRevision: 1,
  })
  const till = await openRefusedTill(server, table, [split, off])
  server.shop.state = applyCommand(server.shop.state, command('ticket.unbill', { ticketId: 't1' }))
  // The split goes first, since the removal needs the ticket that it creates. The split moves 2
  // coffees to t2 as line 't2:a', and the removal lowers them to 1. Applied to t1 in the meantime,
  // it would have taken away the wrong dish.
  for (const refused of [split, off]) await till.sendAgain(refused)
  expect(server.shop.state.tickets[1]?.lines).toMatchObject([{ quantity: 1 }])
})

test('a dish removed from a split bill is removed from the one that another till split off', async () => {
  const [tea, cake] = ['tea', 'coffee'].map((itemId) => ({ id: itemId, itemId, quantity: 3 }))
  const table = applyCommand(shop(), command('ticket.save', { id: 't1', lines: [tea, cake] }))
  const half = { id: 't1', lines: [{ lineId: 'tea', quantity: 2 }], expectedRevision: 1 }
  const theirs = command('ticket.split', { ...half, newId: 't9' })
  const rest = command('ticket.save', { id: 't1', lines: [cake], expectedRevision: 2 })
  // At the server, another till has split 2 teas off to t9 and then removed the third from t1.
  // This till made the same split under the name t2 and removed one tea from it. Its t2 never
  // comes to exist there, so the removal must go to t9, where 2 - 1 = 1 is left.
  const server = createServer([theirs, rest].reduce(applyCommand, table))
  const mine = command('ticket.split', { ...half, newId: 't2' })
  const lines = [{ id: 't2:tea', itemId: 'tea', quantity: 1 }]
  const till = await openRefusedTill(server, table, [
    mine,
    command('ticket.save', { id: 't2', lines, expectedRevision: 1 }),
  ])
  for (let turn = 0; turn < 3; turn++) await till.sync(false)
  expect(till.screen.envelope).toMatchObject({ outbox: [], rejected: [] })
  expect(server.shop.state.tickets[1]?.lines).toMatchObject([{ itemId: 'tea', quantity: 1 }])
})

test('a refused order isn’t resent while the sale of its ticket is still queued', async () => {
  const round = command('ticket.lines.add', { id: 't1', lines: [{ id: 'more', itemId: 'coffee', quantity: 1 }] })
  const sale = coffee('s1', { ticketId: 't1' })
  const refused = { id: round.id, code: 'ITEM_INACTIVE', message: '', status: 409, at: round.at, command: round }
  // The row names the queued sale in paidBy. As long as that sale waits, sending the round as well
  // could order dishes again that are being paid, so requeue must leave both lists as they are.
  const rejected = [{ ...refused, paidBy: sale.id }] as RejectedRow[]
  const till = await openWindow(createMemoryStorage(workspace({ outbox: [sale], rejected })))
  await till.requeue(round.id)
  expect(till.screen.envelope).toMatchObject({ outbox: [sale], rejected })
})

test('a refused order whose sale waits for another till’s money doesn’t cause endless syncs', async () => {
  const round = command('ticket.lines.add', { id: 't1', lines: [{ id: 'more', itemId: 'coffee', quantity: 1 }] })
  const refused = { id: round.id, code: 'TICKET_ADD_CONFLICT', message: '', status: 409, at: round.at, command: round }
  const sale = coffee('s1', { ticketId: 't1' })
  const cmd = command('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 5_000 }, { deviceId: 'floor' })
  // A payment of 5,000 from another device is known to the till only through the relay. The sale
  // on the same ticket has to wait for it, and so does the refused order that the sale pays for.
  const relay = { peers: [{ lseq: 1, id: cmd.id, from: 'floor', at: cmd.at, cmd, sig: '' }] }
  const rejected = [{ ...refused, paidBy: sale.id }] as RejectedRow[]
  const till = await openWindow(
    createMemoryStorage(workspace({ outbox: [sale], rejected, relay } as Partial<Envelope>)),
    {
      '/api/bootstrap': () => ({ state: shop(), shop: 'ours', etag: 'ours.1' }),
    },
  )
  await till.sync(false)
  await till.sync(false)
  expect(till.status().running).toBe(false)
  // Two requested syncs make two downloads. If the waiting sale or order made each sync ask for
  // another one, the count would keep growing.
  expect(till.asked.filter(({ path }) => path === '/api/bootstrap')).toHaveLength(2)
})

test('a resent first order only adds its dishes, and keeps later changes of the ticket', async () => {
  const [dish, tea] = ['coffee', 'tea'].map((itemId) => ({ id: itemId, itemId, quantity: 1 }))
  const order = command('ticket.save', { id: 't1', name: 'Table 4', customerId: 'budi', lines: [dish] })
  const round = command('ticket.lines.add', { id: 't1', lines: [tea] })
  const server = createServer(shop())
  const till = await openRefusedTill(server, shop({ customers: [{ id: 'budi', name: 'Budi' }] }), [order, round])
  const told = { name: 'Table 9', discount: { type: 'fixed', value: 1_000, name: 'Late' } }
  // After the round had opened the ticket, another name and a discount were saved at the server.
  // These are newer than what the refused order says.
  const moved = command('ticket.save', { id: 't1', ...told, lines: [tea], expectedRevision: 1 })
  server.shop.state = applyCommand(server.shop.state, moved)
  expect(await till.sendAgain(order)).toEqual([])
  // The order's name, Table 4, must not come back. Only its coffee is added, behind the tea that
  // is already there.
  expect(server.shop.state.tickets).toMatchObject([{ ...told, lines: [tea, dish] }])
})

test.each(['with the round', 'once it was refused'])(
  'a refused order that its guests have paid opens no new ticket (sale sent %s)',
  async (paid) => {
    const lines = ['one', 'more'].map((id) => ({ id, itemId: 'coffee', quantity: 1 }))
    const table = applyCommand(shop(), command('ticket.save', { id: 't1', lines: lines.slice(0, 1) }))
    const round = command('ticket.lines.add', { id: 't1', lines: lines.slice(1) })
    // Another till has ordered the same dish.
    const same = command('ticket.lines.add', { id: 't1', lines: [{ ...lines[0], id: 'same' }] }, { deviceId: 'till-2' })
    // The server's ticket holds the lines one and same, and the round with the line more is
    // refused because coffee is off. The sale pays for one and more, two coffees for 50,000. As
    // nobody can tell the same and more apart, the two on the ticket are used up and it closes.
    const server = createServer([same, offered(false)].reduce(applyCommand, table))
    const { version: expectedVersion } = applyCommand(table, round).tickets[0] ?? {}
    const payments = [{ methodId: 'cash', amount: 50_000 }]
    const sale = coffee('s1', { ticketId: 't1', expectedVersion, lines, payments })
    const atOnce = paid === 'with the round'
    const till = await openRefusedTill(server, table, atOnce ? [round, sale] : [round])
    // In the second case the sale is made after the round was refused, so the till already has the
    // row when the payment comes in. In the first case both are pushed together.
    if (!atOnce) await till.enqueue(sale)
    await till.sync(false)
    expect(server.shop.state.tickets).toEqual([])
    // The round's dish is paid, so sending it again has nothing to add. It must leave the list
    // without opening a ticket for guests who have gone.
    expect(await till.sendAgain(round)).toEqual([])
    expect(server.shop.state.tickets).toEqual([])
  },
)

test('resending a refused order leaves out paid dishes, and orders those on another bill', async () => {
  const [one, more] = ['one', 'more'].map((id) => ({ id, itemId: 'coffee', quantity: 1 }))
  const table = applyCommand(shop(), command('ticket.save', { id: 't1', lines: [one] }))
  const round = command('ticket.lines.add', { id: 't1', lines: [{ ...more, quantity: 2 }] })
  const lines = [{ lineId: 'more', quantity: 1 }]
  const split = command('ticket.split', { id: 't1', newId: 't2', lines, expectedRevision: 2 })
  // The till added two coffees to the first, then split one off to t2. The sale on t1 therefore
  // pays for two: the first one and one of the round, 50,000 in all.
  const { version: expectedVersion } = [round, split].reduce(applyCommand, table).tickets[0] ?? {}
  const payments = [{ methodId: 'cash', amount: 50_000 }]
  const sale = coffee('s1', { ticketId: 't1', expectedVersion, lines: [one, more], payments })
  const other = command('ticket.save', { id: 'o', lines: [{ itemId: 'coffee', quantity: 3 }] })
  const join = command('ticket.merge', { ids: ['o', 't1'], targetId: 'o' })
  const server = createServer([other, join].reduce(applyCommand, table))
  const till = await openRefusedTill(server, table, [round, split, sale])
  for (let turn = 0; turn < 3; turn++) await till.sync(false)
  expect(till.screen.envelope).toMatchObject({ outbox: [], rejected: [] })
  // The server had merged t1 into o, which made 3 + 1 coffees there. The sale takes off the first
  // and one of the round, and the one that was split off is still unpaid, so it gets a bill of its
  // own. The 3 of the other guests are untouched.
  expect(server.shop.state.tickets.map((ticket) => ticket.lines.map(({ quantity }) => quantity))).toEqual([[3], [1]])
})

test('a sale that was resent before its order can be resent after it, and keeps its ticket’s share', async () => {
  const order = command('ticket.save', { id: 't1', lines: [{ itemId: 'coffee', quantity: 1 }] })
  const share = command('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 5_000 })
  const payments = [{ methodId: 'cash', amount: 20_000 }]
  const rest = coffee('s1', { ticketId: 't1', expectedPaid: 5_000, payments })
  const server = createServer(applyCommand(shop(), offered(false)))
  const till = await openRefusedTill(server, shop(), [order, share, rest])
  // The sale can't go through yet: the share of 5,000 that it expects was refused along with the
  // order. All three stay listed, and this early attempt must not separate the sale from its
  // ticket.
  expect(await till.sendAgain(rest)).toHaveLength(3)
  server.shop.state = applyCommand(server.shop.state, offered(true))
  for (const refused of [order, share, rest]) await till.sendAgain(refused)
  // Once coffee is back, the commands are sent in the order in which they were made. The two
  // payments are the share of 5,000 and the rest of 20,000, which add up to the price of 25,000.
  expect(server.shop.state.sales[0]?.payments).toHaveLength(2)
})

test('a sale of a split bill takes its dishes off the ticket, though the split was refused', async () => {
  const lines = ['coffee', 'tea'].map((itemId) => ({ id: itemId, itemId, quantity: 1 }))
  const table = applyCommand(shop(), command('ticket.save', { id: 't1', lines }))
  const more = command('ticket.lines.add', { id: 't1', lines: [{ id: 'more', itemId: 'tea', quantity: 1 }] })
  // Another tea was added and the bill printed, 25,000 + 2 x 15,000 = 55,000. The split expects
  // revision 1 and is refused, so t2 doesn't exist at the server and the sale has to take its
  // coffee from t1.
  const server = createServer([more, billed(55_000, 2)].reduce(applyCommand, table))
  const split = command('ticket.split', { id: 't1', newId: 't2', lineIds: ['coffee'], expectedRevision: 1 })
  const { version: expectedVersion } = applyCommand(table, split).tickets[1] ?? {}
  const sale = coffee('s1', { ticketId: 't2', expectedVersion, lines: lines.slice(0, 1) })
  const till = await openRefusedTill(server, table, [split, sale])
  expect(await till.sendAgain(sale)).toEqual([])
  expect(server.shop.state.tickets.map((ticket) => ticket.lines.map(({ id }) => id))).toEqual([['tea', 'more']])
})

test('a sale of a split bill takes its dishes off the bills that another till split off', async () => {
  const tea = { id: 'tea', itemId: 'tea', quantity: 3 }
  const table = applyCommand(shop(), command('ticket.save', { id: 't1', lines: [tea] }))
  const apart = (newId: string, quantity: number, id = 't1', lineId = 'tea') =>
    command('ticket.split', { id, newId, lines: [{ lineId, quantity }], expectedRevision: 1 })
  const rest = coffee('s0', { ticketId: 't1', lines: [{ ...tea, quantity: 1 }] })
  const round = { id: 't8', lines: [{ id: 'more', itemId: 'coffee', quantity: 1 }] }
  const since = command('ticket.lines.add', round, { at: '2099-01-01T00:00:00.000Z' })
  // Three teas end up on three bills at the server: 2 go to t8, 1 of those goes on to t9, and the
  // one left on t1 is paid. Then a coffee is added to t8.
  const server = createServer([apart('t8', 2), apart('t9', 1, 't8', 't8:tea'), rest, since].reduce(applyCommand, table))
  const split = apart('t2', 2)
  const { lines, version: expectedVersion } = applyCommand(table, split).tickets[1] ?? {}
  const payments = [{ methodId: 'cash', amount: 30_000 }]
  // The till itself had split 2 teas off to t2 and sold them for 30,000. The sale must collect one
  // from t8 and one from t9. The coffee that was added later isn't part of it and stays on t8.
  const sale = coffee('s1', { ticketId: 't2', expectedVersion, lines, payments })
  const till = await openRefusedTill(server, table, [split, sale])
  for (const refused of [split, sale]) await till.sendAgain(refused)
  expect(till.screen.envelope).toMatchObject({ outbox: [], rejected: [] })
  expect(server.shop.state.tickets.map((ticket) => ticket.lines.map(({ id }) => id))).toEqual([['more']])
})

test('a sale and a void in a shift that was closed elsewhere count in the next shift once resent', async () => {
  const settings = { ...shop().settings, requireShift: true }
  const early = applyCommand(shop({ shifts: [openShift('early')], settings }), coffee('s1', { shiftId: 'early' }))
  const { shop: server, routes } = createServer(
    applyCommand(early, command('shift.close', { id: 'early', actualCash: 0 })),
  )
  const till = await openWindow(createMemoryStorage(workspace({ state: early })), routes(buildCatalogSnapshot(early)))
  const lines = [{ lineId: 1, quantity: 1 }]
  const why = { reason: 'Entry error', reasonId: 'void-entry-error' }
  // The void names no shift, while the sale below names the closed one. Both have to end up in the
  // shift that is open when they are sent again, since the server requires one. The earlier sale
  // s1 stays in the shift in which it was made.
  await till.enqueue(command('sale.refund', { id: 'r1', saleId: 's1', void: true, lines, ...why }))
  await till.enqueue(coffee('s2', { shiftId: 'early' }))
  await till.enqueue(command('drawer.open', { origin: 'sale', refId: 's2' }))
  await till.sync(false)
  const refused = till.screen.envelope?.rejected ?? []
  // Three commands were queued, but only two are listed. The drawer opening for s2 has no row of
  // its own and depends on its sale to be sent again.
  expect(refused.map(({ code }) => code)).toEqual(['VOID_SHIFT_CLOSED', 'SHIFT_CLOSED'])

  await till.enqueue(command('shift.open', { id: 'late' }))
  for (const { id } of refused) await till.requeue(id)
  await till.sync(false)
  expect(server.state.sales.map(({ id, shiftId }) => [id, shiftId])).toEqual([
    ['s1', 'early'],
    ['r1', 'late'],
    ['s2', 'late'],
  ])
  // The drawer opening was sent again with its sale.
  expect(server.state.drawerOpenings).toMatchObject([{ refId: 's2', shiftId: 'late' }])
})

test('sales and refunds made after their shift was closed move to the next one by themselves', async () => {
  const table = command('ticket.save', { id: 't1', lines: [{ itemId: 'coffee', quantity: 1 }] })
  const settings = { ...shop().settings, requireShift: true }
  const early = applyCommand(shop({ shifts: [openShift('early')], settings }), table)
  const { shop: server, routes } = createServer(
    applyCommand(early, command('shift.close', { id: 'early', actualCash: 0 })),
  )
  const till = await openWindow(createMemoryStorage(workspace({ state: early })), routes(buildCatalogSnapshot(early)))
  await till.enqueue({ ...coffee('s1', { shiftId: 'early' }), at: '2026-12-31T23:00:00.000Z' })
  const back = { id: 'r1', saleId: 's1', lines: [{ lineId: 1, quantity: 1 }], reason: 'Cold', shiftId: 'early' }
  await till.enqueue(command('sale.refund', back, { at: '2026-12-31T23:01:00.000Z' }))
  const share = { id: 'p1', ticketId: 't1', methodId: 'edc-bca', amount: 5_000, shiftId: 'early' }
  await till.enqueue(command('ticket.pay', share, { at: '2026-12-31T23:02:00.000Z' }))
  const inCash = { id: 'b1', paymentId: 'p1', methodId: 'cash', reason: 'Left early', shiftId: 'early' }
  await till.enqueue(command('ticket.refundPayment', inCash, { at: '2026-12-31T23:03:00.000Z' }))
  await till.sync(false)
  // Only the sale and the share fail because of the shift. The refund fails since its sale is
  // missing at the server, and the exchange of the payment since the share is missing. They can
  // succeed only after the command they refer to.
  const codes = ['SHIFT_CLOSED', 'UNKNOWN_SALE', 'SHIFT_CLOSED', 'UNKNOWN_PAYMENT']
  expect(till.screen.envelope?.rejected?.map(({ code }) => code)).toEqual(codes)
  await till.enqueue(command('shift.open', { id: 'late' }))
  // Nothing is queued again by hand. Opening a shift and two further syncs are enough for the sale
  // and share, and for the two commands that build on them, to be counted in the new shift.
  await till.sync(false)
  await till.sync(false)
  expect(server.state.sales).toMatchObject([
    { id: 's1', shiftId: 'late' },
    { id: 'r1', shiftId: 'late' },
  ])
  expect(server.state.ticketPayments).toMatchObject([
    { id: 'p1', shiftId: 'late' },
    { id: 'b1', shiftId: 'late' },
  ])
})

test('a refund that another till had made too still counts as cash paid out of this drawer', async () => {
  const shifts = [openShift('mine'), { ...openShift('theirs'), deviceId: 'till-2' }]
  const sold = applyCommand(shop({ shifts }), coffee('s1', { shiftId: 'mine' }))
  const back = (id: string, shiftId: string) =>
    command('sale.refund', { id, saleId: 's1', lines: [{ lineId: 1, quantity: 1 }], reason: 'Cold', shiftId })
  const { routes } = createServer(applyCommand(sold, back('r1', 'theirs')))
  const till = await openWindow(createMemoryStorage(workspace({ state: sold })), routes(buildCatalogSnapshot(sold)))
  const again = back('r2', 'mine')
  await till.enqueue(again)
  // One coffee was sold and the other till has already refunded it, so the server refuses this
  // refund each time. The second turn checks that queueing it again changes nothing: it counts
  // once, with 25,000 taken out of the drawer of its own shift, and not twice.
  for (const _ of [1, 2]) {
    await till.sync(false)
    const { rejected, state } = till.screen.envelope as Envelope
    expect(rejected).toMatchObject([{ code: 'REFUND_EXCEEDS_SOLD' }])
    expect(pendingRefunds(rejected, { shiftId: 'mine' })).toEqual({ count: 1, amount: -25_000, cash: -25_000 })
    // The server calculates the same, although it never had the refund.
    expect(refundFacts(state, again)).toMatchObject({ cash: -25_000, shiftId: 'mine' })
    await till.requeue(again.id)
  }
})

test('orders taken offline for a ticket that was paid meanwhile open a new one, and reach the kitchen', async () => {
  const ext = { restaurant: { tableId: 'a', covers: 2 } }
  const tea = [{ itemId: 'tea', quantity: 1 }]
  const start = applyCommand(shop(), command('plugins.enable', { id: 'production' }))
  const opened = applyCommand(start, command('ticket.lines.add', { id: 't1', name: 'Table 4', ext, lines: tea }))
  // The till still has the open ticket with its tea, while the server has closed it. The two new
  // orders carry only an id and lines, so the table name and the ext data of the new ticket have
  // to come from what the till knew about t1.
  const paid = applyCommand(opened, command('ticket.delete', { id: 't1', voidReason: { reason: 'Left' } }))
  const { shop: server, routes } = createServer(paid)
  const till = await openWindow(createMemoryStorage(workspace({ state: opened })), routes(buildCatalogSnapshot(paid)))
  for (const quantity of [2, 3]) {
    await till.enqueue(
      command('ticket.lines.add', { id: 't1', storeId: 'main', lines: [{ itemId: 'coffee', quantity }] }),
    )
  }
  await till.enqueue(command('production.send', { ticketId: 't1' }))
  await till.enqueue(command('ticket.claim', { id: 't1', release: true }))
  // The printed mark refers to a kitchen order that the till made offline. Its id belongs to the
  // ticket as the till had it, and still the command must not stay in the refused list.
  const printed = { orderId: till.screen.envelope?.state.kitchenOrders[0]?.id, ok: true, transport: 'tcp' }
  await till.enqueue(command('production.printed', printed))
  await till.sync(false)
  await expect.poll(() => till.screen.envelope).toMatchObject({ outbox: [], rejected: [] })
  // One new ticket takes both orders, not one each. The tea isn't on it, and the kitchen gets 2 +
  // 3 = 5 coffees on one slip. The user is told once, although several commands were affected.
  expect(server.state.tickets).toMatchObject([{ name: 'Table 4', ext, lines: [{ quantity: 2 }, { quantity: 3 }] }])
  expect(till.screen.toasts).toEqual([expect.stringContaining('Table 4: paid at another till')])
  expect(server.state.kitchenOrders).toMatchObject([{ ticketName: 'Table 4', lines: [{ quantity: 5 }] }])
})

test('sending a ticket to the kitchen offline includes only the dishes that its till knew', async () => {
  const start = applyCommand(shop(), command('plugins.enable', { id: 'production' }))
  const order = (itemId: string) => command('ticket.lines.add', { id: 't1', lines: [{ itemId, quantity: 1 }] })
  const seen = applyCommand(start, order('coffee'))
  // The tea was added elsewhere and is missing from the till's state. The first slip must not
  // include it, as the person who sent it didn't see it. After the sync the till knows the tea,
  // and the second slip has just that dish because the coffee was already sent.
  const { shop: server, routes } = createServer(applyCommand(seen, order('tea')))
  const till = await openWindow(createMemoryStorage(workspace({ state: seen })), routes(buildCatalogSnapshot(seen)))
  await till.enqueue(command('production.send', { ticketId: 't1' }))
  await till.sync(false)
  const slips = () => server.state.kitchenOrders.map(({ lines }) => lines.map(({ itemId }) => itemId))
  expect(slips()).toEqual([['coffee']])
  await till.enqueue(command('production.send', { ticketId: 't1' }))
  await till.sync(false)
  expect(slips()).toEqual([['coffee'], ['tea']])
})

test('a refused price change doesn’t block sales and orders of other items', async () => {
  const settings = { ...shop().settings, orders: { enabled: true } } as State['settings']
  const state = shop({ customers: [{ id: 'budi', name: 'Budi' }], settings })
  // A server that refuses the price change and knows no catalogue but its own, shop:1. Anything
  // sent with the version that the till made up for the change is refused as well, whatever it
  // contains.
  const judged = ({ id, type, catalogVersion }: ClientCommand) => {
    if (type === 'entity.upsert') return [{ id, code: 'GRANT_REVOKED' }]
    return catalogVersion === 'shop:1' ? [] : [{ id, code: 'CATALOG_VERSION_UNKNOWN' }]
  }
  const till = await openWindow(createMemoryStorage(workspace({ state })), {
    '/api/commands': (body) => {
      const { commands } = body as { commands: ClientCommand[] }
      const accepted = commands.filter((sent) => !judged(sent).length).map(({ id }) => id)
      return { accepted, rejected: commands.flatMap(judged) }
    },
    '/api/bootstrap': () => ({ state, shop: 'ours', etag: 'ours.1', catalogVersion: 'shop:1' }),
  })
  const dearer = command('entity.upsert', { id: 'tea', price: 16_000 }, { entity: 'items' })
  await till.enqueue(dearer)
  const { catalogVersion = '' } = till.screen.envelope ?? {}
  const tea = { lines: [{ itemId: 'tea', quantity: 1 }], payments: [{ methodId: 'cash', amount: 16_000 }] }
  const lines = [{ itemId: 'coffee', quantity: 1 }]
  const order = {
    id: 'o1',
    kind: 'order',
    storeId: 'main',
    customerId: 'budi',
    dueAt: '2027-01-02T05:00:00.000Z',
    lines,
  }
  const made = [coffee('s1'), coffee('s2', tea), command('engagement.save', order)]
  // Each command gets the till's own version, which exists only because of the price change.
  // Coffee costs the same in both catalogues, so its sale and order can go out again with shop:1.
  // The tea was sold for 16,000, a price that the shop never approved, so that sale stays listed
  // beside the price change.
  const sold = made.map((sale) => ({ ...sale, catalogVersion }))
  for (const sale of sold) await till.enqueue(sale)
  await till.sync(false)
  await expect.poll(() => till.screen.envelope?.outbox).toEqual([])
  expect(till.screen.envelope?.rejected?.map(({ id }) => id)).toEqual([dearer.id, sold[1]?.id])
})

test('sales of other items keep the shop’s catalogue version after an offline price change', async () => {
  const shown = buildCatalogSnapshot(shop())
  const stored = workspace({ catalogVersion: 'shop:1', catalogSnapshots: { 'shop:1': shown } })
  const till = await openWindow(createMemoryStorage(stored))
  await till.enqueue(command('entity.upsert', { id: 'tea', price: 16_000 }, { entity: 'items' }))
  await till.enqueue(command('entity.upsert', item('new', 16_000), { entity: 'items' }))
  const { catalogVersion = '', catalogSnapshots = {} } = till.screen.envelope ?? {}
  const snapshot = catalogSnapshots[catalogVersion] ?? null
  const sale = (id: string, itemId: string) =>
    coffee(id, { lines: [{ itemId, quantity: 1 }], payments: [{ methodId: 'cash', amount: 16_000 }] })
  for (const sold of [coffee('s1'), sale('s2', 'tea'), sale('s3', 'new')])
    await till.enqueue({ ...sold, catalogVersion }, { snapshot })
  // Accepted by the hub with the shop's catalogue.
  await till.enqueue({ ...coffee('s4'), catalogVersion: 'shop:1' }, { snapshot, isPrepared: true })
  const { outbox, catalogSnapshots: kept = {} } = till.screen.envelope as Envelope
  const versions = outbox.slice(2).map((sold) => sold.catalogVersion)
  // The first two commands in the outbox are the changes themselves and are skipped. Coffee wasn't
  // touched, so s1 is moved back to shop:1. The dearer tea and the new item exist as sold only in
  // the till's version, so s2 and s3 keep it. The sale s4 came with shop:1 and isn't changed.
  expect(versions).toEqual(['shop:1', catalogVersion, catalogVersion, 'shop:1'])
  // Queued sales refer to the older catalogue, so its snapshot has to be kept even though the till
  // has moved on to a new one.
  expect(kept['shop:1']).toEqual(shown)
})

test.each([
  ['renamed', 'items', { id: 'coffee', name: 'Kopi' }],
  ['taxed differently', 'taxes', { id: 'ppn', rate: 12 }],
])('a sale of an item that was %s offline reaches the shop as its receipt has it', async (_, entity, change) => {
  const state = shop({
    taxes: [{ id: 'ppn', name: 'PPN', rate: 11, included: true, active: true }],
    items: [item('coffee', 25_000, { taxIds: ['ppn'] })],
  })
  const catalogSnapshots = { 'shop:1': buildCatalogSnapshot(state) }
  const till = await openWindow(createMemoryStorage(workspace({ state, catalogVersion: 'shop:1', catalogSnapshots })))
  await till.enqueue(command('entity.upsert', change, { entity }))
  const { catalogVersion = '', catalogSnapshots: known = {} } = till.screen.envelope ?? {}
  await till.enqueue({ ...coffee('s1'), catalogVersion }, { snapshot: known[catalogVersion] ?? null })
  // The price of 25,000 is the same before and after, but the name or the included tax isn't.
  // Comparing prices alone would send the sale with shop:1 and record something else than the
  // receipt says, so it must keep the till's version.
  expect(till.screen.envelope?.outbox.at(-1)?.catalogVersion).toBe(catalogVersion)
})

test.each([
  ['rearranged tiles', 'catalog.reorder', { target: 'items', ids: ['tea', 'coffee'] }],
  ['a plugin that was switched on', 'plugins.enable', { id: 'l10n_id', storeId: 'main' }],
])('the next catalogue snapshot of a till includes %s', async (_, type, data) => {
  const shown = buildCatalogSnapshot(shop())
  const till = await openWindow(
    createMemoryStorage(workspace({ catalogVersion: 'shop:1', catalogSnapshots: { 'shop:1': shown } })),
  )
  await till.enqueue(command(type, data))
  const { state, catalogVersion = '', catalogSnapshots } = till.screen.envelope as Envelope
  // The new version needs a full snapshot of the changed state, also for changes that don't touch
  // any price. The check after it makes sure that the change is really visible, as two equal
  // snapshots would prove nothing.
  expect(catalogSnapshots?.[catalogVersion]).toEqual(buildCatalogSnapshot(state))
  expect(catalogSnapshots?.[catalogVersion]).not.toEqual(shown)
})

test('a refused sale that was refunded or kept for a manager isn’t resent by itself', async () => {
  const sales = ['open', 'repaid', 'kept'].map((id) => ({ ...coffee(id), catalogVersion: 'lost' }))
  const sale = { total: 25_000, cash: 25_000, shiftId: null, storeId: 'main' }
  const resolution = { how: 'returned', actor: 'ana', at: '2026-07-15T02:00:00.000Z' } as const
  const marks: Array<Partial<RejectedRow>> = [{}, { resolution }, { kept: true }]
  // The three rows have the same refusal and differ only in their mark, by position: none, a
  // resolution, and kept. Money that was returned or is left to a manager would be counted wrongly
  // if its sale were sent by itself, so only the first one goes out.
  const rejected = sales.map((sent, index) => ({ ...row(sent, 'CATALOG_VERSION_UNKNOWN'), sale, ...marks[index] }))
  const till = await openWindow(createMemoryStorage(workspace({ rejected })), {
    '/api/commands': (body) => ({ accepted: (body as { commands: ClientCommand[] }).commands.map(({ id }) => id) }),
    '/api/bootstrap': () => ({ state: shop(), catalogVersion: 'shop:1' }),
  })
  await till.sync(false)
  await expect.poll(() => till.screen.envelope?.outbox).toEqual([])
  expect(till.screen.envelope?.rejected?.map(({ id }) => id)).toEqual(sales.slice(1).map(({ id }) => id))
})

/**
 * Being a const, this can't be used before its line has run. The test above may still call it,
 * because test bodies start only after the whole module was evaluated.
 */
const row = (sent: ClientCommand, code: string) => ({
  id: sent.id,
  code,
  message: '',
  status: 409,
  at: '',
  command: sent,
})

test('a sale in a shift that was refused for its PIN moves to the shift opened instead', async () => {
  const sent = [command('shift.open', { id: 'early', staffId: 'ana' }), coffee('s1', { shiftId: 'early' })]
  const rejected = sent.map((record) => row(record, 'GRANT_REVOKED'))
  const till = await openWindow(
    createMemoryStorage(workspace({ state: shop({ shifts: [openShift('late')] }), rejected })),
  )
  // The opening is queued first and the sale second, so the sale is at index 1. The till has the
  // open shift late by now, and the sale goes there instead of following the shift that was
  // refused.
  for (const { id } of sent) await till.requeue(id)
  expect(till.screen.envelope?.outbox[1]?.data.shiftId).toBe('late')
})

test('a cashier’s sale in a closed shift moves to their next shift, but not to a colleague’s', async () => {
  const sold = { ...coffee('s1', { shiftId: 'early' }), actor: 'ana' }
  const early = openShift('early', { status: 'closed' })
  const settings = { ...shop().settings, requireShift: true }
  const colleague = openShift('colleague', { staffId: 'owner' })
  // The first list has no open shift but the one of a colleague, so the sale keeps its closed
  // shift. The second list adds a shift that the cashier can use, and the sale moves there. The
  // expected value follows from this: the third entry if there is one, otherwise 'early'.
  for (const shifts of [
    [early, colleague],
    [early, colleague, openShift('late')],
  ]) {
    const rejected = [row(sold, 'SHIFT_CLOSED')]
    const till = await openWindow(createMemoryStorage(workspace({ state: shop({ shifts, settings }), rejected })))
    await till.requeue(sold.id)
    expect(till.screen.envelope?.outbox[0]?.data.shiftId).toBe(shifts[2]?.id ?? 'early')
  }
})

test('an order whose deposit was taken in a closed shift is sent with the next shift', async () => {
  const settings = { ...shop().settings, requireShift: true, orders: { enabled: true } } as State['settings']
  const early = shop({ shifts: [openShift('early')], customers: [{ id: 'budi', name: 'Budi' }], settings })
  const { shop: server, routes } = createServer(
    applyCommand(early, command('shift.close', { id: 'early', actualCash: 0 })),
  )
  const till = await openWindow(createMemoryStorage(workspace({ state: early })), routes(buildCatalogSnapshot(early)))
  const payments = [{ methodId: 'cash', amount: 20_000 }]
  // The shift id is inside the deposit and not at the top of the command, so moving the order to
  // another shift means changing the nested value. The receipt for the 20,000 must then show the
  // shift late.
  const deposit = { id: 'd1', amount: 20_000, payments, shiftId: 'early' }
  const lines = [{ itemId: 'coffee', quantity: 2 }]
  const order = { kind: 'order', customerId: 'budi', dueAt: '2027-01-02T05:00:00.000Z', lines, deposit }
  await till.enqueue(command('engagement.save', order, { at: '2026-12-31T23:00:00.000Z' }))
  await till.sync(false)
  await till.enqueue(command('shift.open', { id: 'late' }))
  for (let turn = 0; turn < 2; turn++) await till.sync(false)
  expect(server.state.valueReceipts).toMatchObject([{ id: 'd1', shiftId: 'late' }])
})

test('money taken in a shift that another till closed counts in no shift if shifts are optional', async () => {
  const settings = { ...shop().settings, orders: { enabled: true } } as State['settings']
  const early = shop({ shifts: [openShift('early')], customers: [{ id: 'budi', name: 'Budi' }], settings })
  // By the time the commands arrive, the server has closed the shift early and opened late. As the
  // settings don't require a shift, the money isn't put into late, whose drawer never received it.
  // The sale, the deposit and its refund all get null.
  const since = [command('shift.close', { id: 'early', actualCash: 0 }), command('shift.open', { id: 'late' })]
  const { shop: server, routes } = createServer(since.reduce(applyCommand, early))
  const till = await openWindow(createMemoryStorage(workspace({ state: early })), routes(buildCatalogSnapshot(early)))
  const [shiftId, customerId, payments] = ['early', 'budi', [{ methodId: 'cash', amount: 5_000 }]]
  const lines = [{ itemId: 'coffee', quantity: 1 }]
  const deposit = { id: 'd1', amount: 5_000, payments, shiftId }
  const order = { id: 'o1', kind: 'order', customerId, dueAt: '2027-01-02T05:00:00.000Z', lines, deposit }
  await till.enqueue(coffee('s1', { shiftId }))
  await till.enqueue(command('engagement.save', order))
  // The order itself was also refused, and is sent first.
  const back = { id: 'o1', outcome: 'refund', reason: 'Ill', payments, shiftId }
  await till.enqueue(command('engagement.cancel', back))
  for (let turn = 0; turn < 3; turn++) await till.sync(false)
  expect(till.screen.envelope).toMatchObject({ outbox: [], rejected: [] })
  const { sales, valueReceipts } = server.state
  expect({ sales, valueReceipts }).toMatchObject({
    sales: [{ shiftId: null }],
    valueReceipts: [{ shiftId: null }, { shiftId: null }],
  })
})

test('cash movements and tips refused for their shift are resent once a shift is open', async () => {
  const sold = applyCommand(shop({ shifts: [openShift('late')] }), coffee('s1', { shiftId: null }))
  const shifts = [openShift('early', { status: 'closed', closedAt: '2026-01-01T00:00:00.000Z' })]
  const out = { shiftId: 'early', type: 'out', amount: 5_000, reason: 'Ice' }
  const tip = { saleId: 's1', methodId: 'cash', amount: 2_000 }
  const rejected = [row(command('cash.move', out), 'SHIFT_CLOSED'), row(command('sale.tip', tip), 'SHIFT_REQUIRED')]
  // Without an open shift the two rows have to wait, and the outbox stays empty. With one, both
  // are queued by the sync itself. The tip had no shift id at all and gets one, while the cash
  // movement has its closed one replaced.
  for (const open of [[], sold.shifts]) {
    const state = { ...sold, shifts: [...shifts, ...open] }
    const bootstrap = { '/api/bootstrap': () => ({ state, shop: 'ours', etag: 'ours.1' }) }
    const till = await openWindow(createMemoryStorage(workspace({ state, rejected })), bootstrap)
    await till.sync(false)
    expect(till.screen.envelope?.outbox.map(({ data }) => data.shiftId)).toEqual(open.length ? ['late', 'late'] : [])
  }
})

test.each([
  ['moves to the one that was open by then', '2026-01-01T00:00:00.000Z', 'other'],
  ['moves to no shift that opened later', '2027-01-01T00:00:00.000Z', null],
])('a sale in a closed shift %s if shifts are optional', async (_what, openedAt, shiftId) => {
  const closed = openShift('early', { status: 'closed', closedAt: '2026-01-02T00:00:00.000Z' })
  // The shift early was closed on 2 January 2026. In the first case the other shift had opened the
  // day before, so it can take the sale. In the second it opens a year later, after the sale was
  // made, and the sale is sent with null instead.
  const state = shop({ shifts: [closed, openShift('other', { openedAt })] })
  const rejected = [row(coffee('s1', { shiftId: 'early' }), 'SHIFT_CLOSED')]
  const bootstrap = { '/api/bootstrap': () => ({ state, shop: 'ours', etag: 'ours.1' }) }
  const till = await openWindow(createMemoryStorage(workspace({ state, rejected })), bootstrap)
  await till.sync(false)
  expect(till.screen.envelope?.outbox).toMatchObject([{ data: { id: 's1', shiftId } }])
})

test('a resent sale to a deleted customer shows on its till at once', async () => {
  const sale = coffee('s1', { customerId: 'budi' })
  const till = await openWindow(createMemoryStorage(workspace({ rejected: [row(sale, 'UNKNOWN_CUSTOMER')] })))
  await till.requeue(sale.id)
  // No sync has run, and the workspace has no such customer. The sale still appears in the state
  // right after it is queued, so the cashier doesn't take it for lost.
  expect(till.screen.envelope?.state.sales).toMatchObject([{ id: 's1' }])
})

test('a sale in the refused shift of a deactivated cashier moves to the open shift', async () => {
  const staff = shop().staff.map((member) => ({ ...member, active: member.id !== 'ana' }))
  const opened = command('shift.open', { id: 'early', staffId: 'ana' }, { actor: 'ana' })
  const sold = coffee('s1', { shiftId: 'early' })
  const rejected = [row(opened, 'GRANT_REVOKED'), row(sold, 'UNKNOWN_SHIFT')]
  const state = shop({ staff, shifts: [openShift('late')] })
  const till = await openWindow(createMemoryStorage(workspace({ state, rejected })))
  // Only the sale is queued again. The opening of its shift belongs to a member of staff who is no
  // longer active and can't be counted on, so the sale goes to the open shift at once.
  await till.requeue(sold.id)
  expect(till.screen.envelope?.outbox[0]?.data.shiftId).toBe('late')
})

test('a resent sale keeps a ticket that another till closed, or whose order needs a new PIN', async () => {
  const open = command('ticket.save', { id: 't1', lines: [{ itemId: 'coffee', quantity: 1 }] })
  const closed = [open, coffee('s0', { ticketId: 't1' })].reduce(applyCommand, shop())
  const late = coffee('s1', { ticketId: 't1' })
  const refused = row(late, 'UNKNOWN_TICKET')
  // Two reasons why the ticket may be missing: it was already paid by s0, or the order that
  // creates it is itself refused. In both cases the command must be queued unchanged, ticket id
  // included, because the ticket is or will be known to the server.
  for (const more of [{ state: closed, rejected: [refused] }, { rejected: [row(open, 'GRANT_REVOKED'), refused] }]) {
    const till = await openWindow(createMemoryStorage(workspace(more)))
    await till.requeue(late.id)
    expect(till.screen.envelope?.outbox).toEqual([late])
  }
})

test('a sale is sent once the refused order of its ticket got a new PIN', async () => {
  const open = command('ticket.save', { id: 't1', lines: [{ itemId: 'coffee', quantity: 1 }] })
  const { shop: server, routes } = createServer(shop())
  const rejected = [row(open, 'GRANT_REVOKED'), row(coffee('s1', { ticketId: 't1' }), 'UNKNOWN_TICKET')]
  const till = await openWindow(createMemoryStorage(workspace({ rejected })), routes(buildCatalogSnapshot(shop())))
  // Syncs without a new grant must not use up the sale's chance. After the order is queued with a
  // fresh one, the sale has to follow by itself and close the ticket that the order opened.
  for (const _ of [1, 2, 3]) await till.sync(false)
  await till.requeue(open.id, { grant: 'fresh' })
  await till.sync(false)
  await expect.poll(() => till.screen.envelope).toMatchObject({ outbox: [], rejected: [] })
  expect([server.state.sales.length, server.state.tickets]).toEqual([1, []])
})

test('a till stays signed in as a till if the server takes it for the owner’s key', async () => {
  const till = { kind: 'device', deviceId: 'till-1', storeId: 'main' } as const
  const { screen, sync } = await openWindow(createMemoryStorage(workspace({ principal: till })), {
    '/api/bootstrap': () => ({ state: shop(), principal: { kind: 'owner' } }),
  })
  await sync(false)
  // The answer names the owner, but the stored sign-in has the device and its store. Taking over
  // the answer would turn a till into an owner's workspace, so the stored principal has to stay.
  expect(screen.envelope?.principal).toEqual(till)
})

test('receipt numbers aren’t reused after the server was restored', async () => {
  const till = await openWindow(createMemoryStorage(workspace({ receiptPrefix: 'A' })), {
    '/api/commands': (body) => ({ accepted: (body as { commands: ClientCommand[] }).commands.map(({ id }) => id) }),
    '/api/bootstrap': () => ({ state: shop() }),
  })
  await till.enqueue(coffee('s1', { number: 'A-1' }), { receiptPrefix: 'A' })
  await till.sync(false)
  // The server accepted A-1, yet its state never contains the sale, as after restoring an older
  // backup. The queue is empty too, so the next number can't be derived from either and must come
  // from what the till itself remembers.
  await till.sync(false)
  expect(nextReceiptNumber(till.screen.envelope as Envelope, 'A')).toBe('A-2')
})

test('sales of a demo aren’t sent if the demo is opened during a sync', async () => {
  const sold = coffee('s1')
  const till = await openWindow(createMemoryStorage(workspace({ outbox: [sold] })), {
    '/api/commands': async () => {
      // Another window also sent it.
      await till.persist((envelope) => withoutQueued(envelope, [sold.id]))
      // Opening the demo is possible because the queue was emptied just before; otherwise persist
      // would refuse to replace the workspace. The sync that is still running now has another
      // workspace under it.
      await till.persist(workspace({ deviceId: 'demo', demo: true, outbox: [coffee('played')] }))
      return { accepted: [sold.id] }
    },
  })
  await till.sync(false)
  // The one request is the push that was already on its way. Going on would have sent the sale
  // called played, or put the shop's state into the demo.
  expect(till.asked).toHaveLength(1)
})

test('a sync batch has up to 100 commands that fit one request, but at least one', () => {
  const small = Array.from({ length: 101 }, () => command('shift.open'))
  expect(syncBatch(small, 'till')).toHaveLength(100)
  // The photo alone has as many bytes as a batch may hold, so the whole command is larger. It is
  // still returned, by itself, because a batch without any command would leave the queue stuck for
  // good.
  const large = command('task.save', { photo: 'x'.repeat(SYNC_BATCH_BYTES) })
  expect(syncBatch([large, ...small], 'till')).toEqual([large])
  // The size is counted in bytes and not in characters: é is one character but takes two bytes in
  // UTF-8.
  expect(utf8Size('é')).toBe(2)
  // The printed bill and the reprint aren't counted as waiting, so one of the three commands is
  // left.
  expect(pendingCount([command('ticket.bill'), command('print.reprint'), command('shift.open')])).toBe(1)
})

test('exporting a backup marks only the refused commands that it holds', () => {
  // Inside this test, the name hides the helper of the same name above. It takes an id instead of
  // a command, so that the two rows can be told apart as a and b. The row that the backup doesn't
  // hold keeps no mark at all, rather than false.
  const row = (id: string) => ({ id, code: 'X', message: '', status: null, at: '', command: command('shift.open') })
  const { rejected } = markExported(workspace({ rejected: [row('a'), row('b')] }), ['a'])
  expect(rejected?.map((entry) => entry.exported)).toEqual([true, undefined])
})
