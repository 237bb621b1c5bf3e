/*
 * Lets staff pick quantities from the lines of an open ticket and sends them as one `ticket.split`
 * command. `splitTicket` keeps the ticket and empties the picked quantities, which the functions
 * here share, and then opens the sheet. The step buttons run `changeQuantity`, which changes one
 * quantity and redraws the rows. On submit the ticket is looked up again after a short sync, and
 * `selection` turns the quantities into line ids or amounts, or throws if they no longer fit.
 */
import { stateForPastOrder } from '../../shared/catalogue/past-orders.ts'
import { nullIfRefused } from '../../shared/core/errors.ts'
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import { lineAmount } from '../../shared/receipts/charges.ts'
import type { SaleLine } from '../../shared/sale/rows.ts'
import { priceTicket } from '../../shared/tickets/open-total.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { expectedMarks, ticketLineKey } from '../../shared/tickets/ticket-record.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { type SyncingClient, syncBriefly } from '../client/sync-briefly.ts'
import { formatNumber, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { listGroup } from '../ui/kit.ts'
import { stepRow } from '../ui/step-row.ts'
import { updateContent } from '../ui/update-element.ts'
import { dishTitle, lineDetails, requireOpenTicket } from './ticket-words.ts'

/** Moves part of an open ticket to a new one, for guests who pay separately. */

export interface SplitDeps {
  /**
   * If guests have a printed bill, asks to release it first, and returns true. `onReleased` runs once a single bill is
   * released.
   */
  billedGuard(tickets: readonly Ticket[], onReleased: () => unknown): boolean
  /** Updates the basket after its ticket was changed. */
  followTicket(): void
}

export function createSplitTicket(
  client: SyncingClient & Pick<Client, 'state' | 'command' | 'uid' | 'money' | 'now' | OpensSheets>,
  deps: SplitDeps,
) {
  // The ticket as it was looked up when the sheet opened. Rows and steps work from it, while
  // `submit` looks the ticket up again.
  let ticket: Ticket | null = null
  // Keyed by `ticketLineKey`. A line that was never stepped has no entry and counts as 0, and an
  // entry can return to 0.
  const movedQuantities = new Map<string, number>()

  /** Empty if the ticket can't be priced, for example because an item was deleted: lines then show only names. */
  const pricedLines = (pricedTicket: Ticket): readonly SaleLine[] =>
    nullIfRefused(
      () => priceTicket(stateForPastOrder(client.state), pricedTicket, client.page.activeStore, client.now()).lines,
    ) ?? []

  function rows(): Markup {
    const priced = ticket ? pricedLines(ticket) : []
    const lines = (ticket?.lines ?? []).map((line, index) => {
      const key = ticketLineKey(line, index)
      // Prices are matched by position, so this relies on pricing keeping the order of the lines.
      const pricedLine = priced[index]
      const name = findById(client.state.items, line.itemId)?.name ?? line.itemId
      // The price of one unit: an amount of 50,000 for a quantity of 2 shows 25,000.
      const unitPrice = pricedLine && client.money(Math.round(lineAmount(pricedLine) / line.quantity))
      const count = t('ticket.splitOnTicket', { count: formatNumber(line.quantity) })
      return stepRow({
        id: key,
        title: dishTitle(name, pricedLine ? lineDetails(pricedLine) : [line.note ?? ''].filter(Boolean)),
        subtitle: [unitPrice, count].filter(Boolean).join(' · '),
        action: 'ticket-split-step',
        value: movedQuantities.get(key) ?? 0,
        max: line.quantity,
      })
    })
    return listGroup(lines)
  }

  function changeQuantity({ dataset, ownerDocument }: HTMLElement): void {
    const line = ticket?.lines.find((row, index) => ticketLineKey(row, index) === dataset.id)
    if (!line || !dataset.id) return
    // Weighed items can't be divided.
    const stepSize = Number.isInteger(line.quantity) ? 1 : line.quantity
    const next = roundQuantity((movedQuantities.get(dataset.id) ?? 0) + Number(dataset.step) * stepSize)
    // Kept between 0 and the line's quantity. For a line of 3, the steps 1, 1, 1, 1, -1 give 1, 2,
    // 3, 3, 2. A line of 0.35 only switches between 0 and 0.35.
    movedQuantities.set(dataset.id, Math.min(line.quantity, Math.max(0, next)))
    const list = ownerDocument.querySelector('[data-split-lines]')
    if (list) updateContent(list, rows())
  }

  /** Sends ids if only whole lines move, and else quantities. */
  function selection({ lines }: Ticket): object {
    const picked = [...movedQuantities.values()].filter((quantity) => quantity > 0)
    const chosen = lines
      .map((line, index) => ({ line, lineId: ticketLineKey(line, index) }))
      .flatMap(({ line, lineId }) => {
        const quantity = movedQuantities.get(lineId) ?? 0
        // A line picked at 3 that now has only 2 is left out here, so the count below no longer
        // matches.
        if (quantity <= 0 || quantity > line.quantity) return []
        return { lineId, quantity, whole: quantity === line.quantity }
      })
    // Some lines were removed while the sheet was open.
    if (chosen.length !== picked.length) throw new Error(t('error.TICKET_REVISION_REQUIRED'))
    const onlyWholeLines = chosen.every((row) => row.whole)
    // Moving all lines whole would leave the ticket empty. All lines may be chosen if a part of at
    // least one stays behind.
    if (!chosen.length || (onlyWholeLines && chosen.length === lines.length)) throw new Error(t('ticket.splitSelect'))
    if (onlyWholeLines) return { lineIds: chosen.map((row) => row.lineId) }
    return { lines: chosen.map(({ lineId, quantity }) => ({ lineId, quantity })) }
  }

  /** Opens the sheet on which lines are chosen and moved to a new ticket. */
  function splitTicket(id: string): void {
    const original = requireOpenTicket(client.state, id)
    // Once the bill is released, the split starts again from the top, so the ticket is looked up
    // anew.
    if (deps.billedGuard([original], () => splitTicket(id))) return
    const count = original.lines.reduce((sum, line) => sum + line.quantity, 0)
    // One line of 1 is refused, while one line of 2 or two lines of 1 pass.
    if (original.lines.length < 2 && count < 2) throw new Error(t('ticket.splitMin'))
    ticket = original
    movedQuantities.clear()

    async function submit(form: HTMLFormElement): Promise<void> {
      // Lines that a colleague has added stay on the ticket.
      await syncBriefly(client)
      // The marks and the selection both come from this version, so they agree with each other.
      const current = requireOpenTicket(client.state, id)
      const name = formText(form, 'name')
      const data = { id, newId: client.uid(), name, ...expectedMarks(current), ...selection(current) }
      await client.command('ticket.split', data)
      // Reached only if the command succeeded. Otherwise the basket isn't updated and the sheet
      // isn't finished.
      deps.followTicket()
      finishSheet(client, t('ticket.split'))
    }
    const name = field('name', t('ticket.splitName'), `${original.name ?? ''} · 2`, 'text', {
      full: true,
      required: true,
      attrs: { maxlength: 120, autocomplete: 'off' },
    })
    const body = html`${name}<h3>${t('ticket.splitPick')}</h3><div data-split-lines>${rows()}</div>`
    client.showModal(t('ticket.splitTitle'), body, submit, {
      kind: 'sheet',
      cta: true,
      submit: t('tickets.split'),
      name: 'ticket-split',
    })
    // Not awaited, so the sheet is there at once and newer changes arrive behind it.
    void client.sync(false)
  }

  const actions: ActionTable = {
    'split-ticket': ({ dataset }) => splitTicket(dataset.id ?? ''),
    'ticket-split-step': changeQuantity,
  }
  return { splitTicket, actions }
}
