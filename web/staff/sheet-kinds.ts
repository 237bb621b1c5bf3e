/*
 * Turns a sheet kind and an id into what the sheet starts with: a title, lines, a header and the
 * record behind it. Opening goes through prepareSheet, which hands over to one function per kind.
 * Each of them checks settings or rights first and throws a translated error if the sheet may not
 * open. resolveTask is a separate step: it may swap a task for the count or delivery it refers to,
 * so its result has to be known before prepareSheet is called. State is read from the client at
 * each call, and nothing is stored here.
 */
import { pick } from '../../shared/core/json.ts'
import { findById } from '../../shared/core/validate.ts'
import { isCountExcluded } from '../../shared/staff/counts.ts'
import { isInScope } from '../../shared/staff/lines.ts'
import { destinationOf, isShopManager } from '../../shared/staff/open-work.ts'
import type { CountSession, ExpectedDelivery, StaffTransfer, Task } from '../../shared/staff/rows.ts'
import { keepsStock } from '../../shared/stock/slots.ts'
import { stockEntries } from '../../shared/stock/stock-entries.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { notice } from '../ui/states.ts'
import type { Proofs } from './proofs.ts'
import { keyOf, type SheetLine } from './sheet-lines.ts'
import { typeName } from './type-words.ts'
import { type SheetKind, taskTitle } from './words.ts'

/** Kinds of sheets: when each may be opened, and the lines and fields that it starts with. */

export interface SheetMeta {
  /**
   * The record that the sheet was opened for. A free count, a free delivery, a stock operation and
   * a new transfer request have none, so their meta is empty.
   */
  session?: CountSession
  expected?: ExpectedDelivery
  transfer?: StaffTransfer
  task?: Task
  /** True if this till doesn't know the requested quantities. */
  hidden?: boolean
  /** Requested quantities by line key, read from the server for this approval only. */
  revealed?: Map<string, number>
}

export interface SheetStart {
  title: string
  /** Null for a sheet without lines. */
  lines: readonly SheetLine[] | null
  /**
   * Set for counts and approvals, whose lines are given. Other sheets leave it out, and then lines
   * can be added and removed.
   */
  fixed?: boolean
  header: Content
  meta: SheetMeta
}

export interface KindsDeps {
  actorId(): string
  proofs: Pick<Proofs, 'stockOpTypes' | 'reasonField'>
  /** Reads the requested quantities from the server. Returns null without a network. */
  reviewTransfer(id: string): Promise<{ requestedLines?: readonly SheetLine[] } | null>
}

/**
 * Taken from the parameter of `t`, so a key that `t` doesn't accept fails to compile.
 */
type Refusal = Parameters<typeof t>[0]
/**
 * Returning `never` lets `findById(...) ?? refuse(...)` have the type of a found record, without a
 * further check for undefined.
 */
const refuse = (key: Refusal): never => {
  throw new Error(t(key))
}

/**
 * Copies four named fields and so drops the quantity: people have to count without seeing the
 * expected number. A field added to the lines later stays out until it is listed here. The full
 * record is still in meta.
 */
const withoutQuantity = (line: SheetLine): SheetLine => pick(line, ['itemId', 'variantId', 'name', 'variantName'])

const summary = (icon: IconName, title: string, text: string): Markup =>
  html`<p class="delivery">${uiIcon(icon)}<span><b>${title}</b><small>${text}</small></span></p>`

export function createSheetKinds(client: Pick<Client, 'state' | 'page'>, deps: KindsDeps) {
  // A function, not a constant, so that settings that change after creation are respected when the
  // next sheet opens.
  const config = () => client.state.staffConfig
  const storeId = () => client.page.activeStore
  const storeName = (id: string) => findById(client.state.stores, id)?.name ?? '—'

  // An empty id means a free count. An id that isn't found is refused, so a stale button can't
  // silently open a free count instead.
  function prepareCount(id: string): SheetStart {
    if (config().inventoryEnabled === false) refuse('staff.countsDisabled')
    const session = findById(client.state.staffSessions, id)
    if (id && !session) refuse('staff.sessionNotFound')
    if (session && isCountExcluded(session, deps.actorId())) refuse('staff.recountSomeoneElse')
    if (!id && config().freeCountEnabled === false) refuse('staff.freeCountsDisabled')
    // A session limits the items to its scope, while a free count takes all items that keep stock.
    // Entries whose item isn't in the state are dropped.
    const lines = stockEntries(client.state).filter(({ itemId }) => {
      const item = findById(client.state.items, itemId)
      // Dishes made from a recipe have no stock of their own: their ingredients do.
      return item && keepsStock(item) && (!session || isInScope(session.scope, item))
    })
    return {
      title: session?.title ?? t('staff.freeCount'),
      lines,
      fixed: true,
      header: [session?.documentIds?.length && notice(t('staff.countPlaces')), field('area', t('staff.area'))],
      meta: session ? { session } : {},
    }
  }

  // With an id, the sheet starts with the lines of the expected delivery. Without one, it starts
  // empty and asks where the goods come from.
  function prepareDelivery(id: string): SheetStart {
    if (config().receptionEnabled === false) refuse('staff.receptionsDisabled')
    const expected = findById(client.state.staffExpectedDeliveries, id)
    if (id && !expected) refuse('staff.deliveryNotExpected')
    if (!id && config().freeReceptionEnabled === false) refuse('staff.freeReceptionsDisabled')
    const reference = field('reference', t('staff.deliveryRef'))
    if (expected) {
      // The name stored on the delivery wins over the supplier list. An empty name counts as
      // missing, so the label falls through to the list and then to a general text.
      const { supplierId, supplierName, lines } = expected
      const supplierLabel =
        supplierName || findById(client.state.suppliers, supplierId)?.name || t('staff.expectedDelivery')
      // A missing reference is filtered out before joining, so the text doesn't start with a
      // separator.
      const text = [expected.reference, t('staff.totals.lines', { count: lines.length })].filter(Boolean).join(' · ')
      const header = html`${summary('delivery', supplierLabel, text)}${reference}`
      return { title: t('staff.countDelivery'), lines: lines.map(withoutQuantity), header, meta: { expected } }
    }
    const origins = [
      { id: 'supplier', name: t('common.supplier') },
      { id: 'shop', name: t('staff.otherStore') },
      { id: 'villa', name: t('staff.villa') },
      { id: 'unknown', name: t('staff.notSpecifiedF') },
    ]
    const suppliers = [{ id: '', name: t('staff.notListed') }, ...client.state.suppliers]
    const header = [
      field('origin', t('staff.origin'), 'supplier', 'select', { options: origins }),
      field('supplierId', t('staff.supplierOptional'), '', 'select', { options: suppliers }),
      field('supplierName', t('staff.courierName')),
      reference,
    ]
    return { title: t('staff.freeReception'), lines: [], header, meta: {} }
  }

  function prepareStockOp(): SheetStart {
    if (config().stockOpsEnabled === false) refuse('staff.stockOpsDisabled')
    const types = deps.proofs.stockOpTypes()
    // The first type is preselected and also decides which reason field is drawn, so the two match
    // when the sheet opens. With no types, `first` is undefined and the select has no options.
    const [first] = types
    const options = types.map((type) => ({ id: type.code, name: typeName(type) }))
    const header = html`${field('opType', t('staff.opType'), first?.code, 'select', { options })}<div class="reason-place">${deps.proofs.reasonField(first?.code ?? '')}</div>`
    return { title: t('staff.title.stockops'), lines: [], header, meta: {} }
  }

  function prepareRequest(): SheetStart {
    // Only `active: false` rules a store out: one without the flag can still be chosen.
    const otherStores = client.state.stores.filter(({ id, active }) => id !== storeId() && active !== false)
    if (!otherStores.length) refuse('staff.noSourceStore')
    const source = field('sourceStoreId', t('staff.sourceStore'), otherStores[0]?.id, 'select', {
      options: otherStores,
    })
    return { title: t('staff.requestTransfer'), lines: [], header: [source, notice(t('staff.requestIntro'))], meta: {} }
  }

  /** If this till doesn't know the requested quantities, they are read from the server for this approval only. */
  async function prepareApproval(transfer: StaffTransfer): Promise<SheetStart> {
    // Comes before the server is asked, so that someone who isn't a manager causes no request.
    if (!isShopManager(client.state, deps.actorId())) refuse('staff.managerOnly')
    const { requestedLines } = transfer
    let revealed: Map<string, number> | undefined
    let denied = ''
    // One line without a finite number is enough to ask the server. If all are known, no request
    // is made.
    const isMissing = requestedLines.some(({ quantity }) => !Number.isFinite(quantity))
    if (isMissing) {
      try {
        // Without a network the result is null, `lines` is undefined and the sheet still opens,
        // with its quantities hidden.
        const lines = (await deps.reviewTransfer(transfer.id))?.requestedLines
        if (lines)
          revealed = new Map(lines.map((line) => [keyOf(line), Number((line as { quantity?: unknown }).quantity)]))
      } catch (error) {
        // Only an error with a status is shown as a refusal, with the status standing in for a
        // missing code: 403 without a code shows 403. Other errors leave the quantities hidden,
        // and the sheet opens all the same.
        const { status, code } = error as { status?: number; code?: string }
        if (status) denied = t('staff.approveReviewDenied', { code: code ?? status })
      }
    }
    const hidden = isMissing && !revealed
    // A revealed quantity of 12 gives `actual` "12" and `requested` 12, which the line shows and
    // uses as its maximum. If the till already knew the 12, `actual` is "12" too, but `requested`
    // stays undefined. An unknown quantity starts as an empty field, not as 0.
    const lines = requestedLines.map((line): SheetLine => {
      const requested = revealed?.get(keyOf(line))
      const quantity = requested ?? line.quantity
      return { ...withoutQuantity(line), actual: Number.isFinite(quantity) ? String(quantity) : '', requested }
    })
    const text = revealed ? 'staff.approveRevealed' : hidden ? 'staff.approveHidden' : 'staff.approveDefault'
    return {
      title: t('staff.approveTransfer'),
      lines,
      fixed: true,
      header: [notice(t(text)), denied && notice(denied, 'error')],
      meta: { transfer, hidden, ...(revealed && { revealed }) },
    }
  }

  function prepareShipment(transfer: StaffTransfer): SheetStart {
    if (transfer.sourceStoreId !== storeId()) refuse('staff.onlySourceShips')
    const { approvedLines, requestedLines } = transfer
    // Approved quantities count once there are any, otherwise the requested ones. They appear as a
    // reference beside the field, and `actual` stays empty, so the sender still has to enter what
    // is packed.
    const lines = (approvedLines.length ? approvedLines : requestedLines).map((line) => ({
      ...withoutQuantity(line),
      approved: Number.isFinite(line.quantity) ? line.quantity : undefined,
    }))
    return { title: t('staff.prepareShip'), lines, header: notice(t('staff.shipIntro')), meta: { transfer } }
  }

  function prepareReceipt(transfer: StaffTransfer): SheetStart {
    if (destinationOf(transfer) !== storeId()) refuse('staff.onlyDestinationReceives')
    const { requestedLines, approvedLines, sourceStoreName, sourceStoreId } = transfer
    // Here the requested lines come first, the reverse of a shipment. Quantities are dropped, so
    // the receiver counts without a hint.
    const lines = (requestedLines.length ? requestedLines : approvedLines).map(withoutQuantity)
    const from = t('staff.fromStore', { store: sourceStoreName || storeName(sourceStoreId) })
    const header = summary('transfer', from, t('staff.totals.lines', { count: lines.length }))
    return { title: t('staff.countReceivedTransfer'), lines, header, meta: { transfer } }
  }

  async function prepareTransfer(kind: SheetKind, id: string): Promise<SheetStart> {
    if (config().transfersEnabled === false) refuse('staff.transfersDisabled')
    // Must come before the lookup: a new request has no transfer yet and would be refused as not
    // found.
    if (kind === 'transfer-request') return prepareRequest()
    const transfer = findById(client.state.staffTransfers, id) ?? refuse('staff.transferNotFound')
    if (kind === 'transfer-approve') return prepareApproval(transfer)
    // Each kind not handled above ends up as a receipt, so a new transfer kind needs its own
    // branch before this.
    return kind === 'transfer-ship' ? prepareShipment(transfer) : prepareReceipt(transfer)
  }

  function prepareTask(id: string): SheetStart {
    const storedTask = findById(client.state.tasks, id) ?? refuse('staff.taskNotFound')
    const header = notice(storedTask.description || t('staff.describeTask'))
    return { title: taskTitle(storedTask) || t('staff.doTask'), lines: null, header, meta: { task: storedTask } }
  }

  /** Replaces a task that asks for a count or a delivery by that count or delivery. */
  function resolveTask(kind: SheetKind, id: string): { kind: SheetKind; id: string } {
    const { state } = client
    // For a kind other than a task, or an unknown task, both fields are undefined, and the input
    // is returned unchanged at the end.
    const { type, refId } = (kind === 'task' && findById(state.tasks, id)) || {}
    // The swap needs the session to be in the state. If it isn't, the sheet opens as a plain task
    // instead of failing with an unknown session.
    if ((type === 'inventory' || type === 'recount') && findById(state.staffSessions, refId)) {
      return { kind: 'count', id: refId as string }
    }
    if (type === 'delivery' && findById(state.staffExpectedDeliveries, refId)) {
      return { kind: 'delivery', id: refId as string }
    }
    return { kind, id }
  }

  // Being async, it turns the errors thrown by the synchronous functions into rejections, so
  // callers handle one kind of failure.
  async function prepareSheet(kind: SheetKind, id: string): Promise<SheetStart> {
    if (kind === 'count') return prepareCount(id)
    if (kind === 'delivery') return prepareDelivery(id)
    if (kind === 'stockop') return prepareStockOp()
    return kind === 'task' ? prepareTask(id) : prepareTransfer(kind, id)
  }

  return { resolveTask, prepareSheet }
}
