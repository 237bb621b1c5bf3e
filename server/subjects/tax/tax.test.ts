/*
 * Drives the tax routes and the daily file export against a test server whose clock each test can
 * move. restaurant() opens the shop and hands back helpers to sell, to read figures as the owner
 * and to close months, so a test is mostly a sequence of clock moves, sales and reads. Their order
 * matters, because a month can close only once it is over, and earlier months come first. Days and
 * months follow a local time eight hours ahead of UTC, so 16:00 UTC starts the next day.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { PlainObject } from '../../../shared/core/validate.ts'
import type { State } from '../../../shared/state/model.ts'
import { command, item } from '../../../shared/testing/shop.ts'
import { coffeeSale, openTill } from '../../testing.ts'
import { exportYesterday } from './tax-daily.ts'

const ROOT = '/api/p/l10n_id'
/**
 * This is 23:00 on 31 March in local time, so the tax month has one hour left.
 */
const SOLD = '2026-03-31T15:00:00.000Z'
/**
 * Gives noon local time on a day of April, far from midnight on both sides. april(1) makes 31
 * March yesterday.
 */
const april = (day: number) => Date.parse(`2026-04-${String(day).padStart(2, '0')}T04:00:00.000Z`)

/** Opens a restaurant with a regional tax on top of its prices. */
async function restaurant() {
  const testShop = await openTill({
    items: [item('coffee', 25_000, { taxClass: 'food_beverage' })],
    taxes: [{ id: 'pb1', name: 'PB1', rate: 10, kind: 'order', taxClass: 'food_beverage' }],
    stores: ['main', 'beach'].map((id) => ({ id, name: id })),
    settings: {
      requireShift: false,
      plugins: { l10n_id: { enabled: true, config: {} } },
    } as unknown as State['settings'],
  })
  testShop.clock.now = Date.parse(SOLD)
  const sell = async (at: string, number: string) => {
    // Signs in each time, since grants expire.
    const [, { grant }] = await testShop.till('POST /api/staff/grant', {
      staffId: 'ana',
      pin: '4711',
      deviceId: 'till-1',
    })
    // The payment covers the price and the 10% tax on top: 25,000 + 2,500 = 27,500.
    const paid = { payments: [{ methodId: 'cash', amount: 27_500 }], number }
    return testShop.push(coffeeSale({ at, grant: String(grant) }, paid))
  }
  const read = async (path: string) => (await testShop.owner(`GET ${ROOT}/${path}`))[1]
  const monthly = (month: string) => read(`monthly?storeId=main&month=${month}`)
  const close = async (month: string) => {
    const [, answer] = await testShop.owner(`POST ${ROOT}/periods/close`, { storeId: 'main', month })
    // Gives the error code of a refusal, or the month on success.
    return answer.code ?? answer.month
  }
  return { ...testShop, sell, read, monthly, close }
}

test('a closed tax month keeps its figures, and late sales count in the next one', async () => {
  const { sell, monthly, close, read, owner, till, clock, restart } = await restaurant()
  expect(await sell(SOLD, 'T1-1')).toEqual([200])
  expect(await close('2026-03')).toBe('FISCAL_PERIOD_OPEN')
  clock.now = april(2)
  await sell('2026-04-01T04:00:00.000Z', 'T1-3')
  clock.now = Date.parse('2026-05-02T04:00:00.000Z')
  // April is over by now, but March is still open and has to be closed first.
  expect(await close('2026-04')).toBe('FISCAL_PERIOD_ORDER')
  // Closing twice has no further effect.
  expect([await close('2026-03'), await close('2026-03')]).toEqual(['2026-03', '2026-03'])
  // 23:30 local time on 31 March lies in the closed month. The sale is still accepted, and its tax
  // moves to April.
  expect(await sell('2026-03-31T15:30:00.000Z', 'T1-2')).toEqual([200])
  // A late sale of February, which had no sales when March was closed first.
  expect(await sell('2026-02-28T04:00:00.000Z', 'T2-1')).toEqual([200])

  restart()
  expect(await monthly('2026-03')).toMatchObject({
    status: 'closed',
    recap: { declared: { base: 25_000, pbjt: 2_500 } },
  })
  // April declares three sales with 2,500 tax each, 7,500 in total: its own and the two late ones.
  // documents counts only its own sale, and regularisation counts the other two.
  expect(await monthly('2026-04')).toMatchObject({
    status: 'open',
    recap: {
      documents: 1,
      declared: { pbjt: 7_500 },
      regularisation: { documents: 2, months: ['2026-02', '2026-03'] },
    },
  })
  // The late sale of February mustn't count here as well, or its tax would be declared twice.
  expect(await monthly('2026-02')).toMatchObject({ recap: { documents: 0 } })
  expect(await read('periods?storeId=main')).toMatchObject({ periods: [{ month: '2026-03', documents: 1 }] })

  const archive = (id: string, at: string) =>
    command('sale.archive', {
      id,
      storeId: 'main',
      at,
      lines: [{ name: 'Kopi', quantity: 1, unitPrice: 5_000, subtotal: 5_000 }],
      payments: [{ methodId: 'cash', amount: 5_000 }],
    })
  // The first receipt is from 23:59 on 31 March local time, in the closed month. The second is
  // from 00:30 on 1 April and is accepted, although both carry the same UTC date.
  const commands = [archive('old-1', '2026-03-31T15:59:00.000Z'), archive('old-2', '2026-03-31T16:30:00.000Z')]
  const [, { rejected }] = await owner('POST /api/commands', { commands })
  expect(rejected).toMatchObject([{ id: commands[0]?.id, code: 'FISCAL_PERIOD_CLOSED' }])
  // Old imported receipts aren't sent to tills.
  await owner('POST /api/commands', { commands: [archive('ancient', '2019-05-01T04:00:00.000Z')] })
  expect(await read('daily?storeId=main&month=2019-05')).toMatchObject({ rows: [{ sales: 1 }] })
  expect(JSON.stringify(await till('GET /api/bootstrap'))).not.toContain('ancient')
})

test('the daily tax file of each store is written once, and only if the owner turned it on', async () => {
  const { sell, shop, owner, clock } = await restaurant()
  const folder = mkdtempSync(join(tmpdir(), 'tax-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  await sell(SOLD, 'T1-1')
  clock.now = april(1)
  exportYesterday(shop(), folder)
  expect(readdirSync(folder)).toEqual([])
  const asked = command('plugins.configure', { id: 'l10n_id', config: { dailyExport: true } })
  await owner('POST /api/commands', { commands: [asked] })
  exportYesterday(shop(), folder)
  // This sale also belongs to yesterday but arrives after the file was written. The next export
  // must leave the file alone, so T1-2 doesn't appear in it.
  await sell(SOLD, 'T1-2')
  exportYesterday(shop(), folder)
  const [beach, main] = readdirSync(folder).sort()
  // The beach store gets a file too, although it sold nothing.
  expect([beach, main]).toEqual(['pbjt-beach-2026-03-31.csv', 'pbjt-main-2026-03-31.csv'])
  expect(readFileSync(join(folder, main ?? ''), 'utf8').match(/T1-./g)).toEqual(['T1-1'])
})

test('the report on missing receipt numbers is refused if there are too many', async () => {
  const { sell, read } = await restaurant()
  const gaps = () => read('gaps?storeId=main&from=2026-03-01&to=2026-03-31')
  // A date without a time gets the sale refused, but its receipt number still counts in the
  // report.
  const refuseSale = (number: string) => sell('2026-03-31', number)
  expect(await refuseSale('T8-60000')).toEqual([409, 'INVALID_DATE'])
  // Numbers 1 to 59,999 of the T8 series were never seen, while 60,000 is explained by the refused
  // sale.
  expect(await gaps()).toMatchObject({ unexplained: 59_999 })
  await refuseSale('T9-60000')
  // The second series brings the missing numbers to 2 × 59,999 = 119,998, and the whole report is
  // refused.
  expect(await gaps()).toMatchObject({ code: 'FISCAL_EXPORT_RANGE' })
})

test('the tax verification finds a receipt that was changed', async () => {
  const { sell, read, shop } = await restaurant()
  for (const number of ['T1-1', 'T1-2', 'T1-3']) await sell(SOLD, number)
  const verify = () => read('verify?storeId=main&from=2026-03-01&to=2026-03-31')
  expect(await verify()).toMatchObject({ ok: true, chain: { checked: 3 } })
  const [, second] = shop().state.sales
  // Replaces the sale in memory without a command, so nothing tells the chain that the total went
  // from 27,500 to 1,000.
  if (second) shop().state.sales[1] = { ...second, total: 1_000 }
  // seq counts from 1, so the sale at index 1 is number 2.
  expect(await verify()).toMatchObject({ ok: false, chain: { break: { seq: 2 } } })
})

test('a tax office’s key reads only the tax figures of its stores, until it expires or is revoked', async () => {
  const { sell, owner, browser, clock, read } = await restaurant()
  await sell(SOLD, 'T1-1')
  const expiresAt = '2026-04-02T15:59:59.000Z'
  const create = (more: object) =>
    owner(`POST ${ROOT}/auditors`, { label: 'Bapenda', storeIds: ['main'], expiresAt, ...more })
  // Each entry spoils one field of an otherwise valid request: a blank label, an unknown store, no
  // store, and an expiry fourteen months ahead.
  for (const wrong of [
    { label: ' ' },
    { storeIds: ['none'] },
    { storeIds: [] },
    { expiresAt: '2027-06-01T00:00:00Z' },
  ]) {
    expect(await create(wrong)).toMatchObject([400, { code: 'AUDITOR_INVALID' }])
  }
  const [, { token, id }] = await create({})
  const office = browser()
  const ask = async (path: string, key = token): Promise<[number, PlainObject]> =>
    office(`GET ${path}`, undefined, { authorization: `Bearer ${key}` })
  const month = 'storeId=main&month=2026-03'

  expect(await ask(`${ROOT}/v1/monthly?${month}`)).toMatchObject([200, { recap: { declared: { pbjt: 2_500 } } }])
  expect(await ask(`${ROOT}/v1/transactions?${month}`)).toMatchObject([
    200,
    { rows: [{ operator: '', total: 27_500 }] },
  ])
  expect(await ask(`${ROOT}/v1/monthly?storeId=beach&month=2026-03`)).toMatchObject([403, { code: 'AUDITOR_SCOPE' }])
  // These paths lie outside /v1, and the key opens none of them, not even the owner's route for
  // the same monthly figures.
  for (const path of [
    `${ROOT}/monthly?${month}`,
    `${ROOT}/ppn?${month}`,
    `${ROOT}/auditors`,
    '/api/bootstrap',
    '/api/sales',
  ]) {
    expect([path, (await ask(path))[0]]).toEqual([path, 401])
  }
  expect((await ask(`${ROOT}/v1/ppn?${month}`))[0]).toBeGreaterThan(400)
  expect(await ask(`${ROOT}/v1/monthly?${month}`, 'pajak_guess')).toMatchObject([
    401,
    { code: 'AUDITOR_TOKEN_INVALID' },
  ])
  // Guesses don't lock out the tax office.
  for (let turn = 0; turn < 12; turn++) await ask(`${ROOT}/v1/monthly?${month}`, 'pajak_guess')
  expect((await ask(`${ROOT}/v1/monthly?${month}`))[0]).toBe(200)
  // The key ends at the very moment of expiresAt, not just after it.
  clock.now = Date.parse(expiresAt)
  expect(await ask(`${ROOT}/v1/monthly?${month}`)).toMatchObject([403, { code: 'AUDITOR_TOKEN_EXPIRED' }])
  await owner(`DELETE ${ROOT}/auditors/${id}`)
  // The key is both expired and revoked now, and the revocation is what gets reported.
  expect(await ask(`${ROOT}/v1/monthly?${month}`)).toMatchObject([403, { code: 'AUDITOR_TOKEN_REVOKED' }])

  expect(JSON.stringify(await read('auditors'))).not.toContain(String(token))
  // Refused calls are logged too, the newest first, under the route without its plugin prefix.
  expect(await read('auditors/log?limit=2')).toMatchObject({
    rows: [
      { route: 'GET /v1/monthly', status: 403, code: 'AUDITOR_TOKEN_REVOKED', storeId: 'main' },
      { code: 'AUDITOR_TOKEN_EXPIRED' },
    ],
  })
})
