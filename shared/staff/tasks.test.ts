/*
 * Runs staff commands on the sample shop from `stockRoom()` and checks what they do to tasks, loss
 * reports and settings. The helpers each build a command, `run` applies commands in order and
 * returns the state they lead to, and `refusal` yields the message in which the tests look for an
 * error code. The table at the end collects the refusals.
 */
import { expect, test } from 'vitest'
import { refusal, run } from '../testing/shop.ts'
import { minute, photo, staffCommand, stockIn, stockRoom } from '../testing/stock-room.ts'
import { expectedDeliveries, offeredSessions } from './open-work.ts'

/**
 * The id is `t` in every call, so a second `saves` in the same run edits the task that the first
 * one created.
 */
const saves = (overrides: object = {}) =>
  staffCommand('mia', 'task.save', { id: 't', title: 'Clean the fridge', ...overrides })
const reports = (actor: string, id = 't', overrides: object = {}) =>
  staffCommand(actor, 'staff.task.complete', { id, storeId: 'main', ...overrides })
const session = staffCommand('mia', 'staff.count.session', { id: 'ses', storeId: 'main', title: 'Bar' })
const updatesRules = (settings: object) => staffCommand('mia', 'staff.config.update', { settings })
const reportsBreakage = (overrides: object = {}) =>
  staffCommand('budi', 'staff.stockop.submit', {
    storeId: 'main',
    opType: 'breakage',
    lines: [{ itemId: 'beer', quantity: 2 }],
    photos: [photo()],
    ...overrides,
  })

test('completing a task records who did it, and the task can’t be changed afterwards', () => {
  // The second save sends no assignee. That `budi` is still assigned afterwards shows that a save
  // keeps the stored fields it doesn't mention.
  const state = run(stockRoom(), saves({ assigneeId: 'budi' }), saves({ dueDate: '2026-03-09' }), reports('budi'))
  expect(state.tasks).toMatchObject([
    { assignedTo: 'budi', dueDate: '2026-03-09', status: 'completed', completedBy: 'budi' },
  ])
  expect(state.staffDocuments[0]).toMatchObject({
    type: 'task_done',
    taskId: 't',
    data: { taskTitle: 'Clean the fridge' },
  })
  expect(refusal(() => run(state, saves()))).toContain('TASK_COMPLETED')
})

test('a count and a delivery that never happen are offered until some days after their tasks are done', () => {
  const announced = { id: 'in', storeId: 'main', lines: [{ itemId: 'beer' }] }
  const delivery = staffCommand('mia', 'staff.delivery.expect', announced)
  // `mia` may end both tasks without a count or a reception because her role runs a shop. The
  // table below shows `budi` being refused the same for `ses`.
  const state = run(stockRoom(), session, delivery, reports('mia', 'ses'), reports('mia', 'in'))
  const offered = (at: string) => [
    ...offeredSessions(state, 'mia', 'main', at),
    ...expectedDeliveries(state, 'main', at),
  ]
  // Both are still offered at the first moment although their tasks are completed, and neither is
  // at the start of 2027.
  expect([minute(5), '2027-01-01T00:00:00.000Z'].map((at) => offered(at).length)).toEqual([2, 0])
})

test('a breakage report needs a photo and a reason as the store’s settings require', () => {
  const [breakage] = stockRoom().staffConfig.stockOpsTypes
  // The setting `disabled` is stored as `hidden`, as the check of the stored type shows. The photo
  // that `reportsBreakage` sends by default is then dropped.
  const strict = updatesRules({
    stockOpsTypes: [{ ...breakage, photo: 'disabled', reason: 'required' }],
    stockOpsReasons: { breakage: ['Fell'] },
  })
  const state = run(stockRoom(), strict, reportsBreakage({ reason: 'Fell' }))
  expect(state.staffConfig.stockOpsTypes[0]?.photo).toBe('hidden')
  // The update didn't mention `anomalyTypes`, so they must have kept their values.
  expect(state.staffConfig.anomalyTypes).toHaveLength(7)
  expect(state.staffDocuments[0]).toMatchObject({ photos: [], data: { reason: 'Fell' } })
  // The report of 2 broken beers leaves the stock at 12, since submitting it books nothing.
  expect(stockIn(state, 'beer')).toBe(12)
  // `Wind` is a reason but not on the list. Without any reason the check for a required one fails
  // before the list is looked at.
  expect(refusal(() => run(stockRoom(), strict, reportsBreakage({ reason: 'Wind' })))).toContain('UNKNOWN_REASON')
  expect(refusal(() => run(stockRoom(), strict, reportsBreakage()))).toContain('REASON_REQUIRED')
})

// Each row holds the text for `%s`, the commands and the expected code. Where there are several
// commands, the earlier ones set the scene and the last is the one to be refused.
test.each<[string, object[], string]>([
  ['completing a colleague’s task', [saves({ assigneeId: 'ana' }), reports('budi')], 'TASK_OTHER_STAFF'],
  ['completing a task of another store', [saves({ storeId: 'ubud' }), reports('budi')], 'TASK_STORE_MISMATCH'],
  ['completing a count task without a count', [session, reports('budi', 'ses')], 'TASK_REQUIRES_SUBMISSION'],
  ['a new task that is already completed', [saves({ status: 'completed' })], 'INVALID_ENUM'],
  ['an invalid due date', [saves({ dueDate: '2026-3-9' })], 'INVALID_DATE'],
  ['breakage without a photo', [reportsBreakage({ photos: [] })], 'PHOTO_REQUIRED'],
  ['a link instead of a photo', [reportsBreakage({ photos: [`https://x.test/${'a'.repeat(40)}`] })], 'INVALID_PHOTO'],
  ['breakage of 0 items', [reportsBreakage({ lines: [{ itemId: 'beer', quantity: 0 }] })], 'INVALID_QUANTITY'],
  [
    'a breakage report after reports were switched off',
    [updatesRules({ stockOpsEnabled: false }), reportsBreakage()],
    'STAFF_FEATURE_DISABLED',
  ],
  ['settings by a cashier', [staffCommand('ana', 'staff.config.update', { settings: {} })], 'STAFF_MANAGER_REQUIRED'],
  ['settings without any type of loss', [updatesRules({ stockOpsTypes: [] })], 'INVALID_ARRAY'],
  ['an unknown command', [staffCommand('budi', 'staff.guess', {})], 'UNKNOWN_STAFF_COMMAND'],
])('staff commands refuse %s', (_what, records, code) => {
  expect(refusal(() => run(stockRoom(), ...records))).toContain(code)
})
