import type { Client } from './client.ts'
import type { Core } from './core.ts'
import type { LazyScreen, Screen } from './screen.ts'
import type { Till } from './till.ts'

async function settings(client: Client): Promise<Screen> {
  const [settings, invites, security, staff, roles] = await Promise.all([
    import('../settings/settings.ts'),
    import('../access/account-invites.ts'),
    import('../access/account-security.ts'),
    import('../access/staff-access.ts'),
    import('../access/roles-editor.ts'),
  ])
  const { inviteRow, ...invitations } = invites.createAccountInvites(client)
  const { securityRow, ...account } = security.createAccountSecurity(client)
  const access = staff.createStaffAccess(client)
  const editor = roles.createRolesUI(client)
  const { pages } = settings.createSettings(client, {
    accountRows: [inviteRow, securityRow],
    members: access.members,
    roleList: editor.list,
  })
  const actions = { ...invitations.actions, ...account.actions, ...access.actions, ...editor.actions }
  return { pages, actions, change: editor.change }
}

/**
 * The pages of the office. Each brings its code when it is first opened, so that a till starts without them:
 * `{ pages: ['catalog'], load: async () => (await import('../catalogue/catalogue.ts')).createCatalogue(core.client) }`
 */
export function officeScreens({ client }: Core, _till: Till): readonly LazyScreen[] {
  return [
    {
      pages: ['settings'],
      actions: ['account-security'],
      load: () => settings(client),
    },
  ]
}
