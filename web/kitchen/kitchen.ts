/*
 * Connects the buttons of the kitchen page to commands and draws the page from the client's state.
 * An action reads its ids from the `dataset` of the pressed element, awaits the command and then
 * asks for a redraw, for which `pages.kitchen` builds a fresh view. The chosen station and the
 * history switch live only in the closure of `createKitchen`, and sending and printing are left to
 * `createKitchenSend`.
 */
import { findById, linesWithout } from '../../shared/core/validate.ts'
import type { KitchenOrder, SlipStatus } from '../../shared/tickets/rows.ts'
import { ticketOfSlip } from '../../shared/tickets/slip-now.ts'
import { findStruckOut } from '../../shared/tickets/struck-out.ts'
import type { ActionTable, Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { tickChips } from '../ui/fields.ts'
import { checkedValues } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { renderKitchen } from './kitchen-page.ts'
import { createKitchenSend, type KitchenClient, type KitchenDeps } from './send-kitchen.ts'
import { createColumnCount } from './slip-columns.ts'
import { bindKitchenOrderTypes, dishNames } from './slip-words.ts'

/** The kitchen page, and sending and printing of slips. */

interface KitchenPageDeps extends KitchenDeps {
  viewport: Pick<Window, 'innerWidth' | 'addEventListener'> | undefined
  /** The other tills of the room send their slips without the server. */
  inRoom(): boolean
}

export function createKitchen(client: KitchenClient & Pick<Client, 'page' | 'now'>, deps: KitchenPageDeps) {
  const { page } = client
  // Keeps the chosen id even while `renderKitchen` falls back to `all` because that station has no
  // tab. Its filter applies again as soon as the tab is back.
  let station = 'all'
  let history = false
  const columns = createColumnCount(deps.viewport, () => {
    if (page.view === 'kitchen') client.render()
  })
  const kitchenSend = createKitchenSend(client, deps)
  // Reads `client.state` at each call, so later changes of the order types count too. A slip whose
  // order or type isn't found gives null.
  bindKitchenOrderTypes((slip: KitchenOrder) => {
    const { state } = client
    return findById(state.orderTypes, ticketOfSlip(state, slip)?.orderTypeId) ?? null
  })

  /** Also closes the slips that only cancel dishes on this one. */
  async function setStatus({ id = '', seen: cancelIds }: DOMStringMap, status: SlipStatus): Promise<void> {
    await client.command('kitchen.status', { id, status })
    // These slips had no card while their dishes were struck out on this one. Left open, they
    // could come up on their own once it is finished. With `seen` as `s2 s3`, both are closed in
    // turn, after the slip itself.
    for (const cancelId of cancelIds?.split(' ') ?? []) {
      await client.command('kitchen.status', { id: cancelId, status: 'cancelled' })
    }
    client.render()
  }

  function showCancelForm({ dataset }: HTMLElement): void {
    const { kitchenOrders } = client.state
    const { id = '' } = dataset
    const struckOut = findStruckOut(kitchenOrders.filter((slip) => slip.storeId === page.activeStore))
    const slip = findById(kitchenOrders, id)
    // Offers only what is still to be made: of 3 coffees with 2 struck out, 1 is left.
    const dishes = linesWithout(slip?.lines ?? [], struckOut.quantityOf)
    const confirm = async (form: HTMLFormElement) => {
      // Nothing ticked means the whole slip, which is also the case if the form showed no choice.
      // `setStatus` then closes the cancelling slips too.
      const keys = checkedValues(form, 'dish')
      if (keys.length) await client.command('kitchen.cancel', { id, keys })
      else await setStatus(dataset, 'cancelled')
      client.closeModal()
      client.render()
    }
    const label = t('action.kitchenCancelOnly')
    const options = dishes.map((line) => ({ id: line.key, name: dishNames([line]) }))
    const isChoice = dishes.length > 1 && !client.state.thirdParty
    const dishChoice = isChoice && html`<p>${label}</p>${tickChips({ label, name: 'dish', options, ticked: [] })}`
    client.showModal(
      t('action.kitchenCancelTitle'),
      html`<p>${t('action.kitchenCancelBody')}</p>${dishChoice}`,
      confirm,
      {
        kind: 'dialog',
        submit: t('action.kitchenCancelSubmit'),
        cancel: t('action.kitchenCancelKeep'),
        danger: true,
        name: 'kitchen-cancel',
      },
    )
  }

  const actions: ActionTable = {
    'kitchen-filter': ({ dataset }) => {
      station = dataset.id || 'all'
      client.render()
    },
    'kitchen-history': () => {
      history = !history
      client.render()
    },
    'kitchen-clear': async ({ dataset: { id: stationId = 'all' } }) => {
      // Without a `stationId`, the command covers the whole store, so `all` must not be passed on
      // as an id.
      await client.command('kitchen.clear', { storeId: page.activeStore, ...(stationId !== 'all' && { stationId }) })
      client.render()
    },
    'kitchen-status': ({ dataset }) => setStatus(dataset, dataset.status as SlipStatus),
    'kitchen-cancel': showCancelForm,
    'kitchen-print': ({ dataset }) => kitchenSend.printKitchen(dataset.id ?? ''),
    'kitchen-send': ({ dataset }) => kitchenSend.sendKitchen(dataset.id ?? ''),
    'kitchen-print-ticket': ({ dataset }) => kitchenSend.printTicketSlip(dataset.id ?? ''),
  }
  const pages = {
    // `aloneSince` is set only if the network is down and no room connects the tills, since
    // otherwise slips still arrive.
    kitchen: () =>
      renderKitchen(client.state, {
        storeId: page.activeStore,
        station,
        history,
        now: client.now(),
        columns: columns(),
        deviceId: client.envelope?.deviceId,
        canClear: !client.state.thirdParty,
        aloneSince: client.networkDown() && !deps.inRoom() && client.envelope?.lastSync,
      }),
  }
  return { ...kitchenSend, actions, pages } satisfies Screen & Record<string, unknown>
}
