import { chargingMethods } from '../../shared/accounts/folios.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import type { Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'

/** Accounts can only be charged if the shop has a payment method for it. */

/** Shown above the accounts until there is such a method. */
export function chargingNotice({ state, can }: Pick<Client, 'state' | 'can'>): Markup | false {
  if (chargingMethods(state).length) return false
  const actions = can('catalog.write') && ghost(t('accounts.chargeAllow'), 'allow-charges')
  return notice(t(actions ? 'accounts.noCharges' : 'accounts.noChargesAsk'), 'warn', { ...(actions && { actions }) })
}

export function createCharging(client: Pick<Client, 'state' | 'command' | 'uid' | 'render' | 'toast'>) {
  async function allowCharges(): Promise<void> {
    // Reactivates a method that was switched off, and keeps its name.
    const existing = client.state.paymentMethods.find(({ type }) => type === 'account')
    const method = existing ?? { id: client.uid(), name: t('accounts.chargeMethod'), type: 'account' }
    await client.command('entity.upsert', { ...method, active: true }, { entity: 'paymentMethods' })
    client.render()
    client.toast(t('accounts.chargesAllowed', { name: method.name }))
  }

  return { actions: { 'allow-charges': allowCharges } } satisfies Screen
}
