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

/** Who works here, and what each kind of member may do. */

interface TeamDeps {
  /** What else there is to set for a member, in their row. */
  rolesSummary(member: Staff): string
  roleList(): Markup
  /** Makes one more device a till; nothing for whom it isn't. */
  enrollRow(): Content
}

export function createTeamPage(client: Pick<Client, 'state' | 'envelope'>, deps: TeamDeps): SettingsPage {
  /** A role of their own in one shop says nothing about the others. */
  function rolesOf(member: Staff): string {
    const main = roleName(client.state, member.role)
    if (client.state.stores.length < 2) return main
    const summary = deps.rolesSummary(member)
    return staffStoreRoles(member).length ? `${main} · ${summary}` : summary
  }

  function memberRow(member: Staff): Markup {
    const { id, name, pinHash } = member
    // The demo has one PIN for all.
    const missing = !pinHash && !client.envelope?.demo && tag(t('settings.team.noPin'), 'orange')
    return listRow({
      avatar: name,
      title: name,
      subtitle: rolesOf(member),
      trailing: isActive(member) ? missing : tag(t('roles.inactive')),
      action: 'edit-entity',
      id,
      attrs: { 'data-entity': 'staff' },
      ...(!isActive(member) && { className: 'is-muted' }),
    })
  }

  const add = () => primary(t('tasks.newMember'), 'new-entity', 'staff', { icon: 'person-add' })

  function members(): Markup {
    const staff = [...client.state.staff].sort((a, b) => Number(isActive(b)) - Number(isActive(a)))
    if (!staff.length) return empty(t('settings.team.nobody'), t('settings.team.nobodyHelp'), { icon: 'team' })
    return listGroup(staff.map(memberRow))
  }

  /** Where people get their PINs, the owner learns where to type them. */
  function sharedDevices(): Content {
    const row = client.state.staff.some((member) => isActive(member) && member.pinHash) && deps.enrollRow()
    return row && fieldGroup('', listGroup(row), { help: t('settings.team.devices') })
  }

  return {
    icon: 'staff',
    title: () => t('office.page.staff'),
    summary: () => t('office.sub.staff', { count: client.state.staff.filter(isActive).length }),
    action: add,
    body: () => [
      fieldGroup('', members(), { help: t('settings.team.help') }),
      sharedDevices(),
      fieldGroup(t('tab.roles'), [deps.roleList(), ghost(t('roles.new'), 'new-role', { icon: 'plus' })]),
    ],
  }
}
