import { chargingMethods } from '../../shared/accounts/folios.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import type { Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'

/** An account is of no use before the till has a way to pay that charges it. */

/** Stands over the accounts until the till can charge them. */
export function chargingNotice({ state, can }: Pick<Client, 'state' | 'can'>): Markup | false {
  if (chargingMethods(state).length) return false
  const actions = can('catalog.write') && ghost(t('accounts.chargeAllow'), 'allow-charges')
  return notice(t(actions ? 'accounts.noCharges' : 'accounts.noChargesAsk'), 'warn', { ...(actions && { actions }) })
}

export function createCharging(client: Pick<Client, 'state' | 'command' | 'uid' | 'render' | 'toast'>) {
  async function allow(): Promise<void> {
    // The one that was switched off comes back, with its name.
    const known = client.state.paymentMethods.find(({ type }) => type === 'account')
    const method = known ?? { id: client.uid(), name: t('accounts.chargeMethod'), type: 'account' }
    await client.command('entity.upsert', { ...method, active: true }, { entity: 'paymentMethods' })
    client.render()
    client.toast(t('accounts.chargesAllowed', { name: method.name }))
  }

  return { actions: { 'allow-charges': allow } } satisfies Screen
}
