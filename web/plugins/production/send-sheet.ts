import { type Allergy, ticketAllergy } from '../../../shared/catalogue/allergens.ts'
import { asOrdered } from '../../../shared/catalogue/as-ordered.ts'
import { findById } from '../../../shared/core/validate.ts'
import { lineHeld, lineIdOf } from '../../../shared/plugins/production/line-data.ts'
import { planSend, type SendPlan } from '../../../shared/plugins/production/plan.ts'
import { grouped } from '../../../shared/plugins/production/routing.ts'
import { ALLERGENS, MAX_ALLERGY_NOTE } from '../../../shared/schemas/allergens.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import type { KitchenOrder, SlipLine, Ticket } from '../../../shared/tickets/rows.ts'
import { lastAllergy } from '../../../shared/tickets/slip-now.ts'
import { slipsOf } from '../../../shared/tickets/ticket-slips.ts'
import type { Client } from '../../client/client.ts'
import { type SyncingClient, syncBriefly } from '../../client/sync-briefly.ts'
import { formatNumber, type TextKey, t } from '../../i18n.ts'
import { ranOutAtSending } from '../../kitchen/ran-out.ts'
import { sentByOthers } from '../../kitchen/sent-by-others.ts'
import { allergenName, dishNames, stationName, ticketTitle } from '../../kitchen/slip-words.ts'
import { fieldGroup, switchRow, textField, tickChips } from '../../ui/fields.ts'
import { checkedValues, formText } from '../../ui/forms.ts'
import { html, type Markup } from '../../ui/html.ts'
import { ghost } from '../../ui/kit.ts'
import { notice } from '../../ui/states.ts'
import { slipSummary } from './send-words.ts'
import { unprinted } from './unprinted.ts'

/** What each station is about to get of a ticket: what may wait, and what the guests can't eat. */

interface SendSheetDeps {
  sent(command: ClientCommand, text: TextKey): void
  failedSlips(ticketId: string): KitchenOrder[]
}

type SheetClient = SyncingClient & Pick<Client, 'state' | 'command' | 'showModal' | 'closeModal' | 'now'>

function waitingLines({ source, parts }: SendPlan, id: string): Markup | false {
  const waiting = parts.filter(
    ({ part, lineIndex, also }) => !part.optionOf && !also && lineHeld(source.lines[lineIndex] ?? {}),
  )
  if (!waiting.length) return false
  return notice(
    t('plugin.production.send.held', { items: dishNames(grouped(waiting.map(({ part }) => [part, part.quantity]))) }),
    'info',
    {
      icon: 'pause',
      actions: ghost(t('plugin.production.send.release'), 'production-release', { id, small: true }),
    },
  )
}

function allergyFields(allergy: Allergy | null): Markup {
  const options = ALLERGENS.map((id) => ({ id, name: allergenName(id) }))
  const label = t('plugin.production.send.allergy')
  const help = t('plugin.production.send.allergyHelp')
  const note = textField('allergyNote', t('plugin.production.send.allergyNote'), allergy?.note, MAX_ALLERGY_NOTE, {
    help,
  })
  const chips = tickChips({ label, name: 'allergen', options, ticked: allergy?.allergens ?? [] })
  return fieldGroup(label, html`${chips}${note}`, { className: 'allergies' })
}

const same = (a: Allergy | null, b: Allergy | null) => JSON.stringify(a) === JSON.stringify(b)

export function createSendSheet(client: SheetClient, deps: SendSheetDeps) {
  /** Only what is new can wait: the rest is being made, or on the tables already. */
  function holdFields({ source, parts, slips }: SendPlan, gone: readonly SlipLine[]): Markup | false {
    const { state } = client
    const due = new Set(slips.flatMap(({ lines }) => lines.flatMap(({ key, quantity }) => (quantity > 0 ? key : []))))
    // Dishes that ran out wait, and the others go out. Where all ran out, none waits.
    const waits = new Set(gone.length < due.size ? gone.map(({ key }) => key) : [])
    const isOut = (at: number) => parts.some(({ lineIndex, part }) => lineIndex === at && waits.has(part.key))
    const isNew = (at: number) => parts.some(({ lineIndex, part }) => lineIndex === at && due.has(part.key))
    const switches = source.lines.flatMap((line, index) => {
      if (lineHeld(line) || !isNew(index)) return []
      const item = `${formatNumber(line.quantity)} × ${findById(state.items, line.itemId)?.name ?? line.itemId}`
      const id = lineIdOf(line, index)
      const label = t('plugin.production.send.hold', { item })
      return switchRow({ label, name: 'hold', id: `hold-${index}`, checked: isOut(index), attrs: { value: id } })
    })
    return switches.length > 0 && fieldGroup(t('plugin.production.send.holdTitle'), switches, { className: 'holds' })
  }

  function stations(plan: SendPlan): Markup {
    if (!plan.slips.length) return notice(t('plugin.production.send.nothing'), 'ok')
    const row = (slip: SendPlan['slips'][number]) =>
      html`<li class="station"><b>${stationName(client.state, slip.station.id)}</b><span>${slipSummary(client.state, slip, plan.source)}</span></li>`
    return html`<ul class="stations">${plan.slips.map(row)}</ul>`
  }

  function send(ticketId: string): void {
    const { state } = client
    // What was switched off since is named here, and not refused with all the others.
    const planIn = (shop: State) => planSend(asOrdered(shop), ticketId)
    const plan = planIn(state)
    const ranOut = ranOutAtSending(client, plan.source.storeId, (shop) =>
      planIn(shop).slips.flatMap(({ lines }) => lines),
    )
    const ticket = plan.source.ticket as Ticket
    const stored = ticketAllergy(ticket)
    const known = stored ?? lastAllergy(state, ticketId)
    const direct = plan.lines.filter((line) => !plan.routes.get(line.key)?.length)
    const isDue = plan.slips.length > 0
    // Guests think of an allergy once their order is on.
    const maySend = isDue || slipsOf(state, ticketId).length > 0
    const waiting = waitingLines(plan, ticketId)

    const out = html`<div class="send-out stack"><p class="send-ticket"><b>${ticketTitle(ticket.name)}</b> · ${t('common.lines', { count: ticket.lines.length })}</p>
      ${(isDue || waiting) && sentByOthers(client, ticket)}${unprinted(deps.failedSlips(ticketId), ticketId)}${ranOut.said}${stations(plan)}
      ${direct.length > 0 && html`<p class="muted">${t('plugin.production.send.direct', { items: dishNames(direct) })}</p>`}${waiting}</div>`
    const options =
      maySend && html`<div class="send-options stack">${holdFields(plan, ranOut.gone)}${allergyFields(known)}</div>`
    const message = ghost(t('plugin.production.message.open'), 'production-message', {
      id: ticketId,
      icon: 'chat',
      className: 'send-message',
    })

    async function submit(form: HTMLFormElement): Promise<void> {
      const hold = checkedValues(form, 'hold')
      const allergens = ALLERGENS.filter((id) => checkedValues(form, 'allergen').includes(id))
      const note = formText(form, 'allergyNote')
      const allergy = allergens.length || note ? { allergens, note } : null
      const isNew = !same(allergy, stored) || !same(allergy, known)
      const data = { ticketId, ...(hold.length && { hold }), ...(isNew && { allergy }) }
      await ranOut.hear()
      const command = await client.command('production.send', data)
      client.closeModal()
      deps.sent(command, 'plugin.production.send.done')
    }
    const submitText = isDue ? 'plugin.production.send.submit' : 'plugin.production.send.allergySubmit'
    const sheet = maySend
      ? ({ kind: 'page', wide: true, cta: true, submit: t(submitText) } as const)
      : ({ kind: 'sheet', footer: false } as const)
    const body = html`<div class="send">${out}${options}${message}</div>`
    client.showModal(t('plugin.production.send.title'), body, maySend ? submit : null, {
      ...sheet,
      name: 'production-send',
      autofocus: '[type="submit"]',
    })
  }

  async function release(ticketId: string): Promise<void> {
    await syncBriefly(client)
    const command = await client.command('production.release', { ticketId })
    client.closeModal()
    deps.sent(command, 'plugin.production.send.released')
  }

  return { send, release }
}
