import { findById, isActive } from '../../shared/core/validate.ts'
import { type ChargesPreset, isFoodTax, storeServiceRate } from '../../shared/receipts/charges.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { fieldGroup } from '../ui/fields.ts'
import type { Markup } from '../ui/html.ts'
import { listGroup, listRow } from '../ui/kit.ts'

/** Presets for a shop's charges: those of most cafés in the country, or none. */

const SERVICE_RATES = [5, 10]
const RETAIL = 'retail'

export function createChargesPreset(client: Pick<Client, 'state' | 'page' | 'command' | 'render' | 'toast'>) {
  function chargesPresetPanel(): Markup {
    const { state, page } = client
    const store = findById(state.stores, page.activeStore) ?? state.stores[0]
    const rate = store ? storeServiceRate(store) : 0
    const current = rate ? t('charges.currentRate', { rate }) : t('charges.noService')
    const presetRow = (title: string, id: string | number) => listRow({ title, action: 'charges-preset', id })
    return fieldGroup(
      t('charges.presetTitle'),
      [
        listGroup([
          SERVICE_RATES.map((service) => presetRow(t('charges.cafePreset', { rate: service }), service)),
          presetRow(t('charges.retailPreset'), RETAIL),
        ]),
      ],
      { help: `${store?.name || t('common.store')} · ${current}. ${t('charges.presetHelp')}`, className: 'panel' },
    )
  }

  /** Limits a new PB1 to this store, since others may sell no food. A PB1 that is limited applies here from now on. */
  async function applyTaxIn(storeId: string, isNew: boolean): Promise<void> {
    const { stores, taxes } = client.state
    const foodTaxes = taxes.filter((row) => isFoodTax(row) && isActive(row))
    const [tax] = foodTaxes
    // The store may have a tax of its own, from the regional proposal.
    const isTaxed = foodTaxes.some(({ storeIds = [] }) => !storeIds.length || storeIds.includes(storeId))
    if (!tax || stores.length < 2 || (isTaxed && !isNew)) return
    const storeIds = [...(tax.storeIds ?? []), storeId]
    await client.command('entity.upsert', { id: tax.id, storeIds }, { entity: 'taxes' })
  }

  async function applyPreset({ dataset }: HTMLElement): Promise<void> {
    const storeId = client.page.activeStore
    const rate = Number(dataset.id)
    const preset: ChargesPreset = dataset.id === RETAIL ? { mode: RETAIL } : { mode: 'cafe', serviceChargeRate: rate }
    const isNewTax = !client.state.taxes.some(isFoodTax)
    await client.command('settings.chargesPreset', { storeId, ...preset })
    if (preset.mode === 'cafe') {
      await applyTaxIn(storeId, isNewTax)
      // Only guests who sit down pay for service: the first order type that is stored brings the other usual ones. Other
      // stores may sell no food.
      if (client.state.stores.length < 2 && !client.state.orderTypes?.length) {
        await client.command('entity.upsert', { id: 'dine_in', active: true }, { entity: 'orderTypes' })
      }
    }
    client.render()
    client.toast(dataset.id === RETAIL ? t('charges.retailApplied') : t('charges.cafeApplied', { rate }))
  }

  return { chargesPresetPanel, actions: { 'charges-preset': applyPreset } } satisfies Screen & Record<string, unknown>
}
