/*
 * Tests opening, reviewing and closing shifts, and cash movements, without a browser or a server.
 * States are built by running shared commands, and createClient wraps one in a client that records
 * sent commands and opened sheets. A test then calls the UI, submits a recorded sheet with a form
 * from formOf, and checks what was sent, shown or refused. To act as another till or a late
 * server, tests swap client.state, sync or ensureShift while a sheet is open.
 */
import { describe, expect, test, vi } from 'vitest'
import { refundedAmount } from '../../shared/access/approval-needs.ts'
import { findById } from '../../shared/core/validate.ts'
import { roleBase, roleCan, staffRole } from '../../shared/schemas/role-rights.ts'
import type { State } from '../../shared/state/model.ts'
import { command, deepFreeze, item, NOON, run, shop } from '../../shared/testing/shop.ts'
import type { SubmitHandler } from '../client/client.ts'
import { countPress } from '../client/on-screen.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { formatMoney, setLanguage, signedMoney } from '../i18n.ts'
import { type Content, html } from '../ui/html.ts'
import { type CashMovesClient, createCashMoves } from './cash-moves.ts'
import { closeReview } from './shift-review.ts'
import { createShiftUI, type ShiftClient } from './shifts.ts'

// The expectations below match English texts, so the language is set before any test runs.
setLanguage('en')

/** A client with one member at this till; what it sends and shows is kept. */
function createClient(state: State, actor: string, ensureShift = async (_id: string): Promise<unknown> => undefined) {
  // Commands are kept as pairs of type and data, in the order in which they were sent.
  const sent: Array<[string, unknown]> = []
  const sheets: Array<{ title: string; body: string; submit: SubmitHandler | null }> = []
  // An actor who has no role in the store, such as 'key', acts as the owner.
  const roleId = () => staffRole(state, findById(state.staff, actor), 'main') ?? 'owner'
  const role = () => roleBase(state, roleId()) ?? ''
  const client: ShiftClient & CashMovesClient = {
    state: deepFreeze(state),
    sync: async () => {},
    networkDown: () => false,
    envelope: { version: 1, state, outbox: [], deviceId: 'till-1' },
    page: createPageMemory(),
    money: (amount) => formatMoney(amount),
    // A rehearsal returns its command but isn't added to `sent`, so `sent` holds only what would
    // really leave the till.
    command: async (type, data, { rehearse } = {}) => {
      if (!rehearse) sent.push([type, data])
      return command(type, data as never) as never
    },
    render() {},
    closeModal() {},
    toast() {},
    // The body is turned into text at once, and the submit handler is kept so that a test can
    // press the button later, as often as it likes.
    showModal: (title, body: Content, submit) => void sheets.push({ title, body: html`${body}`.text, submit }),
    actor: () => actor,
    role,
    can: (permission) => roleCan(state, roleId(), permission),
    // Like role and can, this reads the state that createClient was given. Replacing client.state
    // later changes the sales and movements the UI sees, but not which shift is current. A cashier
    // gets only their own open shift, others the first open one.
    currentShift: () =>
      state.shifts.find((row) => row.status === 'open' && (role() !== 'cashier' || row.staffId === actor)),
    uid: () => 'new',
    now: () => '2026-03-02T05:00:00.000Z',
  }
  const reports: string[] = []
  const shifts = createShiftUI(client, {
    pluginContent: () => '',
    newMember() {},
    refusedNotice: () => '',
    showZReport: (id) => void reports.push(id),
    cashOutList: () => '',
    ensureShift: (id) => ensureShift(id),
  })
  return { client, shifts, sent, sheets, reports }
}

/** A form as the sheets read it. */
function formOf(values: Record<string, string>): HTMLFormElement {
  // The form itself holds no values. They come from the stubbed FormData, which ignores its
  // argument.
  const form = { querySelectorAll: () => [], dataset: {} } as unknown as HTMLFormElement
  // An ordinary function is needed because `new` can't call an arrow function, and the array it
  // returns takes the place of the new object. Each formOf call replaces the stub, so the latest
  // values count for whichever form is submitted next.
  vi.stubGlobal('FormData', function entries() {
    return Object.entries(values)
  })
  return form
}

const required = { settings: { requireShift: true } } as Partial<State>
/**
 * Adds a second cashier whose name contains markup, which lets the gate test prove that names are
 * escaped. Settings passed in win over those of the shop.
 */
const base = (settings: object = {}): State => {
  const state = shop(required)
  return {
    ...state,
    settings: { ...state.settings, ...settings },
    staff: [...state.staff, { id: 'budi', name: 'Budi <b>', role: 'cashier', active: true }],
  }
}
/**
 * The id is derived from the member, so later commands can refer to s-ana or s-budi. The drawer
 * starts with 100,000, the base of the sums in the tests below.
 */
const openFor = (staffId: string, deviceId = 'till-1', at = NOON) =>
  command('shift.open', { id: `s-${staffId}`, staffId, startingCash: 100_000 }, { deviceId, at })

describe('the shift gate', () => {
  test('blocks a cashier while a colleague’s shift is open on this till, unless shifts are personal', () => {
    const busy = createClient(run(base(), openFor('budi')), 'ana')
    expect(busy.shifts.needsShift()).toBe(true)
    expect(busy.shifts.shiftGate().text).toContain('Budi &lt;b&gt;’s session is open on this till')
    expect(() => busy.shifts.openShift()).toThrow('must close their session')
    // Only the id and the changed field are sent. Once the colleague is inactive they can't close
    // the session themselves, so the message points to a manager.
    const dismissed = { id: 'budi', active: false }
    const left = createClient(
      run(base(), openFor('budi'), command('entity.upsert', dismissed, { entity: 'staff' })),
      'ana',
    )
    expect(() => left.shifts.openShift()).toThrow('a manager counts the drawer')

    const personal = createClient(run(base({ personalShifts: true }), openFor('budi')), 'ana')
    expect(personal.shifts.shiftGate().text).toContain('id="shift-open-form"')
    // The same open shift on till-2 doesn't block till-1: the gate guards one drawer, not the
    // whole shop.
    const elsewhere = createClient(run(base(), openFor('budi', 'till-2')), 'ana')
    expect(elsewhere.shifts.shiftGate().text).toContain('id="shift-open-form"')
  })

  test('asks for the PIN of a refused shift before another one is opened, unless the till is offline', async () => {
    const { client, shifts } = createClient(base(), 'ana')
    // The refused command is the opening of this very shift, so its row id r1 must turn up on the
    // button that signs it again.
    const row = { id: 'r1', code: 'GRANT_REVOKED', message: '', status: 403, at: '', command: openFor('ana') }
    const rejected = [{ ...row, command: { ...row.command, actor: 'ana' } }]
    Object.assign(client.envelope ?? {}, { rejected })
    // The s flag lets the dot cross line breaks, as the name and the button may stand on different
    // lines.
    expect(shifts.shiftGate().text).toMatch(/Ana.*data-action="sync-resign" data-id="r1"/s)
    await expect(shifts.startShift({ staffId: 'ana' })).rejects.toThrow('Ana')
    // No PIN is renewed without the network, and the shop sells all the same.
    client.networkDown = () => true
    expect(shifts.shiftGate().text).toContain('id="shift-open-form"')
  })

  test('lets owners and managers choose whose shift is opened unless shifts are personal, but no cashier', () => {
    const select = '<select name="shiftStaff"'
    expect(createClient(base(), 'owner').shifts.shiftGate().text).toContain(select)
    expect(createClient(base({ personalShifts: true }), 'owner').shifts.shiftGate().text).not.toContain(select)
    // The owner's key is no member: there is nobody whose own shift it could open.
    const byKey = createClient(base({ personalShifts: true }), 'key').shifts
    // The lookahead at the start rejects the text if shiftStaff occurs anywhere in it; the rest
    // requires the button to switch staff. One pattern so proves that the choice is gone and the
    // way out is there.
    expect(byKey.shiftGate().text).toMatch(/^(?!.*shiftStaff).*data-action="switch-staff"/s)
    expect(() => byKey.openShift()).toThrow('PIN')
    expect(createClient(base(), 'ana').shifts.shiftGate().text).toContain('name="shiftStaff" value="ana"')
  })

  test.each([
    ['refund-sale', true, ['Open a shift', 'then it']],
    ['refund-sale', false, []],
    ['sale-receipt', true, []],
  ])(
    'opens a shift before an action that needs one: %s with requireShift %s shows %j',
    async (action, requireShift, shown) => {
      const { shifts, sheets } = createClient(base({ requireShift }), 'ana')
      const log: string[] = []
      // The return value tells the caller whether the action was held back. It is true only if a
      // shift must be opened first.
      expect(shifts.openShiftFirst(action, () => log.push('then it'))).toBe(shown.length > 0)
      // If no sheet was opened, the optional calls do nothing and both lists stay empty.
      await sheets[0]?.submit?.(formOf({ staffId: 'ana', startingCash: '' }))
      // Titles come first and the log second, so the expected list shows that the held action ran
      // after the shift was opened.
      expect([...sheets.map(({ title }) => title), ...log]).toEqual(shown)
    },
  )

  test('warns a member who has a shift open on another till, and lets them open one here', async () => {
    const { shifts, sheets, sent } = createClient(run(base(), openFor('ana', 'till-2')), 'ana')
    shifts.openShift()
    expect(sheets[0]?.body).toContain('Ana already has a shift open on another till')
    await sheets[0]?.submit?.(formOf({ staffId: 'ana', startingCash: '' }))
    // The empty starting cash field is sent as 0, and the shift gets a new id although the member
    // has one open on till-2.
    expect(sent).toEqual([['shift.open', { id: 'new', storeId: 'main', staffId: 'ana', startingCash: 0 }]])
  })
})

test.each([
  ['till-2', true],
  ['till-1', false],
])('an owner at till-1 can open a shift while one is open on %s: %s', (deviceId, mayOpen) => {
  // The owner sees a colleague's shift as the current one, so the button depends on the till: it
  // is offered for till-2 and left out for till-1.
  const page = createClient(run(base(), openFor('budi', deviceId)), 'owner').shifts.pages.shifts().text
  expect(page.includes('data-action="open-shift"')).toBe(mayOpen)
})

test('the list of cash movements names categories in the language of the device', () => {
  // The stored reason is Indonesian, but reasonId names a category of the shop's list. The page
  // must show the English label "Ice" and not the stored words.
  const out = { shiftId: 's-budi', type: 'out', amount: 5_000, reasonId: 'cash_out-ice', reason: 'Es batu' }
  const state = run(base(), openFor('budi'), command('cash.move', out))
  expect(createClient(state, 'owner').shifts.pages.shifts().text).toMatch(/>Ice · /)
})

test('a blind close hides the expected cash until the shift is closed', () => {
  const cash = { lines: [{ itemId: 'coffee', quantity: 1 }], payments: [{ methodId: 'cash', amount: 25_000 }] }
  const sold = run(base(), openFor('ana'), command('sale.complete', { ...cash, shiftId: 's-ana' }, { actor: 'ana' }))
  // Collects the page, the closing sheet and the details in one text, because a sum that leaks in
  // any of them would defeat the blind count.
  const seen = (state: State) => {
    const { shifts, sheets } = createClient(state, 'ana')
    shifts.closeShift('s-ana')
    shifts.shiftDetail('s-ana')
    return `${shifts.pages.shifts().text}${sheets.map(({ body }) => body).join('')}`
  }
  // Starting cash of 100,000 plus a cash sale of 25,000.
  const expected = formatMoney(125_000)
  expect(seen(sold)).not.toContain(expected)
  expect(seen({ ...sold, settings: { ...sold.settings, showExpectedAtClose: true } })).toContain(expected)

  const { shifts, reports } = createClient(
    run(sold, command('shift.close', { id: 's-ana', actualCash: 120_000 })),
    'ana',
  )
  shifts.shiftDetail('s-ana')
  // A closed shift opens its report instead of a sheet.
  expect(reports).toEqual(['s-ana'])
})

test('the review of a count shows its difference from the expected cash', () => {
  const context = { slips: [], openTickets: 0, partial: false, money: formatMoney } as const
  const review = (actualCash: number) =>
    closeReview({ id: 's', actualCash, note: '' }, { ...context, expected: { cash: 125_000, slip: () => 0 } }).text
  // 120,000 counted against 125,000 expected is 5,000 short, and 127,000 is 2,000 over. Both signs
  // are checked, so swapping the operands would fail.
  expect(review(120_000)).toContain(signedMoney(-5_000, formatMoney))
  expect(review(127_000)).toContain(signedMoney(2_000, formatMoney))
})

test('closing a shift asks for the reason of a difference before a manager’s approval', async () => {
  // The shop tolerates a difference of 10,000. The count of 89,999 against 100,000 is 10,001
  // short, just beyond it.
  const stores = [{ id: 'main', name: 'Main', active: true, maxCashDifference: 10_000 }]
  const { shifts, sheets, sent } = createClient(run({ ...base(), stores }, openFor('ana')), 'ana')
  shifts.closeShift('s-ana')
  const confirm = (values: Record<string, string>) => {
    // closeStep 'review' makes the submit count as the final confirmation and not as the step that
    // leads to the review. The two lookups answer null because no real page surrounds this form.
    const form = Object.assign(formOf(values), {
      dataset: { closeStep: 'review' },
      querySelector: () => null,
      closest: () => null,
    })
    return sheets[0]?.submit?.(form)
  }
  await expect(confirm({ actualCash: '89999' })).rejects.toMatchObject({ code: 'DIFFERENCE_REASON_REQUIRED' })
  // The first attempt must be refused before anything is sent; only the one with a reason goes
  // out.
  expect(sent).toEqual([])
  await confirm({ actualCash: '89999', differenceReason: 'Robbed' })
  expect(sent).toHaveLength(1)
})

test('closing a shift compares the count with the latest cash movements of other tills', async () => {
  const stores = [{ id: 'main', name: 'Main', active: true, maxCashDifference: 10_000 }]
  const before = run({ ...base(), stores }, openFor('ana'))
  const { client, shifts, sheets, sent } = createClient(before, 'ana')
  const out = { id: 'out', shiftId: 's-ana', type: 'out', amount: 20_000, reason: 'Ice' } as const
  // Stands for news from another till: syncing swaps in a state where 20,000 was taken out of this
  // drawer.
  const news = async () => void Object.assign(client, { state: run(before, command('cash.move', out)) })
  Object.assign(client, { sync: news })
  shifts.closeShift('s-ana')
  // The count of 80,000 fits only the synced sum, 100,000 less 20,000. Against the old sum it
  // would be 20,000 short, above the limit of 10,000, and a reason would be demanded.
  const form = Object.assign(formOf({ actualCash: '80000' }), { dataset: { closeStep: 'review' } })
  await sheets[0]?.submit?.(form)
  expect(sent).toHaveLength(1)
})

test('closing a shift asks for the slips of a payment method that another till used meanwhile', async () => {
  const before = run({ ...base(), items: [item('tea', 20_000)] }, openFor('ana'))
  const { client, shifts, sheets, sent } = createClient(before, 'ana')
  const payments = [{ methodId: 'qris', amount: 20_000, verified: true }]
  const later = run(before, command('sale.complete', { lines: [{ itemId: 'tea', quantity: 1 }], payments }))
  // The sale paid by qris arrives only with the sync during submit, after the sheet was drawn
  // without a field for it.
  Object.assign(client, { sync: async () => void Object.assign(client, { state: later }) })
  shifts.closeShift('s-ana')
  const container = { innerHTML: '', hidden: true }
  const form = Object.assign(formOf({ actualCash: '100000', 'slip-edc': '5000' }), {
    dataset: { closeStep: 'review' },
    // Only the place for the slip fields is found, so the test can read what is drawn into it.
    querySelector: (what: string) => (what === '[data-close="slips"]' ? container : null),
    closest: () => null,
  })
  await expect(sheets[0]?.submit?.(form)).rejects.toMatchObject({ field: 'slip-qris' })
  expect(sent).toEqual([])
  // The review step is withdrawn, so the next submit leads through the review again, now with the
  // new slip.
  expect(form.dataset).toEqual({})
  expect(container.innerHTML).toContain('name="slip-qris"')
})

test('closing a long shift loads its first sales, which the till no longer has', async () => {
  const stores = [{ id: 'main', name: 'Main', active: true, maxCashDifference: 10_000 }]
  const opened = run({ ...base(), stores, items: [item('coffee', 25_000)] }, openFor('ana'))
  const payments = [{ methodId: 'cash', amount: 25_000 }]
  const sold = run(opened, command('sale.complete', { lines: [{ itemId: 'coffee', quantity: 1 }], payments }))
  // The till starts without any sales, and ensureShift puts them back. The callback may use
  // `client` because it runs only after createClient has returned.
  const { client, shifts, sheets, sent } = createClient({ ...sold, sales: [] }, 'ana', async () => {
    Object.assign(client, { state: sold })
  })
  // The first render starts the loading; its text is ignored, and the wait below renders again
  // until the sale shows up.
  shifts.pages.shifts()
  await vi.waitFor(() => expect(shifts.pages.shifts().text).toContain('Rp\u00a025.000'))
  // The sales are dropped once more, so that closing has to load them itself and can't rely on the
  // page having done so.
  Object.assign(client, { state: { ...sold, sales: [] } })
  shifts.closeShift('s-ana')
  // 125,000 matches only with the sale of 25,000 loaded. Otherwise the count would be 25,000 over,
  // above the limit, and nothing would be sent without a reason.
  await sheets[0]?.submit?.(Object.assign(formOf({ actualCash: '125000' }), { dataset: { closeStep: 'review' } }))
  expect(sent).toHaveLength(1)
})

test('the expected cash of a long shift is hidden while the till lacks its first sales', async () => {
  const stores = [{ id: 'main', name: 'Main', active: true, maxCashDifference: 10_000 }]
  // The setting to show the expected cash is on, so it is the partial history alone that hides the
  // sum here.
  const state = run({ ...base({ showExpectedAtClose: true }), stores }, openFor('ana'))
  const history = { partial: true, from: '2026-04-01T16:00:00.000Z' }
  const { client, shifts, sheets, sent, reports } = createClient({ ...state, history }, 'ana')
  const log: string[] = []
  client.toast = (message) => void log.push(message)
  shifts.closeShift('s-ana')
  const seen = `${shifts.pages.shifts().text}${sheets[0]?.body}`
  expect(seen).toContain('This device lacks the first sales of this shift')
  expect(seen).not.toContain('Expected cash')

  const confirm = (values: Record<string, string>) => {
    const formStub = { dataset: { closeStep: 'review' }, querySelector: () => null, closest: () => null }
    return sheets[0]?.submit?.(Object.assign(formOf(values), formStub))
  }
  // The count equals the starting cash, yet a reason is demanded: without the first sales nobody
  // can tell whether there is a difference.
  await expect(confirm({ actualCash: '100000' })).rejects.toThrow('The difference is not known yet')
  await confirm({ actualCash: '100000', differenceReason: 'None known' })
  // One command was sent, no report was opened, and a single toast was shown in its place.
  expect([sent.length, reports, log.length]).toEqual([1, [], 1])
})

test('the sheet to count a shift opens at once if the server doesn’t answer', () => {
  // This promise never settles, so a sheet that waited for the loading would not appear at all.
  const { shifts, sheets } = createClient(run(base(), openFor('ana')), 'ana', () => new Promise(() => undefined))
  shifts.actions['close-shift']?.({ dataset: { id: 's-ana' } } as unknown as HTMLElement)
  expect(sheets).toHaveLength(1)
})

test('the owner can close another member’s shift from its details, also if shifts are personal', async () => {
  const state = run(base({ personalShifts: true }), openFor('ana'))
  const detailFor = async (actor: string) => {
    // Personal shifts are on, so the test shows that the owner keeps the close button while
    // another cashier doesn't get it.
    const { shifts, sheets } = createClient(state, actor)
    await shifts.shiftDetail('s-ana')
    return sheets[0]?.body
  }
  expect(await detailFor('owner')).toContain('data-action="close-shift" data-id="s-ana"')
  expect(await detailFor('budi')).not.toContain('close-shift')
})

test('a count that is submitted after its sheet was closed closes no shift', async () => {
  const { shifts, sheets, sent } = createClient(run(base(), openFor('ana')), 'ana')
  shifts.closeShift('s-ana')
  // Only an explicit false means that the sheet has gone. The forms of the closing tests above
  // have no isConnected at all, and their counts are sent.
  const left = { dataset: { closeStep: 'review' }, isConnected: false }
  await sheets[0]?.submit?.(Object.assign(formOf({ actualCash: '100000' }), left))
  expect(sent).toEqual([])
})

test('shift details that load late don’t open if something else was pressed meanwhile', async () => {
  let answer = () => {}
  const late = () =>
    new Promise<void>((resolve) => {
      // Hands the resolver to the test, which decides when the details arrive.
      answer = resolve
    })
  const { client, shifts, sheets } = createClient(run(base(), openFor('ana')), 'ana', late)
  const open = async (meanwhile: () => void) => {
    // Not awaited yet, so that `meanwhile` runs between the press and the answer.
    const opening = shifts.actions['shift-detail']?.({ dataset: { id: 's-ana' } } as unknown as HTMLElement)
    meanwhile()
    answer()
    await opening
    return sheets.length
  }
  const payment = () => {
    // Counts as a press on another button, which makes the pending details outdated.
    countPress(client.page)
  }
  expect(await open(payment)).toBe(0)
  // The sheets add up over both calls, so 1 also confirms that the first attempt left none behind.
  expect(await open(() => {})).toBe(1)
})

describe('a cash movement', () => {
  const state = run(base(), openFor('ana'))
  // The photo is required above 50,000, and the table below tries 50,000 and 50,001 to pin down
  // that the limit itself is still allowed.
  const store = { ...state.stores[0], id: 'main', name: 'Main', active: true, cashOutPhotoThreshold: 50_000 }

  // Returns the data sent or the text of the error, so one table can hold accepted and refused
  // movements alike.
  async function send(values: Record<string, string>): Promise<unknown> {
    const { client, sheets, sent } = createClient({ ...state, stores: [store as never] }, 'ana')
    const deps = {
      reasonChoices: () => '',
      readReason: () => ({ reasonId: 'ice', reason: 'Ice' }),
      pickPhoto() {},
      openShift() {},
    }
    createCashMoves(client, deps).cashMove()
    try {
      // Supplier fields are filled in for each case, which shows that cash coming in drops them.
      // The spaces around the name must be trimmed before sending.
      await sheets[0]?.submit?.(formOf({ reasonId: 'ice', supplierId: 'sup', supplierName: ' Toko ', ...values }))
      return sent[0]?.[1]
    } catch (error) {
      return (error as Error).message
    }
  }
  const out = { shiftId: 's-ana', type: 'out', note: '', reasonId: 'ice', reason: 'Ice' }
  const supplier = { supplierId: 'sup', supplierName: 'Toko' }

  test.each([
    ['needs no photo up to the threshold', { type: 'out', amount: '50000' }, { ...out, ...supplier, amount: 50_000 }],
    [
      'needs a photo above the threshold',
      { type: 'out', amount: '50001' },
      `Add the receipt photo: required above ${formatMoney(50_000)}.`,
    ],
    [
      'above the threshold is accepted with one photo',
      { type: 'out', amount: '50001', cashPhoto: 'data:x' },
      { ...out, ...supplier, amount: 50_001, photos: ['data:x'] },
    ],
    ['needs a reason if cash comes in', { type: 'in', amount: '1', note: ' ' }, 'Say why this cash comes in.'],
    [
      'is stored without its supplier and photo if cash comes in',
      { type: 'in', amount: '1', note: 'Change', cashPhoto: 'data:x' },
      { shiftId: 's-ana', type: 'in', amount: 1, note: 'Change' },
    ],
  ])('%s', async (_, values, wanted) => {
    expect(await send(values)).toEqual(wanted)
  })

  const deps = { reasonChoices: () => '', readReason: () => ({ reason: '' }), pickPhoto() {}, openShift() {} }

  test('is accepted if the table that it returns money to has a very long name', async () => {
    const { client, sheets, sent } = createClient(state, 'ana')
    // The repeated part alone has 117 characters, to exceed what a typical typed reason would
    // need.
    const reason = `Returned to the customer · QRIS · ${'Arisan RT 05 '.repeat(9)}`
    createCashMoves(client, deps).payOut({ amount: 5_000, reason, afterPayout() {} })
    await sheets[0]?.submit?.(formOf({ amount: '5000' }))
    const [type, data] = sent[0] ?? ['', {}]
    // The recorded command is run on the state, because sending it proves nothing about whether
    // the shared rules accept so long a reason.
    expect(run(state, command(type, data as never)).cashMovements).toHaveLength(1)
  })

  test.each([
    ['still owed', {}, 1, 1, ''],
    ['returned at another till', { isOwed: false }, 0, 0, 'went back already'],
    ['returned at another till while a manager approved', { isSlow: true }, 1, 0, 'went back already'],
    ['server not reachable', { isHeard: false }, 0, 0, 'needs a connection'],
    ['server not reachable, but only this till knows of the money', { isHeard: false, isOursAlone: true }, 1, 1, ''],
    ['sheet closed while the server was asked', { isLeft: true }, 1, 0, ''],
  ])('returns money only while it is owed: %s', async (_what, now, asked, count, message) => {
    const { isOursAlone = false, isHeard = true, isLeft = false, isSlow = false } = now as Record<string, boolean>
    let { isOwed = true } = now as { isOwed?: boolean }
    const { client, sheets, sent } = createClient(state, 'ana')
    const form = Object.assign(formOf({}), { isConnected: true })
    let syncs = 0
    const sync = async () => {
      // lastSync changes only if the server answered. A sync that ends without changing it is how
      // an unreachable server looks to the code under test.
      if (isHeard && client.envelope) Object.assign(client.envelope, { lastSync: `${++syncs}` })
      form.isConnected = !isLeft
    }
    const money = { amount: 5_000, reason: 'Paid twice', moneyId: 'share-1', afterPayout() {} }
    const rehearsals: string[] = []
    // Wraps the client's command so that each rehearsal reports that a manager must approve, and
    // counts how often that question was raised.
    const command: typeof client.command = async (type, data, options) => {
      const record = await client.command(type, data, options)
      if (!options?.rehearse) return record
      rehearsals.push(type)
      // The money goes back elsewhere during the approval. The debt has to be checked once more
      // after it, or the customer would be paid twice.
      if (isSlow) isOwed = false
      return { ...record, approval: { staffId: 'mia', actions: ['cash.out'] as never } }
    }
    createCashMoves({ ...client, sync, command }, deps).payOut({
      ...money,
      isOwed: () => isOwed,
      isOnlyKnownHere: () => isOursAlone,
    })
    // Turns both outcomes into text: an empty string if the payout passed, the error otherwise.
    const handed = Promise.resolve(sheets[0]?.submit?.(form)).then(() => '', String)
    expect(await handed).toContain(message)
    // No manager is asked for what is refused in any case.
    expect([rehearsals.length, sent.length]).toEqual([asked, count])
  })

  test.each([
    ['card, and cash in this drawer', 's-ana', 39_000, 31_000, [39_000]],
    ['only cash, in this drawer', 's-ana', 0, 31_000, []],
    ['cash in another shift’s drawer', 'before', 39_000, 31_000, [70_000]],
    ['card, and cash in this drawer, with our own server', 's-ana', 39_000, 31_000, [70_000], true],
    ['cash that this drawer paid out', 's-ana', 90_000, -15_000, [90_000]],
    ['cash that this drawer paid out, with our own server', 's-ana', 90_000, -15_000, [75_000], true],
  ])(
    'has the right amount if the money of a refused sale is returned: %s',
    async (_where, cameIn, byCard, inCash, moved, isOwn = false) => {
      // In the cases without an own server, cash that came into this drawer is left out of the
      // movement: of 70,000, with 31,000 in cash, only 39,000 is recorded. If the cash lies in
      // another shift's drawer, all 70,000 leaves this one.
      const { client, sheets, sent } = createClient(isOwn ? state : { ...state, thirdParty: true }, 'ana')
      const came = [
        { methodId: 'card', amount: byCard },
        { methodId: 'cash', amount: inCash },
      ]
      // The customer gets the sum of both parts. With 90,000 by card and -15,000 in cash that is
      // 75,000, but without an own server the movement is 90,000, which includes the 15,000
      // already handed out.
      const amount = inCash + byCard
      const rehearsals: unknown[] = []
      const sums: unknown[] = []
      const command: typeof client.command = (type, data, options) => {
        if (options?.rehearse) rehearsals.push([data, options.word])
        // Gathers the refunded sum of each command, rehearsal first. No later one may exceed it,
        // or the approval given for the rehearsal would not cover what is sent.
        sums.push(refundedAmount(state, { type, data, at: '' }))
        return client.command(type, data, options)
      }
      const money = { amount, reason: 'Refused', moneyId: 'sale', came, cameIn, afterPayout() {} }
      createCashMoves({ ...client, command }, deps).payOut(money)
      await sheets[0]?.submit?.(formOf({}))
      // Only cash that already went out needs this extra sentence for the approving manager;
      // otherwise the word is empty.
      const word = inCash < 0 ? `${formatMoney(-inCash)} of it went out with the refused sale already.` : ''
      expect(rehearsals).toEqual([[expect.objectContaining({ amount }), word]])
      // One PIN is enough for what is sent then.
      expect(Math.max(...sums.map(Number))).toBe(sums[0])
      // An empty list means that the drawer needs no movement: the cash came in and went out of it
      // again.
      expect(sent).toEqual(moved.map((amount) => ['cash.move', expect.objectContaining({ amount })]))
    },
  )

  test('isn’t recorded for returned money if the shop has no shifts', async () => {
    const { client, sheets, sent } = createClient(
      { ...state, settings: { ...state.settings, requireShift: false } },
      'budi',
    )
    const recordPayout = vi.fn()
    createCashMoves(client, deps).payOut({
      amount: 5_000,
      reason: 'EDC',
      moneyId: 'slip',
      recordPayout,
      afterPayout() {},
    })
    await sheets[0]?.submit?.(formOf({}))
    expect(sent).toEqual([])
    // Although no movement is sent, the payout itself must still be noted, and exactly once.
    expect(recordPayout).toHaveBeenCalledOnce()
  })

  test('names the drawer that counts it, if that is a colleague’s at another till', () => {
    const deps = { reasonChoices: () => '', readReason: () => ({ reason: '' }), pickPhoto() {}, openShift() {} }
    const isNamed = (actor: string, deviceId: string) => {
      const { client, sheets } = createClient(state, actor)
      createCashMoves({ ...client, envelope: { version: 1, state, outbox: [], deviceId } }, deps).cashMove()
      return sheets[0]?.body.includes('in the drawer of Ana')
    }
    // The colleague's drawer is named for the owner at another till, but not at the till of that
    // shift, nor for the member whose own shift it is, even on another device.
    expect([isNamed('owner', 'office'), isNamed('owner', 'till-1'), isNamed('ana', 'phone')]).toEqual([
      true,
      false,
      false,
    ])
  })

  test('needs an own shift, which a cashier is offered to open', () => {
    const { client, sheets } = createClient(state, 'budi')
    const openShift = vi.fn()
    const toast = vi.fn<typeof client.toast>()
    const deps = { reasonChoices: () => '', readReason: () => ({ reason: '' }), pickPhoto() {}, openShift }
    createCashMoves({ ...client, toast }, deps).cashMove()
    expect(sheets).toEqual([])
    // Presses the action inside the toast by hand, which shows that the offer leads to openShift.
    toast.mock.calls[0]?.[1]?.action?.run()
    expect(openShift).toHaveBeenCalledOnce()
  })
})
