/*
 * Takes a transfer through the statuses `requested`, `approved`, `shipped` and `received`, with
 * cancelling possible until it is received. Each later step fetches the row with
 * `requireTransfer`, which admits just the statuses that the step may start from, and stores its
 * result with `updateTransfer`. Requesting, shipping and receiving also file a staff document;
 * approving and cancelling don't. `moveGoods` books the stock, and the costs saved at shipping
 * travel on the transfer to value the goods when they arrive or return.
 */
import { DEPLOYMENT_OWNER } from '../access/owner-key.ts'
import { staffInStore } from '../access/write-stores.ts'
import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { editRow } from '../core/row-index.ts'
import { allowKeys, assertEnum, assertId, assertString, findById, roundQuantity } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import { roleBase, runsShop, staffRole } from '../schemas/role-rights.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { requireAnyStore, requireOpenStore } from '../state/require-row.ts'
import { lineKey } from '../stock/document-lines.ts'
import { applyStockChanges } from '../stock/ledger.ts'
import type { StockChange } from '../stock/rows.ts'
import { arrivalVariant, originCosts } from '../stock/shipments.ts'
import { withTrackedStock } from '../stock/tracked-stock.ts'
import { type ProblemInput, parseDeliveryProblems } from './delivery-problems.ts'
import { type LineInput, parseLines, staffLineKey } from './lines.ts'
import type { StaffLine, StaffTransfer, TransferVariance } from './rows.ts'
import {
  newId,
  parseProofPhotos,
  requireAuthor,
  requireFeature,
  requireManager,
  trimmedText,
  writeDocument,
} from './staff-documents.ts'

/**
 * Transfers that one shop requests from another. The goods leave the source when shipped, and enter the destination
 * when received.
 */

const REQUEST_KEYS = ['id', 'storeId', 'sourceStoreId', 'lines', 'note', 'photos', 'origin', 'basis'] as const
const MAX_BASIS_LENGTH = 120

/**
 * Approvals and shipments may contain lines with quantity 0, so the number of lines doesn't tell
 * whether anything is sent.
 */
const hasGoods = (lines: readonly StaffLine[]) => lines.some(({ quantity }) => quantity > 0)

/**
 * Keeps the steps in order. An unknown id and a wrong status end in the same refusal, which the
 * caller words for its step. As `refuse` never returns, callers always get a transfer.
 */
function requireTransfer(
  state: State,
  value: unknown,
  statuses: ReadonlyArray<StaffTransfer['status']>,
  refuse: () => never,
): StaffTransfer {
  const transfer = findById(state.staffTransfers, assertId(value, 'id'))
  return transfer && statuses.includes(transfer.status) ? transfer : refuse()
}

/**
 * Looks the row up again by its id and writes through `editRow`, so callers shouldn't count on the
 * object they hold to show the new fields. The cast holds because callers got the transfer from
 * `requireTransfer`.
 */
function updateTransfer(state: State, { id }: StaffTransfer, fields: Partial<StaffTransfer>): void {
  const transfer = findById(state.staffTransfers, id) as StaffTransfer
  Object.assign(editRow(state.staffTransfers, transfer), fields)
}

/** Managers of the source shop may restock another shop from it without approval. */
function canManageStore(state: State, actor: string, storeId: string): boolean {
  // The owner passes without a staff row. For others the role is worked out for this very shop, so
  // running a different shop isn't enough.
  if (actor === DEPLOYMENT_OWNER) return true
  const member = findById(state.staff, actor)
  return runsShop(roleBase(state, staffRole(state, member, storeId))) && staffInStore(state, member, storeId)
}

interface TransferRequest {
  id?: string
  storeId: string
  sourceStoreId: string
  lines: LineInput[]
  note?: string | null
  photos?: string[]
  origin?: 'replenish' | null
  basis?: string | null
}

/**
 * Creates the transfer and its request document under one id. The request starts out approved if
 * the source's manager makes it as a replenishment, or if the settings ask for no approval.
 */
export function requestTransfer(state: State, command: Command<TransferRequest>): void {
  const data = allowKeys(command.data, REQUEST_KEYS, 'data')
  requireFeature(state, 'transfersEnabled')
  const origin = data.origin == null ? undefined : assertEnum(data.origin, ['replenish'], 'data.origin')
  if (data.basis != null && !origin) fail('INVALID_TRANSFER', 'data.basis goes with data.origin')
  const basis =
    data.basis == null ? undefined : assertString(data.basis, 'data.basis', { min: 1, max: MAX_BASIS_LENGTH })
  const store = requireOpenStore(state, data.storeId)
  const source = requireOpenStore(state, data.sourceStoreId)
  if (store.id === source.id) fail('SAME_STORE', 'Choose a different source')
  // Routes restrict a shop only once it has at least one. Without any, it may request from every
  // other open shop.
  const routes = state.staffConfig.transferRoutes.filter(({ requesterStoreId }) => requesterStoreId === store.id)
  if (routes.length && !routes.some(({ sourceStoreId }) => sourceStoreId === source.id)) {
    fail('TRANSFER_ROUTE_DENIED', 'This shop cannot request from that source')
  }
  const lines = parseLines(state, command)
  const id = newId(state.staffTransfers, command)
  // The transfer and its request document share the id, so it must be free in both lists. `newId`
  // has checked the transfers only.
  if (findById(state.staffDocuments, id)) fail('STAFF_DOCUMENT_EXISTS', 'Document id already exists')
  const author = requireAuthor(state, command)
  // Being the source's manager counts for a replenishment only. The same person's plain request
  // waits for approval if the settings demand it.
  const isSourceManager = origin !== undefined && canManageStore(state, author.id, source.id)
  const isApproved = isSourceManager || !state.staffConfig.transfersRequireApproval
  const note = trimmedText(data.note, 'note')
  // An approved request gets its own copy of the lines, so that requested and approved quantities
  // stay independent. `approvedBy` is the manager's id, or `auto` if the settings made the
  // approval unnecessary.
  state.staffTransfers.push({
    id,
    status: isApproved ? 'approved' : 'requested',
    storeId: store.id,
    destinationStoreId: store.id,
    storeName: store.name,
    sourceStoreId: source.id,
    sourceStoreName: source.name,
    requestedLines: lines,
    approvedLines: isApproved ? clone(lines) : [],
    shippedLines: [],
    receivedLines: [],
    requestDocId: id,
    shipDocId: null,
    receiveDocId: null,
    approvedAt: isApproved ? command.at : null,
    approvedBy: isApproved ? (isSourceManager ? author.id : 'auto') : null,
    shippedAt: null,
    receivedAt: null,
    cancelledAt: null,
    discrepancy: false,
    variance: [],
    note,
    createdAt: command.at,
    author,
    ...(origin && { origin }),
    ...(basis && { basis }),
  })
  writeDocument<'transfer_request'>(state, command, {
    id,
    type: 'transfer_request',
    status: 'applied',
    storeId: store.id,
    lines: clone(lines),
    photos: parseProofPhotos(data.photos, 'photos'),
    note,
    data: { transferId: id, sourceStoreId: source.id },
  })
}

/**
 * Without `lines`, everything is approved as requested.
 */
interface TransferApproval {
  id: string
  lines?: LineInput[] | null
  note?: string | null
}

export function approveTransfer(state: State, command: Command<TransferApproval>): void {
  const data = allowKeys(command.data, ['id', 'lines', 'note'], 'data')
  const manager = requireManager(state, command)
  const transfer = requireTransfer(state, data.id, ['requested'], () =>
    fail('TRANSFER_NOT_REQUESTED', 'Only a requested transfer can be approved'),
  )
  const { requestedLines } = transfer
  // Maps each line's key to its approved quantity. Zero is allowed here, as that is how a manager
  // turns down a single item.
  const approvedQuantities = new Map(
    (data.lines == null ? [] : parseLines(state, command, { allowZero: true, untracked: true })).map((line) => [
      staffLineKey(line),
      line.quantity,
    ]),
  )
  const keys = requestedLines.map(staffLineKey)
  // Without this check an added item would be ignored silently, because the approved lines are
  // built from the requested ones.
  if ([...approvedQuantities.keys()].some((key) => !keys.includes(key))) {
    fail('TRANSFER_UNREQUESTED_ITEM', 'Approval can only change requested items')
  }
  // Goes through the requested lines, so one that the manager left out keeps its full quantity. Of
  // 12 requested, an answer of 8 gives 8, no answer gives 12, and 13 is refused.
  const approvedLines = requestedLines.map((line) => {
    // Needs `??`, because `||` would turn an approved 0 back into the requested quantity.
    const quantity = approvedQuantities.get(staffLineKey(line)) ?? line.quantity
    if (quantity > line.quantity) fail('APPROVAL_EXCEEDS_REQUEST', 'Approval cannot exceed the requested quantity')
    return { ...clone(line), quantity }
  })
  if (!hasGoods(approvedLines)) fail('EMPTY_APPROVAL', 'Approve at least one positive quantity')
  updateTransfer(state, transfer, {
    status: 'approved',
    approvedLines,
    approvedAt: command.at,
    approvedBy: manager.id,
    decisionNote: trimmedText(data.note, 'note'),
  })
}

/**
 * Books the goods of a transfer out of a shop, or into one. They come in, or come back, at the cost that they had in the
 * source shop.
 */
function moveGoods(
  state: State,
  command: Command,
  { id, shippedCosts }: StaffTransfer,
  move: { storeId: string; lines: readonly StaffLine[]; type: string; refId: string; isOutgoing?: boolean },
): void {
  const { storeId, lines, type, refId, isOutgoing = false } = move
  const reason = `${type === 'staff_transfer_cancelled' ? 'cancel transfer' : 'transfer'} ${id}`
  // A line with quantity 0 records that nothing was packed or arrived, and needs no booking.
  const movedLines = lines.filter(({ quantity }) => quantity > 0)
  const changes = movedLines.map((line): StockChange => {
    const { itemId, quantity } = line
    const item = findById(state.items, itemId)
    // Goods that come in may need another variant in the receiving shop, so `arrivalVariant` picks
    // it. Outgoing goods keep the variant of their line.
    const variantId =
      item && !isOutgoing ? arrivalVariant({ item, variantId: line.variantId }, storeId) : line.variantId
    // The costs are stored by the key of the shipped line. A missing or zero cost counts as
    // unknown, and the change then carries no `unitCost`.
    const unitCost = shippedCosts?.[lineKey(line)] ?? 0
    const hasKnownCost = !isOutgoing && unitCost > 0
    // Shipping 5 gives a delta of −5, and receiving or cancelling gives +5.
    const goods = { itemId, variantId, storeId, delta: isOutgoing ? -quantity : quantity, type, reason }
    return { ...goods, ...(hasKnownCost && { unitCost, valued: true }) }
  })
  const apply = () => {
    applyStockChanges(state, changes, command, { refId, refType: 'staff_document' })
  }
  // Incoming goods are booked within `withTrackedStock`, so that they count even if tracking of an
  // item was switched off after shipping. Otherwise a cancelled transfer couldn't bring the
  // source's stock back to what it was.
  if (isOutgoing) apply()
  else
    withTrackedStock(
      state,
      movedLines.map(({ itemId }) => itemId),
      apply,
    )
}

/** Returns the command's id. Fails if a document has it already. */
function newDocumentId({ staffDocuments }: State, { id }: Command, documentName: string): string {
  return findById(staffDocuments, id) ? fail('STAFF_DOCUMENT_EXISTS', `${documentName} document already exists`) : id
}

interface Shipping {
  id: string
  storeId: string
  lines: LineInput[]
  note?: string | null
  photos?: string[]
}

/**
 * Books the goods out of the source and then marks the transfer as shipped. The goods belong to no
 * shop's stock until they are received or the transfer is cancelled.
 */
export function shipTransfer(state: State, command: Command<Shipping>): void {
  const data = allowKeys(command.data, ['id', 'storeId', 'lines', 'note', 'photos'], 'data')
  requireFeature(state, 'transfersEnabled')
  const transfer = requireTransfer(state, data.id, ['approved'], () =>
    fail('TRANSFER_NOT_APPROVED', 'A manager must approve this transfer before shipping'),
  )
  const storeId = transfer.sourceStoreId
  // The shop in the input must match the one stored on the transfer, so a shipment sent from the
  // wrong shop is refused and not redirected.
  if (data.storeId !== storeId) fail('TRANSFER_OTHER_STORE', 'Only the source shop can ship this transfer')
  requireOpenStore(state, storeId)
  const lines = parseLines(state, command, { allowZero: true })
  if (!hasGoods(lines)) fail('EMPTY_SHIPMENT', 'Pack at least one item')
  const photos = parseProofPhotos(data.photos, 'photos')
  const id = newDocumentId(state, command, 'Shipment')
  const goods = lines.map((line) => ({ ...line, item: findById(state.items, line.itemId) as Item }))
  // Must come before `moveGoods`, which changes the stock in the source. Saving these costs on the
  // transfer keeps the goods' value fixed, whatever happens to the source's costs before they
  // arrive or return.
  const shippedCosts = originCosts(state, storeId, goods)
  // Comes before the status change, so a shipment of 13 from a stock of 12 fails while the
  // transfer is still `approved`.
  moveGoods(state, command, transfer, { storeId, lines, type: 'staff_transfer_shipped', refId: id, isOutgoing: true })
  updateTransfer(state, transfer, {
    status: 'shipped',
    shippedAt: command.at,
    shippedLines: lines,
    shipDocId: id,
    ...(shippedCosts && { shippedCosts }),
  })
  writeDocument<'transfer_shipment'>(state, command, {
    id,
    type: 'transfer_shipment',
    status: 'applied',
    stockApplied: true,
    storeId,
    lines: clone(lines),
    photos,
    note: trimmedText(data.note, 'note'),
    data: { transferId: transfer.id },
  })
}

/** Compares the quantities of each item: requested, approved, shipped and received. */
function transferVariance(transfer: StaffTransfer, received: readonly StaffLine[]): TransferVariance[] {
  const { requestedLines, approvedLines, shippedLines } = transfer
  // The order matters: the quantities are unpacked below in this same order.
  const steps = [requestedLines, approvedLines, shippedLines, received]
  // Covers each item that occurs in at least one step, so goods that arrive without having been
  // shipped are listed too. If a key occurs in several steps, the latest line supplies the names.
  const lineByKey = new Map(steps.flat().map((line) => [staffLineKey(line), line]))
  return [...lineByKey].map(([key, { itemId, variantId, name, variantName }]) => {
    // An item that is absent from a step counts as 0 there.
    const [requested = 0, approved = 0, shipped = 0, arrived = 0] = steps.map(
      (lines) => lines.find((line) => staffLineKey(line) === key)?.quantity ?? 0,
    )
    const quantities = { requested, approved, shipped, received: arrived }
    // Measured against what was shipped, not what was requested or approved. With 12 shipped and
    // 11 received the difference is −1, and a surplus is positive. Rounding matters because
    // `receiveTransfer` compares the result with exactly 0.
    return { itemId, variantId, name, variantName, ...quantities, difference: roundQuantity(arrived - shipped) }
  })
}

/**
 * The lines are optional because a receipt may consist of delivery problems alone.
 */
interface Receiving extends Omit<Shipping, 'lines'> {
  lines?: LineInput[]
  anomalies?: ProblemInput[]
}

/**
 * Books what was counted on arrival, which may be less or more than was shipped, and records the
 * difference on the transfer. This ends the transfer: it can't be received again or cancelled.
 */
export function receiveTransfer(state: State, command: Command<Receiving>): void {
  const data = allowKeys(command.data, ['id', 'storeId', 'lines', 'photos', 'anomalies', 'note'], 'data')
  requireFeature(state, 'receptionEnabled')
  const transfer = requireTransfer(state, data.id, ['shipped'], () =>
    fail('TRANSFER_NOT_SHIPPED', 'This transfer is not awaiting receipt'),
  )
  const storeId = transfer.destinationStoreId ?? transfer.storeId
  if (data.storeId !== storeId) {
    fail('TRANSFER_OTHER_STORE', 'Only the destination shop can receive this transfer')
  }
  requireAnyStore(state, storeId)
  const photos = parseProofPhotos(data.photos, 'photos', { required: state.staffConfig.receptionPhotoRequired })
  const anomalies = parseDeliveryProblems(state, data.anomalies)
  // Items whose stock tracking was turned off after shipping can still be received.
  const untracked = transfer.shippedLines.map(({ itemId }) => itemId)
  const lines = parseLines(state, command, { allowZero: true, allowEmpty: true, untracked })
  // A line with quantity 0 is enough here, unlike for shipping: it states that the item was
  // counted and none arrived.
  if (!lines.length && !anomalies.length) {
    fail('EMPTY_DELIVERY', 'Count received items or report a delivery problem')
  }
  const id = newDocumentId(state, command, 'Receipt')
  // Books the received quantities, not the shipped ones, so missing goods don't enter any shop's
  // stock.
  moveGoods(state, command, transfer, { storeId, lines, type: 'staff_transfer_received', refId: id })
  // The received lines are passed separately, since the transfer that was read above doesn't hold
  // them yet.
  const variance = transferVariance(transfer, lines)
  // Differences are looked at line by line. One item short by 1 and another over by 1 is still a
  // discrepancy, although the totals agree.
  updateTransfer(state, transfer, {
    status: 'received',
    receivedAt: command.at,
    receivedLines: lines,
    receiveDocId: id,
    variance,
    discrepancy: variance.some(({ difference }) => difference !== 0),
  })
  writeDocument<'reception'>(state, command, {
    id,
    type: 'reception',
    status: 'applied',
    stockApplied: true,
    storeId,
    lines: clone(lines),
    photos,
    note: trimmedText(data.note, 'note'),
    data: { source: 'transfer', transferId: transfer.id, anomalies },
  })
}

interface TransferEnd {
  id: string
  note?: string | null
}

/**
 * Needs a manager, whatever the status. A received transfer is refused because its goods already
 * belong to the destination.
 */
export function cancelTransfer(state: State, command: Command<TransferEnd>): void {
  const data = allowKeys(command.data, ['id', 'note'], 'data')
  requireManager(state, command)
  const transfer = requireTransfer(state, data.id, ['requested', 'approved', 'shipped'], () =>
    fail('TRANSFER_FINAL', 'This transfer is already final'),
  )
  const cancelNote = trimmedText(data.note, 'note')
  // Before shipping no stock has been moved, so there is nothing to return.
  if (transfer.status === 'shipped') {
    // Returns the shipped lines to the source, as the approved quantities may differ from what
    // left it. Cancelling files no document, so the booking refers to the transfer's own id.
    const { id: refId, sourceStoreId: storeId, shippedLines: lines } = transfer
    moveGoods(state, command, transfer, { storeId, lines, type: 'staff_transfer_cancelled', refId })
  }
  const cancelled = { cancelledAt: command.at, cancelledBy: command.actor, cancelNote }
  updateTransfer(state, transfer, { status: 'cancelled', ...cancelled })
}
