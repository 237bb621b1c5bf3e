/*
 * Runs the production plugin's interface against a simulated till. Commands go through the real
 * engine into `world.state` and then to `ui.handleCommand`, so automatic sends and prints follow
 * as they would in the app. The printer, the queue and the server are replaced by arrays and
 * switches on `world`, which a test flips to simulate failures. Timers are fake: a job that waits
 * makes progress only when a test advances the clock. The checks compare the commands, notices,
 * papers and slips that result.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { applyCommand } from '../../../shared/engine/apply.ts'
import type { Command } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { command, item, NOON, run, shop } from '../../../shared/testing/shop.ts'
import { lastAllergy } from '../../../shared/tickets/slip-now.ts'
import { fakeForm } from '../../ui/fake-form.ts'
import { html, plainText } from '../../ui/html.ts'
import { createProductionUI, type ProductionDeps } from './production.ts'

/**
 * The item's own route. `to('bar')` sends it to the bar, and `to()` is an empty route, so bread
 * reaches no station. Soup and grill have no route of their own and end up in the kitchen.
 */
const to = (...stationIds: string[]) => ({ ext: { production: { stationIds } } })
/**
 * `config` holds the plugin's settings, such as `{ autoSlips: false }`. The kitchen has a network
 * printer of its own, while the bar has none and depends on the queue, so one ticket of soup and
 * tea covers both ways of printing.
 */
const restaurant = (config: object = {}): State =>
  shop({
    settings: { plugins: { production: { enabled: true, config } } } as unknown as State['settings'],
    items: [item('soup', 30_000), item('grill', 90_000), item('tea', 15_000, to('bar')), item('bread', 5_000, to())],
    stations: [
      { id: 'kitchen', name: 'Kitchen', printer: { type: 'tcp', host: '10.0.0.5', port: 9100 }, target: 'printer' },
      { id: 'bar', name: 'Bar' },
    ],
  })

/** A till that runs its commands on the engine, with a printer in the kitchen and a queue for the bar; a browser has neither. */
function till(state = restaurant(), inApp = true) {
  // Stands for the app that reports print results by events; the interface listens on it.
  const app = new EventTarget()
  const printed: Array<{ id: string; text: string }> = []
  const queued: string[] = []
  const sent: Command[] = []
  const notices: string[] = []
  const page = { busy: false, activeStore: 'main' }
  const world = {
    state,
    answers: true,
    /** The kitchen's printer. */
    off: false,
    saving: true,
    offline: false,
    /** The server hasn't answered for some seconds. */
    silent: false,
    /** The queue has a printer, for the bar. */
    paper: true,
    /** A slip that the queue couldn't print. */
    failedJob: '',
    /** What a colleague did, unseen here before the next sync. */
    news: null as State | null,
    // A placeholder until showModal stores the submit function of the sheet that was opened last.
    submit: async (_form: HTMLFormElement): Promise<unknown> => undefined,
  }
  // Reports a result as the app does: the id must be the one given to bridgeCall, or the waiting
  // print ignores the event.
  const answerPrint = (id: string, result: object) =>
    app.dispatchEvent(Object.assign(new Event('tobrena-print'), { detail: { id, result } }))
  const deps = {
    app,
    isBusy: () => page.busy,
    isSaving: () => world.saving,
    bridge: {
      offers: () => inApp,
      // The returned `ok` means just that the job was accepted. The real result follows 5 ms
      // later, or not at all if `world.answers` is false. `world.off` is read at the call, so
      // switching the printer on later doesn't change an answer under way.
      bridgeCall(_name: string, id: string, job: string) {
        printed.push({ id, text: JSON.parse(job).text })
        if (world.answers) setTimeout(answerPrint, 5, id, { ok: !world.off })
        return { ok: true }
      },
    },
    hasPrinter: () => world.paper,
    alone: () => world.silent,
    queue: {
      available: () => inApp,
      submit: async (job: { id: string }) => queued.push(job.id),
      // Queues a slip again only if it is the one in `failedJob`; the empty default matches no
      // slip.
      retryFailed: (slipIds: string[]) => queued.push(...slipIds.filter((id) => id === world.failedJob)),
    },
  } as unknown as ProductionDeps
  const client = {
    // A getter, because each command replaces `world.state`; a plain property would keep showing
    // the first state.
    get state() {
      return world.state
    },
    envelope: { deviceId: 'till-1', outbox: [] as Command[], lastSync: '2026-12-31T12:00:00.000Z' },
    page,
    command: async (type: string, data: object) => {
      // Catches automatic commands that don't wait for the till: they would fail with "busy"
      // instead of passing unnoticed.
      if (page.busy) throw new Error('busy')
      const record = command(type, data as Command['data'], { ...(world.offline && { unheard: true }) })
      // A refused command throws here, so it is neither listed in `sent` nor passed to the
      // interface. An accepted one is in the state before handleCommand looks at it.
      world.state = applyCommand(world.state, record)
      sent.push(record)
      ui.handleCommand(record as never)
      return record
    },
    sync: async () => {
      // `news` isn't cleared, so each later sync puts the same state back. A test that goes on
      // after a sync must set it anew.
      world.state = world.news ?? world.state
    },
    networkDown: () => world.offline,
    can: () => true,
    now: () => NOON,
    showModal: (_title: string, _body: unknown, submit: typeof world.submit) => {
      // Nothing is shown. A test presses the sheet's button by calling `world.submit`, which can
      // be repeated after a refusal.
      world.submit = submit
    },
    closeModal() {},
    render() {},
    toast: (text: string) => notices.push(text),
    showError: (error: Error) => notices.push(error.message),
    errorText: (error: Error) => error.message,
  }
  const ui = createProductionUI(client as never, deps)
  // Saves table t1 with equal quantities of soup and tea, one dish for each station. `more` is
  // spread last, so it can replace the lines as well as add a revision or a void reason.
  const save = (quantity: number, more: object = {}) => {
    const lines = ['soup', 'tea'].map((itemId) => ({ id: itemId, itemId, quantity, modifierIds: [] }))
    return client.command('ticket.save', { id: 't1', name: 'Table 1', lines, ...more })
  }
  // Taps a button that carries the id t1, and returns the action's promise so that a test can
  // await a refusal.
  const act = (name: keyof typeof ui.actions) => ui.actions[name]?.({ dataset: { id: 't1' } } as never)
  // Adds the mode if there is one, so a send of changes reads 'production.send changes' and a
  // normal one 'production.send'.
  const types = () => sent.map(({ type, data }) => [type, data.mode].filter(Boolean).join(' '))
  // The newest slip of a station: after a cancellation this is the cancellation, not the order
  // before it.
  const slip = (station: string) => world.state.kitchenOrders.findLast(({ stationId }) => stationId === station)
  return { client, ui, world, page, printed, queued, sent, notices, answerPrint, save, act, types, slip }
}

beforeEach(() => {
  // Without fake timers, the tests of print timeouts would take more than 20 real seconds each.
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})
/**
 * Half a second is ample for the 5 ms print answer, yet far below the print timeout of 20 seconds,
 * so a silent printer stays undecided. The async variant also lets promises settle between timers.
 */
const runTimers = () => vi.advanceTimersByTimeAsync(500)

test('"Save & send" saves a ticket, sends it to each station and prints its slips, once', async () => {
  const { ui, world, save, types, notices, printed, queued, slip } = till()
  ui.offerSend()
  // The action looks up its form by `closest` and submits it; here submitting is simply the save.
  const form = { requestSubmit: () => save(2), addEventListener() {} }
  ui.actions['production-save-send']?.({ closest: () => form } as never)
  await runTimers()
  expect(types()).toEqual(['ticket.save', 'production.send', 'production.printed'])
  expect(notices).toEqual(['Sent to Kitchen, Bar'])
  // One paper went to the kitchen's own printer, and the bar's slip went to the queue.
  expect([printed.length, queued]).toEqual([1, [slip('bar')?.id]])
  expect(slip('kitchen')?.printStatus).toBe('printed')

  // The next plain save sends nothing new.
  ui.offerSend()
  // Raises the quantities from 2 to 3. The mark of "Save & send" was used up by the first save,
  // and added dishes aren't passed on automatically like removed ones.
  await save(3, { expectedRevision: 1 })
  await runTimers()
  expect(types().slice(3)).toEqual(['ticket.save'])

  // Given up after a refusal: what is saved elsewhere isn't sent.
  ui.actions['production-save-send']?.({ closest: () => ({ requestSubmit() {}, addEventListener() {} }) } as never)
  // With the sheet closed, the next command drops the mark that the abandoned "Save & send" left
  // behind, so this save has no send after it.
  world.saving = false
  await save(4, { expectedRevision: 2 })
  await runTimers()
  expect(types().slice(4)).toEqual(['ticket.save'])
})

test('"Save & send" of an unchanged ticket cancels a dish that was removed before, without saving the ticket', async () => {
  // With `autoSlips` on, the removal would be cancelled at once and nothing would be left for
  // "Save & send" to do.
  const { client, ui, save, types, slip } = till(restaurant({ autoSlips: false }))
  await save(1)
  await client.command('production.send', { ticketId: 't1' })
  // Takes the soup off and keeps the tea. The kitchen still believes in one soup, which is why the
  // slip below has the quantity -1.
  await save(1, {
    lines: [{ id: 'tea', itemId: 'tea', quantity: 1 }],
    expectedRevision: 1,
    voidReason: { reason: 'Mistake' },
  })
  ui.offerSend()
  const form = { requestSubmit: () => ui.sendUnchanged('t1'), addEventListener() {} }
  ui.actions['production-save-send']?.({ closest: () => form } as never)
  await runTimers()
  // The first three commands are the preparation; no further 'ticket.save' may follow them.
  expect(types().slice(3)).toEqual(['production.send', 'production.printed'])
  expect(slip('kitchen')?.lines).toMatchObject([{ itemId: 'soup', quantity: -1 }])
})

test('"Save & send" is offered only to roles that may send to the kitchen', () => {
  const { ui, client } = till()
  // One till serves both cases; only the answer of `can` changes between the two offers.
  const offers = [true, false].map((maySend) => {
    client.can = () => maySend
    return Boolean(ui.offerSend())
  })
  expect(offers).toEqual([true, false])
})

test('sending without a network reaches only stations with a printer, and names the others', async () => {
  const { ui, world, save, notices } = till()
  // With neither a network nor a queue printer, the bar can't be reached, but the kitchen's
  // printer still works without the server.
  Object.assign(world, { offline: true, paper: false })
  await save(1)
  ui.send('t1')
  await world.submit(fakeForm({}))
  expect(notices.at(-1)).toBe(
    'Sent to Kitchen · No connection: Bar will only see this once this device is back online. Tell them yourself.',
  )
})

test('a send that the server hasn’t answered after three seconds tells that the station doesn’t know', async () => {
  // Runs as a browser, without a bridge or a queue, so neither station can get paper and both must
  // be named.
  const { client, ui, save, world, notices } = till(restaurant({ sendOnPayment: true }), false)
  world.silent = true
  await save(2)
  // Leaves the send in the outbox, as a command that the server hasn't answered.
  client.envelope.outbox.push(await client.command('production.send', { ticketId: 't1' }))
  ui.sent(client.envelope.outbox[0] as never, 'plugin.production.send.done')
  // The notice is due after three seconds, so the clock must reach exactly that point.
  await vi.advanceTimersByTimeAsync(3_000)
  expect(notices.at(-1)).toMatch(/^No connection: Kitchen, Bar will only see this/)
})

test.each([
  [
    'asks first if an earlier order is unsent, since another till may have sent it',
    false,
    ['ticket.save', 'ticket.save'],
  ],
  [
    'sends a new order to the stations if the earlier one was sent',
    true,
    ['ticket.save', 'production.send', 'ticket.save', 'production.send'],
  ],
])('"Save & send" without a network %s', async (_name, isSent, types) => {
  const round = till()
  const { client, ui, world, save } = round
  await save(1)
  // Decides the case. If the first soup and tea were sent, the state before the second save has
  // nothing unsent. If not, another till may have sent them, and sending again could make the
  // kitchen cook them twice.
  if (isSent) await client.command('production.send', { ticketId: 't1' })
  world.offline = true
  ui.offerSend()
  const form = { requestSubmit: () => save(2, { expectedRevision: 1 }), addEventListener() {} }
  ui.actions['production-save-send']?.({ closest: () => form } as never)
  await runTimers()
  // The question waits until the saving sheet is closed, so the send sheet can't open before this.
  // A send without a question has already happened by now.
  world.saving = false
  await runTimers()
  expect(round.types().filter((type) => type !== 'production.printed')).toEqual(types)

  // Confirming in the sheet sends the dishes after all.
  if (!isSent) await world.submit(fakeForm({}))
  expect(round.types()).toContain('production.send')
})

test('sending a ticket that another waiter has sent meanwhile is refused, and prints nothing', async () => {
  const { ui, world, save, printed, act } = till()
  await save(1)
  // Builds the state as it is after a colleague's command. It bypasses `client.command`, so this
  // till neither lists the command nor prints for it.
  const elsewhere = (type: string, data: object) =>
    applyCommand(world.state, command(type, { ticketId: 't1', ...data }))
  ui.send('t1')
  // Set after the sheet was opened: the sheet still offers the dishes, and the sync on submit
  // reveals that they are gone.
  world.news = elsewhere('production.send', {})
  await expect(world.submit(fakeForm({}))).rejects.toThrow('KITCHEN_NO_CHANGES')

  await save(3, { expectedRevision: 1 })
  // The order of these two lines matters, because `elsewhere` builds on the current state: first
  // the soup is held here too, then the news has it released by someone else.
  world.state = elsewhere('production.send', { hold: ['soup'] })
  world.news = elsewhere('production.release', {})
  await expect(act('production-release')).rejects.toThrow('KITCHEN_NO_CHANGES')
  expect(printed).toEqual([])
})

test('sending a dish that was sold out meanwhile asks for a confirmation', async () => {
  const { client, ui, world, save, types } = till()
  // Each sync finds the soup sold out, even after it was resumed here.
  client.sync = async () => {
    const data = { storeId: 'main', itemId: 'soup', until: 'endOfDay' }
    world.state = applyCommand(world.state, command('availability.pause', data))
  }
  ui.offerSend()
  const form = { requestSubmit: () => save(1), addEventListener() {} }
  ui.actions['production-save-send']?.({ closest: () => form } as never)
  // Closed only after the save, because the mark of "Save & send" is dropped by a command that
  // finds no saving sheet open. The send sheet in turn waits for it to close.
  world.saving = false
  await runTimers()
  expect(types()).toEqual(['ticket.save'])

  // Makes the soup available again, so that the sheet opens without a warning and the sync on
  // submit brings the news.
  world.state = applyCommand(world.state, command('availability.resume', { storeId: 'main', itemId: 'soup' }))
  ui.send('t1')
  await expect(world.submit(fakeForm({}))).rejects.toThrow('Sold out meanwhile: 1 × soup.')
  // The second press confirms: the same sold-out dish no longer stops the send.
  await world.submit(fakeForm({}))
  expect(types()).toContain('production.send')
})

test('removing sent dishes from a ticket sends a cancellation, once the till is free', async () => {
  const { client, save, types, page, slip } = till()
  await save(3)
  await runTimers()
  await client.command('production.send', { ticketId: 't1' })
  await save(1, { expectedRevision: 1, voidReason: { reason: 'Mistake' } })
  // Set after the save but before any timer runs, so the cancellation is waiting when the till
  // becomes busy.
  page.busy = true
  await runTimers()
  expect(types().at(-1)).toBe('ticket.save')
  page.busy = false
  await runTimers()
  expect(types()).toContain('production.send changes')
  // 3 soups were sent and 1 is left, so the kitchen is told of -2.
  expect(slip('kitchen')).toMatchObject({ kind: 'cancel', lines: [{ quantity: -2 }] })
})

test.each([
  ['some dishes', 'ticket.save', -2],
  ['all dishes of a ticket', 'ticket.delete', -3],
])('%s removed offline are cancelled in the kitchen, though another till had sent them', async (_what, type, off) => {
  const soups = (quantity: number) => ({ id: 't1', lines: [{ id: 'soup', itemId: 'soup', quantity }] })
  // Splits the ticket: `table` keeps the id for both commands, and `changed` is the one soup left
  // for the save.
  const { lines: changed, ...table } = soups(1)
  const voidReason = { reason: 'Mistake' }
  // The order of 3 soups and its send happen outside the till under test, as if another one had
  // done them.
  const sent = run(restaurant(), command('ticket.save', soups(3)), command('production.send', { ticketId: 't1' }))
  // The save leaves 1 of 3 soups, which makes -2; the delete has no lines and leaves none, which
  // makes -3.
  const late = command(type, { ...table, voidReason, ...(type === 'ticket.save' && { lines: changed }) })
  const { ui, types, slip } = till(run(sent, late))
  // Called twice, as after two syncs. The void's id is remembered at the first call, so the
  // stations hear of it once.
  for (let sync = 0; sync < 2; sync++) ui.sendLateVoids()
  await runTimers()
  expect(types()).toEqual(['production.send changes', 'production.printed'])
  expect(slip('kitchen')).toMatchObject({ kind: 'cancel', lines: [{ quantity: off }] })
})

test('a paid counter sale is sent to its stations if sendOnPayment is on, and a void cancels it', async () => {
  // Pays the exact price: 15,000 for tea, 5,000 for bread.
  const pay = (itemId: string) => ({
    id: `sale-${itemId}`,
    storeId: 'main',
    lines: [{ id: 'a', itemId, quantity: 1, modifierIds: [] }],
    payments: [{ methodId: 'cash', amount: itemId === 'tea' ? 15_000 : 5_000 }],
  })
  const on = till(restaurant({ sendOnPayment: true }))
  await on.client.command('sale.complete', pay('tea'))
  // Bread belongs to no station, so its send is refused. That refusal is expected: it leaves no
  // command in the list and shows no error.
  await on.client.command('sale.complete', pay('bread'))
  await runTimers()
  expect(on.types()).toEqual(['sale.complete', 'sale.complete', 'production.send'])
  expect(on.notices).toEqual(['Sent to Bar'])

  const lines = [{ lineId: 1, quantity: 1 }]
  const left = { saleId: 'sale-tea', void: true, lines, reason: 'Left' }
  // The refund writes the cancellation itself, so no further send follows and its slip only has to
  // be printed.
  await on.client.command('sale.refund', left)
  await runTimers()
  expect(on.slip('bar')).toMatchObject({ kind: 'cancel', reason: 'Left', lines: [{ quantity: -1 }] })
  // The slip of the order and that of its cancellation.
  expect(on.queued).toHaveLength(2)
  const hurried = till(restaurant({ sendOnPayment: true }))
  await hurried.client.command('sale.complete', pay('tea'))
  // The void comes before the timers run, so the send that the payment asked for is still waiting.
  // With the tea voided, neither an order nor a cancellation reaches the bar.
  await hurried.client.command('sale.refund', left)
  await runTimers()
  expect(hurried.types()).toEqual(['sale.complete', 'sale.refund'])
  // The option is off unless the settings turn it on.
  const off = till()
  await off.client.command('sale.complete', pay('tea'))
  await runTimers()
  expect(off.types()).toEqual(['sale.complete'])
})

test('an allergy added after an order was sent reaches the stations, and can be removed again', async () => {
  const { client, ui, world, save, slip } = till()
  await save(1)
  await client.command('production.send', { ticketId: 't1' })
  ui.send('t1')
  await world.submit(fakeForm({ allergyNote: 'No nuts' }))
  // No dish changed, so the slip has no lines and carries just the allergy.
  expect(slip('kitchen')).toMatchObject({ kind: 'update', lines: [], allergy: { note: 'No nuts' } })
  ui.send('t1')
  // The stations already know this note, so repeating it is no news.
  await expect(world.submit(fakeForm({ allergyNote: 'No nuts' }))).rejects.toThrow('KITCHEN_NO_CHANGES')
  // It was another table's: nobody hears of it again.
  await world.submit(fakeForm({}))
  expect(slip('kitchen')).toMatchObject({ kind: 'update', lines: [], allergy: null })
  await save(2)
  ui.send('t1')
  await world.submit(fakeForm({}))
  expect(slip('kitchen')).toMatchObject({ kind: 'items' })
  // The removed allergy must not return with the next order, although older slips still carry it.
  expect(lastAllergy(world.state, 't1')).toBeNull()
})

test('a slip without a confirmation stays marked until it is printed, and a double tap prints it once', async () => {
  const { client, ui, world, page, save, act, printed, queued, notices, slip } = till()
  world.answers = false
  await save(1)
  // Sending by command prints nothing by itself, so printSlips is called for the slips that carry
  // this command's id.
  const { id } = await client.command('production.send', { ticketId: 't1' })
  void ui.printSlips(world.state.kitchenOrders.filter(({ sendId }) => sendId === id))
  // One second short of the timeout: the kitchen's print is still undecided and must not count as
  // failed.
  await vi.advanceTimersByTimeAsync(19_000)
  // The bar doesn't wait for the kitchen's printer; the result waits for the till.
  expect([printed.length, queued.length, ui.failedSlips('t1')]).toEqual([1, 1, []])
  page.busy = true
  // 19 + 2 seconds pass the limit of 20 while the till is busy, so the failure can be recorded
  // only after it is free.
  await vi.advanceTimersByTimeAsync(2_000)
  page.busy = false
  await runTimers()
  expect(ui.failedSlips('t1')).toMatchObject([{ stationId: 'kitchen', prints: [{ ok: false, error: 'timeout' }] }])
  expect(notices.at(-1)).toBe('Not printed: Kitchen. See Prints to check.')
  // Whether the ticket shows a mark, and how many slips this till offers to print.
  const marks = () => [Boolean(ui.unprintedMark('t1')), ui.slipsToPrint().length]
  expect(marks()).toEqual([true, 1])
  // Nobody can print it again while the stations are switched off.
  const { settings } = world.state
  world.state = { ...world.state, settings: { ...settings, plugins: { production: { enabled: false } } } }
  expect(marks()).toEqual([false, 0])
  world.state = { ...world.state, settings }

  // The printer now answers, but reports a failure, so this retry uses up a second paper and
  // leaves the slip marked.
  Object.assign(world, { answers: true, off: true })
  void act('production-retry')
  await runTimers()
  world.off = false
  void act('production-retry')
  // The second tap comes while the first is still at work, and must not add a paper.
  void act('production-retry')
  await runTimers()
  // Three papers: the silent one, the failed retry and one for the double tap.
  expect([printed.length, ui.failedSlips('t1'), slip('kitchen')?.printStatus]).toEqual([3, [], 'printed'])
  // The first paper may have come out late.
  expect(printed[2]?.text).toContain('COPY 2')
})

test('"Retry" at any till prints only the dishes of a slip that didn’t come out before the printer failed', async () => {
  const { ui, client, world, printed, answerPrint } = till()
  // Gives each dish its own paper, so a slip can fail halfway.
  Object.assign(world.state.stations?.[0] ?? {}, { printMode: 'item' })
  const lines = ['soup', 'grill'].map((itemId) => ({ id: itemId, itemId, quantity: 1, modifierIds: [] }))
  await client.command('ticket.save', { id: 't1', name: 'Table 1', lines })
  await client.command('production.send', { ticketId: 't1' })
  world.answers = false
  void ui.printSlips(world.state.kitchenOrders)
  // Answers paper by paper: the grill succeeds, the soup fails. Each pass waits 1 ms so that the
  // next paper is handed over before its id is read; the error text is ignored when `ok` is true.
  for (const ok of [true, false]) {
    await vi.advanceTimersByTimeAsync(1)
    answerPrint(printed.at(-1)?.id ?? '', { ok, error: 'No paper' })
  }
  await runTimers()
  // A second till that shares nothing but the state, so what came out must be recorded in the
  // state.
  const other = till(world.state)
  other.act('production-retry')
  await runTimers()
  const dishes = [...printed, ...other.printed].map(({ text }) => /\d x .*/.exec(text)?.[0])
  // The grill appears once, the soup twice: the failed paper and its retry at the other till.
  expect(dishes).toEqual(['1 x grill', '1 x soup', '1 x soup'])
})

test.each([
  ['No paper', false],
  ['timeout', true],
])('a cancellation is printed only after the slip that failed before it: %s', async (error, isCopy) => {
  const { client, ui, world, printed, answerPrint, save } = till()
  await save(2)
  await client.command('production.send', { ticketId: 't1' })
  world.answers = false
  // The first slip is the kitchen's; the bar's plays no part here.
  void ui.printSlips(world.state.kitchenOrders.slice(0, 1))
  await vi.advanceTimersByTimeAsync(1)
  // An error with the text 'timeout' counts as silence: the paper may exist. 'No paper' means that
  // it surely doesn't.
  answerPrint(printed.at(-1)?.id ?? '', { ok: false, error })
  await runTimers()
  world.answers = true
  // Reduces 2 soups to 1. The cancellation goes out automatically, and the failed order must be
  // printed before it, or the cook would be told to cancel something unknown.
  await save(1, { expectedRevision: 1, voidReason: { reason: 'Mistake' } })
  await runTimers()
  // Skips the first paper, which failed.
  const papers = printed.slice(1).map(({ text }) => /.*x soup/.exec(text)?.[0])
  expect(papers).toEqual(['2 x soup', 'CANCEL 1 x soup'])
  // After a silence the first paper may have come out: the cook must see that this is no second order.
  expect(printed[1]?.text?.includes('COPY')).toBe(isCopy)
  expect(ui.failedSlips('t1')).toEqual([])
})

test.each(['retry', 'reprint'] as const)('a failed cancellation follows the slip of its dishes: %s', async (way) => {
  const { client, ui, world, printed, save, slip } = till()
  // The printer stays off until both the order and its cancellation have failed.
  world.off = true
  await save(2)
  await client.command('production.send', { ticketId: 't1' })
  void ui.printSlips(world.state.kitchenOrders)
  await save(1, { expectedRevision: 1, voidReason: { reason: 'Mistake' } })
  await runTimers()
  world.off = false
  // Empties the array in place, because the simulated bridge keeps pushing to this same one.
  printed.length = 0
  // The tap is on the cancellation, not on the order, yet the order has to come out first.
  ui.actions[`production-${way}`]?.({ dataset: { id: slip('kitchen')?.id } } as never)
  await runTimers()
  expect(printed.map(({ text }) => /.*x soup/.exec(text)?.[0])).toEqual(['2 x soup', 'CANCEL 1 x soup'])
})

const voidReason = { reason: 'Mistake' }
/**
 * Bread has no station, so the ticket it is on has no slips of its own; only the tea concerns the
 * bar.
 */
const [bread, tea] = ['bread', 'tea'].map((itemId) => ({ id: itemId, itemId, quantity: 2 }))
test.each([
  ['removed', [['ticket.save', { id: 't1', lines: [{ ...tea, quantity: 1 }], expectedRevision: 1, voidReason }]]],
  [
    'moved and removed',
    [
      ['ticket.save', { id: 't2', lines: [bread] }],
      ['ticket.merge', { ids: ['t2', 't1'], targetId: 't2' }],
      ['ticket.delete', { id: 't2', voidReason }],
    ],
  ],
  [
    'paid and voided',
    [
      ['sale.complete', { id: 's1', ticketId: 't1', lines: [tea], payments: [{ methodId: 'cash', amount: 30_000 }] }],
      ['sale.refund', { saleId: 's1', void: true, lines: [{ lineId: 1, quantity: 2 }], reason: 'Left' }],
    ],
  ],
])('a cancellation is queued after the failed slip of its dishes: %s', async (_how, steps) => {
  const { client, world, queued, slip } = till()
  await client.command('ticket.save', { id: 't1', lines: [tea] })
  await client.command('production.send', { ticketId: 't1' })
  // The id is known only after the send. From here on the queue accepts a retry of this slip.
  world.failedJob = slip('bar')?.id ?? ''
  // The steps run strictly in turn, since each builds on the state that the one before it left.
  for (const [type, data] of steps) await client.command(type as string, data as object)
  await runTimers()
  expect(slip('bar')?.kind).toBe('cancel')
  // The order comes first, then its cancellation, even if the dishes moved to another ticket or
  // were paid in between.
  expect(queued).toEqual([world.failedJob, slip('bar')?.id])
})

test('slips of a training are printed only if its option is on, and no failure is shown', async () => {
  const { client, ui, world, printed, queued, notices, save } = till()
  await save(1)
  await client.command('production.send', { ticketId: 't1' })
  // Turns the state into a training, with or without printing, and prints the same slips again.
  const practise = (printKitchen: boolean) => {
    world.state = {
      ...world.state,
      training: { sessionId: 'practice', options: { enabled: true, printKitchen } },
    } as unknown as State
    void ui.printSlips(world.state.kitchenOrders)
    return runTimers()
  }
  // Skipping must be silent: no paper, no queued job and no notice of a failure.
  await practise(false)
  expect([printed.length, queued.length, notices]).toEqual([0, 0, []])
  await practise(true)
  expect([printed.length, queued.length]).toEqual([1, 1])
})

test('a browser marks its slips as not printed, and a till with the printer can print them', async () => {
  // A till without the app has no way to print the kitchen's slip.
  const browser = till(restaurant(), false)
  await browser.save(1)
  browser.ui.send('t1')
  await browser.world.submit(fakeForm({}))
  await runTimers()
  expect(browser.notices).toEqual([expect.stringMatching(/^Sent to Kitchen, Bar · Not printed: Kitchen\./)])
  const marks = ({ ui }: typeof browser) => [Boolean(ui.unprintedMark('t1')), ui.slipsToPrint().length]
  // The ticket is marked, but this browser can't print, so it offers no slip.
  expect(marks(browser)).toEqual([true, 0])

  // Takes over the browser's state. From here the two worlds are separate, so what the tablet
  // prints doesn't reach the browser.
  const tablet = till(browser.world.state)
  expect(marks(tablet)).toEqual([true, 1])
  tablet.act('production-retry')
  await runTimers()
  expect([tablet.printed.length, marks(tablet)]).toEqual([1, [false, 0]])

  const [slip] = browser.world.state.kitchenOrders
  // Clears the mark by hand, without a paper, which is the way out for a till that has no printer.
  if (slip) void browser.ui.clearPrintFailure(slip)
  await runTimers()
  expect(marks(browser)).toEqual([false, 0])
})

test('a slip that was being printed when its till died is listed until it is printed', async () => {
  // Sets the clock to the moment that `client.now()` returns, so that the second that passes below
  // is measured from the time of the send.
  vi.setSystemTime(NOON)
  const { save, client, world } = till()
  world.answers = false
  await save(1)
  // The send is recorded, but no result of a print ever follows, as when the till dies in between.
  await client.command('production.send', { ticketId: 't1' })
  vi.advanceTimersByTime(1_000)
  // A restarted till with a fresh state knows of no slip at first.
  const again = till()
  expect(again.ui.slipsToPrint()).toEqual([])
  // The other tills bring it back.
  again.world.state = world.state
  expect(again.ui.slipsToPrint().map(({ stationId }) => stationId)).toEqual(['kitchen'])
  expect(plainText(again.ui.slipsToCheck() || html``)).toContain('check the paper')
  again.act('production-retry')
  await runTimers()
  expect([again.printed.length, again.ui.slipsToPrint()]).toEqual([1, []])
  // Nobody knows whether the first paper came out, so the new one is marked as a copy.
  expect(again.printed[0]?.text).toContain('COPY 2')
})

test('roles that may not print copies are offered only to retry a failed slip', async () => {
  vi.setSystemTime(NOON)
  const { save, client, world } = till()
  world.answers = false
  await save(1)
  await client.command('production.send', { ticketId: 't1' })
  vi.advanceTimersByTime(1_000)
  const restarted = till(world.state)
  // Reads the offered actions from the markup, in the order of their buttons.
  const offered = () => String(restarted.ui.slipsToCheck()).match(/production-(retry|reprint)/g)
  expect(offered()).toEqual(['production-retry', 'production-reprint'])
  // Without the permission the reprint disappears, but the retry stays: the slip may never have
  // been on paper.
  restarted.client.can = () => false
  expect(offered()).toEqual(['production-retry'])
})

test('a slip is no longer marked as failed if its printer confirms it late', async () => {
  const { client, ui, world, printed, answerPrint, save } = till()
  world.answers = false
  await save(1)
  await client.command('production.send', { ticketId: 't1' })
  void ui.printSlips(world.state.kitchenOrders.slice(0, 1))
  // One second past the timeout of 20, so the slip has been given up.
  await vi.advanceTimersByTimeAsync(21_000)
  expect(ui.failedSlips('t1')).toHaveLength(1)
  // Its guests join another table, and their dishes are still not on paper.
  await client.command('ticket.save', { id: 't2', lines: [{ itemId: 'bread', quantity: 1 }] })
  // t1 is merged into t2, and the failed slip must be found under the new ticket.
  await client.command('ticket.merge', { ids: ['t2', 't1'], targetId: 't2' })
  expect(ui.failedSlips('t2')).toHaveLength(1)
  // The printer's listener stays in place after a timeout, so this late answer still arrives and
  // clears the failure.
  answerPrint(printed[0]?.id ?? '', { ok: true })
  await runTimers()
  expect(ui.failedSlips('t1')).toEqual([])
})

test('a slip prints its copies and dishes one by one, and a reprint is a single marked copy', async () => {
  const { ui, client, world, printed, answerPrint, act, save, slip } = till()
  // Two copies of two dishes, each on its own paper, make the 4 papers expected below.
  Object.assign(world.state.stations?.[0] ?? {}, { copies: 2, printMode: 'item' })
  await save(1)
  const lines = ['soup', 'grill'].map((itemId) => ({ id: itemId, itemId, quantity: 1, modifierIds: [] }))
  await client.command('ticket.save', { id: 't1', name: 'Table 1', expectedRevision: 1, lines })
  await client.command('production.send', { ticketId: 't1' })
  const one = slip('kitchen')
  void ui.printSlips(one ? [one] : [])
  await runTimers()
  expect(printed.length).toBe(4)

  world.answers = false
  // `force` prints a slip again that has already come out.
  void ui.printSlips(one ? [one] : [], { force: true })
  await vi.advanceTimersByTimeAsync(1)
  // The first paper of the reprint fails, which brings the count from 4 to 5 and no further.
  answerPrint(printed.at(-1)?.id ?? '', { ok: false, error: 'No paper' })
  await runTimers()
  // Printed for good the first time.
  expect([printed.length, slip('kitchen')?.prints?.at(-1)?.error, ui.failedSlips('t1')]).toEqual([5, 'No paper', []])

  // Only the table's name changes, which is enough for another send.
  await client.command('ticket.save', { id: 't1', name: 'Table 2', expectedRevision: 2, lines })
  await client.command('production.send', { ticketId: 't1' })
  const orderId = slip('kitchen')?.id
  // Records a failure without handing a paper to the printer, so the count stays at 5.
  await client.command('production.printed', { orderId, ok: false, transport: 'tcp' })
  world.answers = true
  void act('production-reprint')
  await runTimers()
  // One more paper, although the station is set to two copies: a reprint is a single one.
  expect(printed.length).toBe(6)
  expect(printed.at(-1)?.text).toContain('COPY 2')
})
