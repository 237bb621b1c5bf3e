/*
 * Tests service pools from sale to payroll file on a small shop held in memory. The helpers build
 * sales and time entries with round figures, so that each expected amount can be worked out by
 * hand. Most tests compute a preview, validate it through the real command and then change the
 * state to see what the next pool takes over. States are extended by copying, so an earlier one
 * can still be used for comparison.
 */
import { expect, test } from 'vitest'
import type { ReceiptRow } from '../../receipts/rows.ts'
import type { State } from '../../state/model.ts'
import { command, refusal, run, shop } from '../../testing/shop.ts'
import { payrollCsv, poolCsv } from './pool-files.ts'
import type { TimeEntry } from './rows.ts'
import { computeServicePool, poolFromFilters } from './service-pool.ts'

/**
 * Gives an instant in March 2026: `day(2)` is 04:00 UTC on the 2nd.
 */
const day = (date: number, hour = 4) =>
  `2026-03-${String(date).padStart(2, '0')}T${String(hour).padStart(2, '0')}:00:00.000Z`
/**
 * The total is ten times the service charge. The cast is needed because the row has just the
 * fields that these tests use, and `overrides` come last so that they win.
 */
const saleRow = (id: string, date: number, serviceCharge: number, overrides: object = {}) =>
  ({
    id,
    type: 'SALE',
    storeId: 'main',
    staffId: 'ana',
    at: day(date),
    serviceCharge,
    total: serviceCharge * 10,
    lines: [],
    payments: [],
    customerId: null,
    ...overrides,
  }) as unknown as ReceiptRow
/**
 * Clocks in at 00:00 UTC for 8 hours unless told otherwise; 0 hours makes an entry that is still
 * open. The id joins member and date, so use one entry per member and day.
 */
const timeEntry = (staffId: string, date: number, hours = 8): TimeEntry => ({
  id: `${staffId}${date}`,
  staffId,
  staffName: staffId,
  storeId: 'main',
  deviceId: 'till-1',
  clockIn: day(date, 0),
  clockOut: hours ? day(date, hours) : null,
  breaks: [],
  photos: [],
  source: 'pin',
  corrections: [],
  createdAt: '',
  updatedAt: '',
})
const crew = (...ids: string[]) => ids.map((id) => ({ id, name: id, role: 'waiter', active: true }))
/**
 * `overrides` replace whole collections, such as `accounts`, and do not merge with them.
 */
const shopWithTeam = (sales: ReceiptRow[], timeEntries: TimeEntry[], overrides: object = {}) =>
  ({ ...shop(), staff: [...shop().staff, ...crew('budi', 'citra')], sales, timeEntries, ...overrides }) as State
const HALF = { storeId: 'main', from: '2026-03-01', to: '2026-03-15' }
const NEXT = { storeId: 'main', from: '2026-03-16', to: '2026-03-31' }
/**
 * Takes the fingerprint from the same state that it sends the command to, so it cannot be stale.
 * Wrong options already throw in the calculation, before the command runs.
 */
const validate = (state: State, id: string, input: object) =>
  run(state, command('team.pool.validate', { id, ...input, fingerprint: computeServicePool(state, input).fingerprint }))
const totals = (state: State, input: object) => computeServicePool(state, input).participants.map(({ total }) => total)
/**
 * Whatever comes in, with late money and the previous remainder, must equal what is retained,
 * shared and carried out. No rounding may create or lose money.
 */
const isBalanced = ({ base, late, carriedIn, retentions, shared, carriedOut }: ReturnType<typeof computeServicePool>) =>
  base.collected + late.reduce((sum, row) => sum + row.amount, 0) + carriedIn ===
  retentions.reduce((sum, row) => sum + row.amount, 0) + shared + carriedOut

test('service charge is shared by hours worked, and the rounding rest goes to the next pool', () => {
  const state = shopWithTeam(
    [saleRow('a', 2, 100_000)],
    [timeEntry('ana', 2), timeEntry('budi', 2), timeEntry('citra', 2)],
  )
  // 100,000 among three equal members is 33,333 each, rounded down to 33,000. The 1,000 left over
  // is the `carriedIn` of the next pool.
  expect(totals(state, HALF)).toEqual([33_000, 33_000, 33_000])
  const pool = validate(state, 'p1', HALF)
  // A refund of the first half and a sale of the second, after the first was shared.
  const later = [saleRow('r', 4, 20_000, { type: 'REFUND', originalSaleId: 'a' }), saleRow('b', 17, 60_500)]
  // Replacing the time entries drops the punches of the first half. Its shares stay as they are,
  // since a validated pool is not recalculated.
  const next = {
    ...pool,
    sales: [...pool.sales, ...later],
    timeEntries: [timeEntry('ana', 17), timeEntry('budi', 17, 4)],
  }
  // The retention is 10% of 60,500 − 20,000 = 40,500, so 4,050; the 1,000 carried in is not
  // charged again. That leaves 37,450 for 8 and 4 hours: 24,966 and 12,483, rounded down to 24,000
  // and 12,000, with 1,450 carried out.
  const preview = computeServicePool(next, { ...NEXT, retention: 10 })
  expect(preview).toMatchObject({
    late: [{ poolId: 'p1', amount: -20_000 }],
    retentions: [{ amount: 4_050 }],
    carriedIn: 1_000,
    distributable: 37_450,
    shared: 36_000,
    carriedOut: 1_450,
  })
  expect(isBalanced(preview)).toBe(true)
  expect(pool.servicePools).toEqual(next.servicePools)
  // What this pool took is not taken again.
  const done = validate(next, 'p2', { ...NEXT, retention: 10 })
  // The refund of 20,000 was already taken by `p2`, so a third pool must not deduct it again.
  expect(computeServicePool(done, { storeId: 'main', from: '2026-04-01', to: '2026-04-15' }).late).toEqual([])

  const voidPool = (id: string) => command('team.pool.void', { id, reason: 'Wrong hours' })
  expect(refusal(() => run(done, voidPool('p1')))).toContain('A later period is validated')
  // The order matters: `p1` can be voided once `p2` is. With both voided there is no earlier pool
  // left, so nothing is late or carried in.
  const voided = run(done, voidPool('p2'), voidPool('p1'))
  expect(computeServicePool(voided, NEXT)).toMatchObject({ late: [], carriedIn: 0 })
  expect(refusal(() => run(voided, voidPool('p1')))).toContain('TEAM_POOL_VOIDED')
})

test('service charge on an account is shared only after its debt is paid, also if the debt was moved', () => {
  const payments = [{ methodId: 'account', type: 'account', amount: 500_000, accountId: 'room' }]
  const account = (id: string) => ({ id, kind: 'folio', label: id, status: 'open', storeId: 'main', createdAt: day(1) })
  // Half of the total of 1,000,000 went on account, so half of the service charge, 50,000, has to
  // wait.
  const sales = [saleRow('a', 2, 100_000, { total: 1_000_000, payments })]
  const accounts = [account('room'), account('agency')]
  const state = validate(shopWithTeam(sales, [timeEntry('ana', 2)], { accounts }), 'p1', HALF)
  expect(state.servicePools?.[0]?.base).toMatchObject({ unsettledExcluded: 50_000, collected: 50_000 })
  const late = (after: State) => computeServicePool(after, NEXT).late.map(({ amount }) => amount)

  const move = { fromAccountId: 'room', toAccountId: 'agency', reason: 'Agency pays' }
  const moved = run(state, command('account.transfer', move, { at: day(3) }))
  // Moving the debt to another account brings in no money, so no service is released.
  expect(late(moved)).toEqual([])
  const part = { id: 'w', accountId: 'agency', amount: 200_000, reason: 'Discount' }
  const written = run(moved, command('account.writeoff', part, { at: day(4) }))
  // Added to the state directly as a receipt, since the test needs its effect and not the command
  // that makes it.
  const settled = { type: 'SETTLEMENT', id: 's', accountId: 'agency', amount: 300_000, storeId: 'main', at: day(5) }
  const paid = { ...written, valueReceipts: [settled] } as unknown as State
  expect(late(written)).toEqual([])
  // Of the 500,000 owed, 300,000 was paid and 200,000 written off. Only the paid part counts:
  // 50,000 × 300,000 / 500,000 = 30,000.
  expect(late(paid)).toEqual([30_000])
})

test('the hotel preset shares half of the service pool equally, and can only be previewed', () => {
  const days = Array.from({ length: 10 }, (_, index) => index + 1)
  const state = shopWithTeam(
    [saleRow('a', 2, 1_000_000)],
    days.flatMap((date) => [timeEntry('ana', date), timeEntry('budi', date)]),
  )
  const participants = [{ staffId: 'budi', coefficient: 2 }]
  // Zero for both retentions switches off the preset's defaults of 3 and 2, which keeps the whole
  // 1,000,000 to share.
  const input = { ...HALF, preset: 'hotel', breakage: 0, training: 0, participants }
  // Half the pot gives 250,000 each. The other half is split 1 to 2, and the second share takes
  // the odd unit so that both add up to 500,000. Rounding the totals down to thousands leaves
  // 1,000.
  expect(computeServicePool(state, input)).toMatchObject({
    participants: [
      { equal: 250_000, weighted: 166_666, total: 416_000 },
      { equal: 250_000, weighted: 333_334, total: 583_000 },
    ],
    carriedOut: 1_000,
  })
  expect(refusal(() => validate(state, 'p', input))).toContain('TEAM_POOL_PRESET_PENDING')
  // Options are parsed before the preset is checked, so this reports the retentions and not the
  // pending preset.
  expect(refusal(() => validate(state, 'p', { ...input, breakage: 60, training: 40 }))).toContain('whole pot')
})

test('participants of a service pool can be excluded, added and weighted by hand', () => {
  // Ana worked 8 hours; budi is still clocked in, which gives him a day but no minutes.
  const state = shopWithTeam([saleRow('a', 2, 99_999)], [timeEntry('ana', 2), timeEntry('budi', 2, 0)])
  const participants = [
    { staffId: 'citra', hours: 8, points: 2 },
    { staffId: 'owner', points: 3 },
  ]
  const input = { ...HALF, rounding: 1, retention: 10, participants }
  const preview = computeServicePool(state, input)
  // After the retention 90,000 remains, split 1 to 2 because citra has the same hours and double
  // points. The owner has points but no time and is not listed.
  expect(preview.participants).toMatchObject([
    { staffId: 'ana', total: 30_000 },
    { staffId: 'budi', minutes: 0, days: 1, open: true, total: 0 },
    { staffId: 'citra', manual: true, total: 60_000 },
  ])
  expect(isBalanced(preview)).toBe(true)
  // The same options as text, the way a query string delivers them, must lead to the same preview.
  const asked = { ...HALF, rounding: '1', retention: '10', participants: JSON.stringify(participants) }
  expect(poolFromFilters(state, asked)).toEqual(preview)
  // Broken JSON comes back as an error value here, not as an exception.
  expect(poolFromFilters(state, { ...asked, participants: '{' })).toMatchObject({ error: 'INVALID_FIELD' })
  // With ana excluded, budi's open entry is all that is left, and it has no minutes to share by.
  const nobody = { ...HALF, participants: [{ staffId: 'ana', exclude: true }] }
  expect(refusal(() => validate(state, 'p', nobody))).toContain('TEAM_POOL_EMPTY')
  for (const retention of [10.5, 9.123]) {
    expect(refusal(() => computeServicePool(state, { ...HALF, retention }))).toContain('TEAM_POOL_RETENTION_INVALID')
  }
  expect(refusal(() => computeServicePool(state, { ...HALF, rounding: 7 }))).toContain('INVALID_ENUM')
})

test('a service pool is refused if its data changed or a later period is already validated', () => {
  const state = shopWithTeam(
    [saleRow('a', 2, 100_000), saleRow('b', 17, 100_000)],
    [timeEntry('ana', 2), timeEntry('ana', 17)],
  )
  const { fingerprint } = computeServicePool(state, HALF)
  // A punch that arrives after the preview changes who shares the pot, so the old fingerprint no
  // longer matches.
  const stale = { ...state, timeEntries: [...(state.timeEntries ?? []), timeEntry('budi', 3)] }
  const send = command('team.pool.validate', { id: 'p', ...HALF, fingerprint })
  expect(refusal(() => run(stale, send))).toContain('TEAM_POOL_STALE')
  const later = validate(state, 'p2', NEXT)
  expect(refusal(() => validate(later, 'p1', HALF))).toContain('A later period is already validated')
  // 31 March lies inside the validated second half, so the overlap is reported.
  expect(refusal(() => validate(later, 'p3', { ...NEXT, from: '2026-03-31' }))).toContain('TEAM_POOL_OVERLAP')
})

test('the payroll file lists tips for each staff member, unless the pool shares them', () => {
  const payments = [{ methodId: 'cash', type: 'cash', amount: 1_000_000, tip: 30_000 }]
  // The tip belongs to budi, who has no hours in this period, while ana has hours but no tip.
  const tipped = saleRow('a', 2, 100_000, { payments, tip: 30_000, tipStaff: [{ staffId: 'budi', amount: 30_000 }] })
  const state = shopWithTeam([tipped], [timeEntry('ana', 2)])
  const preview = computeServicePool(state, HALF)
  const lines = payrollCsv(state, preview).split('\r\n')
  expect(lines.slice(1, 3)).toEqual([
    '"main","2026-03-01","2026-03-15","ana","Ana",0,100000,100000',
    '"main","2026-03-01","2026-03-15","budi","budi",30000,0,30000',
  ])
  // The text ends with a line break, so the last piece is empty and the remainder is the one
  // before it. It is 0, because 100,000 is a multiple of 1,000.
  expect(poolCsv(preview).split('\r\n').at(-2)).toBe(
    '"preview","main","2026-03-01","2026-03-15","preview","restaurant","","carried_out","","","","","","",0',
  )
  // Pooling adds the tip to the pot, 100,000 + 30,000. Budi then has neither a direct tip nor
  // hours and drops out of the file.
  const stores = state.stores.map((store) => ({ ...store, tipsMode: 'pool' as const }))
  const pooled = computeServicePool({ ...state, stores }, HALF)
  expect(pooled.base).toMatchObject({ tips: 30_000, collected: 130_000 })
  expect(payrollCsv(state, pooled)).not.toContain('budi')
})
