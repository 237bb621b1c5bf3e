import { assertRefundAdmissible } from '../../../shared/checkout/refund-admission.ts'
import { findById } from '../../../shared/core/validate.ts'
import { sentCopy } from '../../../shared/plugins/production/late-send.ts'
import { calculateSale } from '../../../shared/sale/basket.ts'
import type { BasketLine } from '../../../shared/sale/rows.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { type CatalogSnapshot, stateWithCatalog } from '../../../shared/state/snapshot.ts'
import { copyToSend } from '../../../shared/tickets/changes-since.ts'
import { pricedCopy } from '../../../shared/tickets/line-worth.ts'
import { dishesOnSplitBills, pendingOrders } from '../../../shared/tickets/orders-under-way.ts'
import { withData } from '../../../shared/tickets/table-work.ts'
import { hasExpectedMarks } from '../../../shared/tickets/ticket-record.ts'
import { changesCatalog, commandVersion, isOwnVersion } from '../../../shared/wire/catalogue-changes.ts'
import { inPlainWords } from '../../../shared/wire/own-words.ts'
import { t } from '../../i18n.ts'
import type { EngineRules } from '../engine-rules.ts'
import { type Envelope, isOwnServer, type Ordering } from '../envelope.ts'
import { withSale } from '../refused/paid-orders.ts'
import { isPricedElsewhere } from '../relay/layer.ts'
import { endedIn, type OpenBasket, withEnded } from './ended-lines.ts'
import { nextReceiptNumber } from './numbering.ts'

export interface EnqueueOptions {
  /** The catalogue that a sale's basket was priced on. */
  snapshot?: CatalogSnapshot | null
  /** The server alone applies the command. */
  serverApplied?: boolean
  clearCart?: boolean
  /** The basket at the till, which ends where the command holds lines of it. */
  basket?: OpenBasket
  /** A staff draft that the command completes. */
  draftKey?: string | null
  /** Draws the sale's number, in the write that queues it. */
  receiptPrefix?: string | null
  /** The other tills have this command already, just as it stands. */
  asked?: true
}

/**
 * Whether the command takes the basket at hand: the floor also saves orders of tables that are not at the till, and the day
 * of a customer's order changes while somebody else's goods are rung up.
 */
export function takesBasket(
  type: string,
  data: object,
  { basket, ordering }: Omit<OpenBasket, 'ticketLines'>,
): boolean {
  const { id, lines = [], changedFrom } = data as Partial<Ordering> & { lines?: readonly BasketLine[] }
  if (type === 'engagement.save') return !changedFrom || ordering?.id === id
  return type === 'sale.complete' || basket.some((line) => lines.some((sent) => sent.id === line.id))
}

/** The frozen catalogues with one more. */
export function withSnapshot(
  known: Envelope['catalogSnapshots'],
  version: string | undefined,
  snapshot: CatalogSnapshot | null | undefined,
): NonNullable<Envelope['catalogSnapshots']> {
  return version && snapshot ? { ...known, [version]: snapshot } : (known ?? {})
}

/**
 * A command about a ticket tells what stood on it here: by the time it is judged, another till may have changed that ticket too.
 */
function withCopy({ state, outbox, relay }: Envelope, command: ClientCommand): ClientCommand {
  const { type, data } = command
  const { tickets, orderTypes } = state
  const named = findById(tickets, data.id)
  // Where others changed the ticket since it was opened here, what it holds now is no copy that this command changed.
  const changed = named && hasExpectedMarks(named, data) ? named : undefined
  if (changed && ['ticket.save', 'ticket.delete'].includes(type)) {
    return withData(command, { changedFrom: copyToSend(changed) })
  }
  if (changed && type === 'ticket.split') {
    const { lines, firstIds } = changed
    return withData(command, { changedFrom: { lines, ...(firstIds && { firstIds }) } })
  }
  const releases = type === 'production.release'
  const sent = (releases || (type === 'production.send' && data.mode !== 'changes')) && findById(tickets, data.ticketId)
  if (sent) {
    return withData(command, { changedFrom: sentCopy(sent, releases ? (data.lineIds ?? 'held') : data.release) })
  }
  const paid = type === 'sale.complete' && findById(tickets, data.ticketId)
  if (!paid || paid.version === undefined || paid.version !== data.expectedVersion) return command
  const lines = pricedCopy(state, paid.lines)
  const { firstIds, joined = [], feeWith = null, orderTypeId } = paid
  const hasFee = orderTypeId === data.orderTypeId && findById(orderTypes, orderTypeId)?.fee
  // Orders of this till, and of the others in the room.
  const orders = pendingOrders(paid, [...outbox, ...(relay?.peers ?? []).map(({ cmd }) => cmd)])
  const apart = dishesOnSplitBills(paid, tickets)
  const known = {
    ...(firstIds && { firstIds }),
    ...(joined.length > 0 && { joined }),
    ...(hasFee && { feeWith }),
    ...(orders.length > 0 && { orders }),
    ...(orders.length > 0 && apart.length > 0 && { apart }),
  }
  return withData(command, { changedFrom: { lines, ...known } })
}

/**
 * A sale that a waiting change of the menu has nothing to do with goes by the shop's own catalogue: the other tills of the room
 * know that, and it holds also where the server refuses the change.
 */
function atShopPrices(envelope: Envelope, command: ClientCommand, snapshot: EnqueueOptions['snapshot']): ClientCommand {
  const { state, shopCatalogue = '', catalogSnapshots = {} } = envelope
  const shop = catalogSnapshots[shopCatalogue]
  if (command.type !== 'sale.complete' || !isOwnVersion(command.catalogVersion) || !shop) return command
  const total = (prices: EnqueueOptions['snapshot']) =>
    calculateSale(stateWithCatalog(state, prices), command.data, { at: command.at }).total
  try {
    return total(shop) === total(snapshot) ? { ...command, catalogVersion: shopCatalogue } : command
  } catch {
    return command
  }
}

/** A change of the menu names the one it was made on: others may have changed theirs, and this till sells at its own prices. */
const onCatalogue = ({ catalogVersion }: Envelope, command: ClientCommand): ClientCommand =>
  catalogVersion && changesCatalog(command) ? { ...command, catalogVersion } : command

/** The command just as it is kept and told to others. */
export function prepared(envelope: Envelope, command: ClientCommand, options: EnqueueOptions): ClientCommand {
  const { receiptPrefix, snapshot } = options
  // The caller shows and prints the number, so it gets it on its own record.
  if (receiptPrefix && command.type === 'sale.complete') {
    command.data.number = nextReceiptNumber(envelope, receiptPrefix)
  }
  const priced = atShopPrices(envelope, command, snapshot)
  return isOwnServer(envelope) ? withCopy(envelope, onCatalogue(envelope, priced)) : inPlainWords(priced)
}

const GIVES_BACK: readonly string[] = ['sale.refund', 'sale.repay']

/** The shop with one more command, or why this till refuses it. */
export function applied(
  envelope: Envelope,
  command: ClientCommand,
  snapshot: EnqueueOptions['snapshot'],
  apply: EngineRules['apply'],
): State {
  if (GIVES_BACK.includes(command.type) && isPricedElsewhere(envelope, command.data.saleId)) {
    throw new Error(t('sync.pricedElsewhere'))
  }
  assertRefundAdmissible(envelope.state, command)
  return apply(envelope.state, command, snapshot)
}

/**
 * The workspace with one more command, applied here at once. It runs inside the write that stores it, on the latest
 * copy: a refusal leaves nothing behind, and two windows never draw the same receipt number.
 */
export function queued(
  envelope: Envelope,
  command: ClientCommand,
  options: EnqueueOptions,
  { apply, buildSnapshot }: EngineRules,
): Envelope {
  const { snapshot, serverApplied = false, clearCart = false, draftKey } = options
  const basket = options.basket && takesBasket(command.type, command.data, options.basket) ? options.basket : null
  if (basket && endedIn(envelope, basket).length) throw new Error(t('sync.basketEnded'))
  const kept = options.asked ? command : prepared(envelope, command, options)
  const state = serverApplied ? envelope.state : applied(envelope, command, snapshot, apply)

  // What stands under a version already is what others price it with too: this sale may name that of the shop.
  const isKnown = envelope.catalogSnapshots?.[command.catalogVersion ?? ''] !== undefined
  let catalogSnapshots = withSnapshot(envelope.catalogSnapshots, command.catalogVersion, isKnown ? null : snapshot)
  const next: Envelope = { ...envelope, state, outbox: [...envelope.outbox, kept] }
  if (changesCatalog(command)) {
    if (envelope.catalogVersion && !isOwnVersion(envelope.catalogVersion)) next.shopCatalogue = envelope.catalogVersion
    next.catalogVersion = commandVersion(command)
    catalogSnapshots = withSnapshot(catalogSnapshots, next.catalogVersion, buildSnapshot(state))
  }
  next.catalogSnapshots = catalogSnapshots
  if (envelope.rejected) next.rejected = withSale(envelope.rejected, command)
  if (serverApplied) next.serverApplied = [...(envelope.serverApplied ?? []), command.id]
  if (clearCart && basket) next.cart = null
  if (basket) next.endedLines = withEnded(envelope, basket)
  if (draftKey && envelope.staffDrafts && draftKey in envelope.staffDrafts) {
    const { [draftKey]: _sent, ...staffDrafts } = envelope.staffDrafts
    next.staffDrafts = staffDrafts
  }
  return next
}
