import { productionActive } from '../../../shared/plugins/production/settings.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { ActionTable, Client, OpensSheets } from '../../client/client.ts'
import type { Screen } from '../../client/screen.ts'
import type { SyncingClient } from '../../client/sync-briefly.ts'
import type { Bridge } from '../../device/hardware/bridge.ts'
import type { PrintQueue } from '../../documents/dispatch.ts'
import { type TextKey, t } from '../../i18n.ts'
import { html, joinFacts, type Markup } from '../../ui/html.ts'
import { primary } from '../../ui/kit.ts'
import { createAutoSend } from './auto-send.ts'
import { createMessageSheet } from './message-sheet.ts'
import { createNetworkPrinter } from './network-printer.ts'
import { createSendSheet } from './send-sheet.ts'
import { stationNames } from './send-words.ts'
import { createSlipPrinting } from './slip-printing.ts'
import { slipList } from './unprinted.ts'

/** The till's side of the preparation stations: what is ordered reaches the right cook, on paper where there is a printer. */

export interface ProductionDeps {
  bridge: Pick<Bridge, 'offers' | 'bridgeCall'>
  /** Hears what the app printed. */
  app: EventTarget
  queue: PrintQueue
  hasPrinter(): boolean
  isBusy(): boolean
  isSaving(): boolean
}

type ProductionClient = SyncingClient &
  Pick<Client, 'state' | 'command' | 'showError' | 'errorText' | 'now' | OpensSheets>

export function createProductionUI(client: ProductionClient, deps: ProductionDeps) {
  const { isBusy, isSaving } = deps
  const network = createNetworkPrinter(deps.bridge, deps.app)
  const printing = createSlipPrinting(client, { ...deps, network })
  const { printSlips, failedSlips, slipsHere } = printing

  /** Says which stations got what a command wrote, and prints it there. */
  function sent({ id }: Pick<ClientCommand, 'id'>, text: TextKey): void {
    // Closed slips are only on record: their station knows all of it.
    const slips = client.state.kitchenOrders.filter((slip) => slip.sendId === id && !slip.closedAt)
    if (!slips.length) {
      client.render()
      return
    }
    // Dishes sent offline reach no cook's screen: the waiter hears so, and doesn't believe that somebody cooks.
    const unheard = slips.filter((slip) => slip.unheard && !printing.comesOut(slip))
    const heard = slips.filter((slip) => !unheard.includes(slip))
    const unprinted = slips.filter(printing.staysUnprinted)
    const words = [
      (heard.length > 0 || !unheard.length) && t(text, { stations: stationNames(heard) }),
      unheard.length > 0 && t('plugin.production.send.unheard', { stations: stationNames(unheard) }),
      unprinted.length > 0 && t('plugin.production.send.unprinted', { stations: stationNames(unprinted) }),
    ]
    client.render()
    client.toast(joinFacts(words), { error: unheard.length + unprinted.length > 0 })
    void printSlips(slips)
  }

  const { send, release } = createSendSheet(client, { sent, failedSlips })
  const { setSaveAndSend, ...sending } = createAutoSend(client, { isBusy, isSaving, sent, send })
  const openMessage = createMessageSheet(client, sent)

  /** Stands beside "Save": a round is saved and on its way with one tap. */
  function offerSend(): Markup | false {
    setSaveAndSend(false)
    const here = productionActive(client.state, client.page.activeStore)
    return here && primary(t('plugin.production.saveSend'), 'production-save-send')
  }

  function saveAndSend(button: HTMLElement): void {
    const form = button.closest('form')
    // After a refusal, "Save" alone means just that; a table's name that is tapped then is the answer to this button.
    form?.addEventListener('submit', ({ submitter }) => setSaveAndSend(submitter === null))
    setSaveAndSend(true)
    form?.requestSubmit()
  }

  /** Marks the button that leads to slips which weren't printed. */
  const unprintedMark = (ticketId: string): Markup | false =>
    failedSlips(ticketId).length > 0 &&
    html`<i class="badge-failed" role="img" aria-label="${t('plugin.production.print.badge')}"></i>`

  /** The sheet goes at once: a printer that is off takes its time to say so. */
  const closing = (run: (ticketId: string) => Promise<void>) => (button: HTMLElement) => {
    const { id = '' } = button.dataset
    client.closeModal()
    return run(id)
  }

  const actions: ActionTable = {
    'production-release': ({ dataset }) => release(dataset.id ?? ''),
    'production-message': ({ dataset }) => openMessage(dataset.id ?? ''),
    'production-save-send': saveAndSend,
    'production-retry': closing(printing.retry),
    'production-reprint': closing(printing.reprint),
  }
  return {
    plugin: 'production',
    actions,
    send,
    release,
    sent,
    ...sending,
    printSlips,
    handPrinted: printing.handPrinted,
    failedSlips,
    slipsHere,
    slipsToCheck: () => slipList(slipsHere()),
    offerSend,
    unprintedMark,
  } satisfies Screen & Record<string, unknown>
}
