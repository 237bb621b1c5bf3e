import type { Client } from '../app/client.ts'
import type { Screen } from '../app/screen.ts'
import { t } from '../i18n.ts'
import { fieldGroup } from '../ui/fields.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { ghost, listGroup, listRow } from '../ui/kit.ts'

/** The owner's settings: a list of what can be set, a group a subject. */

export interface SettingsDeps {
  /** Rows of other screens about accounts; each decides whether it shows. */
  accountRows: readonly (() => Content)[]
  /** Members whose access can be set, a row each. */
  members(): readonly Markup[]
  roleList(): Markup
  /** Ways to set up a store at once. */
  setupRows(): readonly Markup[]
  /** Where stores take their goods from, and how long suppliers take. */
  replenishSettings(): Content
}

export function createSettings(client: Pick<Client, 'envelope'>, deps: SettingsDeps) {
  const signOutRow = (): Markup =>
    listRow({
      leading: uiIcon('logout'),
      title: t(client.envelope?.demo ? 'settings.sync.quitDemo' : 'settings.sync.logout'),
      action: 'logout',
      className: 'danger',
      chevron: false,
    })

  function renderSettings(): Markup {
    const account = [...deps.accountRows.map((row) => row()), signOutRow()]
    const members = deps.members()
    const newRole = ghost(t('roles.new'), 'new-role', { icon: 'plus' })
    return html`<main class="main"><div class="settings-list">
      ${fieldGroup(t('office.group.account'), listGroup(account))}
      ${members.length > 0 && fieldGroup(t('office.page.staff'), listGroup(members))}
      ${fieldGroup(t('cus.group.shop'), listGroup(deps.setupRows()))}
      ${deps.replenishSettings()}
      ${fieldGroup(t('tab.roles'), [deps.roleList(), newRole])}
    </div></main>`
  }

  return { pages: { settings: renderSettings } } satisfies Screen
}
