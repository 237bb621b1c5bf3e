/*
 * Runs the real job queue of `createHardware` against an emulated Android app. Each test submits
 * jobs, lets the app work with `android.tick()`, and then compares the papers or the lists shown
 * to staff. `createDevice` holds what outlives a crash, and each `boot` creates a new till on top
 * of it. Some tests read the jobs through `createPrintRows` or press a button of the prints page,
 * so they also cover how those use the queue.
 */
import { expect, test } from 'vitest'
import { createAndroid } from '../../../dev/android/bridge.ts'
import type { State } from '../../../shared/state/model.ts'
import { dice } from '../../../shared/testing/random-day.ts'
import { t } from '../../i18n.ts'
import { html, plainText } from '../../ui/html.ts'
import type { Envelope } from '../envelope.ts'
import { createBridge } from './bridge.ts'
import { createHardware, type JobSpec } from './hardware.ts'
import { hashText } from './hardware-intents.ts'
import { createPrintRows } from './print-rows.ts'
import { createPrintsPage } from './prints-page.ts'

/** A till that may crash at any step. Its stored data and the app's queue remain. */
function createDevice() {
  // Serves as the window of each booted page, where `start` listens for the app's events.
  const events = new EventTarget()
  const android = createAndroid({ events })
  let stored = { hwIntents: [] } as unknown as Envelope
  // Shared by all boots, so that ids and times don't repeat after a restart.
  let ids = 0

  /** `steps` is the number of writes and calls before the crash. With `writesLast`, the last write is stored. */
  function boot(steps = Number.POSITIVE_INFINITY, writesLast = false) {
    let left = steps
    const page = Object.assign(new EventTarget(), { defaultView: events, visibilityState: 'visible' })
    const app = createBridge(android)
    const client = {
      get envelope() {
        return stored
      },
      async persist(next: unknown) {
        left -= 1
        // With `steps` 2, two writes are stored. The third is stored only with `writesLast`, and
        // later ones never.
        if (left >= 0 || (left === -1 && writesLast)) stored = (next as (before: Envelope) => Envelope)(stored)
        // A crashed till neither succeeds nor fails. The promise never settles, so nothing after
        // the write runs.
        if (left < 0) await new Promise(() => undefined)
      },
      t,
      now: () => new Date(++ids * 1000).toISOString(),
      uid: () => `new-${++ids}`,
    }
    return createHardware(client, {
      bridge: app,
      page: page as unknown as Document,
      preferences: undefined,
      onChange: () => undefined,
      scanned: () => undefined,
    })
  }
  return { android, boot, intents: () => stored.hwIntents ?? [] }
}

/**
 * `more` can replace the kind and the id, but the printed text stays the first argument. Tests
 * recognise papers by it.
 */
const receipt = (id: string, more: JobSpec = {}): JobSpec => ({ kind: 'receipt', id, payload: { text: id }, ...more })
/**
 * False means that the work still hangs after 5 ms, as after a crash. A rejection is passed on to
 * the test.
 */
const ended = (work: Promise<unknown>) =>
  Promise.race([work.then(() => true), new Promise<false>((resolve) => setTimeout(resolve, 5, false))])

test('each stored print job is printed once, after any crash and any repeated request', async () => {
  for (let seed = 1; seed <= 60; seed++) {
    const { below, chance } = dice(seed)
    const { android, boot, intents } = createDevice()
    const asked = new Set<string>()
    for (let day = 0; day < 6; day++) {
      // With 0 steps and `writesLast`, the job is stored but the app never gets it. With 1 step,
      // the app has the job but the till doesn't know that. The next start has to send both, and
      // the second must not print again.
      const till = boot(below(8), chance(0.5))
      for (let job = 0; job < 3; job++) {
        const id = `${day}-${job}`
        // A hanging submit may or may not have stored its job, so it isn't counted as asked. The
        // stored list decides that below.
        if (!(await ended(till.submit(receipt(id, { requestId: id }))))) break
        asked.add(id)
        // A cashier who taps twice.
        if (chance(0.3)) await ended(till.submit(receipt(id, { requestId: id })))
      }
      if (chance(0.5)) android.tick()
    }
    // Six days with three jobs each make at most 18 rows, so the limit of 40 drops none.
    const stored = intents().map(({ requestId }) => requestId)
    await boot().start()
    android.tick()
    const papers = android.papers.map(({ requestId }) => requestId)
    // The papers keep their duplicates while the expected ids are unique, so a second print fails
    // the test just as a lost one does. The seed shows which run failed.
    expect([seed, papers.toSorted()]).toEqual([seed, [...new Set([...stored, ...asked])].toSorted()])
  }
})

test('each print of a receipt gets a new copy number, also after the first left the job list', async () => {
  const { android, boot, intents } = createDevice()
  const till = boot()
  // Submitted at once, to check that they take turns. If both counted the stored copies first,
  // both would choose number 1.
  await Promise.all([till.submit(receipt('s1')), till.submit(receipt('s1'))])
  expect(intents().map((row) => [row.requestId, row.document.copyIndex])).toEqual([
    ['receipt.s1.1', 0],
    ['receipt.s1.2', 1],
  ])
  // Together with the two copies, these make 41 jobs, so 'receipt.s1.1' drops out of the 40 kept.
  // The next print of s1 counts one copy, finds number 2 taken and gets 3.
  for (let other = 0; other < 39; other++) await till.submit(receipt(`other-${other}`))
  expect(intents()).toHaveLength(40)
  await till.submit(receipt('s1'))
  // The name has 150 characters and is cut, but the copy number is added after the cut. Otherwise
  // both prints would have the same id.
  await till.submit(receipt('long/'.repeat(30)))
  await till.submit(receipt('long/'.repeat(30)))
  android.tick()
  expect(android.papers).toHaveLength(44)
  expect(android.papers.slice(-3).map(({ requestId }) => requestId.slice(-6))).toEqual(['t.s1.3', 'ong-.1', 'ong-.2'])
})

test('a refused print job isn’t printed until somebody resends it', async () => {
  const { android, boot, intents } = createDevice()
  const till = boot()
  android.refusals.set('hardwareSubmit', { code: 'HARDWARE_NOT_CONFIGURED', error: 'no printer' })
  const bill = receipt('t1', { requestId: 'bill.t1' })
  const cause = t('hw.cause.NOT_CONFIGURED')
  // The second attempt finds the stored job, which isn't registered, and offers it to the app
  // again without adding a row.
  for (let time = 0; time < 2; time++) await expect(till.submit(bill)).rejects.toThrow(cause)
  android.refusals.clear()
  // The app would accept the job now, but `reconcile` skips jobs marked as refused.
  await boot().start()
  android.tick()
  expect([android.papers, intents()[0]?.refused?.code]).toEqual([[], 'HARDWARE_NOT_CONFIGURED'])

  await till.resolve('bill.t1', 'resend')
  // The payload is deleted after registration but its hash stays, so another content under the
  // same id is still noticed.
  await expect(till.submit({ ...bill, payload: { text: 'other' } })).rejects.toThrow(t('hw.cause.REQUEST_CONFLICT'))
  expect(await till.submit(bill)).toMatchObject({ ok: true, duplicate: true })
  android.tick()
  expect(android.papers).toEqual([{ requestId: 'bill.t1', text: 't1' }])
})

test('hashText gives the known fingerprint of a text, with and without SubtleCrypto', async () => {
  // The text has the form that `submitNext` hashes: the operation, a line break and the payload.
  // With another hash, a repeated request for a stored job would be rejected as a conflict.
  expect(await hashText('print.submit\n{}')).toBe(
    'sha256:0131084640a739a71cf1a9399e385ac61dc452c38185d354cdb596b9bff733aa',
  )
  // This object has no `digest`, so the call throws and the fallback is used.
  expect(await hashText('', {} as SubtleCrypto)).toBe('fnv:cbf29ce484222325')
})

test('receipts that failed for lack of paper can be retried until they are printed', async () => {
  const { android, boot } = createDevice()
  const till = boot()
  const { attention, unconfirmed } = createPrintRows(till, () => 0)
  const states = () => attention().map(({ label, state, error }) => [label, state, error?.code])
  android.printer.paper = false
  await till.submit(receipt('s1', { label: 'Receipt 1' }))
  await till.submit(receipt('s2'))
  for (let time = 0; time < 2; time++) {
    android.tick()
    expect(states()).toEqual([
      ['Receipt 1', 'failed_before_send', 'PAPER_OUT'],
      [`${t('hw.kind.receipt')} · s2`, 'failed_before_send', 'PAPER_OUT'],
    ])
    await till.resolve('receipt.s1.1', 'retry')
  }
  android.printer.paper = true
  // Prints only s1, whose second retry is still queued. Nobody has retried s2 yet.
  android.tick()
  await till.resolve('receipt.s2.1', 'retry')
  android.tick()
  expect([attention(), android.papers.map(({ text }) => text)]).toEqual([[], ['s1', 's2']])

  await till.resolve('receipt.s1.1', 'reprint_copy')
  android.tick()
  expect(android.papers).toHaveLength(3)
  // Three papers give two rows, since the reprint takes the place of its original.
  expect(unconfirmed().map(({ copyOf, requestId }) => copyOf ?? requestId)).toEqual(['receipt.s1.1', 'receipt.s2.1'])
})

test('a failed slip is printed before the one that cancels its dishes, unless a later job has printed it', async () => {
  const { android, boot } = createDevice()
  const till = boot()
  const submit = (id: string) => till.submit(receipt(id, { kind: 'kitchen' }))
  android.printer.paper = false
  for (const id of ['order 1', 'order 2']) await submit(id)
  android.tick()
  android.printer.paper = true
  await submit('order 1')
  android.tick()
  // The last job of 'order 1' was printed, so it's skipped. 'order 2' is queued again, ahead of
  // the slip submitted next. 'cancel' has no job yet and is ignored.
  till.retryFailed(['order 1', 'order 2', 'cancel'])
  await submit('cancel')
  android.tick()
  expect(android.papers.map(({ text }) => text)).toEqual(['order 1', 'order 2', 'cancel'])
})

test('a reprinted copy leaves the list of unconfirmed prints once somebody confirms its paper', async () => {
  const { android, boot } = createDevice()
  const till = boot()
  const { unconfirmed } = createPrintRows(till, () => 0)
  await till.submit(receipt('s1'))
  android.tick()
  await till.resolve('receipt.s1.1', 'reprint_copy')
  android.tick()
  // The app made this id for the copy. The till has no stored row for it, so `decide` has to read
  // its new state from the app.
  await till.resolve('receipt.s1.1~1', 'mark_done')
  expect(unconfirmed()).toEqual([])
})

test('the number of prints to check is a button only for staff who may open the page of prints', async () => {
  const { android, boot } = createDevice()
  const till = boot()
  android.printer.paper = false
  await till.submit(receipt('s1'))
  android.tick()
  const { chip } = createPrintRows(till, () => 0)
  const chips = [true, false].map((mayOpen) => html`${chip(mayOpen)}`)
  expect(chips.map((markup) => markup.text.includes('data-action'))).toEqual([true, false])
  expect(chips.map(plainText)).toEqual(Array(2).fill(expect.stringContaining(t('hw.chip', { count: 1 }))))
})

test('an opening of the drawer that failed leaves the list of prints to check at the next payment', async () => {
  const { android, boot } = createDevice()
  const till = boot()
  const { attentionCount } = createPrintRows(till, () => 0)
  const counts: number[] = []
  for (const breaks of [true, true, false]) {
    android.printer.breaks = breaks
    await till.submit({ kind: 'drawer', operation: 'drawer.open' })
    android.tick()
    counts.push(attentionCount())
  }
  // Each payment first cancels the failed opening before it. Without that, the counts would be 1,
  // 2 and 2.
  expect(counts).toEqual([1, 1, 0])
})

const printsPage = (
  till: ReturnType<ReturnType<typeof createDevice>['boot']>,
  state = {} as State,
  envelope: Envelope | null = null,
) =>
  createPrintsPage(
    { state, envelope, render: () => undefined, toast: () => undefined },
    {
      hardware: till,
      prints: createPrintRows(till, () => 0),
      printers: { profiles: () => [] },
      scanner: { section: () => html``, actions: {} },
      preferences: undefined,
      stationSlips: () => false,
    },
  )

test('the prints page says that a drawer isn’t confirmed open, without the text about paper', async () => {
  const { android, boot } = createDevice()
  const till = boot()
  android.printer.breaks = true
  await till.submit({ kind: 'drawer', operation: 'drawer.open' })
  android.tick()
  const page = plainText(printsPage(till).pages.printjobs())
  expect(page).toContain('Not confirmed open')
  expect(page).not.toContain('the ticket may be incomplete')
})

test.each([
  ['kitchen slip', '', false],
  ['reprinted kitchen slip', ':copy-2', false],
  ['kitchen slip, during a training,', '', true],
])('"Retry" of a %s first prints the earlier one of its table, whose dishes it may cancel', async (_, end, trains) => {
  const { android, boot } = createDevice()
  const till = boot()
  const slips = ['order 1', 'order 2', 'cancel 1']
  android.printer.paper = false
  // Three slips and 60 openings exceed the 40 stored jobs, so only 'cancel 1' still has its row
  // and label.
  for (const id of slips) {
    await till.submit(receipt(id, { kind: 'kitchen', id: `${id}${end}`, label: `Table ${id.at(-1)}` }))
    // The till forgets the labels of old jobs.
    for (let sale = 0; sale < 20; sale++) await till.submit({ kind: 'drawer', operation: 'drawer.open' })
  }
  android.tick()
  android.printer.paper = true
  // The orders link 'order 1' and 'cancel 1' through ticket '1'. Their ids lack ':copy-2', which
  // `documentId` removes from a reprinted slip.
  const kitchenOrders = slips.map((id) => ({ id, ticketId: id.at(-1), stationId: 'bar', status: 'new' }))
  const state = { kitchenOrders } as State
  // During a training, the page's own state is empty here, and the real orders are in
  // `trainingOf`.
  const page = trains ? printsPage(till, undefined, { trainingOf: { state } } as Envelope) : printsPage(till, state)
  // `requestId` turns the space of the id into a hyphen, and '.1' is the copy number.
  const button = { dataset: { id: `kitchen.cancel-1${end}.1`, decision: 'retry' } } as unknown as HTMLElement
  await page.actions['hw-resolve'](button)
  android.tick()
  // 'order 2' failed too, but belongs to another table and must stay unprinted.
  expect(android.papers.map(({ text }) => text)).toEqual(['order 1', 'cancel 1'])
})
