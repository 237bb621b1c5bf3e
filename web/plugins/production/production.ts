import { productionActive } from '../../../shared/plugins/production/settings.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { KitchenOrder } from '../../../shared/tickets/rows.ts'
import type { ActionTable, Client, OpensSheets } from '../../client/client.ts'
import type { Screen } from '../../client/screen.ts'
import type { SyncingClient } from '../../client/sync-briefly.ts'
import type { Bridge } from '../../device/hardware/bridge.ts'
import { type TextKey, t } from '../../i18n.ts'
import { html, joinFacts, type Markup } from '../../ui/html.ts'
import { primary } from '../../ui/kit.ts'
import { createAutoSend } from './auto-send.ts'
import { createMessageSheet } from './message-sheet.ts'
import { createNetworkPrinter } from './network-printer.ts'
import { createSendSheet } from './send-sheet.ts'
import { stationNames } from './send-words.ts'
import { createSlipPrinting, type SlipQueue } from './slip-printing.ts'
import { unprintedList } from './unprinted-notices.ts'

/** Sends orders from a till to the preparation stations, and prints their slips. */

export interface ProductionDeps {
  bridge: Pick<Bridge, 'offers' | 'bridgeCall'>
  /** Receives the app's events about prints. */
  app: EventTarget
  queue: SlipQueue
  hasPrinter(): boolean
  isBusy(): boolean
  isSaving(): boolean
  /** No other device learns now of what is stored here. */
  alone(): boolean
}

/** The server answers sooner. */
const ANSWER_MS = 3_000

type ProductionClient = SyncingClient &
  Pick<Client, 'state' | 'command' | 'showError' | 'errorText' | 'now' | 'can' | OpensSheets>

export function createProductionUI(client: ProductionClient, deps: ProductionDeps) {
  const { isBusy, isSaving } = deps
  const network = createNetworkPrinter(deps.bridge, deps.app)
  const printing = createSlipPrinting(client, { ...deps, network })
  const { printSlips, failedSlips, slipsToPrint } = printing

  /** Names the stations that got slips from a command, and prints these. */
  function notifyAndPrint({ id }: Pick<ClientCommand, 'id'>, text: TextKey): void {
    // Closed slips are only kept for the record.
    const slips = client.state.kitchenOrders.filter((slip) => slip.sendId === id && !slip.closedAt)
    if (!slips.length) {
      client.render()
      return
    }
    // Slips that were written offline reach no cook's screen. The waiter is told, so that nobody waits for dishes in
    // vain.
    const unreceived = slips.filter((slip) => slip.unheard && !printing.willPrint(slip))
    const received = slips.filter((slip) => !unreceived.includes(slip))
    const unprinted = slips.filter(printing.staysUnprinted)
    const messages = [
      (received.length > 0 || !unreceived.length) && t(text, { stations: stationNames(received) }),
      unreceived.length > 0 && t('plugin.production.send.unheard', { stations: stationNames(unreceived) }),
      unprinted.length > 0 && t('plugin.production.send.unprinted', { stations: stationNames(unprinted) }),
    ]
    client.render()
    client.toast(joinFacts(messages), { error: unreceived.length + unprinted.length > 0 })
    const shown = received.filter((slip) => !printing.willPrint(slip))
    if (shown.length) setTimeout(() => warnIfUnsent(id, shown), ANSWER_MS)
    void printSlips(slips)
  }

  /** A dead network is only noticed by its silence. */
  function warnIfUnsent(id: string, slips: readonly KitchenOrder[]): void {
    if (!client.envelope?.outbox.some((row) => row.id === id) || !deps.alone()) return
    client.toast(t('plugin.production.send.unheard', { stations: stationNames(slips) }), { error: true })
  }

  const { openSendSheet, releaseHeldDishes } = createSendSheet(client, { notifyAndPrint, failedSlips })
  const { setSaveAndSend, ...sending } = createAutoSend(client, { isBusy, isSaving, notifyAndPrint, openSendSheet })
  const openMessage = createMessageSheet(client, notifyAndPrint)

  /** A button beside "Save" that saves a round and sends it. Drawing it cancels an earlier tap. */
  function offerSend(): Markup | false {
    setSaveAndSend(false)
    const canSend = productionActive(client.state, client.page.activeStore) && client.can('kitchen.send')
    return canSend && primary(t('plugin.production.saveSend'), 'production-save-send')
  }

  function saveAndSend(button: HTMLElement): void {
    const form = button.closest('form')
    // After a refusal, a tap on "Save" only saves. Tapping a table's name instead submits without a button, and still
    // sends.
    form?.addEventListener('submit', ({ submitter }) => setSaveAndSend(submitter === null))
    setSaveAndSend(true)
    form?.requestSubmit()
  }

  /** A badge for the button that leads to slips that weren't printed. */
  const unprintedMark = (ticketId: string): Markup | false =>
    failedSlips(ticketId).length > 0 &&
    html`<i class="badge-failed" role="img" aria-label="${t('plugin.production.print.badge')}"></i>`

  /** Closes the sheet first, since it takes long to notice that a printer is off. */
  const closeThenRun = (run: (ticketId: string) => Promise<void>) => (button: HTMLElement) => {
    const { id = '' } = button.dataset
    client.closeModal()
    return run(id)
  }

  const actions: ActionTable = {
    'production-release': ({ dataset }) => releaseHeldDishes(dataset.id ?? ''),
    'production-message': ({ dataset }) => openMessage(dataset.id ?? ''),
    'production-save-send': saveAndSend,
    'production-retry': closeThenRun(printing.retryFailedSlips),
    'production-reprint': closeThenRun(printing.reprintFailedSlips),
  }
  return {
    plugin: 'production',
    actions,
    send: openSendSheet,
    release: releaseHeldDishes,
    sent: notifyAndPrint,
    ...sending,
    printSlips,
    clearPrintFailure: printing.clearPrintFailure,
    failedSlips,
    slipsToPrint,
    slipsToCheck: () => unprintedList(slipsToPrint(), client.can('print.reprint')),
    offerSend,
    unprintedMark,
  } satisfies Screen & Record<string, unknown>
}
