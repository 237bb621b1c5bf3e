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
import { field, fieldGroup } from '../ui/fields.ts'
import { formText, formValues } from '../ui/forms.ts'
import type { Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listGroup, listRow, statusLine } from '../ui/kit.ts'
import { currentPasswordField, newPasswordFields, readNewPassword } from './password-fields.ts'

/** What a member may open beyond their main role: another role in some shops, and the office with a password. */

type AccessClient = Pick<Client, 'envelope' | 'state' | 'page' | 'actor' | 'role' | 'command' | 'request' | OpensSheets>

interface PasswordState {
  set: boolean
  updatedAt: string | null
}

export function createStaffAccess(client: AccessClient) {
  const baseOf = (member: Staff) => roleBase(client.state, member.role)
  const saved = (id: string | undefined) => findById(client.state.staff, id)

  /** Who may give a member other roles: an owner, and the business's own key where no till is at work. */
  function mayGiveRoles(member: Staff): boolean {
    if (!saved(member.id) || baseOf(member) === 'owner') return false
    const { state, envelope, page } = client
    const actor = findById(state.staff, client.actor())
    if (!actor) return envelope?.principal?.kind !== 'device'
    return roleBase(state, staffRole(state, actor, page.activeStore)) === 'owner'
  }

  /** Whose password the viewer may set: anybody's as the owner, or their own, which they prove first. */
  function passwordViewer(member: Staff): 'owner' | 'self' | null {
    const { envelope, state } = client
    const base = baseOf(member)
    if (!envelope || envelope.demo || !saved(member.id) || !runsShop(base)) return null
    if (envelope.principal?.kind === 'owner') return client.role() === 'owner' ? 'owner' : null
    if (!accountSession(envelope)) return null
    const viewer = saved(envelope.principal?.staffId)
    if (viewer?.id === member.id) return 'self'
    return roleBase(state, viewer?.role) === 'owner' ? 'owner' : null
  }

  function memberShops(member: Staff): Store[] {
    const own = staffStoreIds(member)
    const named = staffStoreRoles(member).map(([storeId]) => storeId)
    return client.state.stores.filter(({ id, active }) =>
      own.length ? own.includes(id) : active !== false || named.includes(id),
    )
  }

  function rolesSummary(member: Staff): string {
    const shops = memberShops(member)
    const pairs = staffStoreRoles(member).flatMap(([storeId, role]) => {
      const shop = findById(shops, storeId)
      return shop ? `${shop.name || shop.id}: ${roleName(client.state, role)}` : []
    })
    return pairs.join(' · ') || t('staff.storeRoles.same', { role: roleName(client.state, member.role) })
  }

  /** The last rows of a member's sheet: none where the viewer may set neither roles nor a password. */
  function accessRows(member: Staff): Markup[] {
    const row = (icon: 'store' | 'lock', title: string, subtitle: string, action: string): Markup =>
      fieldGroup(title, listGroup(listRow({ leading: uiIcon(icon), title, subtitle, action, id: member.id })))
    const roles = client.state.stores.length > 1 && mayGiveRoles(member)
    const password = passwordViewer(member) !== null
    return [
      ...(roles ? [row('store', t('staff.storeRoles.title'), rolesSummary(member), 'store-roles')] : []),
      ...(password ? [row('lock', t('staff.password.title'), t('staff.password.unknown'), 'account-password')] : []),
    ]
  }

  function editStoreRoles(member: Staff | undefined): void {
    if (!member || !mayGiveRoles(member)) return
    const given = new Map(staffStoreRoles(member))
    const main = { id: '', name: t('staff.storeRoles.default', { role: roleName(client.state, member.role) }) }
    const others = roleList(client.state)
      .filter((role) => role.active !== false && role.base !== 'owner')
      .map((role) => ({ id: role.id, name: roleLabel(role) }))
    const shops = memberShops(member)
    const choices = shops.map(({ id, name }, at) =>
      field(`storeRole${at}`, name || id, given.get(id) ?? '', 'select', { options: [main, ...others], full: true }),
    )
    const submit = async (form: HTMLFormElement) => {
      const values = formValues(form)
      const chosen = shops.flatMap(({ id }, at) => (values[`storeRole${at}`] ? [[id, values[`storeRole${at}`]]] : []))
      const storeRoles = chosen.length ? Object.fromEntries(chosen) : null
      await client.command('entity.upsert', { id: member.id, storeRoles }, { entity: 'staff' })
      finishSheet(client, t('staff.storeRoles.saved', { name: member.name }))
    }
    const body = fieldGroup('', choices, { help: t('staff.storeRoles.help') })
    client.showModal(`${t('staff.storeRoles.title')} · ${member.name}`, body, submit, { name: 'store-roles' })
  }

  /** Only the server knows passwords: without it there is nothing to read or to write. */
  async function ask<T>(method: string, path: string, body?: object): Promise<T> {
    try {
      return (await client.request(method, `/api/accounts/password${path}`, body)) as T
    } catch (error) {
      throw (error as ServerError).status === undefined ? failure('staff.password.offline') : error
    }
  }

  /** Keeps the address by which the member signs in: nobody remembers an id. */
  async function keepEmail({ id, email: stored = '' }: Staff, email: string): Promise<void> {
    if (!email || email === stored) return
    const taken = client.state.staff.find(
      (other) => other.id !== id && other.email?.toLowerCase() === email.toLowerCase(),
    )
    if (taken) throw new Error(t('staff.password.emailTaken', { name: taken.name }))
    await client.command('entity.upsert', { id, email }, { entity: 'staff' })
  }

  async function editPassword(member: Staff | undefined): Promise<void> {
    const viewer = member && passwordViewer(member)
    if (!member || !viewer) return
    const { id, name } = member
    const goneOn = watchPresses(client.page)
    const { set, updatedAt } = await ask<PasswordState>('GET', `?staffId=${encodeURIComponent(id)}`)
    if (goneOn()) return
    const state = set
      ? statusLine(t('staff.password.set', { date: formatDate(updatedAt) }))
      : statusLine(t('staff.password.unset'), 'warn')
    const row = listGroup(listRow({ leading: uiIcon('lock'), title: name, subtitle: state }))
    const email = field('email', t('common.email'), member.email, 'email', {
      required: true,
      full: true,
      autocomplete: 'off',
      help: t('staff.password.emailHelp'),
    })
    const body = [
      fieldGroup('', row, { help: t('staff.password.intro') }),
      // Only an owner may write on the card of a member.
      (viewer === 'owner' || baseOf(member) === 'owner') && email,
      viewer === 'self' && currentPasswordField(),
      newPasswordFields(),
    ]
    const submit = async (form: HTMLFormElement) => {
      const leftSheet = watchPresses(client.page)
      const password = readNewPassword(form)
      await keepEmail(member, formText(form, 'email'))
      await ask('POST', '', { staffId: id, ...password })
      if (!leftSheet()) client.closeModal()
      client.render()
      client.toast(t('staff.password.saved', { name }))
    }
    client.showModal(`${t('staff.password.title')} · ${name}`, body, submit, { name: 'account-password' })
  }

  return {
    accessRows,
    rolesSummary,
    actions: {
      'store-roles': ({ dataset }) => editStoreRoles(saved(dataset.id)),
      'account-password': ({ dataset }) => editPassword(saved(dataset.id)),
    },
  } satisfies Screen & Record<string, unknown>
}
