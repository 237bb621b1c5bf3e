import { expect, test } from 'vitest'
import { accountPockets } from '../accounts/pockets.ts'
import { withValueOf } from '../prepaid/window.ts'
import type { State } from '../state/model.ts'
import { command, item, refusal, run, shop } from '../testing/shop.ts'
import { byBalance, giveBack, sell, studio } from '../testing/studio.ts'
import { accountDuesOf } from '../value/dues.ts'
import { isTrainingState, trainingCounts, trainingGuard, trainingOutputAllowed, trainingSandbox } from './sandbox.ts'

const allow = command('training.configure', { storeId: 'main', enabled: true })
const start = (id: string) => command('training.start', { id, storeId: 'main' })
const stop = (id: string, more = {}) => command('training.stop', { id, ...more })

test('a session is recorded with what was practised, also when its end arrives late', () => {
  const first = run(shop(), allow, command('training.configure', { storeId: 'main', printKitchen: true }), start('t1'))
  expect(first.trainingStores?.main).toMatchObject({ enabled: true, printKitchen: true })
  const second = run(first, start('t2'))
  expect(second.trainingSessions?.map((row) => [row.id, row.interrupted ?? false])).toEqual([
    ['t1', true],
    ['t2', false],
  ])
  const late = run(second, stop('t1', { sales: 3, total: -5 }))
  expect(late.trainingSessions?.[0]).toMatchObject({ interrupted: true, counts: { sales: 3, total: -5, tickets: 0 } })

  expect(refusal(() => run(late, stop('t1')))).toMatch('TRAINING_STOPPED')
  expect(refusal(() => run(late, stop('t9')))).toMatch('TRAINING_UNKNOWN')
  expect(refusal(() => run(late, start('t2')))).toMatch('DUPLICATE')
  expect(refusal(() => run(shop(), start('t1')))).toMatch('TRAINING_DISABLED')
})

test('practice starts with an empty till on the real menu, and its counts are its own', () => {
  const sold = command('sale.complete', {
    id: 's1',
    lines: [{ itemId: 'coffee', quantity: 1 }],
    payments: [{ methodId: 'cash', amount: 25_000 }],
  })
  const real = run(shop(), allow, sold)
  const session = { sessionId: 't1', storeId: 'main', startedAt: sold.at, startedBy: 'owner' }
  const sandbox = trainingSandbox(real, session)
  expect([isTrainingState(sandbox), isTrainingState(real)]).toEqual([true, false])
  expect([sandbox.sales, sandbox.audit, sandbox.items.length, 'timeEntries' in sandbox]).toEqual([[], [], 2, false])

  const table = (id: string) =>
    command('ticket.save', { id, name: id, lines: [{ id: `${id}l`, itemId: 'tea', quantity: 1 }] })
  const paid = { ...sold.data, id: 's2', ticketId: 'a', lines: [{ id: 'al', itemId: 'tea', quantity: 1 }] }
  const practised = run(
    sandbox,
    table('a'),
    command('ticket.lines.add', { id: 'b', name: 'b', lines: [{ id: 'bl', itemId: 'tea', quantity: 1 }] }),
    command('ticket.delete', { id: 'b', voidReason: { reason: 'Left' } }),
    command('ticket.lines.add', { id: 'c', name: 'c', lines: [{ id: 'cl', itemId: 'tea', quantity: 1 }] }),
    command('sale.complete', { ...paid, id: 's4', ticketId: 'c', lines: [{ id: 'cl', itemId: 'tea', quantity: 1 }] }),
    command('sale.complete', paid),
    command('sale.complete', { ...sold.data, id: 's3' }),
  )
  expect(trainingCounts(practised)).toEqual({ tickets: 2, sales: 3, refunds: 0, total: 55_000 })
  expect(real.sales).toHaveLength(1)
})

test('practice knows what customers owe and have with the shop, though it begins without their receipts', () => {
  const tab = { id: 'tab', name: 'Tab', type: 'account', active: true } as const
  const cash = (amount: number) => ({ amount, payments: [{ methodId: 'cash', amount }] })
  const real = run(
    studio({ paymentMethods: [...shop().paymentMethods, tab] }),
    command('deposit.take', { id: 'ahead', customerId: 'sari', ...cash(40_000) }),
    sell(['balance'], 90_000),
    sell(['tea'], [byBalance(15_000)]),
    sell(['tea'], [{ methodId: 'value:deposit', amount: 15_000, depositId: 'ahead' }]),
    sell(['class'], [{ methodId: 'tab', amount: 50_000 }]),
    command('account.settle', { customerId: 'sari', ...cash(50_000) }),
    sell(['class'], [{ methodId: 'tab', amount: 50_000 }], { customerId: 'budi', at: '2026-01-01T04:00:00.000Z' }),
    command('account.settle', { customerId: 'budi', ...cash(20_000) }),
  )
  const sandbox = trainingSandbox(real, { sessionId: 't1', storeId: 'main', startedAt: '', startedBy: 'owner' })
  const read = (state: State) =>
    ['sari', 'budi'].map((id) => {
      const { deposit, receivable, stored } = accountPockets(state, `cust:${id}`)
      const late = accountDuesOf(state, `cust:${id}`, '2026-01-03T04:00:00.000Z').rows.map((row) => row.overdueDays)
      return { deposit, receivable, stored, late: Math.max(...late) }
    })
  expect(read(sandbox)).toEqual([
    { deposit: 25_000, receivable: 0, stored: 85_000, late: 0 },
    { deposit: 0, receivable: 30_000, stored: 0, late: 2 },
  ])
})

test('a tea that was paid by a balance and taken back counts once, also on a till that holds only its refund', () => {
  const back = giveBack('tea', [[1, 1]])
  const whole = run(studio(), sell(['balance'], 90_000), sell(['tea'], [byBalance(15_000)], { id: 'tea' }), back)
  const till = withValueOf(whole, ['main'], (row) => row !== whole.sales[1])
  const practice = trainingSandbox(till, { sessionId: 't1', storeId: 'main', startedAt: '', startedBy: 'owner' })
  const stored = [whole, till, practice].map((state) => accountPockets(state, 'cust:sari').stored)
  expect(stored).toEqual([100_000, 100_000, 100_000])
})

test('nothing practised is charged, printed or changes the shop', () => {
  const real = shop()
  const card = { ...real.paymentMethods[0], id: 'edc', provider: 'terminal' } as (typeof real.paymentMethods)[number]
  const sandboxOf = (printKitchen: boolean) =>
    trainingSandbox(
      run(
        { ...real, items: [item('tea', 1)], paymentMethods: [...real.paymentMethods, card] },
        command('training.configure', { storeId: 'main', printKitchen }),
      ),
      { sessionId: 't', storeId: 'main', startedAt: '', startedBy: '' },
    )
  const sandbox = sandboxOf(false)
  const pay = (methodId: string) => () => trainingGuard(sandbox, 'sale.complete', { payments: [{ methodId }] })
  expect(pay('cash')).not.toThrow()
  expect(refusal(pay('edc'))).toMatch('TRAINING_REAL_PAYMENT')
  for (const type of ['settings.update', 'drawer.open', 'training.stop']) {
    expect(refusal(() => trainingGuard(sandbox, type, {}))).toMatch('TRAINING_BLOCKED')
  }

  const slip = JSON.stringify({ source: { kind: 'kitchen' } })
  const calls = [
    ['scanBarcode', ''],
    ['hardwareSubmit', slip],
    ['hardwareSubmit', '{"source":{"kind":"receipt"}}'],
    ['printAsync', 'request-1'],
    ['openDrawer', ''],
  ] as const
  const reaches = (state: typeof sandbox) => calls.map(([name, job]) => trainingOutputAllowed(state, name, job))
  expect(reaches(sandbox)).toEqual([true, false, false, false, false])
  expect(reaches(sandboxOf(true))).toEqual([true, true, false, true, false])
})
