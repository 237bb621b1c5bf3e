/*
 * Checks the log of practice sessions, the practice copy of a shop, and what that copy may reach
 * outside itself. Each `run` returns a state that later steps build on, so the order of commands
 * matters. The first test goes through the session commands; the other two build a sandbox
 * directly, without `training.start`.
 */
import { expect, test } from 'vitest'
import { command, item, refusal, run, shop } from '../testing/shop.ts'
import { isTrainingState, trainingCounts, trainingGuard, trainingOutputAllowed, trainingSandbox } from './sandbox.ts'

const allow = command('training.configure', { storeId: 'main', enabled: true })
const start = (id: string) => command('training.start', { id, storeId: 'main' })
const stop = (id: string, more = {}) => command('training.stop', { id, ...more })

test('a training session is recorded with its counts, also if its end arrives late', () => {
  // The two configure commands set one option each. That both are true afterwards shows that an
  // omitted option keeps its value.
  const first = run(shop(), allow, command('training.configure', { storeId: 'main', printKitchen: true }), start('t1'))
  expect(first.trainingStores?.main).toMatchObject({ enabled: true, printKitchen: true })
  // No stop came for t1, so starting t2 on the same till marks t1 as interrupted and leaves t2
  // open.
  const second = run(first, start('t2'))
  expect(second.trainingSessions?.map((row) => [row.id, row.interrupted ?? false])).toEqual([
    ['t1', true],
    ['t2', false],
  ])
  // Sends neither tickets nor refunds: missing counts become 0, and a negative total is accepted.
  const late = run(second, stop('t1', { sales: 3, total: -5 }))
  expect(late.trainingSessions?.[0]).toMatchObject({ interrupted: true, counts: { sales: 3, total: -5, tickets: 0 } })

  // The counts from the late stop make t1 final. Below, t2 is refused as a duplicate although it
  // is still open, and a fresh shop refuses any start because training was never enabled.
  expect(refusal(() => run(late, stop('t1')))).toMatch('TRAINING_STOPPED')
  expect(refusal(() => run(late, stop('t9')))).toMatch('TRAINING_UNKNOWN')
  expect(refusal(() => run(late, start('t2')))).toMatch('DUPLICATE')
  expect(refusal(() => run(shop(), start('t1')))).toMatch('TRAINING_DISABLED')
})

test('training starts without sales on a copy of the shop, and counts only its own sales', () => {
  const sold = command('sale.complete', {
    id: 's1',
    lines: [{ itemId: 'coffee', quantity: 1 }],
    payments: [{ methodId: 'cash', amount: 25_000 }],
  })
  const real = run(shop(), allow, sold)
  const session = { sessionId: 't1', storeId: 'main', startedAt: sold.at, startedBy: 'owner' }
  const sandbox = trainingSandbox(real, session)
  expect([isTrainingState(sandbox), isTrainingState(real)]).toEqual([true, false])
  // The sale made in the real shop is gone from the copy while both items remain. `timeEntries`
  // must be absent as a key, not just empty.
  expect([sandbox.sales, sandbox.audit, sandbox.items.length, 'timeEntries' in sandbox]).toEqual([[], [], 2, false])

  const table = (id: string) =>
    command('ticket.save', { id, name: id, lines: [{ id: `${id}l`, itemId: 'tea', quantity: 1 }] })
  // Reuses the payment of the real sale but pays ticket a, so its line id `al` must match the one
  // that `table('a')` creates.
  const paid = { ...sold.data, id: 's2', ticketId: 'a', lines: [{ id: 'al', itemId: 'tea', quantity: 1 }] }
  // Three tickets are opened: b is deleted, while c and a are paid by s4 and s2. Sale s3 has no
  // ticket, which makes three sales but two tickets. The real sale s1 is not counted.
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
  // Practising must leave the state that the sandbox was made from unchanged, so s1 is still its
  // only sale.
  expect(real.sales).toHaveLength(1)
})

test('training blocks real payments, settings and printing, except for allowed kitchen slips', () => {
  const real = shop()
  // A copy of an existing payment method that differs by its terminal provider, so that cash and a
  // real payment can be compared.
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
  // Returns a function, since `expect` and `refusal` have to make the call themselves to catch the
  // error.
  const pay = (methodId: string) => () => trainingGuard(sandbox, 'sale.complete', { payments: [{ methodId }] })
  expect(pay('cash')).not.toThrow()
  expect(refusal(pay('edc'))).toMatch('TRAINING_REAL_PAYMENT')
  // `training.stop` is blocked as well: a session can't be ended from inside its own practice
  // copy.
  for (const type of ['settings.update', 'drawer.open', 'training.stop']) {
    expect(refusal(() => trainingGuard(sandbox, type, {}))).toMatch('TRAINING_BLOCKED')
  }

  // Output jobs arrive as JSON text, and `source.kind` tells a kitchen slip from a receipt.
  const slip = JSON.stringify({ source: { kind: 'kitchen' } })
  const calls = [
    ['scanBarcode', ''],
    ['hardwareSubmit', slip],
    ['hardwareSubmit', '{"source":{"kind":"receipt"}}'],
    ['printAsync', 'request-1'],
    ['openDrawer', ''],
  ] as const
  const reaches = (state: typeof sandbox) => calls.map(([name, job]) => trainingOutputAllowed(state, name, job))
  // Without the kitchen option only scanning gets through. With it, the kitchen slip and
  // `printAsync` pass too, while the receipt and the drawer stay blocked.
  expect(reaches(sandbox)).toEqual([true, false, false, false, false])
  expect(reaches(sandboxOf(true))).toEqual([true, true, false, true, false])
})
