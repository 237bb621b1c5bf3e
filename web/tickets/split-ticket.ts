import { asOrdered } from '../../shared/catalogue/as-ordered.ts'
import { nullIfRefused } from '../../shared/core/errors.ts'
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import { lineAmount } from '../../shared/receipts/charges.ts'
import type { SaleLine } from '../../shared/sale/rows.ts'
import { priceTicket } from '../../shared/tickets/open-total.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { expectedMarks, ticketLineKey } from '../../shared/tickets/ticket-record.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { type HearingClient, hearOthers } from '../client/hear-others.ts'
import { sheetDone } from '../client/sheet-done.ts'
import { formatNumber, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { listGroup } from '../ui/kit.ts'
import { stepRow } from '../ui/step-row.ts'
import { updateContent } from '../ui/update-element.ts'
import { dishTitle, lineWords, ticketById } from './ticket-words.ts'

/** Moves part of an open ticket to a new one, for guests who leave or pay apart. */

export interface SplitDeps {
  /** A table whose guests hold a bill first gets it back; `then` goes on once it is released. */
  billedGuard(tickets: readonly Ticket[], then: () => unknown): boolean
  /** Shows what is left of the order at the till. */
  followTicket(): void
}

export function createSplitTicket(
  client: HearingClient & Pick<Client, 'state' | 'command' | 'uid' | 'money' | 'now' | OpensSheets>,
  deps: SplitDeps,
) {
  let ticket: Ticket | null = null
  const moved = new Map<string, number>()

  /** What each line is and costs; a dish that was taken off the menu since is known by its name alone. */
  const priced = (of: Ticket): readonly SaleLine[] =>
    nullIfRefused(() => priceTicket(asOrdered(client.state), of, client.page.activeStore, client.now()).lines) ?? []

  function rows(): Markup {
    const sold = ticket ? priced(ticket) : []
    const lines = (ticket?.lines ?? []).map((line, index) => {
      const key = ticketLineKey(line, index)
      const one = sold[index]
      const name = findById(client.state.items, line.itemId)?.name ?? line.itemId
      const each = one && client.money(Math.round(lineAmount(one) / line.quantity))
      const count = t('ticket.splitOnTicket', { count: formatNumber(line.quantity) })
      return stepRow({
        id: key,
        title: dishTitle(name, one ? lineWords(one) : [line.note ?? ''].filter(Boolean)),
        subtitle: [each, count].filter(Boolean).join(' · '),
        action: 'ticket-split-step',
        value: moved.get(key) ?? 0,
        max: line.quantity,
      })
    })
    return listGroup(lines)
  }

  function step({ dataset, ownerDocument }: HTMLElement): void {
    const line = ticket?.lines.find((row, index) => ticketLineKey(row, index) === dataset.id)
    if (!line || !dataset.id) return
    // What is weighed goes whole or stays.
    const by = Number.isInteger(line.quantity) ? 1 : line.quantity
    const next = roundQuantity((moved.get(dataset.id) ?? 0) + Number(dataset.step) * by)
    moved.set(dataset.id, Math.min(line.quantity, Math.max(0, next)))
    const list = ownerDocument.querySelector('[data-split-lines]')
    if (list) updateContent(list, rows())
  }

  /** Whole lines keep their ids; of others a part goes. */
  function selection({ lines }: Ticket): object {
    const picked = [...moved.values()].filter((quantity) => quantity > 0)
    const chosen = lines
      .map((line, index) => ({ line, lineId: ticketLineKey(line, index) }))
      .flatMap(({ line, lineId }) => {
        const quantity = moved.get(lineId) ?? 0
        if (quantity <= 0 || quantity > line.quantity) return []
        return { lineId, quantity, whole: quantity === line.quantity }
      })
    // Somebody took them off while the sheet was open.
    if (chosen.length !== picked.length) throw new Error(t('error.TICKET_REVISION_REQUIRED'))
    const whole = chosen.every((row) => row.whole)
    if (!chosen.length || (whole && chosen.length === lines.length)) throw new Error(t('ticket.splitSelect'))
    if (whole) return { lineIds: chosen.map((row) => row.lineId) }
    return { lines: chosen.map(({ lineId, quantity }) => ({ lineId, quantity })) }
  }

  function splitTicket(id: string): void {
    const found = ticketById(client.state, id)
    if (deps.billedGuard([found], () => splitTicket(id))) return
    const count = found.lines.reduce((sum, line) => sum + line.quantity, 0)
    if (found.lines.length < 2 && count < 2) throw new Error(t('ticket.splitMin'))
    ticket = found
    moved.clear()

    async function submit(form: HTMLFormElement): Promise<void> {
      // What a colleague added meanwhile stays where it is.
      await hearOthers(client)
      const current = ticketById(client.state, id)
      const name = formText(form, 'name')
      const data = { id, newId: client.uid(), name, ...expectedMarks(current), ...selection(current) }
      await client.command('ticket.split', data)
      deps.followTicket()
      sheetDone(client, t('ticket.split'))
    }
    const name = field('name', t('ticket.splitName'), `${found.name ?? ''} · 2`, 'text', {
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
    void client.sync(false)
  }

  const actions: ActionTable = {
    'split-ticket': ({ dataset }) => splitTicket(dataset.id ?? ''),
    'ticket-split-step': step,
  }
  return { splitTicket, actions }
}
