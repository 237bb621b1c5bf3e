/*
 * Opens the two sheets and decides what happens once they are confirmed. Both refuse to open
 * without the right role or without tracked goods, and both end by setting a flag for the store,
 * on which the home page and the overview rely to show quantities or the margin. The count itself
 * is left to openOpeningCount, which calls back when its adjustments are through; the costs are
 * read, checked and sent here.
 */
import { trackedItems } from '../../../shared/plugins/trade/figures.ts'
import { runsShop } from '../../../shared/schemas/role-rights.ts'
import type { ActionTable, Client, OpensSheets } from '../../client/client.ts'
import type { Screen } from '../../client/screen.ts'
import type { SyncingClient } from '../../client/sync-briefly.ts'
import { t } from '../../i18n.ts'
import { field } from '../../ui/fields.ts'
import { formText } from '../../ui/forms.ts'
import { html } from '../../ui/html.ts'
import { primary } from '../../ui/kit.ts'
import { empty, notice } from '../../ui/states.ts'
import { openOpeningCount } from './opening-count.ts'

/** Sheets that a shop fills in once: its opening stock and its purchase costs. */

type OpeningClient = SyncingClient & Pick<Client, 'state' | 'role' | 'command' | 'now' | 'navigate' | OpensSheets>

export function createOpeningSheets(client: OpeningClient, { document }: { document: Document }) {
  const { page } = client

  /** Typed costs in the order of the items; NaN for an empty field. */
  const readCosts = (form: HTMLFormElement, count: number) =>
    Array.from({ length: count }, (_, index) => {
      const text = formText(form, `item${index}`)
      // Number('') would be 0, so an empty field is turned into NaN explicitly.
      return text === '' ? Number.NaN : Number(text)
    })

  // The caller passes the store noted when its sheet was opened, so the flag goes there even if
  // the active store changes meanwhile.
  const setFlag = (flag: 'inventoryReady' | 'costsReady', storeId: string) =>
    client.command('plugins.configure', { id: 'trade', storeId, config: { [flag]: true } })

  /**
   * Without goods, opens a hint instead, and returns true. A confirmed sheet is never shown again, so it would miss
   * goods that come later.
   */
  function blockIfEmpty(title: string, items: readonly unknown[]): boolean {
    if (items.length) return false
    const action = primary(t('inventory.emptyAction'), 'trade-goods', '', { icon: 'catalog' })
    const body = empty(t('inventory.empty'), t('inventory.emptyHint'), { icon: 'catalog', action })
    client.showModal(title, body, null, { name: 'trade-no-goods', footer: false })
    return true
  }

  function openCount(): void {
    if (!runsShop(client.role()) || blockIfEmpty(t('plugin.trade.count'), trackedItems(client.state))) return
    openOpeningCount(client, {
      document,
      // Runs after all adjustments were sent. If one is refused, the count stops before this call
      // and the store stays marked as not counted.
      async finish(storeId) {
        await setFlag('inventoryReady', storeId)
        await client.command('settings.update', { allowNegativeStock: false })
      },
    })
  }

  function openCosts(): void {
    if (!runsShop(client.role())) return
    const storeId = page.activeStore
    const items = trackedItems(client.state)
    if (blockIfEmpty(t('plugin.trade.costs'), items)) return
    // Fields are named by position, so submit must read them against this same list. A cost of 0
    // shows as an empty field, which has to be filled in.
    const rows = items.map(({ name, unit, cost }, index) =>
      field(`item${index}`, unit ? `${name} · ${unit}` : name, cost || '', 'number', {
        required: true,
        min: 1,
        step: 1,
        money: true,
      }),
    )
    const submit = async (form: HTMLFormElement) => {
      const costs = readCosts(form, items.length)
      // Checks all the costs before the first command, so a bad one leaves nothing half sent. NaN
      // fails isInteger, and 0 fails the lower bound.
      if (costs.some((cost) => !Number.isInteger(cost) || cost < 1)) throw new Error(t('plugin.trade.costNeeded'))
      // Sends only the cost: the whole item would bring back stock that another till has sold meanwhile.
      for (const [index, { id, cost: previous }] of items.entries()) {
        const cost = costs[index]
        // An unchanged cost sends nothing; `previous` is the cost from when the sheet was opened.
        if (cost !== previous) await client.command('entity.upsert', { id, cost }, { entity: 'items' })
      }
      // Comes last, so a refused cost leaves the flag unset and the sheet open for another try.
      // The flag belongs to one store, whereas the cost is a field of the item.
      await setFlag('costsReady', storeId)
      client.closeModal()
      client.render()
    }
    client.showModal(t('plugin.trade.costs'), html`${notice(t('plugin.trade.costsHelp'))}${rows}`, submit, {
      name: 'trade-costs',
      cta: true,
      submit: t('plugin.trade.costsConfirm'),
    })
  }

  function openCatalog(): void {
    // The hint that offers this action is itself a modal, so it has to go before the page changes.
    client.closeModal()
    client.navigate('catalog')
  }

  const actions: ActionTable = { 'trade-count': openCount, 'trade-costs': openCosts, 'trade-goods': openCatalog }
  return { actions } satisfies Screen
}
