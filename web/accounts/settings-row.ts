/*
 * Builds the settings row that shows the active shop's limit policy and payment days and leads to
 * `folio-settings`, or nothing if the user isn't the owner or no shop is found.
 */
import { findById } from '../../shared/core/validate.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import type { Content } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listRow } from '../ui/kit.ts'

/** The shop's default terms for accounts, in the owner's settings. */
export function accountSettingsRow({ state, page, role }: Pick<Client, 'state' | 'page' | 'role'>): Content {
  const store = findById(state.stores, page.activeStore)
  if (role() !== 'owner' || !store) return ''
  // A shop that has set neither value shows `warn` and 0 days.
  const policy = t(`accounts.policy.${store.accountLimitPolicy ?? 'warn'}`)
  return listRow({
    title: t('accounts.settings'),
    subtitle: `${policy} · ${t('accounts.days', { count: store.accountTermsDays ?? 0 })}`,
    leading: uiIcon('lock'),
    action: 'folio-settings',
  })
}
