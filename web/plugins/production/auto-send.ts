import { ticketAllergy } from '../../../shared/catalogue/allergens.ts'
import { findById } from '../../../shared/core/validate.ts'
import type { CommandData } from '../../../shared/engine/commands.ts'
import { planSend } from '../../../shared/plugins/production/plan.ts'
import { productionActive, productionSetting } from '../../../shared/plugins/production/settings.ts'
import { unsentDishes } from '../../../shared/plugins/production/unsent.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { MAIN_STORE, ticketStore } from '../../../shared/state/shops.ts'
import { MAX_WAIT_MS } from '../../../shared/tickets/not-made.ts'
import { ranOut } from '../../../shared/tickets/ran-out.ts'
import { lastAllergy } from '../../../shared/tickets/slip-now.ts'
import { isAboutTicket } from '../../../shared/tickets/station-picture.ts'
import type { Client } from '../../client/client.ts'
import { type SyncingClient, syncInBackground } from '../../client/sync-briefly.ts'
import { createTurns } from '../../device/turns.ts'
import type { TextKey } from '../../i18n.ts'
import { sentByOthers } from '../../kitchen/sent-by-others.ts'
import { until } from './until.ts'

/** What goes to the stations without a tap of its own: after "Save & send", a void, a payment at the counter. */

interface AutoSendDeps {
  isBusy(): boolean
  /** The sheet that saves a ticket is open, or the one about a ticket that changed meanwhile. */
  isSaving(): boolean
  /** Tells that dishes went out, and prints their slips. */
  sent(command: ClientCommand, text: TextKey): void
  /** Shows what each station would get, and asks. */
  send(ticketId: string): void
}

/** Refusals where somebody else sent these dishes, or none of them is for a station. */
const EXPECTED: readonly unknown[] = ['KITCHEN_NOTHING_TO_SEND', 'KITCHEN_ALREADY_SENT', 'KITCHEN_NO_CHANGES']

/** Commands that may take dishes off a ticket that stations have. */
const CHANGES: readonly string[] = ['ticket.save', 'ticket.delete']

interface Round {
  ticketId: string
  /** The shop as this till knew it before the round was saved. */
  before: State
}
/** With `release`, the guests pay: nobody will let go any more what waits for a word. */
type Job = Round | { ticketId: string; release: 'held' } | { saleId: string } | { changesOf: string }

export function createAutoSend(
  client: SyncingClient & Pick<Client, 'state' | 'command' | 'showError' | 'now'>,
  deps: AutoSendDeps,
) {
  const { inTurn, idle } = createTurns()
  let saveAndSend: State | null = null
  /** The voids of this till that its stations know by now. */
  const told = new Set<string>()

  const text = (value: unknown) => (typeof value === 'string' ? value : '')

  function jobAfter({ type, data }: ClientCommand): Job | undefined {
    const { state } = client
    const isSave = type === 'ticket.save' || type === 'ticket.lines.add'
    // Somebody who gave the sheet up doesn't mean the next table that is saved.
    if (!deps.isSaving()) saveAndSend = null
    if (isSave && saveAndSend) {
      const round = { ticketId: text(data.id), before: saveAndSend }
      saveAndSend = null
      return round
    }
    if (type === 'sale.complete' && !data.ticketId) {
      const isSent =
        productionActive(state, text(data.storeId) || MAIN_STORE) && productionSetting(state, 'sendOnPayment')
      return isSent ? { saleId: text(data.id) } : undefined
    }
    return changesOf(text(type === 'sale.complete' ? data.ticketId : CHANGES.includes(type) && data.id))
  }

  function changesOf(ticketId: string): Job | undefined {
    const { state } = client
    const slip = state.kitchenOrders.find((row) => isAboutTicket(row, ticketId))
    const isTold = slip && productionActive(state, slip.storeId) && productionSetting(state, 'autoSlips')
    return isTold ? { changesOf: ticketId } : undefined
  }

  /** What is due, or null when the stations need to hear nothing. */
  function due(job: Job): { data: CommandData<'production.send'>; text: TextKey } | null {
    const { state } = client
    if ('saleId' in job) return { data: job, text: 'plugin.production.send.done' }
    if ('changesOf' in job) {
      const plan = planSend(state, job.changesOf, 'changes')
      const data = { ticketId: job.changesOf, mode: 'changes' as const }
      return plan.slips.length ? { data, text: 'plugin.production.auto.done' } : null
    }
    const ticket = findById(state.tickets, job.ticketId)
    if (!ticket || !productionActive(state, ticketStore(ticket))) return null
    const release = 'release' in job && { release: job.release }
    if (!release && !planSend(state, ticket.id).slips.length) return null
    const allergy = ticketAllergy(ticket) ? null : lastAllergy(state, ticket.id)
    const data = { ticketId: ticket.id, ...release, ...(allergy && { allergy }) }
    return { data, text: 'plugin.production.send.done' }
  }

  /** Whether dishes from before this round would go out too, which others may have sent without the network. */
  function maySendAgain({ ticketId, before }: Round): boolean {
    const ticket = findById(before.tickets, ticketId)
    if (!ticket || !sentByOthers(client, ticket)) return false
    return planSend(before, ticketId).slips.some(({ lines }) => lines.some(({ quantity }) => quantity > 0))
  }

  /** Whether a dish has run out: whoever ordered it hears so before the cook does. */
  function hasRunOut(ticketId: string): boolean {
    const { state } = client
    const ticket = findById(state.tickets, ticketId)
    return !!ticket && ranOut(state, ticketStore(ticket), unsentDishes(state, ticket), client.now()).length > 0
  }

  async function run(job: Job): Promise<void> {
    // A dish may have run out since, and a colleague may have sent the table.
    if ('ticketId' in job) await syncInBackground(client)
    // Nothing may come between this look and the command.
    await until(() => !deps.isBusy())
    let wanted: ReturnType<typeof due> = null
    try {
      const asks = 'ticketId' in job && (hasRunOut(job.ticketId) || ('before' in job && maySendAgain(job)))
      if (asks) {
        await until(() => !deps.isSaving())
        return deps.send(job.ticketId)
      }
      wanted = due(job)
    } catch {
      // The ticket is gone, or has a dish that is: whoever opens the sheet reads why.
    }
    if (!wanted) return
    try {
      deps.sent(await client.command('production.send', wanted.data, { background: true }), wanted.text)
    } catch (error) {
      if (!EXPECTED.includes((error as { code?: unknown }).code)) client.showError(error)
    }
  }

  /** Until all that is due has gone out. @public */
  const drain = idle

  const queue = (job: Job): void => void inTurn(() => run(job)).catch(client.showError)

  /** Every command that this till has queued. */
  function after(command: ClientCommand): void {
    const job = jobAfter(command)
    if (job) queue(job)
    // A voided sale has told the stations itself: here their slips are printed.
    const told =
      command.type === 'sale.refund' && client.state.kitchenOrders.some(({ sendId }) => sendId === command.id)
    if (told) setTimeout(() => deps.sent(command, 'plugin.production.auto.done'))
  }

  /**
   * Without its network, this till took off what another one had sent meanwhile. Only the shop knows both, and notes a void: once
   * that is here, the stations hear of it.
   */
  function tellLateVoids(): void {
    const { envelope } = client
    // The shop has yet to judge what this till did.
    if (!envelope || envelope.outbox.length || client.networkDown()) return
    const since = Date.parse(client.now()) - MAX_WAIT_MS
    for (const { id, ticketId, deviceId, at } of client.state.voids ?? []) {
      if (told.has(id) || deviceId !== envelope.deviceId) continue
      told.add(id)
      const job = Date.parse(at) > since && changesOf(ticketId)
      if (job) queue(job)
    }
  }

  return {
    after,
    drain,
    tellLateVoids,
    /** Sends all that no cook has heard of, without asking. */
    sendTicket: (ticketId: string) => queue({ ticketId, release: 'held' }),
    sendSale: (saleId: string) => queue({ saleId }),
    /** The next save is followed by a send. */
    setSaveAndSend(on: boolean): void {
      saveAndSend = on ? client.state : null
    },
  }
}
