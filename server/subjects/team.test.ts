/*
 * Checks who may see commissions, pools, labour costs and working hours, and who may pay
 * commissions. The tests act as different callers: an owner, a till, and staff who prove
 * themselves at the till with a grant. They look at the answers of reports and also at the state
 * from GET /api/bootstrap, since a figure hidden in one could still leak through the other.
 */
import { expect, test } from 'vitest'
import { computeCommissions } from '../../shared/plugins/team/commissions.ts'
import type { State } from '../../shared/state/model.ts'
import { command } from '../../shared/testing/shop.ts'
import { coffeeSale, openOffice, openTill, PIN } from '../testing.ts'

const MARCH = 'storeId=main&from=2026-03-01&to=2026-03-31'

test('managers can read commissions, only owners see labour costs, and tills store neither', async () => {
  const staff = [
    { id: 'ana', name: 'Ana', role: 'cashier', active: true },
    { id: 'mila', name: 'Mila', role: 'manager', storeIds: ['main'], active: true },
  ]
  const { owner, till, push, grant } = await openTill({ staff })
  const send = async (...commands: object[]) => (await owner('POST /api/commands', { commands }))[1].rejected
  const rule = { id: 'r', name: 'All', type: 'percent', value: 10, effectiveFrom: '2026-03-01' }
  const rate = { id: 'team', config: { laborCosts: 20_000 } }
  expect(await send(command('team.commission.rule', rule), command('plugins.configure', rate))).toEqual([])
  // Ana clocks in but not out, which leaves one open entry with no cost yet.
  await push(coffeeSale({ grant }), command('staff.clock.in', { storeId: 'main' }, { actor: 'ana', grant }))

  const manager = await till('POST /api/staff/grant', { staffId: 'mila', pin: PIN, deviceId: 'till-1' })
  // The till is the same for everyone, so the grant in the header decides whose rights count.
  const read = async (kind: string, proof: unknown) =>
    (await till(`GET /api/reports?kind=${kind}&${MARCH}`, undefined, { 'x-tobrena-grant': String(proof) }))[1]
  expect(await read('commissions', grant)).toMatchObject({ code: 'FORBIDDEN' })
  expect(await read('service-pool', manager[1].grant)).toMatchObject({ servicePool: { distributable: 0, empty: true } })
  const { commissions } = (await read('commissions', manager[1].grant)) as { commissions: { fingerprint: string } }
  // 10% of the coffee sale of 25,000 is 2,500.
  expect(commissions).toMatchObject({ total: 2_500, rows: [{ staffId: 'ana' }] })

  const figures = async (party: typeof till, headers = {}) =>
    (await party(`GET /api/reports?kind=breakdown&${MARCH}`, undefined, headers))[1].labor
  expect(await figures(owner)).toMatchObject({ cost: 0, openEntries: 1 })
  // For a manager the labour part must be missing, although the owner got it above.
  expect(await figures(till, { 'x-tobrena-grant': String(manager[1].grant) })).toBeUndefined()

  const period = { storeId: 'main', from: '2026-03-01', to: '2026-03-31' }
  const { fingerprint } = commissions
  expect(await send(command('team.commission.validate', { id: 's', ...period, fingerprint }))).toEqual([])
  const pulledState = async (party: typeof till) => (await party('GET /api/bootstrap'))[1].state as State
  const atTill = async () => {
    const { commissionRules, commissionStatements, servicePools, settings, timeEntries } = await pulledState(till)
    return [commissionRules, commissionStatements, servicePools, settings.plugins?.team?.config, timeEntries?.length]
  }
  // A till gets no rules, statements or pools and an empty plugin config, but still the one
  // clock-in.
  const nothing = [undefined, undefined, undefined, {}, 1]
  expect(await atTill()).toEqual(nothing)
  // Turning the plugin off doesn't delete its records, as the owner's state shows below, so they
  // must stay hidden from the till.
  await send(command('plugins.disable', { id: 'team' }))
  expect(await atTill()).toEqual(nothing)
  const office = await pulledState(owner)
  expect(office.commissionStatements).toMatchObject([{ total: 2_500 }])
  expect(office.settings.plugins?.team?.config).toEqual(rate.config)
})

test('a till holds only recent working hours, and can read older weeks from the server', async () => {
  const { clock, push, till, grant } = await openTill()
  const punch = (type: string) => {
    const at = new Date(clock.now).toISOString()
    return push(command(`staff.clock.${type}`, { storeId: 'main' }, { actor: 'ana', grant, at }))
  }
  await punch('in')
  clock.now += 3_600_000
  await punch('out')
  // Sixty days later the till's state no longer holds the entry, but the server still does.
  clock.now += 60 * 86_400_000
  const [, { state }] = await till('GET /api/bootstrap')
  expect((state as State).timeEntries).toEqual([])
  // The clock starts on 2 March 2026, so the hour worked falls in the week from that day and not
  // in the one from 9 March.
  expect(await till('GET /api/timesheet?week=2026-03-02')).toMatchObject([200, { entries: [{ staffId: 'ana' }] }])
  expect(await till('GET /api/timesheet?week=2026-03-09')).toMatchObject([200, { entries: [] }])
  expect(await till('GET /api/timesheet?week=soon')).toMatchObject([400, {}])
})

test('a manager can’t pay the commissions of another store', async () => {
  const { owner, push, shop } = await openOffice()
  const period = { storeId: 'main', from: '2026-03-01', to: '2026-03-31' }
  const { fingerprint } = computeCommissions(shop().state, 'main', period.from, period.to)
  // The statement must exist before the manager tries to pay it, so that the refusal is about
  // permission and not about an unknown statement.
  const commands = [command('team.commission.validate', { id: 's', ...period, fingerprint })]
  expect((await owner('POST /api/commands', { commands }))[1].rejected).toEqual([])
  expect(await push('team.commission.pay', { id: 's' })).toBe('STAFF_PERMISSION_DENIED')
})
