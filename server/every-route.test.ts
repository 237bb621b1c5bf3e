/*
 * Takes the routes from the subjects' own tables, so that a route added there is tested without a
 * change here. `twoShops` fills two stores with the same kinds of rows, and `listRoutes` names
 * what to call. The three tests then send odd values, look for one store's rows in answers for the
 * other, and try the routes as enrolled devices. Findings are collected in lists and compared at
 * the end, so one run shows them together.
 */
import { expect, test } from 'vitest'
import { accountSummaries } from '../shared/accounts/statement.ts'
import type { PlainObject } from '../shared/core/validate.ts'
import type { State } from '../shared/state/model.ts'
import { command, item, NOON, shop as shopState } from '../shared/testing/shop.ts'
import { prepaidBalance } from '../shared/value/lots.ts'
import { createSessions } from './subjects/access/sessions.ts'
import { createIncidents } from './subjects/incidents.ts'
import { subjectReports, subjectRoutes } from './subjects/index.ts'
import { coffeeSale, openOffice } from './testing.ts'
import { createWindow } from './window.ts'

/** Calls all routes, including future ones, with unexpected values. */

const VALID_PARAMS = {
  storeId: 'main',
  from: '2026-03-01',
  to: '2026-03-02',
  at: '2026-03-02T04:00:00.000Z',
  day: '2026-03-01',
  week: '2026-03-01',
  month: '2026-02',
  days: '30',
  limit: '5',
  timeZone: 'Asia/Makassar',
  dayStartsAt: '04:00',
  id: 'x',
  staffId: 'mia',
  itemId: 'coffee',
  shiftId: 's1',
  entity: 'engagements',
  format: 'csv',
  q: 'x',
  deviceId: 'desk',
  tillId: 'desk',
  code: 'ABCDEF',
  sourceId: 'beach',
  since: '0',
  before: '~',
}
/**
 * 2026-02-31 has the right form but is no real day. The two long years are the last and first days
 * that a JavaScript `Date` can hold, so a day added to one or taken from the other gives an
 * invalid date. `__proto__` finds something on a plain object even when no such key was set.
 */
const ODD_TEXTS = ['', '-1', '2026-02-31', '+275760-09-13', '-271821-04-20', '__proto__']
/**
 * Sent in bodies only, since a query holds nothing but text. 1e308 is still finite, but doubling
 * it gives Infinity.
 */
const ODD_VALUES = [null, 1e308, [null], { id: {} }]
/** Left out, since it waits for news. */
const FEED = 'GET /api/display/feed'

const LATER = '2026-03-04T04:00:00.000Z'
const cash = (amount: number) => [{ methodId: 'cash', amount }]

/** Opens two shops with the same customer and all features. */
async function twoShops() {
  const { settings, paymentMethods } = shopState()
  const plugins = Object.fromEntries(['team', 'l10n_id', 'psp', 'trade'].map((id) => [id, { enabled: true }]))
  const office = await openOffice({
    items: [item('coffee', 25_000), item('beans', 0, { trackStock: true })],
    customers: [{ id: 'budi', name: 'Budi' }],
    paymentMethods: [...paymentMethods, { id: 'tab', name: 'Tab', type: 'account', active: true }],
    settings: { ...settings, requireShift: false, plugins, prepaid: { enabled: true }, orders: { enabled: true } },
  } as unknown as Partial<State>)
  const customerId = 'budi'
  const lines = [{ itemId: 'coffee', quantity: 1 }]
  const goods = [{ itemId: 'beans', quantity: 1 }]
  // Each store sells 25,000 on the tab and gets 1,000 of it back, which leaves a debt of 24,000,
  // or 48,000 for both. Prepaid credit is 2 × 50,000. The order is saved before the deposit that
  // refers to it. Tests below expect these sums.
  const commands = ['main', 'beach'].flatMap((storeId) => [
    coffeeSale({ actor: 'owner' }, { storeId, customerId, payments: [{ methodId: 'tab', amount: 25_000 }] }),
    command('account.settle', { storeId, customerId, amount: 1_000, payments: cash(1_000) }),
    command('prepaid.issue', { storeId, customerId, amount: 50_000, payments: cash(50_000) }),
    command('engagement.save', { id: `o-${storeId}`, kind: 'order', storeId, customerId, dueAt: LATER, lines }),
    command('deposit.take', {
      storeId,
      customerId,
      engagementId: `o-${storeId}`,
      amount: 5_000,
      payments: cash(5_000),
    }),
    command('ticket.save', { id: `t-${storeId}`, storeId, name: 'Table 1', lines }),
    command('staff.delivery.expect', { storeId, lines: goods }),
    command('staff.count.submit', { storeId, lines: goods }),
  ])
  const [, { rejected }] = await office.owner('POST /api/commands', { commands })
  // A refused command would leave rows missing, and the tests would then search answers that have
  // nothing to find.
  expect(rejected).toEqual([])
  return office
}

/**
 * Reports share one path, so each kind is listed as a route of its own. Such a route already
 * contains `?`, and callers must add their query with `&`.
 */
const listRoutes = (shop: Parameters<typeof subjectRoutes>[0]) => [
  ...subjectRoutes(shop, createWindow(shop), createSessions(shop), createIncidents(shop)).flatMap((table) =>
    Object.keys(table),
  ),
  ...subjectReports(shop).flatMap((table) => Object.keys(table).map((kind) => `GET /api/reports?kind=${kind}`)),
]

test('no route answers unexpected values with status 500', async () => {
  const { browser, key, shop, clock } = await twoShops()
  const authorization = `Bearer ${key}`
  const failures: string[] = []
  for (const route of listRoutes(shop())) {
    if (route === FEED) continue
    const isRead = route.startsWith('GET')
    for (const name of Object.keys(VALID_PARAMS)) {
      for (const value of isRead ? ODD_TEXTS : [...ODD_TEXTS, ...ODD_VALUES]) {
        // One value is odd and the others stay valid, so that a refusal of another parameter
        // doesn't hide how this one is handled.
        const sent = { ...VALID_PARAMS, [name]: value }
        // An empty id would leave the path without its last part. A lone `%` takes its place,
        // which `decodeURIComponent` can't decode.
        const path = route.replace(':id', encodeURIComponent(String(sent.id)) || '%')
        const query = isRead
          ? `${path.includes('?') ? '&' : '?'}${new URLSearchParams(sent as typeof VALID_PARAMS)}`
          : ''
        // Routes of plugins have a rate limit.
        if (route.includes('/api/p/')) clock.now += 6_000
        const [status] = await browser()(path + query, isRead ? undefined : sent, { authorization })
        if (status === 500) failures.push(`${route} with ${name} ${JSON.stringify(value)}`)
      }
    }
  }
  expect(failures).toEqual([])
})

/** Paths in an answer that contain rows of this shop. */
function findRows(storeId: string, value: unknown, path = ''): string[] {
  if (value === null || typeof value !== 'object') return []
  const own = (value as PlainObject).storeId === storeId ? [path] : []
  const inside = Object.entries(value).flatMap(([name, part]) => {
    // Items of an array keep the path of the array, so a list with two rows of the shop gives
    // `.state.tasks` twice, and the set below makes that one entry.
    return findRows(storeId, part, Array.isArray(value) ? path : `${path}.${name}`)
  })
  return [...new Set([...own, ...inside])]
}

test('no route gives an account the rows of another store, but customer balances include all stores', async () => {
  const { mia, shop } = await twoShops()
  const leaks: string[] = []
  for (const route of listRoutes(shop())) {
    if (!route.startsWith('GET') || route === FEED) continue
    const query = new URLSearchParams({ ...VALID_PARAMS, storeId: 'beach', accountId: 'cust:budi' })
    const [, answer] = await mia(`${route}${route.includes('?') ? '&' : '?'}${query}`)
    leaks.push(...findRows('main', answer).map((path) => `${route} ${path}`))
  }
  // Tasks are shared by all shops.
  expect(leaks).toEqual(['GET /api/bootstrap .state.tasks'])

  // A customer's debts and credit are valid in all shops.
  const [, { state }] = await mia('GET /api/bootstrap')
  const figures = (copy: State) => {
    const [budi] = accountSummaries(copy, NOON)
    return [budi?.balance, budi?.overdue, prepaidBalance(copy, 'cust:budi', LATER)]
  }
  // The copy that this account receives must give the same sums as the whole state, although it
  // lacks the other store's rows.
  expect(figures(state as State)).toEqual([48_000, 0, 100_000])
  expect(figures(shop().state)).toEqual([48_000, 0, 100_000])
  const asked = `storeId=beach&accountId=cust:budi&at=${LATER}`
  const [, { statement }] = await mia(`GET /api/reports?kind=receivables&${asked}`)
  // Debt and stored credit cover both stores, but the deposit is 5,000, not the 10,000 that the
  // two stores took together.
  expect(statement).toMatchObject({ closing: 48_000, pockets: { stored: 100_000, deposit: 5_000 } })
})

/** Profiles that may call a route beside tills. Others are refused. */
const ALLOWED_PROFILES: Record<string, string> = {
  'GET /api/bootstrap': 'waiter kitchen display',
  'POST /api/commands': 'waiter kitchen display',
  'POST /api/fleet/report': 'waiter kitchen display',
  'GET /api/notices': 'waiter kitchen display',
  'GET /api/app/latest': 'waiter kitchen display',
  'POST /api/staff/grant': 'waiter kitchen',
  'POST /api/staff/grant/renew': 'waiter kitchen',
  'GET /api/media/:id': 'waiter kitchen',
  'POST /api/rejections/:id/settled': 'waiter kitchen',
  'POST /api/relay/register': 'waiter kitchen',
  'GET /api/relay/roster': 'waiter kitchen',
  'POST /api/relay/known': 'waiter kitchen',
  'GET /api/timesheet': 'waiter kitchen',
  'POST /api/customers/seek': 'waiter',
  'GET /api/stock/elsewhere': 'waiter',
}

test('waiter, kitchen and display devices read only the data that they need', async () => {
  const { owner, browser, shop } = await twoShops()
  const { sales, staff } = shop().state
  // The quotes around the sale's id make it match as a whole JSON string, not as part of a longer
  // id.
  const secrets = ['Budi', `"${sales[0]?.id}"`, String(staff[0]?.pinHash)]
  const [found, leaks]: [Record<string, string>, string[]] = [{}, []]
  // `found` joins the profiles in this order, so the texts in `ALLOWED_PROFILES` must name them in
  // the same order.
  for (const profile of ['waiter', 'kitchen', 'display']) {
    const deviceId = `a-${profile}`
    const [, { code }] = await owner('POST /api/devices/enroll-code', { storeId: 'main', profile })
    const device = browser()
    const [, { token }] = await device('POST /api/devices/enroll', { code, deviceId })
    await device('POST /api/session', { token })
    for (const route of listRoutes(shop())) {
      const isRead = route.startsWith('GET')
      const query = isRead ? `${route.includes('?') ? '&' : '?'}${new URLSearchParams(VALID_PARAMS)}` : ''
      const asked = [route.replace(':id', 'x') + query, isRead ? undefined : { deviceId }] as const
      // Routes open to strangers are left out.
      if ((await browser()(...asked))[0] !== 401) continue
      const [status, answer] = await device(...asked)
      const text = JSON.stringify(answer)
      // Any answer but 401 or FORBIDDEN counts as allowed, even an error about the nearly empty
      // body, because the profile was not what stopped the call.
      if (status !== 401 && !text.includes('FORBIDDEN')) found[route] = `${found[route] ?? ''} ${profile}`.trim()
      leaks.push(...secrets.filter((secret) => text.includes(secret)).map((secret) => `${profile} ${route} ${secret}`))
    }
  }
  expect(found).toEqual(ALLOWED_PROFILES)
  expect(leaks).toEqual([])
})
