/*
 * Opens a sheet built from one send plan, then turns its form into a `production.send` command.
 * The held notice, the station rows and the hold switches read the same plan, so they agree with
 * each other. On submit the form is read first, sold-out dishes are checked again, and then the
 * command runs. Releasing held dishes skips the form, but ends the same way: the sheet closes and
 * the finished command goes to `notifyAndPrint`.
 */
import { type Allergy, ticketAllergy } from '../../../shared/catalogue/allergens.ts'
import { stateForPastOrder } from '../../../shared/catalogue/past-orders.ts'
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
import { checkRanOut } from '../../kitchen/ran-out.ts'
import { sentByOthersNotice } from '../../kitchen/sent-by-others.ts'
import { allergenName, dishNames, stationName, ticketTitle } from '../../kitchen/slip-words.ts'
import { fieldGroup, switchRow, textField, tickChips } from '../../ui/fields.ts'
import { checkedValues, formText } from '../../ui/forms.ts'
import { html, type Markup } from '../../ui/html.ts'
import { ghost } from '../../ui/kit.ts'
import { notice } from '../../ui/states.ts'
import { slipSummary } from './send-words.ts'
import { unprintedNotice } from './unprinted-notices.ts'

/** Shows what each station will get of a ticket. Dishes can be held, and allergies added. */

interface SendSheetDeps {
  /**
   * Needs the command that `client.command` resolved to, since the slips are looked up in the
   * client's state by its id.
   */
  notifyAndPrint(command: ClientCommand, text: TextKey): void
  failedSlips(ticketId: string): KitchenOrder[]
}

type SheetClient = SyncingClient & Pick<Client, 'state' | 'command' | 'showModal' | 'closeModal' | 'now' | 'can'>

/**
 * Returns false when nothing is held, so that the sheet can leave the notice out and test for it.
 */
function heldNotice({ source, parts }: SendPlan, id: string): Markup | false {
  // Options and parts counted elsewhere are skipped, so the notice names the dish itself and not
  // its extras too.
  const heldParts = parts.filter(
    ({ part, lineIndex, isCountedElsewhere }) =>
      !part.optionOf && !isCountedElsewhere && lineHeld(source.lines[lineIndex] ?? {}),
  )
  if (!heldParts.length) return false
  return notice(
    t('plugin.production.send.held', { items: dishNames(grouped(heldParts.map(({ part }) => [part, part.quantity]))) }),
    'info',
    {
      icon: 'pause',
      actions: ghost(t('plugin.production.send.release'), 'production-release', { id, small: true }),
    },
  )
}

/**
 * Null gives an empty note and no ticked chips.
 */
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

/**
 * Compares the text of both, so the order of keys and of allergens matters. `submit` therefore
 * builds `allergens` before `note`, and takes the allergens in the order of `ALLERGENS`.
 */
const isSameAllergy = (a: Allergy | null, b: Allergy | null) => JSON.stringify(a) === JSON.stringify(b)

export function createSendSheet(client: SheetClient, deps: SendSheetDeps) {
  /** Only new dishes can be held: the others are being made, or served already. */
  function holdFields({ source, parts, slips }: SendPlan, soldOut: readonly SlipLine[]): Markup | false {
    const { state } = client
    // Slip lines with a quantity of zero or less bring no new dish to a station, so they offer
    // nothing to hold.
    const newKeys = new Set(
      slips.flatMap(({ lines }) => lines.flatMap(({ key, quantity }) => (quantity > 0 ? key : []))),
    )
    // Sold-out dishes are held by default, unless all of them are sold out.
    const heldKeys = new Set(soldOut.length < newKeys.size ? soldOut.map(({ key }) => key) : [])
    // One sold-out part is enough to tick the whole line. With three new keys and one sold out, 1
    // < 3 keeps that key in `heldKeys`; with all three sold out, 3 < 3 fails and no switch starts
    // ticked.
    const isHeldByDefault = (index: number) =>
      parts.some(({ lineIndex, part }) => lineIndex === index && heldKeys.has(part.key))
    const isNew = (index: number) => parts.some(({ lineIndex, part }) => lineIndex === index && newKeys.has(part.key))
    // The index must be the line's place in `source.lines`, because the parts point back to it.
    // Skipped lines therefore return an empty list here, instead of being filtered out beforehand.
    const switches = source.lines.flatMap((line, index) => {
      if (lineHeld(line) || !isNew(index)) return []
      const item = `${formatNumber(line.quantity)} × ${findById(state.items, line.itemId)?.name ?? line.itemId}`
      const id = lineIdOf(line, index)
      const label = t('plugin.production.send.hold', { item })
      return switchRow({
        label,
        name: 'hold',
        id: `hold-${index}`,
        checked: isHeldByDefault(index),
        attrs: { value: id },
      })
    })
    return switches.length > 0 && fieldGroup(t('plugin.production.send.holdTitle'), switches, { className: 'holds' })
  }

  function stationRows(plan: SendPlan): Markup {
    if (!plan.slips.length) return notice(t('plugin.production.send.nothing'), 'ok')
    const row = (slip: SendPlan['slips'][number]) =>
      html`<li class="station"><b>${stationName(client.state, slip.station.id)}</b><span>${slipSummary(client.state, slip, plan.source)}</span></li>`
    return html`<ul class="stations">${plan.slips.map(row)}</ul>`
  }

  // Works on the state as it is when the sheet opens. `submit` later compares the form with the
  // allergies read here.
  function openSendSheet(ticketId: string): void {
    const { state } = client
    // Dishes that became unavailable since are shown in the sheet, instead of refusing the whole ticket.
    const planFor = (shop: State) => planSend(stateForPastOrder(shop), ticketId)
    const plan = planFor(state)
    // Gets a function and not a list, so that the slips can be planned again from a newer state.
    const ranOut = checkRanOut(client, plan.source.storeId, (shop) => planFor(shop).slips.flatMap(({ lines }) => lines))
    const ticket = plan.source.ticket as Ticket
    const storedAllergy = ticketAllergy(ticket)
    // The ticket's own allergy wins. Otherwise the fields start with the last one found for this
    // ticket, which `submit` has to treat as not yet stored.
    const currentAllergy = storedAllergy ?? lastAllergy(state, ticketId)
    // No route and an empty list of routes count the same: the dish goes to no station and is only
    // mentioned below the rows.
    const directDishes = plan.lines.filter((line) => !plan.routes.get(line.key)?.length)
    const hasSlips = plan.slips.length > 0
    // Guests may mention an allergy after their order was sent. At third-party servers, a message tells the stations.
    const canSend = hasSlips || (!state.thirdParty && slipsOf(state, ticketId).length > 0)
    const heldHtml = heldNotice(plan, ticketId)

    const summary = html`<div class="send-out stack"><p class="send-ticket"><b>${ticketTitle(ticket.name)}</b> · ${t('common.lines', { count: ticket.lines.length })}</p>
      ${(hasSlips || heldHtml) && sentByOthersNotice(client, ticket)}${unprintedNotice(deps.failedSlips(ticketId), ticketId, client.can('print.reprint'))}${ranOut.warning}${stationRows(plan)}
      ${directDishes.length > 0 && html`<p class="muted">${t('plugin.production.send.direct', { items: dishNames(directDishes) })}</p>`}${heldHtml}</div>`
    const options =
      canSend &&
      html`<div class="send-options stack">${holdFields(plan, ranOut.dishes)}${allergyFields(currentAllergy)}</div>`
    const message = ghost(t('plugin.production.message.open'), 'production-message', {
      id: ticketId,
      icon: 'chat',
      className: 'send-message',
    })

    // If the second check or the command fails, the steps after it don't run: the sheet isn't
    // closed here and no slip is announced.
    async function submit(form: HTMLFormElement): Promise<void> {
      const hold = checkedValues(form, 'hold')
      const allergens = ALLERGENS.filter((id) => checkedValues(form, 'allergen').includes(id))
      const note = formText(form, 'allergyNote')
      // Clearing all fields gives null, which can be sent as a removal.
      const allergy = allergens.length || note ? { allergens, note } : null
      // Both comparisons are needed. Say nothing is stored, but nuts were prefilled from the last
      // slip: left as it is, nuts differs from the stored null and is sent; cleared, null equals
      // the stored value but differs from the prefilled nuts, and is sent as well.
      const hasChanged = !isSameAllergy(allergy, storedAllergy) || !isSameAllergy(allergy, currentAllergy)
      // Unchanged allergies and an empty hold list are left out of the command altogether.
      const data = { ticketId, ...(hold.length && { hold }), ...(hasChanged && { allergy }) }
      await ranOut.checkAgain()
      const command = await client.command('production.send', data)
      client.closeModal()
      deps.notifyAndPrint(command, 'plugin.production.send.done')
    }
    // Without slips, the form can still be sent for the allergy alone.
    const submitText = hasSlips ? 'plugin.production.send.submit' : 'plugin.production.send.allergySubmit'
    const sheet = canSend
      ? ({ kind: 'page', wide: true, cta: true, submit: t(submitText) } as const)
      : ({ kind: 'sheet', footer: false } as const)
    const body = html`<div class="send">${summary}${options}${message}</div>`
    // When nothing can be sent, there is neither a submit handler nor a footer, and the sheet only
    // informs and offers the message button.
    client.showModal(t('plugin.production.send.title'), body, canSend ? submit : null, {
      ...sheet,
      name: 'production-send',
      autofocus: '[type="submit"]',
    })
  }

  // Names no dishes, only the ticket. Both the button in the held notice and the plugin's
  // `release` end up here.
  async function releaseHeldDishes(ticketId: string): Promise<void> {
    // Has to finish before the command is given, so that changes it brings in are there first.
    await syncBriefly(client)
    const command = await client.command('production.release', { ticketId })
    client.closeModal()
    deps.notifyAndPrint(command, 'plugin.production.send.released')
  }

  return { openSendSheet, releaseHeldDishes }
}
