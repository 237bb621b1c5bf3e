import { ticketAllergy } from '../../catalogue/allergens.ts'
import { asOrdered, shopAt } from '../../catalogue/as-ordered.ts'
import { fail } from '../../core/errors.ts'
import { editRow, rowById, rowsWith } from '../../core/row-index.ts'
import { allowKeys, assertEnum, assertId, findById, type PlainObject, roundQuantity } from '../../core/validate.ts'
import type { Allergen } from '../../schemas/allergens.ts'
import type { Command, Received } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import { ticketStore } from '../../state/shops.ts'
import { cancelSlip, markArrivalsListed, releaseWaitingDishes } from '../../tickets/hand-over.ts'
import { stationCancelledAll } from '../../tickets/not-made.ts'
import { servedAt } from '../../tickets/places.ts'
import type { KitchenOrder, Ticket } from '../../tickets/rows.ts'
import { assertChosen, soldOut } from '../../tickets/slips.ts'
import { slipsConcerning, slipsOf } from '../../tickets/ticket-slips.ts'
import { newLines, unsentFields } from '../../tickets/unsent-lines.ts'
import { sentSince } from './late-send.ts'
import { lineHeld, lineIdOf } from './line-data.ts'
import { lastVoid, type PlannedSlip, planSale, planSend, type SendMode, type SendPlan } from './plan.ts'
import { productionActive, productionSetting } from './settings.ts'
import { passSlips, stationSlip } from './slip.ts'
import { holdLines, releaseLines, setAllergy, writeCounters } from './ticket-data.ts'

/** Tells every station at once what a ticket, or a sale at the counter, asks of it. */

export const SEND_MODES: readonly SendMode[] = ['all', 'changes']
const MAX_SALE_NOTE = 1000
const MAX_DINING = 40

export function assertKitchenStore(state: State, storeId: string, detail: string): void {
  if (!productionActive(state, storeId)) {
    fail('PLUGIN_DISABLED', 'The production plugin is turned off for this store')
  }
  const store = findById(state.stores, storeId)
  if (!store || store.active === false) fail('UNKNOWN_STORE', detail)
}

export const addSlips = (state: State, slips: readonly KitchenOrder[]): void => {
  state.kitchenOrders ??= []
  state.kitchenOrders.push(...slips)
}

function changeTicket(state: State, ticketId: string, data: PlainObject, mode: SendMode): void {
  const { release, hold, allergy } = data
  if (release == null && hold == null && allergy === undefined) return
  if (mode !== 'all') {
    fail('KITCHEN_RELEASE_INVALID', 'data.release, data.hold and data.allergy go with a full send')
  }
  const found = findById(state.tickets, ticketId)
  if (!found) fail('UNKNOWN_TICKET', 'save the open ticket before sending it to a station')
  const ticket = editRow(state.tickets, found)
  releaseLines(ticket, release)
  holdLines(ticket, hold)
  setAllergy(ticket, allergy)
}

function refuseEmpty(state: State, ticketId: string, { source, parts }: SendPlan): void {
  const routed = parts.some(({ stations, lineIndex }) => {
    const line = source.lines[lineIndex]
    return stations.length > 0 && line !== undefined && !lineHeld(line)
  })
  if (routed || slipsOf(state, ticketId).length) {
    fail('KITCHEN_NO_CHANGES', 'this ticket was already sent to its stations without changes')
  }
  fail('KITCHEN_NOTHING_TO_SEND', 'no line of this ticket goes to a station (or every line is held)')
}

function kindOf({ lines, nameChanged, movedFrom }: PlannedSlip): 'move' | 'update' | 'cancel' | 'items' {
  if (!lines.length) return nameChanged || movedFrom ? 'move' : 'update'
  return lines.every((line) => line.quantity < 0) ? 'cancel' : 'items'
}

/** Where the guests of a moved ticket sat before; undefined when they didn't move. */
export function formerName(state: State, { movedFrom, nameChanged, previous }: PlannedSlip): string | undefined {
  if (movedFrom) return slipsOf(state, movedFrom).at(-1)?.ticketName
  return nameChanged ? previous?.ticketName : undefined
}

/** What a slip says besides its dishes: why some were cancelled, and where the guests sat before. */
function about(state: State, ticketId: string, slip: PlannedSlip, mode: SendMode): Partial<KitchenOrder> {
  const { lines, previous, movedFrom } = slip
  const cancels = lines.some((line) => line.quantity < 0)
  // Mode `changes` cancels only what was voided.
  const why = cancels ? lastVoid(state, ticketId, mode === 'changes' ? undefined : previous?.createdAt) : null
  const from = formerName(state, slip)
  return {
    ...(why && { reasonId: why.reasonId ?? null, reason: why.reason ?? '' }),
    ...(movedFrom && { movedFrom }),
    ...(from !== undefined && { previousTicketName: from }),
  }
}

const isAtWork = (state: State, ticketId: string, stationId: string): boolean =>
  slipsConcerning(state, ticketId).some((slip) => slip.stationId === stationId && !slip.closedAt)

/** Gives the plan back where no station has to hear anything. */
function tellStations(state: State, command: Command, data: PlainObject): SendPlan | null {
  const ticketId = assertId(data.ticketId, 'data.ticketId')
  const mode = assertEnum(data.mode ?? 'all', SEND_MODES, 'data.mode')
  changeTicket(state, ticketId, data, mode)
  const shop = shopAt(state, command.at)
  const noAllergy = data.allergy === null
  const plan = planSend(shop, ticketId, mode, noAllergy)
  const { source } = plan
  assertKitchenStore(state, source.storeId, 'the store of the ticket is unavailable')
  assertChosen(
    shop,
    source.lines,
    plan.slips.flatMap(({ lines }) => lines),
  )
  if (!plan.slips.length) return plan

  const allergy = source.ticket ? ticketAllergy(source.ticket) : (plan.slips[0]?.previous?.allergy ?? null)
  const head = { ticketId, ticketName: source.name, storeId: source.storeId }
  const slips = plan.slips.map((slip) => {
    const { note, diningOption } = source
    const { previous, lines, snapshot, station } = slip
    const content = { ...head, note, diningOption, previous, lines, snapshot, allergy, kind: kindOf(slip) }
    const more = { ...about(state, ticketId, slip, mode), ...(noAllergy && { allergy: null }) }
    const written = stationSlip(state, command, station, content, more)
    // A slip for a station where nobody works any more is recorded, and waits for nobody.
    const isOver = (slip.off && !isAtWork(state, ticketId, station.id)) || stationCancelledAll(state, written)
    return isOver ? cancelSlip(written, command) : written
  })
  const passes = mode === 'all' ? passSlips(state, command, slips) : []
  if (source.ticket && productionSetting(state, 'sentCounters')) {
    writeCounters(editRow(state.tickets, source.ticket), plan.parts, mode)
  }
  releaseWaitingDishes(state, command, ticketId, plan.leaving)
  markArrivalsListed(
    state,
    ticketId,
    slips.map(({ stationId }) => stationId),
  )
  const waiting = source.ticket ? newLines(state, source.ticket).filter(lineHeld) : []
  addSlips(state, [...slips, ...passes])
  // Lines that wait for their course are still unsent.
  const ticket = waiting.length ? findById(state.tickets, ticketId) : undefined
  if (ticket) Object.assign(editRow(state.tickets, ticket), unsentFields(state, ticketId, waiting))
  return null
}

/** The lines, the last ones first, that order what was switched off before their till could know. */
function linesSoldOut(state: State, { at }: Command, ticketId: string): string[] {
  const shop = shopAt(state, at)
  const { slips, parts, source } = planSend(asOrdered(shop), ticketId)
  const off = slips.flatMap(({ lines }) => soldOut(shop, lines))
  const ids = off.flatMap(({ key, quantity }) => {
    let due = quantity
    return parts.toReversed().flatMap(({ part, lineIndex }) => {
      const line = source.lines[lineIndex]
      if (part.key !== key || due <= 0 || !line || lineHeld(line)) return []
      due = roundQuantity(due - part.quantity)
      return lineIdOf(line, lineIndex)
    })
  })
  return [...new Set(ids)]
}

/**
 * Sends the dishes that a till sent from an older copy of a ticket, off every bill that holds them by now, and no others. A dish
 * that was switched off meanwhile waits there, and holds up no other.
 */
function tellSent(state: State, command: Command, data: PlainObject): SendPlan | null {
  const mode = assertEnum(data.mode ?? 'all', SEND_MODES, 'data.mode')
  let isSoldOut = false
  const plans = sentSince(state, data).map(({ ticketId, release, hold, unknown }, index): SendPlan | null => {
    const ticket = () => editRow(state.tickets, findById(state.tickets, ticketId) as Ticket)
    if (unknown.length) holdLines(ticket(), unknown)
    changeTicket(state, ticketId, { ...(release.length && { release }), ...(hold.length && { hold }) }, mode)
    const soldOut = mode === 'all' ? linesSoldOut(state, command, ticketId) : []
    if (soldOut.length) holdLines(ticket(), soldOut)
    isSoldOut ||= soldOut.length > 0
    // The slips of each bill have ids of their own.
    const id = index ? `${command.id}:${index}` : command.id
    const plan = tellStations(state, { ...command, id }, { ticketId, mode, allergy: data.allergy })
    if (unknown.length) releaseLines(ticket(), unknown)
    return plan
  })
  if (plans.includes(null)) return null
  if (isSoldOut) fail('KITCHEN_ITEM_UNAVAILABLE', 'an item on the ticket is unavailable')
  return plans[0] ?? fail('UNKNOWN_TICKET', 'its dishes are on no open ticket')
}

export function sendTicket(state: State, command: Command, data: PlainObject): void {
  const empty = (data.changedFrom === undefined ? tellStations : tellSent)(state, command, data)
  if (empty) refuseEmpty(state, assertId(data.ticketId, 'data.ticketId'), empty)
}

export function sendSale(state: State, command: Command): void {
  const { saleId } = command.data
  if (Object.keys(command.data).length > 1) fail('INVALID_FIELD', 'data.saleId is sent alone')
  const id = assertId(saleId, 'data.saleId')
  const sale = rowById(state.sales, id)
  if (sale?.type !== 'SALE') fail('UNKNOWN_SALE', 'unknown sale')
  if (rowsWith(state.kitchenOrders, 'saleId', id).length) {
    fail('KITCHEN_ALREADY_SENT', 'this sale was already sent to its stations')
  }
  const storeId = ticketStore(sale)
  assertKitchenStore(state, storeId, 'the store of the sale is unavailable')
  // The guests have paid: a dish that was switched off since is asked for all the same.
  const planned = planSale(asOrdered(state), sale)
  if (!planned.length) fail('KITCHEN_NOTHING_TO_SEND', 'no line of this sale goes to a station')
  const head = {
    ticketId: null,
    ticketName: servedAt(state, { name: sale.number ?? '', ...(sale.ext && { ext: sale.ext }) }),
    storeId,
    note: (sale.note ?? '').slice(0, MAX_SALE_NOTE),
    diningOption: (sale.diningOption || 'takeaway').slice(0, MAX_DINING),
    allergy: ticketAllergy(sale),
    kind: 'items' as const,
  }
  const slips = planned.map(({ station, lines }) =>
    stationSlip(state, command, station, { ...head, lines, snapshot: lines }, { saleId: id, source: 'sale' }),
  )
  const passes = passSlips(state, command, slips).map((slip) => ({ ...slip, saleId: id, source: 'sale' as const }))
  addSlips(state, [...slips, ...passes])
}

const SEND_KEYS = ['ticketId', 'mode', 'release', 'hold', 'allergy', 'changedFrom'] as const

interface TicketSending {
  ticketId: string
  mode?: SendMode
  /** The lines that no longer wait; `held` for all of them. */
  release?: 'held' | string[] | null
  hold?: string[] | null
  allergy?: { allergens?: Allergen[]; note?: string } | null
  changedFrom?: unknown
}

interface SaleSending {
  saleId: string
}

export function sendCommand(state: State, command: Command<TicketSending | SaleSending>): void {
  if ('saleId' in command.data && command.data.saleId !== undefined) sendSale(state, command)
  else sendTicket(state, command, allowKeys(command.data as Received<TicketSending>, SEND_KEYS, 'data'))
}

interface LineRelease {
  ticketId: string
  lineIds?: string[] | null
  changedFrom?: unknown
}

/** Lets what waited go out. */
export function releaseCommand(state: State, command: Command<LineRelease>): void {
  const { lineIds, ...data } = allowKeys(command.data, ['ticketId', 'lineIds', 'changedFrom'], 'data')
  sendTicket(state, command, { ...data, release: lineIds ?? 'held' })
}
