/*
 * Plays seeded evenings of terminal and cash payments, then compares what the provider took with
 * what the shop booked and what it lists as exceptions. For each guest, `serve` starts an attempt
 * on the till, `follow` polls it while `customers` acts on the provider's side, and `sell` queues
 * a sale that `push` sends. The till's traffic goes through `request`, which loses some of it
 * until `isCalm` is set. The last recovery and push have to come after that, or a sale could stay
 * in the outbox.
 */
import { expect, test } from 'vitest'
import { createProvider } from '../dev/outside/provider.ts'
import { isTerminal } from '../shared/payments/attempts.ts'
import type { AnyAttempt, AttemptStart } from '../shared/payments/rows.ts'
import { PAYMENT_PRESETS, type PaymentMethod } from '../shared/schemas/payment-methods.ts'
import type { ClientCommand } from '../shared/state/command.ts'
import { dice } from '../shared/testing/random-day.ts'
import { command } from '../shared/testing/shop.ts'
import { createAttemptStore, type StoredAttempt } from '../web/device/store/attempt-store.ts'
import type { ServerRequest } from '../web/device/transport.ts'
import { createPaymentStatus } from '../web/payments/attempt-service.ts'
import { createAttempts } from './subjects/attempts.ts'
import { createTestShop } from './testing.ts'

/** Simulates evenings with late, repeated, lost and contradictory answers, and a till that sometimes crashes. */

const EVENINGS = Number(process.env.EVENINGS ?? 25)
const GUESTS = 6
const PRICE = 25_000
const MINUTE = 60_000

const terminal = { id: 'terminal', name: 'Terminal', type: 'card', provider: 'fake', active: true } as PaymentMethod

async function evening(seed: number) {
  // The random choices of an evening share this generator, so an added or moved draw changes those
  // that follow under the same seed.
  const draw = dice(seed)
  const chance = (share: number) => draw.chance(share)
  const { clock, shop, browser, key } = createTestShop({ paymentMethods: [...PAYMENT_PRESETS, terminal] })
  const ask = browser()
  await ask('POST /api/session', { token: key })
  const { receiveNotice } = createAttempts(shop() as Parameters<typeof createAttempts>[0])
  const provider = createProvider(shop() as Parameters<typeof createAttempts>[0])

  let isCalm = false
  const request: ServerRequest = async (method, path, body) => {
    // About a quarter of requests fail for the caller: half of these before the shop is asked,
    // half after it has already acted. Neither error has a status, so the till can't tell which it
    // was.
    const isLost = !isCalm && chance(0.25)
    if (isLost && chance(0.5)) throw new Error('The request never arrived')
    const [status, answer] = await ask(`${method} ${path}`, body as object)
    if (isLost) throw new Error('The answer was lost')
    if (status < 400) return answer
    // `push` needs `body` here: a refusal by the shop counts as an answer and empties the outbox,
    // while a lost request has no body and is sent again.
    throw Object.assign(new Error(String(answer.error)), { status, code: answer.code, body: answer })
  }
  // Lives outside `startTill`, so that a restarted till reads what the one before it stored.
  let stored: string | null = null
  const storage = {
    getItem: () => stored,
    setItem(_key: string, value: string) {
      stored = value
    },
  }
  const startTill = () => {
    const store = createAttemptStore(storage)
    const unheard = { onChange() {}, onNews() {}, onRefusals() {} }
    const exceptionsPath = () => '/api/payments/exceptions'
    const server = { request, exceptionsPath, auth: () => ({}), toServer: (body: AttemptStart) => body }
    return { store, status: createPaymentStatus({ ...server, store, ...unheard }) }
  }
  let till = startTill()

  // Sent again until it is answered.
  const outbox: ClientCommand[] = []
  // `serve` and the final `recover` may both reach the same sale. The first call queues it, the
  // second returns early.
  const sold = new Set<string>()
  function sell(saleId: string, attemptId: string | null): void {
    if (sold.has(saleId)) return
    sold.add(saleId)
    const payment = attemptId ? { methodId: 'terminal', amount: PRICE, attemptId } : { methodId: 'cash', amount: PRICE }
    const lines = [{ itemId: 'coffee', quantity: 1 }]
    outbox.push(
      command('sale.complete', { id: saleId, lines, payments: [payment] }, { id: `sale-${saleId}`, deviceId: 'till' }),
    )
  }
  const isSold = ({ body }: StoredAttempt) => sold.has(body.saleId ?? '')
  async function push(): Promise<void> {
    if (!outbox.length) return
    const sent = await request('POST', '/api/commands', { commands: outbox, deviceId: 'till' }).catch(
      (error) => error.body,
    )
    if (sent) outbox.length = 0
  }

  /** Customers pay or refuse, whatever state the shop thinks they are in. */
  function customers(): void {
    for (const { id, state } of provider.all()) {
      const notice =
        (state === 'awaiting_customer' && chance(0.4) && provider.playCustomer(id, chance(0.8) ? 'pay' : 'refuse')) ||
        // A late or second payment.
        (state !== 'awaiting_customer' && chance(0.04) && provider.playCustomer(id, 'pay'))
      if (!notice) continue
      // A draw of 0 sends no notice, so the till has to find out by consulting. A draw of 2 sends
      // the same notice twice.
      for (let times = draw.below(3); times > 0; times--) receiveNotice(notice)
      if (chance(0.05)) receiveNotice({ ...notice, status: 'failed' })
    }
  }

  const isPaid = (attempt: AnyAttempt | undefined) => attempt?.state === 'succeeded'
  const openPayments = (saleId: string) =>
    provider
      .all()
      .filter(({ id, state }) => state === 'awaiting_customer' && till.store.get(id)?.body.saleId === saleId)

  // Each look moves the clock by 2 seconds, so 40 looks give an attempt 80 seconds to end. From
  // the seventh look on, the till sometimes cancels, and a later look shows what became of it.
  async function follow(saleId: string, id: string): Promise<'paid' | 'over' | 'died'> {
    for (let look = 0; look < 40; look++) {
      clock.now += 2_000
      customers()
      if (chance(0.02)) return 'died'
      const attempt = (await till.status.consult(id).catch(() => null))?.attempt
      if (isPaid(attempt)) return 'paid'
      if (attempt && isTerminal(attempt.state)) return 'over'
      if (look > 5 && chance(0.2)) await till.status.cancel(id).catch(() => undefined)
    }
    throw new Error(`Sale ${saleId} never ended`)
  }

  /** Like the payment sheet, starts another attempt only after one that certainly took nothing. */
  async function serve(saleId: string): Promise<void> {
    // Tries 0, 1 and 2 use the terminal. After that the guest pays cash, which ends the loop.
    for (let tries = 0; ; tries++) {
      if (tries === 3) return sell(saleId, null)
      const id = `pay-${seed}-${saleId}-${tries}`
      expect(openPayments(saleId), 'asked twice at once').toEqual([])
      const body = { id, methodId: 'terminal', amount: PRICE, saleId }
      // A failed start leaves `end` null, which is handled like 'over': the attempt is forgotten
      // and the next try gets a new id.
      let end = (await till.status.start(body, { saleId }).catch(() => null)) && (await follow(saleId, id))
      // After a restart, the till continues the attempt.
      while (end === 'died') {
        till = startTill()
        await till.status.recover(isSold)
        end = till.store.get(id) ? await follow(saleId, id) : 'over'
      }
      if (end === 'paid') return sell(saleId, id)
      till.status.forget(id)
    }
  }

  async function recover(): Promise<void> {
    await till.status.recover(isSold)
    for (const { body, attempt } of till.store.all()) {
      // If the sale was already made with another payment, `sell` returns early. The paid attempt
      // must then show up among the exceptions.
      if (isPaid(attempt) && !('allocatedTo' in attempt && attempt.allocatedTo)) sell(body.saleId ?? '', body.id)
    }
  }

  for (let guest = 0; guest < GUESTS; guest++) {
    await serve(`s${seed}-${guest}`)
    await push()
    clock.now += (1 + draw.below(20)) * MINUTE
  }
  isCalm = true
  await recover()
  await push()
  clock.now += 30 * MINUTE
  const { exceptions } = (await request('GET', '/api/payments/exceptions')) as {
    exceptions: { attemptId: string; code: string }[]
  }
  return { state: shop().state, taken: provider.all(), exceptions }
}

test('terminal payments are booked only if the provider confirms them, and none is lost', {
  timeout: 900_000,
}, async () => {
  for (let seed = 1; seed <= EVENINGS; seed++) {
    const { state, taken, exceptions } = await evening(seed)
    // Cash payments have no attempt id and drop out through the empty array.
    const booked = state.sales.flatMap(({ payments }) => payments.flatMap(({ attemptId }) => attemptId ?? []))
    expect(state.sales.length, `evening ${seed}: a sale for each guest`).toBe(GUESTS)
    expect(new Set(booked).size, `evening ${seed}: used twice`).toBe(booked.length)
    for (const { id, taken: times } of taken) {
      const isBooked = booked.includes(id)
      const waiting = exceptions.filter(({ attemptId }) => attemptId === id)
      // Each payment by the customer is booked, or listed for somebody to settle.
      const answers = Number(isBooked) + waiting.length
      // An attempt paid twice and booked once needs at least one exception, as 1 + 1 reaches 2. An
      // unpaid attempt may be listed, but not booked.
      if (times.length)
        expect(answers, `evening ${seed}: ${id} paid ${times.length} times`).toBeGreaterThanOrEqual(times.length)
      else expect(isBooked, `evening ${seed}: ${id} was never paid`).toBe(false)
    }
  }
})
