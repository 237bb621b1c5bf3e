import { rowById } from '../../shared/core/row-index.ts'
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import type { BasketLine, SalePayload } from '../../shared/sale/rows.ts'
import { pluginActive } from '../../shared/schemas/hooks.ts'
import { setProduction, withKitchenData } from '../../shared/tickets/kitchen-data.ts'
import { placeNames, ticketKey, ticketsByKey } from '../../shared/tickets/places.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { isFixedDiscount } from '../../shared/tickets/split.ts'
import { orderAnew, putLines } from '../client/basket.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { type HearingClient, hearOthers } from '../client/hear-others.ts'
import { sheetDone } from '../client/sheet-done.ts'
import { formatDate, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { listRow } from '../ui/kit.ts'
import { goneText } from '../ui/order-state.ts'
import { staffName } from '../ui/staff-name.ts'
import { notice } from '../ui/states.ts'
import { incrementalTicket, type SavedTicket } from './added-lines.ts'
import { rungUpSince } from './load-ticket.ts'

/** Puts the basket aside as an open ticket, under the name of its table or its guest. */

export type SaveClient = HearingClient &
  Pick<Client, 'state' | 'command' | 'can' | 'showError' | 'actor' | 'now' | 'uid' | 'money' | 'navigate' | OpensSheets>

export interface SaveDeps {
  salePayload(): SalePayload
  resetBasket(): void
  needVoidReason(then: () => unknown): boolean
  loadTicket(id: string): void
  /** Where stations cook, a button that saves the ticket and sends it. */
  offerSend(): Content
}

const MAX_NAME = 120
const CONFLICTS: readonly unknown[] = ['TICKET_REVISION_CONFLICT', 'TICKET_ADD_CONFLICT']

export function createSaveTicket(client: SaveClient, deps: SaveDeps) {
  const { page } = client
  /** An order that is put aside is eaten here, unless somebody chose otherwise. */
  const diningOf = ({ orderTypeId, diningOption }: SalePayload) =>
    page.diningOption || orderTypeId ? diningOption : 'dine_in'

  /** The revision that the basket was built on, also after a reload. @public */
  const loadedRevision = (id: string): number =>
    (id === page.currentTicket ? page.ticketRevision : null) ?? findById(client.state.tickets, id)?.revision ?? 0

  async function sendTicket(data: SavedTicket): Promise<void> {
    const stored = findById(client.state.tickets, data.id)
    // Guests change their table on the floor only: they may have moved since the order was opened here.
    const ext = stored?.ext && { ext: stored.ext }
    const current = stored ? withKitchenData(stored, { ...data, ...ext }) : data
    // What was added is seen in the till's own lines: `current` also holds the kitchen's news.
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
    sheetDone(client, text)
  }

  /** Stations already make the dishes that the other version holds too: these wait here, and only new ones go out. */
  function notMadeTwice(lines: readonly BasketLine[]): BasketLine[] {
    return lines.flatMap((line) => {
      const before = page.ticketLines?.find(({ id }) => id === line.id)?.quantity ?? 0
      if (!before) return line
      const waiting = { ...line, quantity: Math.min(before, line.quantity) }
      setProduction(waiting, { held: true, sent: undefined })
      const quantity = roundQuantity(line.quantity - waiting.quantity)
      if (quantity <= 0) return waiting
      const { discount, ...dish } = line
      const shared = discount && !isFixedDiscount(client.state, discount) && { discount }
      const more: BasketLine = { ...dish, ...shared, id: client.uid(), quantity }
      setProduction(more, { sent: undefined })
      return [waiting, more]
    })
  }

  /** @public */
  async function keepAsNewTicket(data: SavedTicket): Promise<void> {
    const { expectedRevision: _revision, expectedVersion: _version, voidReason: _reason, ...kept } = data
    const id = client.uid()
    const name = t('ticket.conflictNewName', { name: data.name })
    const cooks = pluginActive(client.state, 'production', data.storeId ?? page.activeStore)
    const lines = cooks ? notMadeTwice(data.lines) : data.lines
    await client.command('ticket.save', { ...kept, lines, id, ticketId: id, name })
    finish(t('ticket.conflictKept'))
  }

  let refused: SavedTicket | null = null

  /** @public */
  function ticketConflict(data: SavedTicket): void {
    refused = data
    const stored = findById(client.state.tickets, data.id)
    const by = stored?.updatedBy ? staffName(client.state, stored.updatedBy) : t('ticket.conflictSomeone')
    const at = stored?.updatedAt ? formatDate(stored.updatedAt) : ''
    const changed = { name: stored?.name || data.name, revision: stored?.revision ?? 0, by, at }
    const body = html`${notice(t('ticket.conflictNotice', changed), 'warn')}${listRow({
      title: t('ticket.conflictKeep'),
      subtitle: t('ticket.conflictKeepHelp', { count: data.lines.length }),
      action: 'ticket-conflict-keep',
    })}`
    const reload = () => {
      // Lines that were rung up here come along: nobody else will charge them.
      const since = page.ticketLines ? rungUpSince(page, client.uid) : []
      deps.resetBasket()
      client.closeModal()
      if (findById(client.state.tickets, data.id)) {
        deps.loadTicket(data.id)
        // After a save whose till was killed, the loaded ticket has these lines already.
        const missing = since.filter(({ id }) => !page.basket.some((line) => line.id === id))
        putLines(page, page.basket.length, 0, ...missing)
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

  /** Shows how to go on where another till changed the ticket at hand; false for any other refusal. */
  function settleConflict(error: unknown, data?: SavedTicket): boolean {
    const { currentTicket, pendingTicketName } = page
    if (!currentTicket || !CONFLICTS.includes((error as { code?: unknown }).code)) return false
    const stored = findById(client.state.tickets, currentTicket)
    // Its guests have paid: their dishes are no order of their own, and there is no newer version.
    if (!stored) throw new Error(goneText(client.state, currentTicket, pendingTicketName))
    ticketConflict(data ?? ticketData(stored.name ?? ''))
    return true
  }

  /** The guests paid meanwhile: what they ordered since stays in the basket, as a new order. False where there is nothing. */
  function leaveClosed(name: string): boolean {
    const since = page.ticketLines ? rungUpSince(page, client.uid) : []
    if (!since.length) return false
    orderAnew(page, since, name)
    client.render()
    return true
  }

  /** Where others have taken the money for the table at hand, this till asks for what was ordered since, and for no more. */
  function leavePaid(): void {
    const { currentTicket, pendingTicketName: name } = page
    if (!currentTicket || findById(client.state.tickets, currentTicket)) return
    const gone = goneText(client.state, currentTicket, name)
    if (leaveClosed(name)) client.toast(`${gone} ${t('ticket.orderedSince')}`)
  }

  /** Says that somebody else closed the table, before anything is asked about it. */
  function closedElsewhere(): Markup | false {
    const { currentTicket, pendingTicketName: name } = page
    if (!currentTicket || findById(client.state.tickets, currentTicket)) return false
    const gone = goneText(client.state, currentTicket, name)
    if (leaveClosed(name)) return notice(`${gone} ${t('ticket.orderedSince')}`, 'warn')
    deps.resetBasket()
    client.render()
    throw new Error(gone)
  }

  function places(): Markup | false {
    const { activeStore, currentTicket } = page
    const names = placeNames(client.state, activeStore)
    if (!names.length) return false
    const here = ({ id, storeId }: Ticket) => id !== currentTicket && (storeId || activeStore) === activeStore
    const taken = ticketsByKey(client.state.tickets.filter(here))
    const place = (name: string) => {
      const busy = taken.has(ticketKey(name))
      const state = t(busy ? 'tickets.occupied' : 'tickets.free')
      return html`<button type="button" class="place${busy && ' occupied'}" data-action="pick-ticket-name" data-id="${name}" ${busy && html`disabled`}><b>${name}</b><small>${state}</small></button>`
    }
    return html`<div class="places">${names.map(place)}</div><p class="or-name muted">${t('ticket.orFreeName')}</p>`
  }

  function ticketData(name: string): SavedTicket {
    const payload = deps.salePayload()
    const { currentTicket } = page
    const diningOption = diningOf(payload)
    const id = currentTicket ?? client.uid()
    const built = currentTicket && { expectedRevision: loadedRevision(currentTicket) }
    // Punch cards are used when guests pay. Only `redeem: null` is saved: a guest wants to keep their card.
    const lines = payload.lines.map(({ redeem, ...line }) => (redeem === null ? { ...line, redeem } : line))
    const { basketDiscount: discount, redeemedPoints } = page
    return { ...payload, lines, discount, redeemedPoints, ...(diningOption && { diningOption }), id, name, ...built }
  }

  /** `then` goes on with the order, once it has its name. */
  function saveTicket(then?: (ticketId: string) => unknown): void {
    if (!page.basket.length) throw new Error(t('ticket.empty'))
    const isValue = ({ itemId }: BasketLine) => rowById(client.state.items, itemId)?.kind === 'value'
    if (page.basket.some(isValue)) throw new Error(t('ticket.valueIsPaidNow'))
    const closed = closedElsewhere()
    if (deps.needVoidReason(() => saveTicket(then))) return
    const guest = findById(client.state.customers, page.customerId)?.name.slice(0, MAX_NAME) ?? ''
    const named = findById(client.state.tickets, page.currentTicket)?.name || page.pendingTicketName || guest
    const tables = places()
    const body = html`${closed}${tables}${field('name', t('ticket.name'), named, 'text', {
      full: true,
      required: true,
      placeholder: t('ticket.namePlaceholder'),
      attrs: { maxlength: MAX_NAME, autocomplete: 'off' },
    })}`

    async function save(form: HTMLFormElement): Promise<void> {
      const name = formText(form, 'name')
      const data = ticketData(name)
      // After this, a conflict with another till shows here, and not once the guests are gone.
      if (page.currentTicket) await hearOthers(client)
      try {
        await sendTicket(data)
      } catch (error) {
        if (settleConflict(error, data)) return
        if ((error as { code?: unknown }).code === 'TICKET_CLOSED') leaveClosed(data.name)
        throw error
      }
      finish(t('ticket.held'))
      then?.(data.id)
    }
    const beside = deps.offerSend()
    client.showModal(t('ticket.holdTitle'), body, save, {
      kind: 'sheet',
      cta: true,
      beside,
      name: 'ticket-save',
      // Nothing else is asked, so a phone brings its keys at once.
      ...(!tables && !named && { autofocus: true }),
    })
    // What others did to the table arrives while somebody looks at its name.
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
    'ticket-conflict-keep': () => refused && keepAsNewTicket(refused),
  }

  return {
    saveTicket,
    sendTicket,
    ticketConflict,
    settleConflict,
    leavePaid,
    keepAsNewTicket,
    loadedRevision,
    actions,
  }
}
