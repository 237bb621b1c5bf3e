import { assertRefundAdmissible } from '../../../shared/checkout/refund-admission.ts'
import { isEqualJson } from '../../../shared/core/json.ts'
import { rowById } from '../../../shared/core/row-index.ts'
import { findById } from '../../../shared/core/validate.ts'
import { sentCopy } from '../../../shared/plugins/production/late-send.ts'
import { calculateSale } from '../../../shared/sale/basket.ts'
import type { BasketLine } from '../../../shared/sale/rows.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { type CatalogSnapshot, lineItemIds, stateWithCatalog } from '../../../shared/state/snapshot.ts'
import { copyToSend } from '../../../shared/tickets/changes-since.ts'
import { pricedCopy } from '../../../shared/tickets/line-worth.ts'
import { dishesOnSplitBills, pendingOrders } from '../../../shared/tickets/orders-under-way.ts'
import { withData } from '../../../shared/tickets/table-work.ts'
import { hasExpectedMarks } from '../../../shared/tickets/ticket-record.ts'
import { changesCatalog, commandVersion, isLocalVersion } from '../../../shared/wire/catalogue-changes.ts'
import { toPlainCommand } from '../../../shared/wire/own-words.ts'
import { t } from '../../i18n.ts'
import type { EngineRules } from '../engine-rules.ts'
import type { Envelope, Ordering } from '../envelope.ts'
import { withPayingSale } from '../refused/paid-orders.ts'
import { hasUnknownPrices } from '../relay/layer.ts'
import { endedLinesIn, endedLinesWith, type OpenBasket } from './ended-lines.ts'
import { nextReceiptNumber } from './numbering.ts'

export interface EnqueueOptions {
  /** The catalogue that a sale's basket was priced on. */
  snapshot?: CatalogSnapshot | null
  /** Only the server applies the command. */
  serverApplied?: boolean
  clearCart?: boolean
  /** The basket on screen. It ends if the command contains its lines. */
  basket?: OpenBasket
  /** A staff draft that the command completes. */
  draftKey?: string | null
  /** Numbers the sale in the same write that queues it. */
  receiptPrefix?: string | null
  /** The other tills already have the command, so it must not change any more. */
  isPrepared?: true
}

/**
 * True if the command ends the basket on screen. The floor also saves other tables, and an order can be moved to
 * another day while somebody else's goods are rung up.
 */
export function takesBasket(
  type: string,
  data: object,
  { basket, ordering }: Omit<OpenBasket, 'ticketLines'>,
): boolean {
  const { id, lines = [], changedFrom } = data as Partial<Ordering> & { lines?: readonly BasketLine[] }
  if (type === 'engagement.save') return !changedFrom || ordering?.id === id
  return type === 'sale.complete' || basket.some((line) => lines.some((savedLine) => savedLine.id === line.id))
}

export function withSnapshot(
  snapshots: Envelope['catalogSnapshots'],
  version: string | undefined,
  snapshot: CatalogSnapshot | null | undefined,
): NonNullable<Envelope['catalogSnapshots']> {
  return version && snapshot ? { ...snapshots, [version]: snapshot } : (snapshots ?? {})
}

/** Adds the ticket as this till knows it: another till may change it before the server judges the command. */
function withTicketCopy({ state, outbox, relay }: Envelope, command: ClientCommand): ClientCommand {
  const { type, data } = command
  const { tickets, orderTypes } = state
  const ticket = findById(tickets, data.id)
  // If others changed the ticket since it was opened here, this command wasn't based on its current content.
  const baseTicket = ticket && hasExpectedMarks(ticket, data) ? ticket : undefined
  if (baseTicket && ['ticket.save', 'ticket.delete'].includes(type)) {
    return withData(command, { changedFrom: copyToSend(baseTicket) })
  }
  if (baseTicket && type === 'ticket.split') {
    const { lines, firstIds } = baseTicket
    return withData(command, { changedFrom: { lines, ...(firstIds && { firstIds }) } })
  }
  const isRelease = type === 'production.release'
  const sentTicket =
    (isRelease || (type === 'production.send' && data.mode !== 'changes')) && findById(tickets, data.ticketId)
  if (sentTicket) {
    return withData(command, { changedFrom: sentCopy(sentTicket, isRelease ? (data.lineIds ?? 'held') : data.release) })
  }
  const paidTicket = type === 'sale.complete' && findById(tickets, data.ticketId)
  if (!paidTicket || paidTicket.version === undefined || paidTicket.version !== data.expectedVersion) return command
  const lines = pricedCopy(state, paidTicket.lines)
  const { firstIds, joined = [], feeWith = null, orderTypeId } = paidTicket
  const hasFee = orderTypeId === data.orderTypeId && findById(orderTypes, orderTypeId)?.fee
  // Includes orders of the other tills in the room.
  const orders = pendingOrders(paidTicket, [...outbox, ...(relay?.peers ?? []).map(({ cmd }) => cmd)])
  const apart = dishesOnSplitBills(paidTicket, tickets)
  const optional = {
    ...(firstIds && { firstIds }),
    ...(joined.length > 0 && { joined }),
    ...(hasFee && { feeWith }),
    ...(orders.length > 0 && { orders }),
    ...(orders.length > 0 && apart.length > 0 && { apart }),
  }
  return withData(command, { changedFrom: { lines, ...optional } })
}

/**
 * Prices a sale by the shop's catalogue if that has the same items and gives the same receipt, whatever menu changes wait.
 * The other tills know that catalogue, and the sale stays valid if the server refuses the changes.
 */
function atShopPrices(envelope: Envelope, command: ClientCommand, snapshot: EnqueueOptions['snapshot']): ClientCommand {
  const { state, shopCatalogue = '', catalogSnapshots = {} } = envelope
  const shopSnapshot = catalogSnapshots[shopCatalogue]
  if (command.type !== 'sale.complete' || !isLocalVersion(command.catalogVersion) || !shopSnapshot) return command
  const isChanged = (id: unknown) =>
    !isEqualJson(rowById(shopSnapshot.items, id), rowById(snapshot?.items ?? state.items, id))
  if (lineItemIds(command).some(isChanged)) return command
  const saleWith = (prices: EnqueueOptions['snapshot']) =>
    calculateSale(stateWithCatalog(state, prices), command.data, { at: command.at })
  try {
    const isSame = isEqualJson(saleWith(shopSnapshot), saleWith(snapshot))
    return isSame ? { ...command, catalogVersion: shopCatalogue } : command
  } catch {
    return command
  }
}

/** Names the version that a catalogue change is based on, since other tills may change theirs. */
const withCatalogueVersion = ({ catalogVersion }: Envelope, command: ClientCommand): ClientCommand =>
  catalogVersion && changesCatalog(command) ? { ...command, catalogVersion } : command

/** Returns the command as it is stored and sent. A sale also gets its receipt number. */
export function prepareCommand(envelope: Envelope, command: ClientCommand, options: EnqueueOptions): ClientCommand {
  const { receiptPrefix, snapshot } = options
  // Written to the caller's own object, which is shown and printed.
  if (receiptPrefix && command.type === 'sale.complete') {
    command.data.number = nextReceiptNumber(envelope, receiptPrefix)
  }
  const priced = atShopPrices(envelope, command, snapshot)
  return envelope.state.thirdParty
    ? toPlainCommand(priced)
    : withTicketCopy(envelope, withCatalogueVersion(envelope, priced))
}

const REFUND_COMMANDS: readonly string[] = ['sale.refund', 'sale.repay']

/** Throws if this till refuses the command. */
export function applyAtTill(
  envelope: Envelope,
  command: ClientCommand,
  snapshot: EnqueueOptions['snapshot'],
  apply: EngineRules['apply'],
): State {
  if (REFUND_COMMANDS.includes(command.type) && hasUnknownPrices(envelope, command.data.saleId)) {
    throw new Error(t('sync.pricedElsewhere'))
  }
  assertRefundAdmissible(envelope.state, command)
  return apply(envelope.state, command, snapshot)
}

/**
 * Applies and queues a command. It runs inside the write that stores it, on the latest copy, so a refusal leaves
 * nothing behind and two windows never use the same receipt number.
 */
export function withQueuedCommand(
  envelope: Envelope,
  command: ClientCommand,
  options: EnqueueOptions,
  { apply, buildSnapshot }: EngineRules,
): Envelope {
  const { snapshot, serverApplied = false, clearCart = false, draftKey } = options
  const basket = options.basket && takesBasket(command.type, command.data, options.basket) ? options.basket : null
  if (basket && endedLinesIn(envelope, basket).length) throw new Error(t('sync.basketEnded'))
  const prepared = options.isPrepared ? command : prepareCommand(envelope, command, options)
  const state = serverApplied ? envelope.state : applyAtTill(envelope, command, snapshot, apply)

  // A version keeps its first snapshot, since others price by it: the sale may name the shop's version.
  const hasSnapshot = envelope.catalogSnapshots?.[command.catalogVersion ?? ''] !== undefined
  let catalogSnapshots = withSnapshot(envelope.catalogSnapshots, command.catalogVersion, hasSnapshot ? null : snapshot)
  const next: Envelope = { ...envelope, state, outbox: [...envelope.outbox, prepared] }
  if (changesCatalog(command)) {
    if (envelope.catalogVersion && !isLocalVersion(envelope.catalogVersion))
      next.shopCatalogue = envelope.catalogVersion
    next.catalogVersion = commandVersion(command)
    catalogSnapshots = withSnapshot(catalogSnapshots, next.catalogVersion, buildSnapshot(state))
  }
  next.catalogSnapshots = catalogSnapshots
  if (envelope.rejected) next.rejected = withPayingSale(envelope.rejected, command)
  if (serverApplied) next.serverApplied = [...(envelope.serverApplied ?? []), command.id]
  if (clearCart && basket) next.cart = null
  if (basket) next.endedLines = endedLinesWith(envelope, basket)
  if (draftKey && envelope.staffDrafts && draftKey in envelope.staffDrafts) {
    const { [draftKey]: _sent, ...staffDrafts } = envelope.staffDrafts
    next.staffDrafts = staffDrafts
  }
  return next
}
