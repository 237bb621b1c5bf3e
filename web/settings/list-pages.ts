import { isActive } from '../../shared/core/validate.ts'
import { stateReasons } from '../../shared/state/reasons.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import type { Content, Markup } from '../ui/html.ts'
import { primary } from '../ui/kit.ts'
import type { SettingsPage } from './settings-page.ts'

/** Settings pages around lists that other screens draw and edit. */

interface ListDeps {
  entityTable(entity: string): Markup
  /** Shown above the list of payment methods. */
  paymentHead(): Content
  /** Settings for proofs of payment, shown below that list. */
  proofGroups(): Content
  reasonsPanel(): Markup
  /** Settings for supplying stores and for the delivery times of suppliers. */
  replenishSettings(): Content
}

export function createListPages(client: Pick<Client, 'state'>, deps: ListDeps) {
  const stores: SettingsPage = {
    icon: 'stores',
    title: () => t('settings.tab.stores'),
    summary: () => t('office.sub.stores', { count: client.state.stores.length }),
    action: () => primary(t('settings.store'), 'new-entity', 'stores', { icon: 'plus' }),
    body: () => [deps.entityTable('stores'), deps.replenishSettings()],
  }

  const paymentMethods: SettingsPage = {
    icon: 'card',
    title: () => t('schema.payments'),
    summary: () => t('office.sub.methods', { count: client.state.paymentMethods.filter(isActive).length }),
    action: () => primary(t('common.add'), 'new-entity', 'paymentMethods', { icon: 'plus' }),
    body: () => [deps.paymentHead(), deps.entityTable('paymentMethods'), deps.proofGroups()],
  }

  const reasons: SettingsPage = {
    icon: 'reasons',
    title: () => t('reasons.title'),
    summary: () => t('office.sub.reasons', { count: stateReasons(client.state).filter(isActive).length }),
    body: deps.reasonsPanel,
  }

  return { stores, paymentMethods, reasons }
}
