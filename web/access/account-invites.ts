/*
 * Lets the owner invite managers and look after open invitations. `inviteRow` leads to
 * `inviteSheet`, which loads the invitations and shows them below a form. Sending the form runs
 * `sendInvitation`, while the buttons of a row run `changeInvitation`, which opens the sheet again
 * with a fresh list. The invitations aren't kept here: each opening asks the server. Requests take
 * time, so before a sheet is opened or closed after one, the code checks whether the user has
 * moved on.
 */
import { isActive } from '../../shared/core/validate.ts'
import type { Staff } from '../../shared/schemas/people.ts'
import { roleList } from '../../shared/schemas/role-rights.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { watchPresses } from '../client/watch-presses.ts'
import { failure } from '../device/failure.ts'
import { formatDate, type TextKey, t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { field, fieldGroup, switchRow } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { type Content, joinFacts, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listGroup, listRow, textButton } from '../ui/kit.ts'
import { createAccountCalls } from './account-calls.ts'
import { SECRET_INPUT_ATTRS } from './password-fields.ts'

/** Invites managers by email, for the owner. The link itself is never shown here. */

interface Invitation {
  /**
   * Identifies the invitation when it is sent again or revoked.
   */
  staffId: string
  name: string
  email: string
  status: 'pending' | 'expired' | 'revoked'
  expiresAt?: string
}

const EMAIL_PATTERN = /^[^\s@]+@[^\s@]+\.[^\s@]+$/
/**
 * Joined with a store's id to name its switch. `storeSwitches` and `sendInvitation` must build the
 * same name, or the choice is lost.
 */
const STORE_SWITCH_PREFIX = 'inviteStore-'
const LINK_LANGUAGES = [
  { id: 'id', name: 'Bahasa Indonesia' },
  { id: 'en', name: 'English' },
]

type InviteClient = Pick<Client, 'envelope' | 'state' | 'page' | 'role' | 'request' | OpensSheets>

export function createAccountInvites(client: InviteClient) {
  const { get, post, toastFailure, loadForSheet } = createAccountCalls(client)
  /** True if the user may invite others. */
  const invitable = () => client.role() === 'owner' && !client.envelope?.demo

  function inviteRow(): Content {
    if (!invitable()) return ''
    const [title, subtitle] = [t('invite.nav'), t('invite.navSub')]
    return listRow({ leading: uiIcon('person-add'), title, subtitle, action: 'account-invites' })
  }

  // Custom roles count too if they are based on manager. One without a name is shown under the
  // general name for managers.
  const inviteRoles = () =>
    roleList(client.state)
      .filter((role) => role.active !== false && role.base === 'manager')
      .map(({ id, name }) => ({ id, name: name || t('roles.base.manager') }))

  const activeStores = () => client.state.stores.filter(isActive)

  function invitationFields(): Markup {
    const fieldOptions = { required: true, full: true }
    return fieldGroup(t('invite.new'), [
      field('inviteName', t('invite.name'), '', 'text', fieldOptions),
      field('inviteEmail', t('invite.email'), '', 'email', { ...fieldOptions, attrs: SECRET_INPUT_ATTRS }),
      field('inviteRole', t('invite.role'), '', 'select', { options: inviteRoles(), help: t('invite.roleHelp') }),
      field('inviteLanguage', t('invite.language'), 'id', 'select', {
        options: LINK_LANGUAGES,
        help: t('invite.languageHelp'),
      }),
    ])
  }

  // With a single active store there is nothing to choose, so no switches are shown and `storeIds`
  // is sent empty.
  function storeSwitches(): Markup | false {
    const stores = activeStores()
    const rows = stores.map(({ id, name }) => switchRow({ name: `${STORE_SWITCH_PREFIX}${id}`, label: name || id }))
    return stores.length > 1 && fieldGroup(t('invite.stores'), rows, { help: t('invite.storesHelp') })
  }

  function invitationRow({ staffId, name, email, status, expiresAt }: Invitation): Markup {
    // An expired or revoked invitation shows its status without a date.
    const expiry = status === 'pending' && expiresAt && t('invite.until', { date: formatDate(expiresAt) })
    return listRow({
      className: 'with-actions',
      avatar: name,
      title: name,
      subtitle: joinFacts([email, t(`invite.status.${status}` satisfies TextKey), expiry]),
      trailing: [
        textButton(t('invite.resend'), 'account-invite-resend', { id: staffId, small: true }),
        textButton(t('invite.revoke'), 'account-invite-revoke', { id: staffId, small: true, danger: true }),
      ],
    })
  }

  // Errors thrown here, also those from `post`, go to the caller of the submit handler, and the
  // sheet isn't closed.
  async function sendInvitation(form: HTMLFormElement): Promise<void> {
    const values = formValues(form)
    const name = String(values.inviteName ?? '').trim()
    const email = String(values.inviteEmail ?? '').trim()
    if (!name) throw failure('error.INVALID_NAME')
    if (!EMAIL_PATTERN.test(email)) throw failure('invite.emailInvalid')
    // Invitations add a member: the person would be on every lock screen twice, once without a PIN.
    const isNamesake = (member: Staff) => isActive(member) && member.name.toLowerCase() === name.toLowerCase()
    // Names are compared without regard to case, and former members are skipped, so somebody who
    // left can be invited under the old name.
    const namesake = client.state.staff.find(isNamesake)
    if (namesake) throw new FieldError('inviteName', t('invite.isMember', { name: namesake.name }))
    // Keeps the ids of the stores that are switched on: with stores `a` and `b` and only
    // `inviteStore-b` on, the result is `['b']`.
    const storeIds = activeStores().flatMap(({ id }) => (values[`${STORE_SWITCH_PREFIX}${id}`] === true ? id : []))
    const { inviteRole: role, inviteLanguage: language } = values
    // Must start before the request, since it has to notice what the user does while the answer is
    // awaited.
    const hasMovedOn = watchPresses(client.page)
    await post('invites', { name, email, role, language, storeIds })
    // If the user has moved on, another sheet may be open by now, and it must not be closed. The
    // toast still tells that the invitation went out.
    if (!hasMovedOn()) client.closeModal()
    client.toast(t('invite.sent', { email }))
    client.render()
  }

  /** Opens the sheet that lists pending invitations, and sends new ones. @public */
  async function inviteSheet(): Promise<void> {
    // Checked again here, because the sheet can also be reached without the row that `inviteRow`
    // hides.
    if (!invitable()) return void client.toast(t('auth.ownerOnly'), { error: true })
    const answer = await loadForSheet(get<{ invites: Invitation[] }>('invites'))
    // Null means that the failure has already been reported or that the user has moved on, so no
    // sheet opens.
    if (!answer) return
    const { invites } = answer
    const rows = invites.length ? listGroup(invites.map(invitationRow)) : t('invite.none')
    const body = [invitationFields(), storeSwitches(), fieldGroup(t('invite.pending'), rows)]
    client.showModal(t('invite.title'), body, sendInvitation, { submit: t('invite.send'), name: 'account-invites' })
  }

  // Unlike `sendInvitation`, it shows a failure as a toast and leaves the sheet as it is, since no
  // form was submitted.
  async function changeInvitation(path: string, staffId: string, doneKey: TextKey): Promise<void> {
    const hasMovedOn = watchPresses(client.page)
    try {
      await post(path, { staffId })
    } catch (error) {
      return void toastFailure(error)
    }
    client.toast(t(doneKey))
    if (hasMovedOn()) return
    client.closeModal()
    // Loads the list again, so that the row shows its new status or disappears, as the server
    // decides.
    await inviteSheet()
  }

  // Sending again posts to the same path as a new invitation, but with the `staffId` alone.
  const actions: ActionTable = {
    'account-invites': inviteSheet,
    'account-invite-resend': ({ dataset }) => changeInvitation('invites', dataset.id ?? '', 'invite.resent'),
    'account-invite-revoke': ({ dataset }) => changeInvitation('invites/revoke', dataset.id ?? '', 'invite.revoked'),
  }
  return { inviteRow, inviteSheet, actions }
}
