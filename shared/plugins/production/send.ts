/*
 * Turns a send request into kitchen slips, for an open ticket or for a sale. A ticket request
 * first applies its releases, holds and allergy to the ticket, then asks `planSend` what each
 * station still has to hear, and appends one slip per planned station to `state.kitchenOrders`. A
 * request with `changedFrom` takes the same path once for each bill that now has the till's
 * dishes. An empty plan is handed back up to `sendTicket`, which turns it into an error, so one
 * empty bill doesn't stop the others. Sales have no earlier slips to compare with and are sent
 * whole, once.
 */
import { ticketAllergy } from '../../catalogue/allergens.ts'
import { stateForOrderAt, stateForPastOrder } from '../../catalogue/past-orders.ts'
import { fail } from '../../core/errors.ts'
import { editRow, rowById, rowsWith } from '../../core/row-index.ts'
import { allowKeys, assertEnum, assertId, findById, type PlainObject, roundQuantity } from '../../core/validate.ts'
import type { Allergen } from '../../schemas/allergens.ts'
import type { Command, Received } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import { storeIdOf } from '../../state/shops.ts'
import { cancelSlip, markArrivalsListed, releaseWaitingDishes } from '../../tickets/hand-over.ts'
import { stationCancelledAll } from '../../tickets/not-made.ts'
import { slipTicketName } from '../../tickets/places.ts'
import type { KitchenOrder, Ticket } from '../../tickets/rows.ts'
import { assertNewDishesComplete, findSoldOut } from '../../tickets/slips.ts'
import { slipsConcerning, slipsOf } from '../../tickets/ticket-slips.ts'
import { unsentFields, unsentLines } from '../../tickets/unsent-lines.ts'
import { findSentLines } from './late-send.ts'
import { lineHeld, lineIdOf } from './line-data.ts'
import { lastVoid, type PlannedSlip, planSale, planSend, type SendMode, type SendPlan } from './plan.ts'
import { productionActive, productionSetting } from './settings.ts'
import { createPassSlips, createStationSlip } from './slip.ts'
import { holdLines, releaseLines, setAllergy, writeCounters } from './ticket-data.ts'

/** Sends the dishes of a ticket, or of a sale at the counter, to all their stations at once. */

export const SEND_MODES: readonly SendMode[] = ['all', 'changes']
const MAX_SALE_NOTE = 1000
const MAX_DINING = 40

/**
 * The plugin is checked before the store, and `detail` is used only for the second failure. A
 * store without an `active` field passes; only an explicit `false` is refused.
 */
export function assertKitchenStore(state: State, storeId: string, detail: string): void {
  if (!productionActive(state, storeId)) {
    fail('PLUGIN_DISABLED', 'The production plugin is turned off for this store')
  }
  const store = findById(state.stores, storeId)
  if (!store || store.active === false) fail('UNKNOWN_STORE', detail)
}

/**
 * Creates the list on first use and appends in place, so earlier slips keep their position.
 */
export const addSlips = (state: State, slips: readonly KitchenOrder[]): void => {
  state.kitchenOrders ??= []
  state.kitchenOrders.push(...slips)
}

/** Releases and holds lines, and stores the guests' allergy, before a full send. */
function applySendOptions(state: State, ticketId: string, data: PlainObject, mode: SendMode): void {
  const { release, hold, allergy } = data
  // `allergy` is compared with undefined because null is a request of its own: it removes the
  // allergy. For `release` and `hold`, null means that nothing was asked.
  if (release == null && hold == null && allergy === undefined) return
  if (mode !== 'all') {
    fail('KITCHEN_RELEASE_INVALID', 'data.release, data.hold and data.allergy go with a full send')
  }
  const existing = findById(state.tickets, ticketId)
  if (!existing) fail('UNKNOWN_TICKET', 'save the open ticket before sending it to a station')
  const ticket = editRow(state.tickets, existing)
  // Releasing comes before holding, so with `release: 'held'` and a `hold` list, the listed lines
  // end up held.
  releaseLines(ticket, release)
  holdLines(ticket, hold)
  setAllergy(ticket, allergy)
}

/**
 * Chooses the error for a plan without slips; both paths fail. If all lines are held and the
 * ticket has no slips yet, there was nothing to send. If it already has a slip, or an unheld line
 * goes to a station, there are no changes.
 */
function refuseEmptySend(state: State, ticketId: string, { source, parts }: SendPlan): void {
  const hasRoutedLine = parts.some(({ stations, lineIndex }) => {
    const line = source.lines[lineIndex]
    return stations.length > 0 && line !== undefined && !lineHeld(line)
  })
  if (hasRoutedLine || slipsOf(state, ticketId).length) {
    fail('KITCHEN_NO_CHANGES', 'this ticket was already sent to its stations without changes')
  }
  fail('KITCHEN_NOTHING_TO_SEND', 'no line of this ticket goes to a station (or every line is held)')
}

function slipKind({ lines, nameChanged, movedFrom }: PlannedSlip): 'move' | 'update' | 'cancel' | 'items' {
  // The empty case must come first, because `every` is true for an empty list and would make a
  // slip without lines a `cancel`. Quantities of -1 and -2 give `cancel`, while -1 and 2 give
  // `items`.
  if (!lines.length) return nameChanged || movedFrom ? 'move' : 'update'
  return lines.every((line) => line.quantity < 0) ? 'cancel' : 'items'
}

/** The previous name of a moved ticket; undefined if it didn't move. */
export function formerName(state: State, { movedFrom, nameChanged, previous }: PlannedSlip): string | undefined {
  // A ticket that `movedFrom` names takes precedence over a plain change of name. Its last slip
  // gives the name, or undefined if it has no slips.
  if (movedFrom) return slipsOf(state, movedFrom).at(-1)?.ticketName
  return nameChanged ? previous?.ticketName : undefined
}

/** Why dishes were cancelled, and where the guests sat before. */
function slipDetails(state: State, ticketId: string, slip: PlannedSlip, mode: SendMode): Partial<KitchenOrder> {
  const { lines, previous, movedFrom } = slip
  // One negative line is enough here, unlike in `slipKind`, so a mixed slip of kind `items` can
  // carry the reason for its cancelled dishes too.
  const cancels = lines.some((line) => line.quantity < 0)
  // Mode `changes` cancels only what was voided.
  const lastVoided = cancels ? lastVoid(state, ticketId, mode === 'changes' ? undefined : previous?.createdAt) : null
  const previousName = formerName(state, slip)
  // Absent values leave their key out instead of storing undefined. The previous name is compared
  // with undefined, so an empty name is still recorded.
  return {
    ...(lastVoided && { reasonId: lastVoided.reasonId ?? null, reason: lastVoided.reason ?? '' }),
    ...(movedFrom && { movedFrom }),
    ...(previousName !== undefined && { previousTicketName: previousName }),
  }
}

const hasOpenSlip = (state: State, ticketId: string, stationId: string): boolean =>
  slipsConcerning(state, ticketId).some((slip) => slip.stationId === stationId && !slip.closedAt)

/** Returns the plan if there is nothing to send, else null. */
function sendToStations(state: State, command: Command, data: PlainObject): SendPlan | null {
  const ticketId = assertId(data.ticketId, 'data.ticketId')
  const mode = assertEnum(data.mode ?? 'all', SEND_MODES, 'data.mode')
  // Must run before `shop` is derived and the plan is made, since both have to reflect the new
  // holds and allergy.
  applySendOptions(state, ticketId, data, mode)
  const shop = stateForOrderAt(state, command.at)
  const isAllergyRemoved = data.allergy === null
  const plan = planSend(shop, ticketId, mode, isAllergyRemoved)
  const { source } = plan
  // The store is known only from the plan's source, so this check can't come before planning.
  assertKitchenStore(state, source.storeId, 'the store of the ticket is unavailable')
  const changes = plan.slips.flatMap(({ lines }) => lines)
  if (mode === 'all') assertNewDishesComplete(shop, source.lines, changes)
  // An empty plan isn't an error yet: `sendFromCopy` accepts it for one bill as long as another
  // bill sent something.
  if (!plan.slips.length) return plan

  // The ticket's own allergy counts if the plan has a ticket. Otherwise the slip that came before
  // the first planned one supplies it, so the stations still see it.
  const allergy = source.ticket ? ticketAllergy(source.ticket) : (plan.slips[0]?.previous?.allergy ?? null)
  const header = { ticketId, ticketName: source.name, storeId: source.storeId }
  const slips = plan.slips.map((slip) => {
    const { note, diningOption } = source
    const { previous, lines, snapshot, station } = slip
    const content = { ...header, note, diningOption, previous, lines, snapshot, allergy, kind: slipKind(slip) }
    // `createStationSlip` leaves out an allergy that is null. Its overrides are applied last, so
    // the explicit null here is what records the removal on the slip.
    const extraFields = { ...slipDetails(state, ticketId, slip, mode), ...(isAllergyRemoved && { allergy: null }) }
    const created = createStationSlip(state, command, station, content, extraFields)
    // If nobody works at the station any more, its slip is only recorded, and closed at once.
    const isObsolete = (slip.off && !hasOpenSlip(state, ticketId, station.id)) || stationCancelledAll(state, created)
    // A slip closed here stays in `slips`, so it is still stored and still handed to
    // `createPassSlips`.
    return isObsolete ? cancelSlip(created, command) : created
  })
  const passes = mode === 'all' ? createPassSlips(state, command, slips) : []
  if (source.ticket && productionSetting(state, 'sentCounters')) {
    writeCounters(editRow(state.tickets, source.ticket), plan.parts, mode)
  }
  // This call and the next run before `addSlips`, so the slips just created are not yet in
  // `state.kitchenOrders` when they look at the state.
  releaseWaitingDishes(state, command, ticketId, plan.leaving)
  markArrivalsListed(
    state,
    ticketId,
    slips.map(({ stationId }) => stationId),
  )
  // Collected before `addSlips` changes the stored slips. The fields made from these lines are
  // written after it, so that they are worked out with the new slips in place.
  const heldLines = source.ticket ? unsentLines(state, source.ticket).filter(lineHeld) : []
  addSlips(state, [...slips, ...passes])
  // Held lines still count as unsent.
  const ticket = heldLines.length ? findById(state.tickets, ticketId) : undefined
  if (ticket) Object.assign(editRow(state.tickets, ticket), unsentFields(state, ticketId, heldLines))
  return null
}

/** Ids of lines, last ones first, whose dishes became unavailable before their till could know. */
function soldOutLineIds(state: State, { at }: Command, ticketId: string): string[] {
  const shop = stateForOrderAt(state, at)
  // Planned with the view for past orders, so that dishes that became unavailable still appear in
  // the plan. `findSoldOut` then checks the planned lines against `shop`, the view for the time of
  // the command.
  const { slips, parts, source } = planSend(stateForPastOrder(shop), ticketId)
  const soldOutDishes = slips.flatMap(({ lines }) => findSoldOut(shop, lines))
  const ids = soldOutDishes.flatMap(({ key, quantity }) => {
    // Covers the sold-out quantity with whole lines, starting from the last. With 3 sold out and
    // lines of 1, 2 and 2, the third line leaves 1, the second leaves -1, and the first is not
    // taken. Lines already held are skipped and don't reduce the rest.
    let remaining = quantity
    return parts.toReversed().flatMap(({ part, lineIndex }) => {
      const line = source.lines[lineIndex]
      if (part.key !== key || remaining <= 0 || !line || lineHeld(line)) return []
      remaining = roundQuantity(remaining - part.quantity)
      return lineIdOf(line, lineIndex)
    })
  })
  // A line can match through more than one part or dish, but its id is wanted once.
  return [...new Set(ids)]
}

/**
 * Handles a send with the till's copy of the ticket (`changedFrom`). Finds its dishes on all bills that have them now,
 * and sends only those. Dishes that became unavailable meanwhile are held, and don't stop the others. Returns the empty
 * plan if there was nothing to send, else null.
 */
function sendFromCopy(state: State, command: Command, data: PlainObject): SendPlan | null {
  const mode = assertEnum(data.mode ?? 'all', SEND_MODES, 'data.mode')
  let isSoldOut = false
  const plans = findSentLines(state, data).map(({ ticketId, release, hold, unknown }, index): SendPlan | null => {
    // Looks the row up at each use instead of keeping it across the calls in between, which edit
    // the ticket too.
    const editTicket = () => editRow(state.tickets, findById(state.tickets, ticketId) as Ticket)
    // Lines that the till didn't know of are held during this send only.
    if (unknown.length) holdLines(editTicket(), unknown)
    // Empty lists are left out because `applySendOptions` refuses any option that is present in
    // mode `changes`, even an empty list. The allergy is not applied here but goes along with
    // `sendToStations` below.
    applySendOptions(state, ticketId, { ...(release.length && { release }), ...(hold.length && { hold }) }, mode)
    // Has to follow the holds and releases above, since it plans the ticket as it now stands and
    // ignores held lines.
    const soldOutIds = mode === 'all' ? soldOutLineIds(state, command, ticketId) : []
    if (soldOutIds.length) holdLines(editTicket(), soldOutIds)
    isSoldOut ||= soldOutIds.length > 0
    // Keeps the slip ids of several bills unique.
    const id = index ? `${command.id}:${index}` : command.id
    // Slip ids start with the command id: for command `c1` and station `bar`, the first bill gets
    // `c1:bar` and the second `c1:1:bar`.
    const plan = sendToStations(state, { ...command, id }, { ticketId, mode, allergy: data.allergy })
    // Ends the temporary hold, also when the plan was empty. The sold-out lines stay held.
    if (unknown.length) releaseLines(editTicket(), unknown)
    return plan
  })
  // One bill that sent something makes the whole command succeed, even if dishes were held as
  // unavailable. Those become an error only when no bill sent anything.
  if (plans.includes(null)) return null
  if (isSoldOut) fail('KITCHEN_ITEM_UNAVAILABLE', 'an item on the ticket is unavailable')
  return plans[0] ?? fail('UNKNOWN_TICKET', 'its dishes are on no open ticket')
}

/** Fails if there is nothing to send. */
export function sendTicket(state: State, command: Command, data: PlainObject): void {
  // Only undefined selects the plain send; a `changedFrom` of null still goes to `sendFromCopy`.
  const emptyPlan = (data.changedFrom === undefined ? sendToStations : sendFromCopy)(state, command, data)
  if (emptyPlan) refuseEmptySend(state, assertId(data.ticketId, 'data.ticketId'), emptyPlan)
}

export function sendSale(state: State, command: Command): void {
  const { saleId } = command.data
  // Options such as `mode` or `hold` don't apply to a sale, so any second key is refused.
  if (Object.keys(command.data).length > 1) fail('INVALID_FIELD', 'data.saleId is sent alone')
  const id = assertId(saleId, 'data.saleId')
  const sale = rowById(state.sales, id)
  if (sale?.type !== 'SALE') fail('UNKNOWN_SALE', 'unknown sale')
  // Station and pass slips both store the `saleId`, which is how a second send of the same sale is
  // found here.
  if (rowsWith(state.kitchenOrders, 'saleId', id).length) {
    fail('KITCHEN_ALREADY_SENT', 'this sale was already sent to its stations')
  }
  const storeId = storeIdOf(sale)
  assertKitchenStore(state, storeId, 'the store of the sale is unavailable')
  // The guests have paid: dishes that became unavailable since are still made.
  const stationPlans = planSale(stateForPastOrder(state), sale)
  if (!stationPlans.length) fail('KITCHEN_NOTHING_TO_SEND', 'no line of this sale goes to a station')
  // A long note or dining option is cut to its limit instead of being refused. `||` makes an empty
  // dining option `takeaway` as well, not just an absent one.
  const header = {
    ticketId: null,
    ticketName: slipTicketName(state, { name: sale.number ?? '', ...(sale.ext && { ext: sale.ext }) }),
    storeId,
    note: (sale.note ?? '').slice(0, MAX_SALE_NOTE),
    diningOption: (sale.diningOption || 'takeaway').slice(0, MAX_DINING),
    allergy: ticketAllergy(sale),
    kind: 'items' as const,
  }
  // Without an earlier slip, the snapshot is simply the lines being sent.
  const slips = stationPlans.map(({ station, lines }) =>
    createStationSlip(state, command, station, { ...header, lines, snapshot: lines }, { saleId: id, source: 'sale' }),
  )
  // `createPassSlips` takes no overrides, so the link to the sale is added to its slips
  // afterwards.
  const passes = createPassSlips(state, command, slips).map((slip) => ({
    ...slip,
    saleId: id,
    source: 'sale' as const,
  }))
  addSlips(state, [...slips, ...passes])
}

const SEND_KEYS = ['ticketId', 'mode', 'release', 'hold', 'allergy', 'changedFrom'] as const

interface TicketSending {
  ticketId: string
  mode?: SendMode
  /** Lines to release; `held` releases all. */
  release?: 'held' | string[] | null
  hold?: string[] | null
  /**
   * Null removes the stored allergy; leaving the field out keeps it as it is.
   */
  allergy?: { allergens?: Allergen[]; note?: string } | null
  changedFrom?: unknown
}

interface SaleSending {
  saleId: string
}

/** `production.send`: sends a ticket, or a sale at the counter, to its stations. */
export function sendCommand(state: State, command: Command<TicketSending | SaleSending>): void {
  if ('saleId' in command.data && command.data.saleId !== undefined) sendSale(state, command)
  else sendTicket(state, command, allowKeys(command.data as Received<TicketSending>, SEND_KEYS, 'data'))
}

interface LineRelease {
  ticketId: string
  lineIds?: string[] | null
  changedFrom?: unknown
}

/** `production.release`: releases held lines, and sends the ticket. Without `lineIds`, it releases all. */
export function releaseCommand(state: State, command: Command<LineRelease>): void {
  const { lineIds, ...data } = allowKeys(command.data, ['ticketId', 'lineIds', 'changedFrom'], 'data')
  // Null and absent `lineIds` both become `held`, which releases all. `mode` isn't an accepted
  // key, so the default `all` applies, which a release requires.
  sendTicket(state, command, { ...data, release: lineIds ?? 'held' })
}
