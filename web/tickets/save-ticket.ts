import { rowById } from '../../shared/core/row-index.ts'
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import type { BasketLine, SalePayload } from '../../shared/sale/rows.ts'
import { pluginActive } from '../../shared/schemas/hooks.ts'
import { setProduction, withKitchenData } from '../../shared/tickets/kitchen-data.ts'
import { placeNames, ticketKey, ticketsByKey } from '../../shared/tickets/places.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { isFixedDiscount } from '../../shared/tickets/split.ts'
import {
  currentOrderId,
  isBasketUnchanged,
  isPickup,
  type PickupLine,
  spliceLines,
  startNewOrder,
} from '../client/basket.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { type SyncingClient, syncBriefly } from '../client/sync-briefly.ts'
import { formatDate, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { listRow } from '../ui/kit.ts'
import { closedTicketText } from '../ui/order-state.ts'
import { staffName } from '../ui/staff-name.ts'
import { notice } from '../ui/states.ts'
import { incrementalTicket, isSameTicket, type SavedTicket } from './added-lines.ts'
import { linesSinceOpened } from './load-ticket.ts'

/** Saves the basket as an open ticket, named after its table or guest. */

export type SaveClient = SyncingClient &
  Pick<Client, 'state' | 'command' | 'can' | 'showError' | 'actor' | 'now' | 'uid' | 'money' | 'navigate' | OpensSheets>

export interface SaveDeps {
  salePayload(): SalePayload
  resetBasket(): void
  needVoidReason(onReason: () => unknown): boolean
  loadTicket(id: string): void
  /** If the shop has kitchen stations, a button that saves the ticket and sends it to them. */
  offerSend(): Content
  /** Called in place of a save that would change nothing: that button still sends the ticket. */
  sendUnchanged(ticketId: string): void
}

const MAX_NAME = 120
const CONFLICTS: readonly unknown[] = ['TICKET_REVISION_CONFLICT', 'TICKET_ADD_CONFLICT']

export function createSaveTicket(client: SaveClient, deps: SaveDeps) {
  const { page } = client
  /** Saved orders are for dining in unless something else was chosen. */
  const diningOptionOf = ({ orderTypeId, diningOption }: SalePayload) =>
    page.diningOption || orderTypeId ? diningOption : 'dine_in'

  /** The revision that the basket is based on, also after a reload. @public */
  const loadedRevision = (id: string): number =>
    (id === page.currentTicket ? page.ticketRevision : null) ?? findById(client.state.tickets, id)?.revision ?? 0

  /** Stores the ticket: only its added lines if `incrementalTicket` allows it, and else all of it. */
  async function sendTicket(data: SavedTicket): Promise<void> {
    const stored = findById(client.state.tickets, data.id)
    // Guests change their table on the floor only: they may have moved since the order was opened here.
    const ext = stored?.ext && { ext: stored.ext }
    // Each save makes the table's bill outdated, and ends the happy hour for friends who pay in turns.
    if (stored && isSameTicket(page, { ...data, ...ext }, stored)) return deps.sendUnchanged(stored.id)
    const current = stored ? withKitchenData(stored, { ...data, ...ext }) : data
    // Compared with the till's own lines, since `current` also has changes of the kitchen.
    const added = incrementalTicket(
      client.state,
      page,
      { ...current, lines: data.lines },
      !client.can('tickets.viewAll'),
    )
    if (added) await client.command('ticket.lines.add', added)
    else await client.command('ticket.save', current)
  }

  function finish(text: string): void {
    deps.resetBasket()
    finishSheet(client, text)
  }

  /**
   * Holds dishes that the other version of the ticket has sent to the kitchen, so that they aren't made twice. Only
   * added quantities are sent.
   */
  function holdSentDishes(lines: readonly BasketLine[]): BasketLine[] {
    return lines.flatMap((line) => {
      const loadedQuantity = page.ticketLines?.find(({ id }) => id === line.id)?.quantity ?? 0
      if (!loadedQuantity) return line
      const heldLine = { ...line, quantity: Math.min(loadedQuantity, line.quantity) }
      setProduction(heldLine, { held: true, sent: undefined })
      const quantity = roundQuantity(line.quantity - heldLine.quantity)
      if (quantity <= 0) return heldLine
      const { discount, ...dish } = line
      const shared = discount && !isFixedDiscount(client.state, discount) && { discount }
      const newLine: BasketLine = { ...dish, ...shared, id: client.uid(), quantity }
      setProduction(newLine, { sent: undefined })
      return [heldLine, newLine]
    })
  }

  /** Saves the basket as a ticket of its own, beside the one that another till has changed. @public */
  async function keepAsNewTicket(data: SavedTicket): Promise<void> {
    const { expectedRevision: _revision, expectedVersion: _version, voidReason: _reason, ...kept } = data
    const id = client.uid()
    const name = t('ticket.conflictNewName', { name: data.name })
    const hasStations = pluginActive(client.state, 'production', data.storeId ?? page.activeStore)
    const lines = hasStations ? holdSentDishes(data.lines) : data.lines
    await client.command('ticket.save', { ...kept, lines, id, ticketId: id, name })
    finish(t('ticket.conflictKept'))
  }

  /** Lines that were added here since the ticket or the customer's order was opened. */
  function addedLines(): BasketLine[] {
    if (isPickup(page)) return page.basket.filter(({ pickupEngagementId }: PickupLine) => !pickupEngagementId)
    return page.ticketLines ? linesSinceOpened(page, client.uid) : []
  }

  let refusedTicket: SavedTicket | null = null

  /** Asks whether to load the ticket as another till has changed it, or to keep the basket as a new one. @public */
  function ticketConflict(data: SavedTicket): void {
    refusedTicket = data
    const stored = findById(client.state.tickets, data.id)
    const by = stored?.updatedBy ? staffName(client.state, stored.updatedBy) : t('ticket.conflictSomeone')
    const at = stored?.updatedAt ? formatDate(stored.updatedAt) : ''
    const changed = { name: stored?.name || data.name, revision: stored?.revision ?? 0, by, at }
    const keepRow = listRow({
      title: t('ticket.conflictKeep'),
      subtitle: t('ticket.conflictKeepHelp', { count: data.lines.length }),
      action: 'ticket-conflict-keep',
    })
    // The guests would have each dish twice if nothing was changed here.
    const body = html`${notice(t('ticket.conflictNotice', changed), 'warn')}${!isBasketUnchanged(page) && keepRow}`
    const reload = () => {
      // Lines that were added here are kept.
      const newLines = addedLines()
      deps.resetBasket()
      client.closeModal()
      if (findById(client.state.tickets, data.id)) {
        deps.loadTicket(data.id)
        // If the till was closed while saving, the loaded ticket already has these lines.
        const missing = newLines.filter(({ id }) => !page.basket.some((line) => line.id === id))
        spliceLines(page, page.basket.length, 0, ...missing)
      }
      client.render()
      client.toast(t('ticket.conflictReloaded'))
    }
    client.showModal(t('ticket.conflictTitle'), body, reload, {
      kind: 'dialog',
      submit: t('ticket.conflictReload'),
      name: 'ticket-conflict',
    })
  }

  /**
   * If another till changed the ticket, shows the choices and returns true. Throws if another till closed it. Returns
   * false for any other error.
   */
  function settleConflict(error: unknown, data?: SavedTicket): boolean {
    const { currentTicket, pendingTicketName } = page
    if (!currentTicket || !CONFLICTS.includes((error as { code?: unknown }).code)) return false
    const stored = findById(client.state.tickets, currentTicket)
    // The guests have paid, so there is neither a newer version nor a reason to keep the lines as a new order.
    if (!stored) throw new Error(closedTicketText(client.state, currentTicket, pendingTicketName))
    ticketConflict(data ?? ticketData(stored.name ?? ''))
    return true
  }

  /**
   * If the ticket or order was closed elsewhere, keeps the lines that were added here since it was opened, as a new
   * order. Returns false if there are none.
   */
  function keepNewLines(name: string): boolean {
    const newLines = addedLines()
    if (!newLines.length) return false
    startNewOrder(page, newLines, name)
    client.render()
    return true
  }

  /**
   * If another till closed the ticket, or handed over the order, only lines that were added here since it was opened stay
   * in the basket, so that nothing is charged twice. Without such lines the basket stays until the payment sheet has told
   * that it is closed.
   */
  function dropPaidLines({ isTold = false } = {}): void {
    const { state } = client
    const { currentTicket, pendingTicketName: name } = page
    const order = currentOrderId(page)
    if (!order || findById(state.tickets, order) || findById(state.engagements, order)) return
    const gone = closedTicketText(client.state, currentTicket, name)
    if (keepNewLines(name)) client.toast(`${gone} ${t('ticket.orderedSince')}`)
    else if (isTold) {
      deps.resetBasket()
      client.render()
    }
  }

  /**
   * If another till closed the ticket, keeps only the lines that were added here, as a new order, and returns a notice.
   * Without such lines, empties the basket and throws.
   */
  function handleClosedTicket(): Markup | false {
    const { currentTicket, pendingTicketName: name } = page
    if (!currentTicket || findById(client.state.tickets, currentTicket)) return false
    const closedText = closedTicketText(client.state, currentTicket, name)
    if (keepNewLines(name)) return notice(`${closedText} ${t('ticket.orderedSince')}`, 'warn')
    deps.resetBasket()
    client.render()
    throw new Error(closedText)
  }

  function placeButtons(): Markup | false {
    const { activeStore, currentTicket } = page
    const names = placeNames(client.state, activeStore)
    if (!names.length) return false
    const isOtherTicket = ({ id, storeId }: Ticket) => id !== currentTicket && (storeId || activeStore) === activeStore
    const openTickets = ticketsByKey(client.state.tickets.filter(isOtherTicket))
    const placeButton = (name: string) => {
      const isOccupied = openTickets.has(ticketKey(name))
      const state = t(isOccupied ? 'tickets.occupied' : 'tickets.free')
      return html`<button type="button" class="place${isOccupied && ' occupied'}" data-action="pick-ticket-name" data-id="${name}" ${isOccupied && html`disabled`}><b>${name}</b><small>${state}</small></button>`
    }
    return html`<div class="places">${names.map(placeButton)}</div><p class="or-name muted">${t('ticket.orFreeName')}</p>`
  }

  function ticketData(name: string): SavedTicket {
    const payload = deps.salePayload()
    const { currentTicket } = page
    const diningOption = diningOptionOf(payload)
    const id = currentTicket ?? client.uid()
    const revision = currentTicket && { expectedRevision: loadedRevision(currentTicket) }
    // Punch cards are redeemed at payment. Only `redeem: null` is saved: the guest doesn't want to use the card.
    const lines = payload.lines.map(({ redeem, ...line }) => (redeem === null ? { ...line, redeem } : line))
    const { basketDiscount: discount, redeemedPoints } = page
    return { ...payload, lines, discount, redeemedPoints, ...(diningOption && { diningOption }), id, name, ...revision }
  }

  /** Opens the sheet that names and saves the ticket. Calls `onSaved` with its id. */
  function saveTicket(onSaved?: (ticketId: string) => unknown): void {
    if (!page.basket.length) throw new Error(t('ticket.empty'))
    const isValue = ({ itemId }: BasketLine) => rowById(client.state.items, itemId)?.kind === 'value'
    if (page.basket.some(isValue)) throw new Error(t('ticket.valueIsPaidNow'))
    const closedMessage = handleClosedTicket()
    if (deps.needVoidReason(() => saveTicket(onSaved))) return
    const guest = findById(client.state.customers, page.customerId)?.name.slice(0, MAX_NAME) ?? ''
    const suggestedName = findById(client.state.tickets, page.currentTicket)?.name || page.pendingTicketName || guest
    const tables = placeButtons()
    const body = html`${closedMessage}${tables}${field('name', t('ticket.name'), suggestedName, 'text', {
      full: true,
      required: true,
      placeholder: t('ticket.namePlaceholder'),
      attrs: { maxlength: MAX_NAME, autocomplete: 'off' },
    })}`

    async function save(form: HTMLFormElement): Promise<void> {
      const name = formText(form, 'name')
      const data = ticketData(name)
      // Shows a conflict with another till now, and not after the guests have left.
      if (page.currentTicket) await syncBriefly(client)
      // The ticket may have got the new name of its table meanwhile.
      if (name === suggestedName) data.name = findById(client.state.tickets, data.id)?.name || name
      try {
        await sendTicket(data)
      } catch (error) {
        if (settleConflict(error, data)) return
        if ((error as { code?: unknown }).code === 'TICKET_CLOSED') keepNewLines(data.name)
        throw error
      }
      finish(t('ticket.held'))
      onSaved?.(data.id)
    }
    const footerContent = deps.offerSend()
    client.showModal(t('ticket.holdTitle'), body, save, {
      kind: 'sheet',
      cta: true,
      footerContent,
      name: 'ticket-save',
      // Opens the keyboard of a phone at once if the name is all there is to enter.
      ...(!tables && !suggestedName && { autofocus: true }),
    })
    // Gets changes of other tills while the name is being checked.
    if (page.currentTicket) void client.sync(false)
  }

  const actions: ActionTable = {
    'save-ticket': () => saveTicket(),
    'pick-ticket-name': (place) => {
      const form = place.closest('form')
      const name = form?.querySelector<HTMLInputElement>('[name="name"]')
      if (!form || !name) return
      name.value = place.dataset.id ?? ''
      form.requestSubmit()
    },
    'ticket-conflict-keep': () => refusedTicket && keepAsNewTicket(refusedTicket),
  }

  return {
    saveTicket,
    sendTicket,
    ticketConflict,
    settleConflict,
    dropPaidLines,
    keepAsNewTicket,
    loadedRevision,
    actions,
  }
}
