import type { Transaction } from '../../server/provider.ts'
import type { KeptAttempt } from '../../server/subjects/attempts.ts'
import type { opened } from '../../server/testing.ts'
import type { AccountSettlement } from '../../shared/accounts/rows.ts'
import { shiftExpected, shiftMethodExpected } from '../../shared/cash/expected.ts'
import type { CashMovement, Shift } from '../../shared/cash/rows.ts'
import { sum, sumsBy } from '../../shared/core/money.ts'
import { findById, type PlainObject } from '../../shared/core/validate.ts'
import type { Came, PaymentException } from '../../shared/payments/rows.ts'
import { correctedSale, isCredit, moved } from '../../shared/receipts/records.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import type { SalePayload } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import type { TicketPart } from '../../shared/tickets/rows.ts'
import { isLeftOver } from '../../shared/tickets/same-slip.ts'
import { PIECE_TYPES } from '../../shared/value/pieces.ts'
import { cameBy } from '../../shared/wire/money-facts.ts'
import { moneyPaidOut } from '../../shared/wire/own-words.ts'
import { isDecided, type RejectedRow } from '../../web/device/envelope.ts'
import type { Guests, Slip } from './guests.ts'
import { coinOf, feeCoins, type Shop } from './shop.ts'
import type { TillPage } from './till.ts'

/** What the books say of the money of an evening, beside what its guests have paid. */

type Named = Pick<SalePayload, 'ticketId' | 'customerId'> & {
  paymentId?: unknown
  saleId?: unknown
  /** A room. */
  accountId?: unknown
  /** Of what has no other name, such as an order ahead that is cancelled. */
  id?: unknown
  lines?: ReadonlyArray<{ id?: unknown }>
}

export interface Fault {
  kind: string
  detail: string
}

interface Kept {
  /** The server is somebody else's. */
  isPlain: boolean
  shop: Shop
  server: ReturnType<typeof opened>
  guests: Guests
  tills: ReadonlyArray<() => TillPage>
  ask(call: string): Promise<PlainObject>
}

/** What a receipt asked its guests to hand over, or gave them back. */
function asked({ total, valueTotal = 0, surcharge = 0, rounding = 0, tip = 0, payments }: ReceiptRow): number {
  const others = payments.filter(isCredit)
  return total + valueTotal + surcharge + rounding + tip - sum(others, ({ amount }) => amount)
}

export function createBooks({ isPlain, shop, server, guests, tills, ask }: Kept) {
  const { menu, isCalm } = shop
  // ---------- whose money it is ----------

  /** By the id of an order, and of its dishes: they may outlive it. */
  const tables = new Map<string, string>()
  function tableOf({ ticketId, paymentId, saleId, accountId, lines = [], customerId, id }: Named): string {
    // Money that goes back names what it had paid.
    if (saleId) return tableOf(sentFor(saleId) ?? {})
    const ahead = findById(server.shop().state.engagements, id)
    // A merge names each line by the ticket on which it stands from then on.
    const ofLines = lines.flatMap(({ id }) => [id, String(id).split(':')[0]])
    const ids = [
      ticketId,
      paymentId && sentFor(paymentId)?.ticketId,
      ...ofLines,
      accountId,
      customerId ?? ahead?.customerId,
      id,
    ]
    return ids.flatMap((id) => tables.get(String(id)) ?? [])[0] ?? '?'
  }
  /** What a till sent for a receipt or a share: the shop has taken or refused it, or has yet to hear of it. */
  function sentFor(id: unknown): Named | undefined {
    const taken = server.journal.rows.flatMap((row) => (row.kind === 'command' ? row.command : []))
    const others = tills.flatMap((till) => {
      const { outbox = [], rejected = [] } = till().client.envelope ?? {}
      return [...outbox, ...rejected.map(({ command }) => command)]
    })
    return [...taken, ...others].find(({ data }) => data.id === id)?.data as Named | undefined
  }
  const partyOf = (id: string): string => guests.partyOf(tableOf(sentFor(id) ?? {}))

  /** Of each party, receipts less what was refunded. */
  function ofParties(value: (row: ReceiptRow) => number): Map<string, number> {
    const sold = new Map<string, number>()
    const { state } = server.shop()
    for (const row of state.sales) {
      const party = partyOf(row.type === 'SALE' ? row.id : row.originalSaleId)
      const amount = row.type === 'SALE' ? value(correctedSale(state, row)) : -value(row)
      sold.set(party, (sold.get(party) ?? 0) + amount)
    }
    return sold
  }
  /** What they paid or got back beside: the book names its customer, an order or a card. */
  function paidBeside(): Map<string, number> {
    const { valueReceipts = [], accountPayments = [] } = server.shop().state
    const rows = [...valueReceipts, ...accountPayments].flatMap((row) => {
      const sign = PIECE_TYPES[row.type as keyof typeof PIECE_TYPES]
      const { accountId, customerId = null, payments = [] } = row as Partial<AccountSettlement>
      const money = payments.filter((row) => !isCredit(row))
      return sign ? [[guests.partyOf(tableOf({ accountId, customerId })), sign * sum(money, moved)] as const] : []
    })
    return sumsBy(rows, (row) => row)
  }
  /** What a bank keeps of shares that went back in cash. */
  function feesKept(): Array<[party: string, amount: number]> {
    const { ticketPayments = [] } = server.shop().state
    return ticketPayments.flatMap((row) => {
      const share = row.kind === 'refund' && findById(ticketPayments, row.refundOf)
      const isWhole = share && share.amount === row.amount
      const kept = isWhole ? (share.surcharge ?? 0) - (row.surcharge ?? 0) : 0
      return kept ? [[guests.partyOf(tableOf(row)), kept]] : []
    })
  }
  /** Change that no coin could give: a server that somebody else wrote can't be told which share had cleared its table. */
  function coinsKept(): Array<[share: TicketPart, amount: number]> {
    const { ticketPayments = [] } = server.shop().state
    return ticketPayments.flatMap((row) => {
      const kept = row.kind === 'payment' ? (row.change ?? 0) % coinOf(shop) : 0
      return row.kind === 'payment' && kept ? [[row, kept]] : []
    })
  }
  /** Of each party, the money that the books say it paid. */
  function receipts(): Map<string, number> {
    const coins = coinsKept().map(([share, amount]) => [guests.partyOf(tableOf(share)), amount] as const)
    return sumsBy([...ofParties(asked), ...paidBeside(), ...feesKept(), ...coins], (row) => row)
  }

  const returned = new Set<string>()
  /** What a provider sent back is its guest's, whatever a till has heard of it. */
  function hearProvider(): void {
    const { lists } = server.shop()
    const asked = [...(lists.get('payment-attempts')?.values() ?? [])] as KeptAttempt[]
    for (const { id, refundOf, amount } of asked) {
      const sent = lists.get('provider-transactions')?.get(id) as Transaction | undefined
      if (!refundOf || sent?.state !== 'succeeded' || returned.has(id)) continue
      returned.add(id)
      guests.pay(
        guests.whoPaid(amount, refundOf)[0] ?? '?',
        'terminal back',
        -amount,
        asked.find((one) => one.id === refundOf)?.shiftId ?? '',
      )
    }
  }

  /** What a party has paid above its receipts is its own. */
  function owed(party: string): number {
    hearProvider()
    return guests.spent(party) - (receipts().get(guests.partyOf(party)) ?? 0)
  }

  const refusals = () => tills.flatMap((till) => till().client.envelope?.rejected ?? [])
  const refusalOf = (refusalId: unknown) => refusals().find(({ id }) => id === refusalId)

  /**
   * Where a list names no table: whoever shows the slip of that refusal, or, of those who may have paid it, who is most above
   * their receipts.
   */
  function ownerOf(amount: number, id?: string): string {
    const table = tableOf((refusalOf(id)?.command.data ?? {}) as unknown as Named)
    if (table !== '?') return table
    return guests.whoPaid(amount, id).sort((one, other) => owed(other) - owed(one))[0] ?? '?'
  }

  // ---------- slips that cashiers typed ----------

  const foundIn = ({ known }: Pick<Slip, 'known'>, kept: unknown): string | undefined => {
    const text = JSON.stringify(kept)
    return known.find((id) => text.includes(id))
  }
  /** The payment or the sale that counts it there. */
  const bookedAs = (slip: Pick<Slip, 'known'>, { sales, ticketPayments }: Pick<State, 'sales' | 'ticketPayments'>) =>
    foundIn(slip, [sales, ticketPayments])
  /** Booked, refused or still on its payment page, as far as that till has heard. */
  const holds = ({ client, kept }: TillPage, slip: Slip): boolean =>
    client.envelope !== null &&
    foundIn(slip, [client.state.sales, client.state.ticketPayments, client.envelope.rejected, kept()]) !== undefined
  /** Whoever stands there can find it. */
  const knows = (page: TillPage, slip: Slip): boolean => page.isAlive && holds(page, slip)
  /** A till without battery comes back with it. Of what was lost when one died, its guest tells. */
  const isKnown = (slip: Slip): boolean =>
    bookedAs(slip, server.shop().state) !== undefined || tills.some((till) => holds(till(), slip))

  /** How the money had come that went back with this cash. A server that somebody else wrote isn't told. */
  function cameOf(row: CashMovement): readonly Came[] {
    const [id = ''] = moneyPaidOut(row)
    const refused = refusalOf(id)?.command
    const slip = guests.slips.find(({ known }) => known.includes(id))
    const came = refused ? cameBy(server.shop().state, refused) : slip ? [{ ...row, methodId: slip.way }] : []
    // Some of it may be on a receipt, and the rest alone went back.
    const isRest = row.amount < sum(came, ({ amount }) => amount)
    return row.came ?? (isRest ? came.slice(0, 1).map((one) => ({ ...one, amount: row.amount })) : came)
  }
  const byWay = (came: readonly Came[], way: string) => sum(came, (row) => (row.methodId === way ? row.amount : 0))
  /** What is left of a share is called after it, and what a shop refused has a name of its own. */
  const isOf = ({ known }: Slip, id: unknown): boolean =>
    known.includes(String(refusalOf(id)?.command.data.id ?? id).split(':')[0] ?? '')

  /** Where its money is: shares and receipts count so much of it, and so much went back to its guest. */
  function whereIs(slip: Slip): { counted: number; back: number } {
    const { known, way, word, amount } = slip
    const { state } = server.shop()
    const { sales, ticketPayments = [] } = state
    const whole = (row: { amount: number; tip?: number; surcharge?: number }) =>
      row.amount + (row.tip ?? 0) + (row.surcharge ?? 0)
    const shares = ticketPayments.flatMap((row) => (row.kind === 'payment' && isOf(slip, row.id) ? row : []))
    const isReturned = ({ id }: TicketPart) =>
      ticketPayments.some((row) => row.kind === 'refund' && row.refundOf === id)
    // Where a till closed the table without it, a share counts nowhere.
    const there = shares.filter((row) => !isReturned(row) && !isLeftOver(state, row))
    const paid = sales.flatMap((sale) =>
      sale.type === 'SALE' && known.includes(sale.id)
        ? sale.payments.filter((row) => !row.ticketPaymentId && row.methodId === way && row.reference === word)
        : [],
    )
    // A till without its network has told nobody yet.
    const all = [state, ...tills.flatMap((till) => till().client.envelope?.state ?? [])]
    const movements = new Map(all.flatMap(({ cashMovements }) => cashMovements.map((row) => [row.id, row])))
    const out = [...movements.values()].filter((row) => moneyPaidOut(row).some((id) => isOf(slip, id)))
    // Without a shift no drawer was told of it.
    const untold = refusals().filter((row) => row.resolution?.how === 'returned' && isOf(slip, row.id))
    const came = out.length ? out.flatMap(cameOf) : untold.flatMap(({ command }) => cameBy(state, command))
    return {
      // Another guest of that sale may have had the same word.
      counted: sum(there, whole) + Math.min(amount, sum(paid, whole)),
      back: sum(shares.filter(isReturned), whole) + byWay(came, way),
    }
  }
  const isBack = (slip: Slip): boolean => slip.isBack === true || whereIs(slip).back > 0
  /** What of it is nowhere yet. */
  function openOf(slip: Slip): number {
    const { counted, back } = whereIs(slip)
    return slip.amount - counted - back
  }
  function slipsOf(refusalId: string): Slip[] {
    const [named = ''] = String(refusalOf(refusalId)?.command.data.id ?? refusalId).split(':')
    return guests.slips.filter(({ known }) => known.includes(named))
  }
  /** People compare the slip of a refused change with the receipts, and with what went back, before they hand out anything. */
  function isOnReceipt(refusalId: string, amount: number): boolean {
    const refused = refusalOf(refusalId)?.command
    const slips = slipsOf(refusalId)
    // What a guest showed at one till alone is no other slip.
    if (!slips.some(({ times }) => times > 1)) return false
    const open = sum(slips, openOf)
    // Another till was refused more of it: that goes back, and this is in it.
    const isLarger = (row: RejectedRow) => {
      const other = sum(cameBy(server.shop().state, row.command), (came) => came.amount)
      return (
        !isDecided(row) &&
        row.command.deviceId !== refused?.deviceId &&
        slips.some(({ known }) => known.includes(String(row.command.data.id))) &&
        other > amount &&
        other <= open
      )
    }
    return amount > open || refusals().some(isLarger)
  }

  /** Settled as paid again, though receipts count only some of it: of the rest its guest alone can tell. */
  const isLeftOut = (slip: Slip): boolean =>
    refusals().some(({ id, resolution }) => resolution?.how === 'repaid' && slipsOf(id).includes(slip)) &&
    openOf(slip) > 0

  // ---------- the end of the evening ----------

  /**
   * Each drawer, and the slips of each way to pay. Where one was counted while a till had no network, what that till sold stands
   * in a later shift, perhaps a colleague's, or in none.
   */
  function* ofShifts(state: State): Generator<[kind: string, came: number, expected: number, whose: string]> {
    const isLate = ({ closedAt }: Shift) => closedAt && state.sales.some(({ at }) => closedAt < at)
    if (!isCalm && state.shifts.some(isLate)) return
    for (const shift of state.shifts) {
      const coins = sum(coinsKept(), ([share, amount]) => (share.shiftId === shift.id ? amount : 0))
      const cash = shiftExpected(state, shift) - shift.startingCash + coins
      yield ['drawer', guests.cameBy('cash', shift.id), cash, shift.staffId]
    }
    for (const way of ['card', 'qris', 'terminal']) {
      const expected = (shift: Shift) => shiftMethodExpected(state, shift, way)
      const isOutside = (row: CashMovement) => moneyPaidOut(row).some((id) => slipsOf(id).some(guests.isOutside))
      const back = state.cashMovements.filter((row) => isPlain && !row.came && !isOutside(row))
      const untold = guests.untold(way) + byWay(back.flatMap(cameOf), way)
      const outside = guests.cameBy(way, '')
      yield [`slips of ${way}`, guests.cameBy(way) - untold - outside, sum(state.shifts, expected), 'all']
      // What was shown again, or used at another till, is in that one's shift.
      if (way === 'terminal' || untold || guests.isShownTwice()) continue
      for (const shift of state.shifts)
        yield [`slips of ${way}`, guests.cameBy(way, shift.id), expected(shift), shift.staffId]
    }
  }

  function* ofGuests(): Generator<[kind: string, came: number, expected: number, whose: string]> {
    const [sold, tips] = [receipts(), ofParties(({ tip = 0 }) => tip)]
    for (const party of new Set([...sold.keys(), ...guests.parties()])) {
      const [paid, total, tip] = [guests.spent(party), sold.get(party) ?? 0, tips.get(party) ?? 0]
      yield [`guests paid too ${paid > total ? 'much' : 'little'}`, paid, total, party]
      yield ['a tip invented', Math.min(guests.tipped(party), tip), tip, party]
    }
  }

  /** A dish costs what its guests have read on the menu. */
  function* ofMenu(): Generator<Fault> {
    const lines = server.shop().state.sales.flatMap((sale) => (sale.type === 'SALE' ? sale.lines : []))
    for (const line of lines) {
      const price = menu.find(({ id }) => id === line.itemId)?.costs(line)
      if (price !== undefined && price !== line.subtotal)
        yield {
          kind: 'not the price of the menu',
          detail: `${line.quantity} ${line.name}: ${line.subtotal}, and not ${price}`,
        }
    }
  }

  function* unfinished(): Generator<Fault> {
    for (const { name = '' } of server.shop().state.tickets) yield { kind: 'table left open', detail: name }
    for (const till of tills) {
      const { outbox = [], rejected = [] } = till().client.envelope ?? {}
      for (const { type } of outbox) yield { kind: 'still queued', detail: type }
      for (const row of rejected)
        if (!isDecided(row)) yield { kind: `refused for good: ${row.code}`, detail: row.message }
    }
  }

  /** Where the books, the drawers and the guests disagree, or something is still open. */
  async function differences(): Promise<Fault[]> {
    hearProvider()
    const sums = [...ofShifts(server.shop().state), ...ofGuests()].filter(
      ([, came, expected]) => Math.abs(came - expected) > feeCoins(shop),
    )
    const { exceptions } = await ask('GET /api/payments/exceptions')
    return [
      ...sums.map(([kind, came, expected, whose]) => ({ kind, detail: `${whose}: ${came}, and not ${expected}` })),
      ...ofMenu(),
      ...unfinished(),
      // What our server behind its door worked out of refusals, no other knows.
      ...(exceptions as PaymentException[]).flatMap((row) =>
        isPlain && row.atCounter ? [] : { kind: 'still listed', detail: JSON.stringify(row) },
      ),
    ]
  }

  return {
    tables,
    tableOf,
    partyOf,
    owed,
    ownerOf,
    bookedAs,
    knows,
    isKnown,
    isBack,
    isOnReceipt,
    isLeftOut,
    differences,
  }
}
