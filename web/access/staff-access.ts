/*
 * Decides who may change a member's roles per shop and their office password, and provides the
 * rows and sheets for it. `accessRows` offers a row if the matching check passes, and the row's
 * action finds the member again by id and repeats that check before it opens a sheet. Roles are
 * saved as a command on the staff record. Passwords go straight to the server, so their sheet asks
 * for the current status first and doesn't open without an answer. Nothing is kept here between
 * calls: members, shops and rights are read from `client` each time.
 */
import { findById } from '../../shared/core/validate.ts'
import type { Staff } from '../../shared/schemas/people.ts'
import {
  roleBase,
  roleList,
  runsShop,
  staffRole,
  staffStoreIds,
  staffStoreRoles,
} from '../../shared/schemas/role-rights.ts'
import type { Store } from '../../shared/schemas/stores.ts'
import { accountSession } from '../client/account-session.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import type { Screen } from '../client/screen.ts'
import { watchPresses } from '../client/watch-presses.ts'
import { failure } from '../device/failure.ts'
import type { ServerError } from '../device/transport.ts'
import { formatDate, t } from '../i18n.ts'
import { roleLabel, roleName } from '../shell/role-name.ts'
import { opensFromForm } from '../shell/unsaved-guard.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { formText, formValues } from '../ui/forms.ts'
import type { Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listGroup, listRow, statusLine } from '../ui/kit.ts'
import { currentPasswordField, newPasswordFields, readNewPassword } from './password-fields.ts'

/** A member's access besides their main role: other roles in some shops, and a password for the office. */

type AccessClient = Pick<Client, 'envelope' | 'state' | 'page' | 'actor' | 'role' | 'command' | 'request' | OpensSheets>

/**
 * The server's answer about a member's password. The date is shown only if `set` is true.
 */
interface PasswordState {
  set: boolean
  updatedAt: string | null
}

export function createStaffAccess(client: AccessClient) {
  const mainRoleBase = (member: Staff) => roleBase(client.state, member.role)
  const findMember = (id: string | undefined) => findById(client.state.staff, id)

  /**
   * True for owners, and for the owner key except on a till. False if the member is an owner, whose role is the same in
   * all shops.
   */
  function canAssignRoles(member: Staff): boolean {
    // A member who isn't in the stored staff list, such as one not saved yet, can't be given
    // roles.
    if (!findMember(member.id) || mainRoleBase(member) === 'owner') return false
    const { state, envelope, page } = client
    const actor = findById(state.staff, client.actor())
    // No staff row for the actor means that the device works with a key instead of a member. A
    // till's principal has the kind `device` and is refused.
    if (!actor) return envelope?.principal?.kind !== 'device'
    return roleBase(state, staffRole(state, actor, page.activeStore)) === 'owner'
  }

  /**
   * As whom the user may set the member's password: `self` for their own, for which they must enter the current one, or
   * `owner` for anybody's. Null if they may not.
   */
  function passwordViewer(member: Staff): 'owner' | 'self' | null {
    const { envelope, state } = client
    const base = mainRoleBase(member)
    // A password is offered only for roles whose base runs a shop: a manager can have one, a
    // cashier can't.
    if (!envelope || envelope.demo || !findMember(member.id) || !runsShop(base)) return null
    // On a device with the owner key, the role of whoever is using it decides. The result is never
    // `self` here, so an owner isn't asked for a current password, and a manager gets null even
    // for their own.
    if (envelope.principal?.kind === 'owner') return client.role() === 'owner' ? 'owner' : null
    if (!accountSession(envelope)) return null
    const viewer = findMember(envelope.principal?.staffId)
    // Comes before the owner check, so that owners who signed in with their account must also
    // enter their current password to change it.
    if (viewer?.id === member.id) return 'self'
    return roleBase(state, viewer?.role) === 'owner' ? 'owner' : null
  }

  /** The member's assigned shops. Without any, all open ones, and closed ones where they have a role of their own. */
  function memberShops(member: Staff): Store[] {
    const assignedIds = staffStoreIds(member)
    const roleStoreIds = staffStoreRoles(member).map(([storeId]) => storeId)
    // With `beach` assigned, the result is `beach` alone, even if it is closed. With nothing
    // assigned, a closed shop is listed only if the member has a role for it, so that this role
    // can still be seen and changed.
    return client.state.stores.filter(({ id, active }) =>
      assignedIds.length ? assignedIds.includes(id) : active !== false || roleStoreIds.includes(id),
    )
  }

  // Lists the differing roles, such as "Beach: Cashier", and otherwise says that the main role
  // applies everywhere. Roles for shops outside `memberShops` are left out.
  function rolesSummary(member: Staff): string {
    const shops = memberShops(member)
    const storeRoles = staffStoreRoles(member).flatMap(([storeId, role]) => {
      const shop = findById(shops, storeId)
      return shop ? `${shop.name || shop.id}: ${roleName(client.state, role)}` : []
    })
    return storeRoles.join(' · ') || t('staff.storeRoles.same', { role: roleName(client.state, member.role) })
  }

  /** Rows at the end of a member's sheet, for users who may change roles or the password. */
  function accessRows(member: Staff): Markup[] {
    const row = (icon: 'store' | 'lock', title: string, subtitle: string, action: string): Markup =>
      fieldGroup(title, listGroup(listRow({ leading: uiIcon(icon), title, subtitle, action, id: member.id })))
    // With a single shop there is nothing to differ from, so the row is hidden.
    const showsRoles = client.state.stores.length > 1 && canAssignRoles(member)
    const showsPassword = passwordViewer(member) !== null
    return [
      ...(showsRoles ? [row('store', t('staff.storeRoles.title'), rolesSummary(member), 'store-roles')] : []),
      ...(showsPassword
        ? [row('lock', t('staff.password.title'), t('staff.password.unknown'), 'account-password')]
        : []),
    ]
  }

  function editStoreRoles(member: Staff | undefined): void {
    if (!member || !canAssignRoles(member)) return
    const storeRolesById = new Map(staffStoreRoles(member))
    const mainRoleOption = {
      id: '',
      name: t('staff.storeRoles.default', { role: roleName(client.state, member.role) }),
    }
    // Owner roles can't be given for single shops, because an owner's role is the same in all of
    // them.
    const roleOptions = roleList(client.state)
      .filter((role) => role.active !== false && role.base !== 'owner')
      .map((role) => ({ id: role.id, name: roleLabel(role) }))
    const shops = memberShops(member)
    // Fields are named by position, and the submit handler reads them through the same `shops`
    // array. Positions therefore still match if the shops in the state change while the sheet is
    // open.
    const fields = shops.map(({ id, name }, index) =>
      field(`storeRole${index}`, name || id, storeRolesById.get(id) ?? '', 'select', {
        options: [mainRoleOption, ...roleOptions],
        full: true,
      }),
    )
    const submit = async (form: HTMLFormElement) => {
      const values = formValues(form)
      // Keeps the shops with a chosen role. With '' for the first and `cashier` for the second
      // shop, `beach`, the result is `{ beach: 'cashier' }`. If all are empty, null is sent in
      // place of an empty record.
      const chosen = shops.flatMap(({ id }, index) =>
        values[`storeRole${index}`] ? [[id, values[`storeRole${index}`]]] : [],
      )
      const storeRoles = chosen.length ? Object.fromEntries(chosen) : null
      await client.command('entity.upsert', { id: member.id, storeRoles }, { entity: 'staff' })
      finishSheet(client, t('staff.storeRoles.saved', { name: member.name }))
    }
    const body = fieldGroup('', fields, { help: t('staff.storeRoles.help') })
    client.showModal(`${t('staff.storeRoles.title')} · ${member.name}`, body, submit, { name: 'store-roles' })
  }

  /** Throws if offline, since only the server has passwords. */
  async function callPasswordApi<T>(method: string, path: string, body?: object): Promise<T> {
    try {
      return (await client.request(method, `/api/accounts/password${path}`, body)) as T
    } catch (error) {
      // An error without a `status` didn't come from a server's answer, so it is reported as being
      // offline. Refusals by the server keep their own message.
      throw (error as ServerError).status === undefined ? failure('staff.password.offline') : error
    }
  }

  /**
   * Saves the email address that the member signs in with. Without one they would need their id, which nobody
   * remembers.
   */
  async function saveEmail({ id, email: stored = '' }: Staff, email: string): Promise<void> {
    // The comparison is exact, so a change of capitals alone is still saved. The search for
    // another owner of the address ignores capitals.
    if (!email || email === stored) return
    const emailOwner = client.state.staff.find(
      (member) => member.id !== id && member.email?.toLowerCase() === email.toLowerCase(),
    )
    if (emailOwner) throw new Error(t('staff.password.emailTaken', { name: emailOwner.name }))
    await client.command('entity.upsert', { id, email }, { entity: 'staff' })
  }

  // Asks the server whether a password is set, then opens the sheet with the fields that this
  // viewer needs.
  async function editPassword(member: Staff | undefined): Promise<void> {
    const viewer = member && passwordViewer(member)
    if (!member || !viewer) return
    const { id, name } = member
    // Started before the request, so that a slow answer doesn't open the sheet over something the
    // user has turned to meanwhile.
    const hasMovedOn = watchPresses(client.page)
    const { set, updatedAt } = await callPasswordApi<PasswordState>('GET', `?staffId=${encodeURIComponent(id)}`)
    if (hasMovedOn()) return
    const status = set
      ? statusLine(t('staff.password.set', { date: formatDate(updatedAt) }))
      : statusLine(t('staff.password.unset'), 'warn')
    const row = listGroup(listRow({ leading: uiIcon('lock'), title: name, subtitle: status }))
    const email = field('email', t('common.email'), member.email, 'email', {
      required: true,
      full: true,
      autocomplete: 'off',
      help: t('staff.password.emailHelp'),
    })
    const body = [
      fieldGroup('', row, { help: t('staff.password.intro') }),
      // Only owners may change a member's data.
      (viewer === 'owner' || mainRoleBase(member) === 'owner') && email,
      viewer === 'self' && currentPasswordField(),
      newPasswordFields(),
    ]
    // The new password is read first and the email is saved second. If the address belongs to
    // another member, the error ends the handler before a password is sent.
    const submit = async (form: HTMLFormElement) => {
      const hasLeftSheet = watchPresses(client.page)
      const password = readNewPassword(form)
      await saveEmail(member, formText(form, 'email'))
      await callPasswordApi('POST', '', { staffId: id, ...password })
      // The user may have left during the requests. Closing without this check could close a
      // different sheet.
      if (!hasLeftSheet()) client.closeModal()
      client.render()
      client.toast(t('staff.password.saved', { name }))
    }
    client.showModal(`${t('staff.password.title')} · ${name}`, body, submit, { name: 'account-password' })
  }

  // Both actions go through `opensFromForm`, which asks before edits in the surrounding form are
  // lost.
  return {
    accessRows,
    rolesSummary,
    actions: {
      'store-roles': opensFromForm(client, (id) => editStoreRoles(findMember(id))),
      'account-password': opensFromForm(client, (id) => editPassword(findMember(id))),
    },
  } satisfies Screen & Record<string, unknown>
}
