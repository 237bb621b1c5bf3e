/*
 * Opens the sync sheet over hand-made workspaces and checks its texts, the buttons it offers and
 * what it sends again. `refusal` makes a refused row, and `sheetOver` connects the sheet to a fake
 * client whose dialogs answer at once. Whatever leaves the till ends up in `sent` in the order of
 * the calls, and the latest sheet is kept in `shown`. Tests that need a history run commands
 * through `applyCommand` instead of writing the resulting state by hand.
 */
import { expect, test } from 'vitest'
import { applyCommand } from '../../shared/engine/apply.ts'
import { COMMANDS } from '../../shared/engine/commands.ts'
import type { Approval, ClientCommand } from '../../shared/state/command.ts'
import { command, shop } from '../../shared/testing/shop.ts'
import type { CashPayout } from '../client/cash-payout.ts'
import type { Client, SheetOptions, SubmitHandler } from '../client/client.ts'
import type { StaffGrant } from '../client/signed-in.ts'
import type { Envelope, RejectedRow } from '../device/envelope.ts'
import type { Markup } from '../ui/html.ts'
import { commandLabel } from './refused-row.ts'
import { createSyncSheet } from './sync-sheet.ts'

const NOW = '2026-03-02T04:00:00.000Z'
const sale = { total: 50_000, cash: 50_000, storeId: 'main', shiftId: null }
/**
 * A cash sale of 50,000 by ana, refused with the given code. `more` replaces whole properties, so
 * a test that passes its own `command` or `sale` has to give it complete.
 */
const refusal = (code: string, more: Partial<RejectedRow> = {}): RejectedRow => ({
  id: 'r1',
  code,
  message: 'In the words of the server',
  status: 409,
  at: NOW,
  command: command(
    'sale.complete',
    { number: 'K7-3', lines: [{ quantity: 0.1 }, { quantity: 0.2 }] },
    { actor: 'ana' },
  ),
  sale,
  ...more,
})

/** Opens the sheet on a workspace, and records what it shows and sends again. */
function sheetOver(more: Partial<Envelope>, grant: Partial<StaffGrant> | null = null) {
  // Entries differ in shape: a string for a posted path, an array for the arguments of `requeue`,
  // an object for a payout.
  const sent: unknown[] = []
  const shown = {
    body: '',
    submit: null as SubmitHandler | null,
    onSync: () => {},
    isOwed: undefined as CashPayout['isOwed'],
  }
  /** Refusals of this till that others have settled. */
  const settled: Array<{ id: string }> = []
  const client = {
    envelope: { version: 1, state: shop(), outbox: [], deviceId: 'till', ...more } as Envelope,
    // A getter, because `persist` and some tests replace the whole envelope. A plain property
    // would keep the state of the first one.
    get state() {
      return client.envelope.state
    },
    page: { lastError: '', activeStore: 'main', notKept: false, signedOut: false },
    // Amounts have no thousands separators, so the expected texts contain plain digits such as Rp
    // 50000.
    money: (amount: number) => `Rp ${amount}`,
    errorText: (error: Error) => error.message,
    now: () => NOW,
    actor: () => 'ana',
    networkDown: () => false,
    sync: async () => undefined,
    // Every path gets the same answer. Only POST requests are recorded, so a mere question to the
    // server leaves `sent` empty. The answer holds the `settled` array itself, so rows that a test
    // adds later are seen by the next request.
    async request(method: string, path: string) {
      if (method === 'POST') sent.push(path)
      return { settled }
    },
    async persist(change: (envelope: Envelope) => Envelope) {
      client.envelope = change(client.envelope)
    },
    // Each call overwrites the sheet before it, including its submit handler and `onSync`. The
    // title and the other options are dropped.
    showModal(_title: string, body: Markup, submit: SubmitHandler | null, { onSync }: SheetOptions) {
      Object.assign(shown, { body: body.text, submit, onSync })
    },
  }
  const sheet = createSyncSheet(client as unknown as Client, {
    page: { querySelector: () => null } as unknown as Document,
    syncer: { requeue: async (...args) => void sent.push(args), keep: async () => undefined },
    // Yields no grant by default, so a test that signs again has to pass one to `sheetOver`.
    verifyStaffPin: async () => grant as StaffGrant | null,
    askReason: (_type, _options, run) => void run({ reason: 'Cold' }),
    payOut({ amount, came, isOwed }) {
      // No money is paid out here. `isOwed` is kept, so that a test can ask it at a moment of its
      // choice.
      sent.push({ amount, came })
      shown.isOwed = isOwed
    },
    // The approver's id is built from the author. An expected `not ana` thus proves two things:
    // approval was asked for, and the author was passed along.
    askApproval: async (needs, { author } = {}) => ({
      staffId: `not ${author}`,
      actions: needs as Approval['actions'],
    }),
  })
  return { ...sheet, client, shown, sent, settled }
}

/**
 * Keeps the order and any repeats of the buttons, so comparing with a list also checks their
 * sequence.
 */
const actionsIn = (markup: string) => [...markup.matchAll(/data-action="([^"]+)"/g)].map(([, action]) => action)

test.each([
  ['can be kept or sent again', refusal('X'), ['sync-keep', 'sync-retry']],
  ['can only be sent again once it was kept', refusal('X', { kept: true }), ['sync-retry']],
  [
    'can be approved if its approval is invalid',
    refusal('APPROVAL_GRANT_INVALID'),
    ['sync-approve', 'sync-keep', 'sync-retry'],
  ],
  ['can be signed again if its grant has expired', refusal('STAFF_GRANT_EXPIRED'), ['sync-resign', 'sync-retry']],
  [
    'can’t be signed again if its author was deleted',
    refusal('STAFF_GRANT_EXPIRED', { command: command('shift.open', {}, { actor: 'gone' }) }),
    ['sync-keep', 'sync-retry'],
  ],
  [
    'can’t be signed again if its author was dismissed',
    refusal('GRANT_REVOKED', { command: command('shift.open', {}, { actor: 'budi' }) }),
    ['sync-keep', 'sync-retry'],
  ],
])('a refused command %s', (_name, row, expected) => {
  // Budi is still listed but inactive, while `gone` has no entry. The table needs both kinds of
  // author who can't sign any more.
  const staff = [...shop().staff, { id: 'budi', name: 'Budi', role: 'cashier', active: false }]
  const markup = sheetOver({ state: shop({ staff }) }).rejectedRow(row).text
  // The button for settling money is left out, since this table is only about what happens to the
  // command.
  expect(actionsIn(markup).filter((action) => action !== 'sync-money-resolve')).toEqual(expected)
})

test.each([
  ['charge to a closed room account', 'ACCOUNT_CLOSED'],
  ['payment with a spent gift card', 'PREPAID_INSUFFICIENT'],
  ['pickup of a paid order that was changed meanwhile', 'ENGAGEMENT_LINES_LOCKED'],
])('a refused %s can be settled', (_, code) => {
  // Both `cash` and `taken` are 0, so the button must not depend on money having come into the
  // drawer.
  const sale = { total: 60_000, cash: 0, taken: 0, shiftId: null, storeId: 'main' }
  const row = refusal(code, { command: command('sale.complete'), sale })
  expect(actionsIn(sheetOver({}).rejectedRow(row).text)).toContain('sync-money-resolve')
})

test('the sync sheet asks to open the https address if the browser can’t keep the page', () => {
  const { client, shown, syncStatus } = sheetOver({})
  syncStatus()
  expect(shown.body).not.toContain('https')
  // The flag changes between two openings of the same sheet, so it has to be read each time the
  // sheet is built.
  client.page.notKept = true
  syncStatus()
  expect(shown.body).toContain('https')
})

test('the sync sheet lists the queue and offers to send it, but not in the demo', () => {
  const outbox = Array.from({ length: 12 }, (_, index) => command('shift.open', {}, { id: `waits-${index}` }))
  const workspace = { outbox: [...outbox, command('print.reprint')], rejected: [refusal('X')] }
  const real = sheetOver(workspace)
  real.syncStatus()
  // A long queue is cut short: of the twelve waiting ids, nine are found in the markup.
  expect(real.shown.body.match(/waits-\d+/g)).toHaveLength(9)
  // 0.1 + 0.2 gives 0.30000000000000004 in floating point, so this also checks that the quantity
  // is rounded for display.
  expect(real.shown.body).toContain('#K7-3 · 0,3 items · Rp 50000')
  // The refused row brings buttons of its own, so only the last two are compared.
  expect(actionsIn(real.shown.body).slice(-2)).toEqual(['sync', 'export-backup'])

  const demo = sheetOver({ ...workspace, demo: true })
  demo.syncStatus()
  // Here the whole list is compared: in the demo, the refused row must not offer its buttons
  // either.
  expect(actionsIn(demo.shown.body)).toEqual(['export-backup'])
})

test('an open sync sheet is updated once the queue was sent', () => {
  const { client, shown, syncStatus } = sheetOver({ outbox: [command('shift.open', {}, { id: 'waits' })] })
  client.page.lastError = 'No answer'
  syncStatus()
  // Stands for a finished sync: the error is cleared and the envelope replaced while the sheet
  // stays open. `onSync` must read both again instead of using the values from the opening.
  client.page.lastError = ''
  client.envelope = { ...client.envelope, outbox: [] }
  shown.onSync()
  expect(shown.body).not.toMatch(/No answer|waits/)
})

test('signing again needs a valid grant, and sends all of the member’s commands that need it', async () => {
  const pin = { value: '4711' }
  // Gives the same field for any name, so the test can check afterwards that the PIN was emptied.
  const form = { elements: { namedItem: () => pin } } as unknown as HTMLFormElement
  // Only `r0` may go along with `r1`. The others are already settled, refused for a reason that a
  // signature doesn't cure, or made by somebody else.
  const others = [
    refusal('GRANT_REVOKED', { id: 'r0' }),
    refusal('GRANT_REVOKED', { id: 'given back', resolution: { how: 'returned', actor: 'ana', at: NOW } }),
    refusal('X', { id: 'content' }),
    refusal('GRANT_REVOKED', { id: 'ben', command: command('shift.open', {}, { actor: 'ben' }) }),
  ]
  const rejected = [...others, refusal('STAFF_GRANT_EXPIRED')]
  const sign = async (expiresAt: number) => {
    // A new sheet for each expiry time, so that `sent` starts empty. `resignRejected` only opens
    // the form; submitting it checks the grant and sends.
    const sheet = sheetOver({ rejected }, { grant: 'fresh', expiresAt })
    sheet.resignRejected('r1')
    await sheet.shown.submit?.(form)
    return sheet.sent
  }
  // A grant that ends exactly now has already expired. One millisecond more is enough, as the
  // second call shows.
  await expect(sign(Date.parse(NOW))).rejects.toThrow('Sign in online again')
  expect(pin.value).toBe('')
  // All of this member's offline commands in their order, without settled ones.
  expect(await sign(Date.parse(NOW) + 1)).toEqual(['r0', 'r1'].map((id) => [id, { grant: 'fresh' }]))
})

test('a refund whose approval was revoked before it was sent is approved again', async () => {
  const approval: Approval = { staffId: 'owner', actions: ['refund'], grant: 'revoked' }
  const refund = command('sale.refund', { saleId: 's1', lines: [] }, { actor: 'ana', approval })
  const sheet = sheetOver({ rejected: [refusal('APPROVAL_GRANT_INVALID', { command: refund })] })
  await sheet.actions['sync-approve']?.({ dataset: { id: 'r1' } } as unknown as HTMLElement)
  // The new approval replaces the old one as a whole: neither the owner's id nor the revoked grant
  // may remain.
  expect(sheet.sent).toEqual([['r1', { approval: { staffId: 'not ana', actions: [{ action: 'refund' }] } }]])
})

test('sending again asks for a missing reason, or for a manager if the author may not send it', async () => {
  const lines = [{ id: 'a', itemId: 'coffee', quantity: 2 }]
  // The line went from 3 to 2 coffees, so 3 − 2 = 1 was taken off. That is the removal for which a
  // reason is missing.
  const save = command('ticket.save', { id: 't', lines, changedFrom: { lines: [{ ...lines[0], quantity: 3 }] } })
  const sold = refusal('GRANT_REVOKED', { id: 'r2', command: command('sale.complete', {}, { actor: 'gone' }) })
  const row = refusal('REASON_REQUIRED', { command: save, sale: undefined as never })
  // The sale's shift has been closed since.
  const tip = refusal('FORBIDDEN', { id: 'r3', command: command('sale.tip', {}, { actor: 'ana' }) })
  const sheet = sheetOver({ rejected: [row, sold, tip] })
  expect(sheet.rejectedRow(row).text).toContain('Taken off: 1 × coffee')
  for (const id of ['r1', 'r2', 'r3'])
    await sheet.actions['sync-retry']?.({ dataset: { id } } as unknown as HTMLElement)
  // What is added depends on the cause. The first command keeps its author and gets the reason in
  // its data, while the other two keep their data and get the approver as their actor.
  expect(sheet.sent).toEqual([
    ['r1', { data: { ...save.data, voidReason: { reason: 'Cold' } } }],
    ['r2', { actor: 'not gone' }],
    ['r3', { actor: 'not ana' }],
  ])
})

/**
 * Negative amounts stand for money that went out, for which the sheet has to ask another question
 * than for money that came in.
 */
const given = { ...sale, total: -50_000, cash: -50_000 }
test.each([
  ['X', 'sale.complete', sale, 'returned', 'only if they have paid again', ['r1', {}]],
  ['GRANT_REVOKED', 'account.settle', sale, 'repaid', 'no such receipt', ['r1', { actor: 'not gone' }]],
  ['X', 'sale.refund', given, 'returned', 'if the guest has the money', ['r1', {}]],
  ['X', 'cash.move', given, 'returned', 'only if that was undone', ['r1', {}]],
] as const)(
  'sending a settled refusal again asks for confirmation (%s, %s)',
  async (code, type, facts, how, says, sent) => {
    const resolution = { how, actor: 'ana', at: NOW }
    // An author who no longer exists makes the sheet send the command under the approver's name.
    // With ana as the author, it goes out unchanged.
    const made = command(type, {}, { actor: code === 'X' ? 'ana' : 'gone' })
    const sheet = sheetOver({ rejected: [refusal(code, { command: made, sale: facts, resolution })] })
    await sheet.actions['sync-retry']?.({ dataset: { id: 'r1' } } as unknown as HTMLElement)
    // Up to here only the question is open. Nothing may be sent before it is confirmed.
    expect([sheet.sent, sheet.shown.body]).toEqual([[], expect.stringContaining(says)])
    await sheet.shown.submit?.({} as HTMLFormElement)
    expect(sheet.sent).toEqual([sent])
    // After another refusal, its money is unsettled again.
    expect(sheet.client.envelope.rejected?.[0]).not.toHaveProperty('resolution')
  },
)

test('a refused sale names the table on which its dishes are still to be paid', () => {
  const dish = { id: 'a', itemId: 'coffee', quantity: 1 }
  // Table 2 holds the same dish and names `t` in `cameFrom`, so a sale for `t` can be traced to
  // it. Nothing leads from `gone` to a table, so that money goes back.
  const state = shop({ tickets: [{ id: 'n', name: 'Table 2', lines: [dish], cameFrom: ['t'] }] })
  const paid = (ticketId: string) =>
    refusal('TICKET_REVISION_CONFLICT', { command: command('sale.complete', { ticketId, lines: [dish] }) })
  const { rejectedRow } = sheetOver({ state })
  expect(rejectedRow(paid('t')).text).toContain('still to be paid on Table 2')
  expect(rejectedRow(paid('gone')).text).toContain('give this money back')
})

test.each([
  ['TICKET_CLOSED', 'Another till has closed this table'],
  ['UNKNOWN_TICKET', 'No receipt counts this money. Give it back'],
])('a refused share says why no ticket counts it (%s)', (code, why) => {
  const share = { ticketId: 't', methodId: 'qris', amount: 5_000 }
  const part = { ...share, cash: 0, type: 'qris', reference: null, payer: null, shiftId: null, storeId: null }
  // The money of a share is in `part`, so the sale that `refusal` puts into each row has to be
  // removed.
  const row = { ...refusal(code, { command: command('ticket.pay', share), part }), sale: undefined as never }
  expect(sheetOver({ rejected: [row] }).rejectedRow(row).text).toContain(why)
})

test('a refused sale shows how much of its money the till has already refunded', () => {
  const sold = refusal('TICKET_REVISION_CONFLICT', { command: command('sale.complete', { id: 's1', ticketId: 't' }) })
  // `saleId` ties the refund to the refused sale. With 20,000 of 50,000 given back, 30,000 are
  // left to settle.
  const given = { command: command('sale.refund', { saleId: 's1' }), sale: { ...sale, total: -20_000, cash: -20_000 } }
  const refund = refusal('UNKNOWN_SALE', { ...given, id: 'r2' })
  const { rejectedRow } = sheetOver({ rejected: [sold, refund] })
  // The remaining amount can still be settled.
  for (const text of ['give this money back', 'already got Rp 20000 of this money back']) {
    expect(rejectedRow(sold).text).toContain(text)
  }
  // The refund's own row has to name the link too, since it was refused along with the payment it
  // returns.
  expect(rejectedRow(refund).text).toContain('This gives back a payment that was refused too')
})

test.each([
  ['more than', { taken: -13_000, cash: -27_000 }, /given back: Rp 13000 .*: cash [-−]Rp 27000/],
  ['as much as', { taken: 0, cash: -21_000 }, /amounts: cash [-−]Rp 21000/],
])('a refused sale shows the cash missing in the drawer if it gave back %s its card payment', (_how, money, told) => {
  // The difference between `taken` and `cash` is the card payment: 14,000 in the first case,
  // 21,000 in the second. Only the first gave back more than that, so only there a sum is named as
  // given back.
  const row = refusal('TICKET_REVISION_CONFLICT', { sale: { ...sale, ...money } })
  expect(sheetOver({ rejected: [row] }).rejectedRow(row).text).toMatch(told)
})

test('a refused removal of a dish links to the receipt if the dish was paid', () => {
  // Each dish has its item's name as its line id, so the same lines can be matched in the tickets,
  // the receipt and the commands.
  const [coffee, tea] = ['coffee', 'tea'].map((itemId) => ({ id: itemId, itemId, quantity: 1 }))
  const paid = command('sale.complete', {
    id: 's1',
    number: 'K7-9',
    ticketId: 'gone',
    lines: [coffee, tea],
    payments: [{ methodId: 'cash', amount: 40_000 }],
  })
  const tickets = [
    { id: 'n', name: 'Table 2', lines: [coffee] },
    { id: 'gone', storeId: 'main', lines: [coffee, tea] },
  ]
  const state = applyCommand(shop({ tickets } as never), paid)
  // Only the tea is missing from the new lines. The text below therefore speaks of 15,000, not of
  // the 40,000 that were paid for both dishes.
  const off = command('ticket.save', { id: 'gone', lines: [coffee], changedFrom: { lines: [coffee, tea] } })
  const share = command('ticket.pay', { ticketId: 'n', methodId: 'cash', amount: 5_000 })
  // The share is applied after the sale, so this state holds both the receipt K7-9 and 5,000
  // already paid on Table 2.
  const { rejectedRow } = sheetOver({ state: applyCommand(state, share) })
  const shown = (code: string, made: ClientCommand) =>
    rejectedRow({ ...refusal(code, { command: made }), sale: undefined as never }).text
  const row = shown('APPROVAL_REQUIRED', off)
  expect(row).toContain('receipt K7-9. If the guests didn’t have it, give back Rp 15000')
  // Sending the removal again isn't offered for a dish that is on a receipt.
  expect(actionsIn(row)).toEqual(['receipt', 'sync-keep'])
  const closed = command('ticket.delete', { id: 'n', changedFrom: { lines: [coffee] } })
  expect(shown('TICKET_HAS_PAYMENTS', closed)).toContain('Guests have paid Rp 5000 in shares on Table 2')
})

test('a refused payment pays back only the rest if its slip was partly counted elsewhere', async () => {
  const [qris, cash] = [
    { methodId: 'qris', amount: 12_000 },
    { methodId: 'cash', amount: 5_000 },
  ]
  // The ticket has to exist before a payment can be booked on it. This payment counts 4,000 of the
  // same 12,000 slip.
  const made = [
    command('ticket.save', { id: 't', lines: [{ id: 'a', itemId: 'coffee', quantity: 1 }] }),
    command('ticket.pay', { ticketId: 't', methodId: 'qris', amount: 4_000, verified: true }),
  ]
  const row = refusal('PAYMENT_ALREADY_ALLOCATED', {
    command: command('sale.complete', { ticketId: 't', payments: [qris, cash] }),
    sale: { ...sale, total: 17_000, cash: 5_000, shiftId: 'day' },
  })
  const till = sheetOver({ rejected: [row], state: made.reduce(applyCommand, shop()) })
  expect(till.rejectedRow(row).text).toContain('only Rp 13000 go back')
  till.actions['sync-money-rest']?.({ dataset: { id: 'r1', action: 'sync-money-rest' } } as unknown as HTMLElement)
  // 12,000 + 5,000 were paid and 4,000 are counted elsewhere, so 13,000 go back. The difference is
  // taken from the QRIS payment, which drops to 8,000, while the cash stays whole.
  expect(till.sent).toEqual([{ amount: 13_000, came: [{ ...qris, amount: 8_000 }, cash] }])

  // The server's list of settled rows is still empty, so the money is owed. The same question gets
  // another answer once the row is in that list.
  expect(await till.shown.isOwed?.()).toBe(true)
  // A manager without a shift returned it at another till, so no drawer records it.
  till.settled.push({ id: 'r1' })
  expect(await till.shown.isOwed?.()).toBe(false)
})

test('refused money isn’t paid out if its payment is sent again while the server is asked', async () => {
  const { actions, client, shown } = sheetOver({ rejected: [refusal('TICKET_OVERPAID')] })
  actions['sync-money-cash']?.({ dataset: { id: 'r1' } } as unknown as HTMLElement)
  // Not awaited yet: the row must disappear while the question is under way. Whoever looks at the
  // envelope only before asking would still pay.
  const isOwed = shown.isOwed?.()
  client.envelope = { ...client.envelope, rejected: [] }
  expect(await isOwed).toBe(false)
})

test('returning refused money is reported to the server at once, so that no other till returns it', async () => {
  const { actions, sent } = sheetOver({ rejected: [refusal('TICKET_CLOSED')] })
  await actions['sync-money-resolve']?.({ dataset: { id: 'r1', how: 'returned' } } as unknown as HTMLElement)
  // Exactly one request goes out, and the command itself isn't sent again.
  expect(sent).toEqual(['/api/rejections/r1/settled'])
})

test('a refused refund of a share links to the receipt that counts the share', () => {
  const lines = [{ id: 'a', itemId: 'coffee', quantity: 1 }]
  const share = { id: 'p1', ticketId: 't', methodId: 'cash', amount: 5_000 }
  const sold = { id: 's1', number: 'K7-9', ticketId: 't', lines, payments: [{ methodId: 'cash', amount: 20_000 }] }
  // The order matters: the share needs its ticket, and the sale then closes it. The receipt's
  // 20,000 and the share's 5,000 together pay the coffee.
  const made = [
    command('ticket.save', { id: 't', lines }),
    command('ticket.pay', share),
    command('sale.complete', sold),
  ]
  const back = command('ticket.refundPayment', { paymentId: 'p1' })
  const part = { ...share, amount: -5_000, cash: -5_000, type: 'cash', reference: null, payer: null }
  const row = refusal('TICKET_CLOSED', { command: back, part: { ...part, shiftId: null, storeId: null } })
  const sale = { total: 25_000, cash: -5_000, taken: -5_000, shiftId: null, storeId: 'main' }
  const withLess = refusal('TICKET_REVISION_CONFLICT', {
    command: command('sale.complete', { ticketId: 't', lines }),
    sale,
  })
  const { rejectedRow } = sheetOver({ state: made.reduce(applyCommand, shop()) })
  // Two ways to give the share back: a refund of its own, and a sale that returns 5,000 in cash.
  // Both must lead to the receipt that already counts it.
  for (const refused of [row, withLess]) {
    const { text } = rejectedRow(refused)
    expect(text).toContain('receipt K7-9 counts it as paid')
    expect(actionsIn(text)).toContain('receipt')
  }
})

test('commands that a till creates by itself have a readable name in the queue', () => {
  const types = ['drawer.open', 'receipt.issue', 'ticket.lines.add', 'ticket.claim', 'production.printed']
  const { syncStatus, shown } = sheetOver({ outbox: types.map((type) => command(type)) })
  syncStatus()
  // A raw type in the text would mean that no name was found for it.
  for (const type of types) expect(shown.body).not.toContain(type)
})

test('every type of command has a name in the sync sheet', () => {
  // A type without a name comes back unchanged. Comparing the filtered list with an empty one
  // makes a failure show which types lack a name.
  expect([...COMMANDS.keys()].filter((type) => commandLabel(type) === type)).toEqual([])
})

test('commands that the server lost are listed with their amounts until somebody confirms them', async () => {
  const row = { entity: null, actor: 'ana', deviceId: 'till', at: NOW, refId: null }
  // The ticket comes first here, but the pattern below expects the sale before it, so the sheet
  // must not simply keep this order.
  const gone = [
    { ...row, id: 'a', type: 'ticket.save' },
    { ...row, id: 'b', type: 'sale.complete', number: 'K7-9', total: 50_000, customer: 'Dewi' },
  ]
  const { syncStatus, actions, client, shown } = sheetOver({ putBack: { at: NOW, behind: {}, gone } })
  syncStatus()
  expect(shown.body).toMatch(/sales of Rp 50000.+Sale · #K7-9 · Dewi.+Rp 50000.+Open ticket/s)
  // Confirming removes the whole `putBack` entry from the envelope, so the list doesn't come up
  // again.
  await actions['sync-missing-seen']?.({} as HTMLElement)
  expect(client.envelope.putBack).toBeUndefined()
})

test.each([
  ['an enrolled till', 'device', 'enroll-code-entry'],
  ['the owner’s device', 'owner', 'reconnect'],
] as const)('the sheet offers %s a new sign-in if the server has signed it out', (_name, kind, action) => {
  const { client, shown, syncStatus } = sheetOver({ principal: { kind } })
  client.page.signedOut = true
  syncStatus()
  // The list is complete, so a till that is signed out doesn't offer to send its queue, but its
  // backup can still be exported.
  expect(actionsIn(shown.body)).toEqual([action, 'export-backup'])
})
