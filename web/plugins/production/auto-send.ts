import { ticketAllergy } from '../../../shared/catalogue/allergens.ts'
import { findById, textOrEmpty } from '../../../shared/core/validate.ts'
import type { CommandData } from '../../../shared/engine/commands.ts'
import { planSend } from '../../../shared/plugins/production/plan.ts'
import { productionActive, productionSetting } from '../../../shared/plugins/production/settings.ts'
import { unsentDishes } from '../../../shared/plugins/production/unsent.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { MAIN_STORE, storeIdOf } from '../../../shared/state/shops.ts'
import { MAX_WAIT_MS } from '../../../shared/tickets/not-made.ts'
import { unavailableLines } from '../../../shared/tickets/ran-out.ts'
import { lastAllergy } from '../../../shared/tickets/slip-now.ts'
import { isAboutTicket } from '../../../shared/tickets/station-picture.ts'
import type { Client } from '../../client/client.ts'
import { type SyncingClient, syncInBackground } from '../../client/sync-briefly.ts'
import { createTurns } from '../../device/turns.ts'
import type { TextKey } from '../../i18n.ts'
import { sentByOthersNotice } from '../../kitchen/sent-by-others.ts'
import { waitUntil } from './wait-until.ts'

/** Sends to the stations automatically: after "Save & send", a void, or a payment at the counter. */

interface AutoSendDeps {
  isBusy(): boolean
  /** The sheet that saves a ticket is open, or the one about a ticket that changed meanwhile. */
  isSaving(): boolean
  /** Names the stations in a notice, and prints their slips. */
  notifyAndPrint(command: ClientCommand, text: TextKey): void
  /** Lets the user check what each station will get. */
  openSendSheet(ticketId: string): void
}

/** Refusals that are no errors here: somebody else has sent the dishes, or none is for a station. */
const EXPECTED_CODES: readonly unknown[] = ['KITCHEN_NOTHING_TO_SEND', 'KITCHEN_ALREADY_SENT', 'KITCHEN_NO_CHANGES']

/** Commands that may take dishes off a ticket that stations have. */
const TICKET_CHANGES: readonly string[] = ['ticket.save', 'ticket.delete']

interface Round {
  ticketId: string
  /** The state before the round was saved. */
  before: State
}
/** With `release`, held dishes are sent too: the guests are paying, and nobody would release them later. */
type Job = Round | { ticketId: string; release: 'held' } | { saleId: string } | { changesOf: string }

export function createAutoSend(
  client: SyncingClient & Pick<Client, 'state' | 'command' | 'showError' | 'now'>,
  deps: AutoSendDeps,
) {
  const { inTurn, idle } = createTurns()
  let stateBeforeSave: State | null = null
  /** Voids of this till that its stations were told of. */
  const reportedVoids = new Set<string>()

  /** The send that a command calls for, if any. A save uses up "Save & send", so that the next one isn't sent too. */
  function jobAfter({ type, data }: ClientCommand): Job | undefined {
    const { state } = client
    const isSave = type === 'ticket.save' || type === 'ticket.lines.add'
    // If the sheet was closed without saving, the next save of another ticket must not be sent.
    if (!deps.isSaving()) stateBeforeSave = null
    if (isSave && stateBeforeSave) {
      const round = { ticketId: textOrEmpty(data.id), before: stateBeforeSave }
      stateBeforeSave = null
      return round
    }
    if (type === 'sale.complete' && !data.ticketId) {
      const sendsSales =
        productionActive(state, textOrEmpty(data.storeId) || MAIN_STORE) && productionSetting(state, 'sendOnPayment')
      return sendsSales ? { saleId: textOrEmpty(data.id) } : undefined
    }
    return changesJob(textOrEmpty(type === 'sale.complete' ? data.ticketId : TICKET_CHANGES.includes(type) && data.id))
  }

  /** Returns a job if stations know the ticket, and the shop tells them of changes automatically. */
  function changesJob(ticketId: string): Job | undefined {
    const { state } = client
    const slip = state.kitchenOrders.find((row) => isAboutTicket(row, ticketId))
    const sendsChanges = slip && productionActive(state, slip.storeId) && productionSetting(state, 'autoSlips')
    return sendsChanges ? { changesOf: ticketId } : undefined
  }

  /** Returns null if there is nothing to send. */
  function prepareSend(job: Job): { data: CommandData<'production.send'>; text: TextKey } | null {
    const { state } = client
    if ('saleId' in job) return { data: job, text: 'plugin.production.send.done' }
    if ('changesOf' in job) {
      const plan = planSend(state, job.changesOf, 'changes')
      const data = { ticketId: job.changesOf, mode: 'changes' as const }
      return plan.slips.length ? { data, text: 'plugin.production.auto.done' } : null
    }
    const ticket = findById(state.tickets, job.ticketId)
    if (!ticket || !productionActive(state, storeIdOf(ticket))) return null
    const release = 'release' in job && { release: job.release }
    if (!release && !planSend(state, ticket.id).slips.length) return null
    const allergy = ticketAllergy(ticket) ? null : lastAllergy(state, ticket.id)
    const data = { ticketId: ticket.id, ...release, ...(allergy && { allergy }) }
    return { data, text: 'plugin.production.send.done' }
  }

  /** True if dishes of earlier rounds would be sent too, which others may have sent already while offline. */
  function mayRepeatDishes({ ticketId, before }: Round): boolean {
    const ticket = findById(before.tickets, ticketId)
    if (!ticket || !sentByOthersNotice(client, ticket)) return false
    return planSend(before, ticketId).slips.some(({ lines }) => lines.some(({ quantity }) => quantity > 0))
  }

  /** Checked before sending, so that the waiter learns of it before the cook does. */
  function hasSoldOutDish(ticketId: string): boolean {
    const { state } = client
    const ticket = findById(state.tickets, ticketId)
    return !!ticket && unavailableLines(state, storeIdOf(ticket), unsentDishes(state, ticket), client.now()).length > 0
  }

  async function runJob(job: Job): Promise<void> {
    // A dish may have run out since, or a colleague may have sent the ticket.
    if ('ticketId' in job) await syncInBackground(client)
    // No other command may run between this check and the send.
    await waitUntil(() => !deps.isBusy())
    let prepared: ReturnType<typeof prepareSend> = null
    try {
      const mustAsk = 'ticketId' in job && (hasSoldOutDish(job.ticketId) || ('before' in job && mayRepeatDishes(job)))
      if (mustAsk) {
        await waitUntil(() => !deps.isSaving())
        return deps.openSendSheet(job.ticketId)
      }
      prepared = prepareSend(job)
    } catch {
      // The ticket or one of its dishes was deleted. Nothing is sent, and the send sheet tells why when somebody opens
      // it.
    }
    if (!prepared) return
    try {
      deps.notifyAndPrint(await client.command('production.send', prepared.data, { background: true }), prepared.text)
    } catch (error) {
      if (!EXPECTED_CODES.includes((error as { code?: unknown }).code)) client.showError(error)
    }
  }

  /** Resolves once all queued jobs are done. @public */
  const drain = idle

  const addJob = (job: Job): void => void inTurn(() => runJob(job)).catch(client.showError)

  /** Called for each command that this till has applied. */
  function handleCommand(command: ClientCommand): void {
    const job = jobAfter(command)
    if (job) addJob(job)
    // The refund of a voided sale has already written the slips: they only need printing.
    const hasCancelSlips =
      command.type === 'sale.refund' && client.state.kitchenOrders.some(({ sendId }) => sendId === command.id)
    if (hasCancelSlips) setTimeout(() => deps.notifyAndPrint(command, 'plugin.production.auto.done'))
  }

  /**
   * While offline, this till may have removed dishes that another one had sent meanwhile. Only the shop knows of both,
   * and records a void. Once that arrives here, the stations are told.
   */
  function sendLateVoids(): void {
    const { envelope } = client
    // The shop hasn't answered all commands of this till yet.
    if (!envelope || envelope.outbox.length || client.networkDown()) return
    const earliest = Date.parse(client.now()) - MAX_WAIT_MS
    for (const { id, ticketId, deviceId, at } of client.state.voids ?? []) {
      if (reportedVoids.has(id) || deviceId !== envelope.deviceId) continue
      reportedVoids.add(id)
      const job = Date.parse(at) > earliest && changesJob(ticketId)
      if (job) addJob(job)
    }
  }

  return {
    handleCommand,
    drain,
    sendLateVoids,
    /** Sends all unsent dishes of a ticket, also held ones, without asking. */
    sendTicket: (ticketId: string) => addJob({ ticketId, release: 'held' }),
    sendSale: (saleId: string) => addJob({ saleId }),
    /** The next save is followed by a send. */
    setSaveAndSend(isOn: boolean): void {
      stateBeforeSave = isOn ? client.state : null
    },
    /** "Save & send" of a ticket without changes: no command saves it, but the stations may lack some of its news. */
    sendUnchanged(ticketId: string): void {
      if (stateBeforeSave) addJob({ ticketId, before: stateBeforeSave })
      stateBeforeSave = null
    },
  }
}
