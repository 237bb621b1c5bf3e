import type { Shift } from '../../shared/cash/rows.ts'
import type { State } from '../../shared/state/model.ts'

/** What an owner wants to hear of: who did it, who let them, and in whose shift. People note that themselves, as they do it. */

/** Somebody at a till, from a moment on. */
export interface Doing {
  deviceId: string
  from: number
  by: string
  /** Who let them. */
  agreed?: string | undefined
  /** So much goes back, as they were told. */
  back?: number
  /** The table, or else the sale, whose payment is open before them, and what it is for. */
  bill?: string | undefined
}

/** A dish that a station had got, and that somebody took off a table. */
export interface Lost {
  itemId: string
  /** As the menu says, where its guests had nothing to choose. */
  costs?: number | undefined
  deviceId: string
  from: number
  by: string
}

export interface Done {
  what: string
  amount: number
  by: string
  agreed?: string | undefined
  /** Whose shift it was. */
  keeper?: string | undefined
  shiftId?: string | null | undefined
  at?: string
}

interface Row {
  at: string
  deviceId?: string
  shiftId?: string | null
}

const covers = ({ openedAt, closedAt = '~' }: Shift, at: string) => openedAt <= at && at <= closedAt

/** All that was done, by those who noted that they were there. */
export function* allDone(doings: readonly Doing[], state: State): Generator<Done> {
  const { shifts, voids = [], sales, audit, cashMovements, ticketPayments = [], paymentCorrections = [] } = state
  function of(what: string, { at, deviceId, shiftId }: Row, amount: number): Done {
    const { by = '?', agreed } = doings.findLast((one) => one.deviceId === deviceId && one.from <= Date.parse(at)) ?? {}
    return { what, amount, by, agreed, at, shiftId, keeper: shifts.find(({ id }) => id === shiftId)?.staffId }
  }
  const undone = new Set(sales.map((row) => row.type === 'REFUND' && row.void && row.originalSaleId))
  for (const row of voids) yield of('Void', row, row.amount)
  for (const row of sales) {
    yield of('Receipt', row, row.total)
    if (row.type === 'REFUND') yield of(row.void ? 'Void' : 'Refund', row, row.total)
    else if (row.ticketDiscount && !undone.has(row.id))
      yield of(row.ticketDiscountDetail?.comp ? 'Comp' : 'Discount', row, row.ticketDiscount)
  }
  for (const row of cashMovements.filter(({ type }) => type === 'out')) {
    yield of('Cash out', row, row.amount)
    // What guests got back needs no slip.
    if (!row.moneyId) yield of('To justify', row, row.amount)
  }
  for (const row of ticketPayments) if (row.kind === 'refund') yield of('Share', row, row.amount + (row.tip ?? 0))
  for (const row of paymentCorrections) yield of('Corrected', row, row.total)
  const back: readonly Row[] = [...ticketPayments, ...paymentCorrections, ...((state.valueReceipts ?? []) as Row[])]
  const written: readonly Row[] = [...sales, ...voids, ...cashMovements, ...back]
  for (const { approval, at, deviceId = '' } of audit) {
    // A dish that was taken off as somebody paid may stand in their till's shift, and the sale in their own: that one counts.
    const row = written.find((one) => one.at === at && one.deviceId === deviceId && one.shiftId)
    // What moved no money stands in the shift that was counted, or in that of its till.
    const own = shifts.find((shift) => shift.deviceId === deviceId && covers(shift, at))
    const shiftId = row?.shiftId ?? (shifts.find(({ closedAt }) => closedAt === at) ?? own)?.id
    if (approval) yield of('Agreed', { at, deviceId, shiftId: shiftId ?? null }, 1)
  }
}
