/*
 * Runs ticket commands on a small test shop and checks the stored ticket or the text of the
 * refusal. The cases cover saves with and without a revision, lines added from several tills, and
 * claims that expire. Several tests start from one shared state, such as `open` or `claimed`, so
 * they rely on `run` returning a new state and leaving the given one unchanged.
 */
import { describe, expect, it } from 'vitest'
import type { BasketLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { command, refusal, run, shop } from '../testing/shop.ts'
import { ticketClaim } from './ticket-claim.ts'

/**
 * Neither dish has an id, so each save has to number them.
 */
const coffee: BasketLine = { itemId: 'coffee', quantity: 1 }
const tea: BasketLine = { itemId: 'tea', quantity: 1 }
/**
 * The actor stays `owner` unless named, so two tills can stand for the same person.
 */
const from = (deviceId: string, actor = 'owner') => ({ deviceId, actor })
/**
 * The builders aim at ticket `t1`. `data` overrides the content of the command, and `more` its
 * outer fields, such as its id, device or time.
 */
const save = (data: object = {}, more = {}) => command('ticket.save', { id: 't1', lines: [coffee], ...data }, more)
const add = (data: object = {}, more = {}) => command('ticket.lines.add', { id: 't1', lines: [tea], ...data }, more)
const claim = (data: object = {}, more = {}) => command('ticket.claim', { id: 't1', ...data }, more)
const ticket = (state: State) => state.tickets[0]!
const voidReason = { reason: 'Entry error' }
/**
 * Names the ticket, so completing this sale closes `t1`.
 */
const pay = command('sale.complete', {
  lines: [coffee],
  ticketId: 't1',
  payments: [{ methodId: 'cash', amount: 25_000 }],
})

describe('saving a ticket', () => {
  // Leaves `t1` at revision 2, last changed by `ana` on `till-2`. The expected revisions below
  // build on this.
  const open = run(shop(), save({}, from('till-1')), save({}, from('till-2', 'ana')))

  it.each<[string, object, string, string]>([
    [
      'without a revision is refused if another till changed it last',
      {},
      'till-3',
      'TICKET_REVISION_REQUIRED: Ticket "t1" is at revision 2 by ana at ',
    ],
    ['without a revision is accepted from the till that changed it last', {}, 'till-2', 'passed: 3'],
    ['with its current revision is accepted', { expectedRevision: 2 }, 'till-3', 'passed: 3'],
    [
      'with an older revision, and without its copy, is refused',
      { expectedRevision: 1 },
      'till-2',
      'TICKET_REVISION_CONFLICT: Ticket "t1" changed on another',
    ],
    [
      'with a revision as text is refused',
      { expectedRevision: '2' },
      'till-3',
      'INVALID_TYPE: data.expectedRevision must be a whole',
    ],
    ['with a field that only the engine sets is refused', { revision: 9 }, 'till-2', 'UNKNOWN_FIELD: data.revision'],
    ['with an unknown item is refused', { lines: [{ itemId: 'x', quantity: 1 }] }, 'till-2', 'UNKNOWN_ITEM'],
    ['with a discount without a reason is refused', { discount: 500 }, 'till-2', 'REASON_REQUIRED: data.discount'],
    [
      'that doesn’t exist is refused if a revision is given',
      { id: 't2', expectedRevision: 3 },
      'till-1',
      'this save was built on revision 3',
    ],
  ])('%s', (_name, data, device, result) => {
    // `refusal` gives the error text, or `passed: ` with the result, so one check serves both
    // outcomes: an accepted save gives 2 + 1 = 3. The actor here is `owner`, not `ana`, so the
    // accepted save without a revision depends on the till and not on the person.
    expect(refusal(() => ticket(run(open, save(data, from(device)))).revision)).toContain(result)
  })

  it('treats a stored ticket without a revision as revision 0', () => {
    const old = shop({ tickets: [{ id: 't1', lines: [coffee] }] })
    expect(refusal(() => run(old, save()))).toContain('TICKET_REVISION_REQUIRED')
    // The missing revision counts as 0, which matches the expected one, and the save raises it to
    // 1.
    expect(ticket(run(old, save({ expectedRevision: 0 }))).revision).toBe(1)
  })

  it('replaces all its fields, but keeps plugin data and the order type if they are left out', () => {
    const ext = {}
    const stored = { id: 't1', lines: [coffee], revision: 1, ext, orderTypeId: 'takeaway', note: 'Window' }
    const after = ticket(run(shop({ tickets: [stored] }), save()))
    expect(after).toMatchObject({ ext, orderTypeId: 'takeaway', storeId: 'main', name: '' })
    expect(after).not.toHaveProperty('note')
    // Null is a value that was sent, unlike a field left out, so it replaces the stored plugin
    // data.
    expect(ticket(run(shop({ tickets: [stored] }), save({ ext: null }))).ext).toBeNull()
  })

  it('gives each new line a unique id', () => {
    const two = run(shop(), save({ lines: [coffee, tea] }))
    const [, second] = ticket(two).lines
    // The kept line `t1:line2` moves to the front. Coffee, now second, finds number 2 taken and
    // gets 3; tea, now third, finds 3 taken and gets 4. Number 1 is free but isn't used again,
    // since the search starts at the line's position.
    const after = run(two, save({ lines: [second, coffee, tea] }))
    expect(ticket(after).lines.map((line) => line.id)).toEqual(['t1:line2', 't1:line3', 't1:line4'])
  })

  it.each([
    ['paid', pay],
    ['deleted', command('ticket.delete', { id: 't1', voidReason })],
  ])('doesn’t reopen a ticket that was %s', (_name, close) => {
    const closed = run(open, close)
    // Each late command runs on the same closed state, so one refusal can't affect the next.
    for (const late of [save(), add(), claim()]) {
      expect(refusal(() => run(closed, late))).toContain('TICKET_CLOSED')
    }
  })

  it('without an id uses the id of the command, unless a ticket had it before', () => {
    // The third argument sets the id of the command itself, which becomes the id of the ticket.
    const unnamed = (id: string) => command('ticket.save', { lines: [coffee] }, { id })
    expect(refusal(() => run(open, unnamed('t1')))).toContain('TICKET_EXISTS')
    const closed = run(shop(), unnamed('t1'), pay)
    for (const late of [save(), add(), claim()]) {
      expect(refusal(() => run(closed, late))).toContain('TICKET_CLOSED')
    }
  })
})

describe('adding lines to a ticket', () => {
  it('keeps the lines of all tills and their authors', () => {
    // The first line has an id that is also a special property name in JavaScript, and it must
    // survive as an ordinary id. Added lines are numbered after their command: `c-own` with two
    // teas gives `c-own:1` and `c-own:2`.
    const after = run(
      shop(),
      save({ lines: [{ ...coffee, id: '__proto__' }] }),
      add({ name: null, storeId: 'main' }, { id: 'c-ana', ...from('till-2', 'ana') }),
      add({ lines: [tea, tea] }, { id: 'c-own', ...from('till-3') }),
    )
    expect(ticket(after).lines.map((line) => line.id)).toEqual(['__proto__', 'c-ana:1', 'c-own:1', 'c-own:2'])
    expect(ticket(after)).toMatchObject({ revision: 3, lineAuthors: { 'c-ana:1': 'ana', 'c-own:2': 'owner' } })

    const { lines } = ticket(after)
    // `lines[1]` is the line that `ana` added, and it keeps her as author although `owner` saves.
    // The coffee is new at position 2 and gets the sender. Authors of lines that were left out
    // disappear.
    const saved = run(after, save({ lines: [lines[1], coffee], expectedRevision: 3 }))
    expect(ticket(saved).lineAuthors).toEqual({ 'c-ana:1': 'ana', 't1:line2': 'owner' })
  })

  it('works on a waiter’s phone, which doesn’t know the ticket’s customer', () => {
    const customers = [{ id: 'sari', name: 'Sari', groupId: 'club', points: 5 }]
    const prices = { customerGroups: [{ id: 'club', name: 'Club' }], tickets: [], customers }
    const state = run(shop(prices), save({ customerId: 'sari', customerGroupId: 'club', redeemedPoints: 5 }))
    // The phone has the ticket with its customer id, but an empty customer list. Only the `waiter`
    // profile lets the add pass: the same state without it is refused below.
    const phone = { ...state, customers: [], history: { profile: 'waiter' } }
    expect(ticket(run(phone, add()))).toMatchObject({ customerId: 'sari', lines: [coffee, tea] })
    expect(refusal(() => run({ ...phone, history: {} }, add()))).toContain('UNKNOWN_CUSTOMER')
  })

  it('opens a new ticket if its id is unknown', () => {
    const opened = ticket(run(shop(), add({ name: 'Table 4', note: null }, from('till-2', 'ana'))))
    expect(opened).toMatchObject({ name: 'Table 4', customerId: null, createdBy: 'ana', revision: 1 })
    expect(opened).not.toHaveProperty('note')
  })

  it.each<[object, string]>([
    [{ note: 'No ice' }, 'TICKET_ADD_CONFLICT: Ticket "t1" has another note now: reload it'],
    [{ lines: [{ ...tea, id: 't1:line1' }] }, 'TICKET_ADD_CONFLICT: Line t1:line1 is already on ticket "t1"'],
    [
      {
        lines: [
          { ...tea, id: 'a' },
          { ...tea, id: 'a' },
        ],
      },
      'TICKET_ADD_CONFLICT: Line a is already',
    ],
    [{ lines: [] }, 'INVALID_ARRAY: data.lines needs at least 1 item'],
    [{ lines: [{ ...tea, discount: 500 }] }, 'REASON_REQUIRED: data.lines[0].discount'],
  ])('refuses %j', (data, message) => {
    // The ticket holds one line, `t1:line1`, and no note. That is why the second case collides
    // with a stored line, while the two lines `a` collide with each other.
    expect(refusal(() => run(run(shop(), save()), add(data)))).toContain(message)
  })
})

describe('a claim on a ticket', () => {
  // The end of a claim made without `minutes`. At exactly this time the claim no longer holds,
  // which the tests below use as the boundary.
  const until = '2026-03-02T04:10:00.000Z'
  const ana = from('till-2', 'ana')
  const claimed = run(shop(), save(), claim())

  it('stops other staff from replacing or deleting it until the claim expires', () => {
    expect(ticket(claimed)).toMatchObject({ revision: 1, claim: { by: 'owner', until } })
    const taken = `TICKET_CLAIMED: Ticket "t1" is taken by owner until ${until}`
    // The delete has no void reason, yet the refusal names the claim, so the claim is checked
    // first.
    const others = [save({}, ana), claim({ release: true }, ana), command('ticket.delete', { id: 't1' }, ana)]
    for (const other of others) expect(refusal(() => run(claimed, other))).toBe(taken)
    // A claim doesn't stop others from adding dishes.
    expect(ticket(run(claimed, add({}, ana))).lines).toHaveLength(2)
    // The claim belongs to the person, not the till: `owner` may save from `till-9`, and the save
    // carries the claim over with its end unchanged.
    expect(ticket(run(claimed, save({}, from('till-9')))).claim?.until).toBe(until)
    expect(ticket(run(claimed, save({}, { ...ana, at: until }))).revision).toBe(2)
    expect(ticketClaim(ticket(claimed), until)).toBeNull()
  })

  it('can be released by its holder, and by anybody after it expired', () => {
    expect(ticket(run(claimed, claim({ release: true })))).not.toHaveProperty('claim')
    expect(ticket(run(claimed, claim({ release: true }, { ...ana, at: until })))).not.toHaveProperty('claim')
  })

  it.each([
    [{ minutes: 0 }, 'INVALID_NUMBER: data.minutes must be >= 1'],
    [{ minutes: 241 }, 'INVALID_NUMBER: data.minutes must be <= 240'],
    [{ release: false }, 'INVALID_TYPE: data.release must be true when given'],
    [{ id: 't9' }, 'UNKNOWN_TICKET: Unknown open ticket'],
  ])('with %j is refused', (data, message) => {
    // 0 and 241 lie just outside the accepted range of 1 to 240 minutes.
    expect(refusal(() => run(claimed, claim(data)))).toBe(message)
  })
})
