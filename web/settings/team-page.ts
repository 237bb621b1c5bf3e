import { isActive } from '../../shared/core/validate.ts'
import type { Staff } from '../../shared/schemas/people.ts'
import { staffStoreRoles } from '../../shared/schemas/role-rights.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { roleName } from '../shell/role-name.ts'
import { fieldGroup } from '../ui/fields.ts'
import type { Content, Markup } from '../ui/html.ts'
import { ghost, listGroup, listRow, primary } from '../ui/kit.ts'
import { empty, tag } from '../ui/states.ts'
import type { SettingsPage } from './settings-page.ts'

/** The page of staff members and their roles. */

interface TeamDeps {
  /** Lists the member's role in each store, or says that it is the same in all. */
  rolesSummary(member: Staff): string
  roleList(): Markup
  /** Makes another device a till. Empty for staff who may not. */
  enrollRow(): Content
}

export function createTeamPage(client: Pick<Client, 'state' | 'envelope'>, deps: TeamDeps): SettingsPage {
  /**
   * The member's role or, if there are several stores, the summary of their roles. It begins with the main role if some
   * stores give them another one.
   */
  function rolesText(member: Staff): string {
    const main = roleName(client.state, member.role)
    if (client.state.stores.length < 2) return main
    const summary = deps.rolesSummary(member)
    return staffStoreRoles(member).length ? `${main} · ${summary}` : summary
  }

  function memberRow(member: Staff): Markup {
    const { id, name, pinHash } = member
    // The demo has one PIN for all.
    const pinWarning = !pinHash && !client.envelope?.demo && tag(t('settings.team.noPin'), 'orange')
    return listRow({
      avatar: name,
      title: name,
      subtitle: rolesText(member),
      trailing: isActive(member) ? pinWarning : tag(t('roles.inactive')),
      action: 'edit-entity',
      id,
      attrs: { 'data-entity': 'staff' },
      ...(!isActive(member) && { className: 'is-muted' }),
    })
  }

  const addButton = () => primary(t('tasks.newMember'), 'new-entity', 'staff', { icon: 'person-add' })

  function memberList(): Markup {
    const staff = [...client.state.staff].sort((a, b) => Number(isActive(b)) - Number(isActive(a)))
    if (!staff.length) return empty(t('settings.team.nobody'), t('settings.team.nobodyHelp'), { icon: 'team' })
    return listGroup(staff.map(memberRow))
  }

  /** Offers to set up a shared device, once somebody has a PIN to use on it. */
  function sharedDeviceGroup(): Content {
    const row = client.state.staff.some((member) => isActive(member) && member.pinHash) && deps.enrollRow()
    return row && fieldGroup('', listGroup(row), { help: t('settings.team.devices') })
  }

  return {
    icon: 'staff',
    title: () => t('office.page.staff'),
    summary: () => t('office.sub.staff', { count: client.state.staff.filter(isActive).length }),
    action: addButton,
    body: () => [
      fieldGroup('', memberList(), { help: t('settings.team.help') }),
      sharedDeviceGroup(),
      fieldGroup(t('tab.roles'), [deps.roleList(), ghost(t('roles.new'), 'new-role', { icon: 'plus' })]),
    ],
  }
}
