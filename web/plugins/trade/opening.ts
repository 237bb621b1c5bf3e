import { roundQuantity } from '../../../shared/core/validate.ts'
import { countedItems } from '../../../shared/plugins/trade/figures.ts'
import { stockOf } from '../../../shared/stock/ledger.ts'
import type { ActionTable, Client } from '../../app/client.ts'
import type { Screen } from '../../app/screen.ts'
import { t } from '../../i18n.ts'
import { field } from '../../ui/fields.ts'
import { formText } from '../../ui/forms.ts'
import { html } from '../../ui/html.ts'
import { primary } from '../../ui/kit.ts'
import { empty, notice } from '../../ui/states.ts'
import { runsShop } from './ways.ts'

/** Two things that a shop does once: it counts what lies there, and says what that cost. */

type OpeningClient = Pick<
  Client,
  'state' | 'page' | 'role' | 'command' | 'showModal' | 'closeModal' | 'render' | 'navigate'
>

/** Tells an opening count from later ones in the ledger, whatever the language. */
const OPENING = 'Opening physical inventory'

export function createOpeningSheets(client: OpeningClient) {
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

  /** What was sent before a refusal is right already: the next try sends the rest. */
  function countStock(): void {
    if (!runsShop(client)) return
    const storeId = page.activeStore
    const items = countedItems(client.state)
    if (lacksGoods(t('plugin.trade.count'), items)) return
    const rows = items.map(({ name, unit }, at) =>
      field(`item${at}`, unit ? `${name} · ${unit}` : name, '', 'number', { required: true, min: 0, step: 0.001 }),
    )
    const submit = async (form: HTMLFormElement) => {
      const counted = typed(form, items.length)
      if (counted.some((quantity) => !Number.isFinite(quantity) || quantity < 0)) {
        throw new Error(t('plugin.trade.quantityInvalid'))
      }
      for (const [at, { id }] of items.entries()) {
        const item = client.state.items.find((row) => row.id === id)
        const quantity = item ? roundQuantity((counted[at] ?? 0) - stockOf(item, storeId)) : 0
        if (quantity) await client.command('stock.adjust', { itemId: id, storeId, quantity, reason: OPENING })
      }
      await raise('inventoryReady', storeId)
      await client.command('settings.update', { allowNegativeStock: false })
      client.closeModal()
      client.render()
    }
    client.showModal(t('plugin.trade.count'), html`${notice(t('plugin.trade.countHelp'))}${rows}`, submit, {
      name: 'trade-count',
      cta: true,
      submit: t('plugin.trade.countConfirm'),
    })
  }

  function enterCosts(): void {
    if (!runsShop(client)) return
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
