import { countedItems } from '../../../shared/plugins/trade/figures.ts'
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

/** Two things that a shop does once: it counts what lies there, and says what that cost. */

type OpeningClient = SyncingClient & Pick<Client, 'state' | 'role' | 'command' | 'now' | 'navigate' | OpensSheets>

export function createOpeningSheets(client: OpeningClient, { document }: { document: Document }) {
  const { page } = client

  /** What was typed for each item, by its place in the sheet. */
  const typed = (form: HTMLFormElement, count: number) =>
    Array.from({ length: count }, (_, at) => {
      const text = formText(form, `item${at}`)
      return text === '' ? Number.NaN : Number(text)
    })

  const raise = (flag: 'inventoryReady' | 'costsReady', storeId: string) =>
    client.command('plugins.configure', { id: 'trade', storeId, config: { [flag]: true } })

  /** Confirmed without goods, the count would stand for those that come later: nobody is asked for it again. */
  function lacksGoods(title: string, items: readonly unknown[]): boolean {
    if (items.length) return false
    const action = primary(t('inventory.emptyAction'), 'trade-goods', '', { icon: 'catalog' })
    const body = empty(t('inventory.empty'), t('inventory.emptyHint'), { icon: 'catalog', action })
    client.showModal(title, body, null, { name: 'trade-no-goods', footer: false })
    return true
  }

  function countStock(): void {
    if (!runsShop(client.role()) || lacksGoods(t('plugin.trade.count'), countedItems(client.state))) return
    openOpeningCount(client, {
      document,
      async done(storeId) {
        await raise('inventoryReady', storeId)
        await client.command('settings.update', { allowNegativeStock: false })
      },
    })
  }

  function enterCosts(): void {
    if (!runsShop(client.role())) return
    const storeId = page.activeStore
    const items = countedItems(client.state)
    if (lacksGoods(t('plugin.trade.costs'), items)) return
    const rows = items.map(({ name, unit, cost }, at) =>
      field(`item${at}`, unit ? `${name} · ${unit}` : name, cost || '', 'number', {
        required: true,
        min: 1,
        step: 1,
        money: true,
      }),
    )
    const submit = async (form: HTMLFormElement) => {
      const costs = typed(form, items.length)
      if (costs.some((cost) => !Number.isInteger(cost) || cost < 1)) throw new Error(t('plugin.trade.costNeeded'))
      // The cost alone: stock that another till sold meanwhile must not come back with it.
      for (const [at, { id, cost: known }] of items.entries()) {
        const cost = costs[at]
        if (cost !== known) await client.command('entity.upsert', { id, cost }, { entity: 'items' })
      }
      await raise('costsReady', storeId)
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
    client.closeModal()
    client.navigate('catalog')
  }

  const actions: ActionTable = { 'trade-count': countStock, 'trade-costs': enterCosts, 'trade-goods': openCatalog }
  return { actions } satisfies Screen
}
