/*
 * Builds the security sheets for the user's own account and for other members, and the actions
 * behind their rows and buttons. Opening a sheet loads its data from the server and renders it;
 * nothing is cached here, so a change becomes visible by opening the sheet again. Harmless actions
 * run at once through `runAndReopen`, those against a member ask first through `askForMember`, and
 * the two-factor steps pass from one modal to the next. The `actions` table ties the action names
 * in the markup to their handlers.
 */
import { findById } from '../../shared/core/validate.ts'
import { runsShop } from '../../shared/schemas/role-rights.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { watchPresses } from '../client/watch-presses.ts'
import { formatDate, type TextKey, t } from '../i18n.ts'
import { fieldGroup } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { type Content, html, joinFacts, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { chips, listGroup, listRow, statusLine, textButton } from '../ui/kit.ts'
import { createAccountCalls } from './account-calls.ts'
import { currentPasswordField } from './password-fields.ts'
import { codeField, codeSheetOptions, readCode, showRecoveryCodes } from './two-factor.ts'
import { setupBody } from './two-factor-setup.ts'

/** Account security for owners and managers. Owners also manage it for everybody else. */

const POLICIES = ['off', 'owner', 'dashboard'] as const

interface OpenSession {
  id: string
  agent?: string
  ip?: string
  lastSeenAt?: string
  current?: boolean
}

/**
 * Members without two-factor sign-in are reported as missing it if `required` is set, and
 * otherwise just as having it off.
 */
interface MemberSecurity {
  staffId: string
  name: string
  self?: boolean
  twoFactor: boolean
  required?: boolean
  sessions: number
}

/** Failed sign-ins from one network, for one account. */
interface FailedSignIns {
  /** Empty for unknown names. */
  staffId: string
  agent: string
  ip: string
  count: number
  at: string
}

/**
 * The answer to the `security` request. Each optional part that is missing leaves out its sections
 * of the sheet.
 */
interface Overview {
  /** Missing for the owner key, which isn't an account. */
  twoFactor?: { enabled: boolean; required: boolean; recoveryLeft: number }
  sessions: OpenSession[]
  policy: (typeof POLICIES)[number]
  /** For owners only. */
  members?: MemberSecurity[]
  failed?: FailedSignIns[]
}

type SecurityClient = Pick<Client, 'state' | 'envelope' | 'page' | 'role' | 'request' | OpensSheets>

export function createAccountSecurity(client: SecurityClient) {
  const { get, post, toastFailure, loadForSheet } = createAccountCalls(client)
  // A function rather than a value, because the role and the envelope can change while this object
  // lives.
  const canManageSecurity = () => runsShop(client.role()) && !client.envelope?.demo

  function securityRow(): Content {
    if (!canManageSecurity()) return ''
    const [title, subtitle] = [t('security.nav'), t('security.navSub')]
    return listRow({ leading: uiIcon('lock'), title, subtitle, action: 'account-security' })
  }

  /** `staffId` is missing for the user's own sessions. `lastRow` is an action for all of them. */
  function sessionList(sessions: readonly OpenSession[], staffId?: string, lastRow?: Content): Content {
    // With no sessions, `lastRow` is dropped too, as there is nothing for it to act on.
    if (!sessions.length) return t('security.noSessions')
    // The current session gets a label instead of a button, so it can't be ended from its own row.
    // The other rows carry the session id and, in a member's sheet, the `data-staff` value, from
    // which `endSession` knows whose session it is.
    const rows = sessions.map(({ id, agent, ip, lastSeenAt, current }) =>
      listRow({
        leading: uiIcon(current ? 'check' : 'lock'),
        title: agent || t('security.unknownBrowser'),
        subtitle: joinFacts([ip, t('security.lastSeen', { date: lastSeenAt ? formatDate(lastSeenAt) : '—' })]),
        trailing: current
          ? statusLine(t('security.thisSession'))
          : textButton(t('security.signOut'), 'security-session-end', { id, attrs: { 'data-staff': staffId } }),
      }),
    )
    return listGroup([rows, lastRow])
  }

  const twoFactorRow = (isEnabled: boolean, subtitle?: string): Markup =>
    listRow({
      leading: uiIcon('lock'),
      title: t('security.twoFactorName'),
      subtitle,
      trailing: statusLine(t(isEnabled ? 'security.on' : 'security.off'), isEnabled ? 'ok' : 'off'),
    })

  function ownTwoFactorSection({ enabled, required, recoveryLeft }: NonNullable<Overview['twoFactor']>): Markup {
    const subtitle = enabled ? t('security.recoveryLeft', { count: recoveryLeft }) : t('security.twoFactorOffSub')
    const actionRow = (name: 'turnOn' | 'turnOff' | 'newCodes', action: string) =>
      listRow({ title: t(`security.${name}`), subtitle: t(`security.${name}Sub`), action })
    // While two-factor sign-in is on, new codes are on offer, and turning it off only if it isn't
    // required. While it is off, the only row is the one to turn it on.
    const actionRows = enabled
      ? [actionRow('newCodes', 'security-2fa-recovery'), !required && actionRow('turnOff', 'security-2fa-off')]
      : actionRow('turnOn', 'security-2fa-on')
    const help = t(required ? 'security.requiredHelp' : 'security.twoFactorHelp')
    return fieldGroup(t('security.twoFactor'), listGroup([twoFactorRow(enabled, subtitle), actionRows]), { help })
  }

  function ownSessionsSection(sessions: readonly OpenSession[]): Markup {
    // Shown only if there is a session besides the current one. With just the current one this is
    // false, and the list ends without the row.
    const signOutOthersRow =
      sessions.some((session) => !session.current) &&
      listRow({
        title: t('security.signOutOthers'),
        subtitle: t('security.signOutOthersSub'),
        action: 'security-sessions-others',
      })
    const list = sessionList(sessions, undefined, signOutOthersRow)
    return fieldGroup(t('security.sessions'), list, { help: t('security.sessionsHelp') })
  }

  function twoFactorStatus({ twoFactor, required }: MemberSecurity): string {
    if (twoFactor) return t('security.memberOn')
    return t(required ? 'security.memberMissing' : 'security.memberOff')
  }

  function teamSections(policy: Overview['policy'], members: readonly MemberSecurity[]): Markup[] {
    // The id of a chip is the policy itself, which `setPolicy` reads back from the pressed
    // element.
    const options = POLICIES.map((id) => ({ id, label: t(`security.policy.${id}`) }))
    const policyChips = chips({ label: t('security.policy'), action: 'security-policy', value: policy, options })
    // Users are left out of their own team list, as they have the sections above it. An owner
    // without other members therefore sees the text for an empty team.
    const rows = members
      .filter((member) => !member.self)
      .map((member) =>
        listRow({
          avatar: member.name,
          title: member.name,
          subtitle: joinFacts([twoFactorStatus(member), t('security.sessionCount', { count: member.sessions })]),
          action: 'security-member',
          id: member.staffId,
        }),
      )
    return [
      fieldGroup(t('security.policy'), policyChips, { help: t(`security.policyHelp.${policy}`) }),
      fieldGroup(t('security.members'), rows.length ? listGroup(rows) : t('security.noMembers')),
    ]
  }

  function failedSignInsSection(failed: readonly FailedSignIns[]): Markup {
    // A `staffId` that matches nobody in the local staff list is shown as unknown, so the row
    // still appears with its count, address and time.
    const rows = failed.map(({ staffId, agent, ip, count, at }) =>
      listRow({
        leading: uiIcon('alert'),
        title: findById(client.state.staff, staffId)?.name ?? t('security.failedUnknown'),
        subtitle: joinFacts([t('security.failedCount', { count }), ip, agent, formatDate(at)]),
      }),
    )
    const list = rows.length ? listGroup(rows) : t('security.noFailed')
    return fieldGroup(t('security.failed'), list, { help: t('security.failedHelp') })
  }

  /** Opens the sheet about the security of the user's account and, for owners, of everybody's. @public */
  async function securitySheet(): Promise<void> {
    // Checked again although the row is hidden without this right, because the sheet can also be
    // opened through the action table and by callers of this object.
    if (!canManageSecurity()) return void client.toast(t('auth.ownerOnly'), { error: true })
    const overview = await loadForSheet(get<Overview>('security'))
    if (!overview) return
    const { twoFactor, sessions, policy, members, failed } = overview
    // The owner key has no `twoFactor`, which leaves out its sessions as well. The team and failed
    // sign-in sections don't depend on this.
    const ownSections = twoFactor && [ownTwoFactorSection(twoFactor), ownSessionsSection(sessions)]
    const body = [ownSections, members && teamSections(policy, members), failed && failedSignInsSection(failed)]
    client.showModal(t('security.title'), body, null, { footer: false, name: 'account-security' })
  }

  // Leaving the codes loads the security sheet again, so that it shows the new state and the new
  // number of codes left.
  function showCodes(codes: readonly string[]): void {
    const reopenSecurity = async () => {
      client.closeModal()
      await securitySheet()
    }
    showRecoveryCodes(client, codes, reopenSecurity)
  }

  interface RecoveryCodes {
    recoveryCodes: string[]
  }

  function askSetupCode({ secret, uri }: { secret: string; uri: string }): void {
    // Two-factor sign-in is only on once the server accepts a code made from the new secret. If it
    // refuses, the post throws, and neither the codes nor the success message appear.
    const submit = async (form: HTMLFormElement) => {
      const { recoveryCodes } = await post<RecoveryCodes>('2fa/confirm', { code: readCode(form) })
      showCodes(recoveryCodes)
      client.toast(t('security.enabled'))
    }
    client.showModal(t('security.turnOn'), setupBody(secret, uri), submit, codeSheetOptions('two-factor-setup'))
  }

  // First of three steps: the password gets a secret from `2fa/setup`, a code made from it goes to
  // `2fa/confirm`, and the answer to that brings the recovery codes. Stopping before the second
  // request is answered shows no codes.
  function askTurnOnTwoFactor(): void {
    const body = html`<p>${t('security.passwordFirst')}</p>${currentPasswordField()}`
    const submit = async (form: HTMLFormElement) => {
      const { currentPassword } = formValues(form)
      askSetupCode(await post('2fa/setup', { currentPassword }))
    }
    client.showModal(t('security.turnOn'), body, submit, {
      submit: t('security.continue'),
      name: 'two-factor-password',
    })
  }

  function askRenewCodes(): void {
    // The code is sent along with the request, and the codes in the answer go straight to
    // `showCodes`, which replaces this sheet's flow with the one used after turning it on.
    const submit = async (form: HTMLFormElement) =>
      showCodes((await post<RecoveryCodes>('2fa/recovery', { code: readCode(form) })).recoveryCodes)
    const body = html`<p>${t('security.newCodesIntro')}</p>${codeField()}`
    const options = { ...codeSheetOptions('two-factor-renew'), submit: t('security.newCodes') }
    client.showModal(t('security.newCodes'), body, submit, options)
  }

  function askTurnOffTwoFactor(): void {
    const submit = async (form: HTMLFormElement) => {
      const code = readCode(form)
      // Needs both the password and a code. If the server refuses, the lines below don't run, so
      // the sheet isn't closed from here.
      await post('2fa/disable', { currentPassword: formValues(form).currentPassword, code })
      client.closeModal()
      client.toast(t('security.disabled'))
      await securitySheet()
    }
    const body = html`<p>${t('security.turnOffIntro')}</p>${currentPasswordField()}${codeField()}`
    const options = { submit: t('security.turnOff'), danger: true, name: 'two-factor-disable' }
    client.showModal(t('security.turnOff'), body, submit, options)
  }

  /**
   * Runs an action without confirmation, and shows the message that it returns. Then reopens the sheet to show the
   * current state, even if the server refused, unless the user has moved on.
   */
  async function runAndReopen(work: () => Promise<string>, openSheet: () => Promise<void>): Promise<void> {
    // Must start before the work, so that presses made while the request is running count as well.
    const hasMovedOn = watchPresses(client.page)
    try {
      client.toast(await work())
    } catch (error) {
      // The error ends here instead of being thrown on, so the sheet is reopened after a failure
      // too. A refused policy change, for example, shows the policy that still applies.
      toastFailure(error)
    }
    // The message has been shown by now. Closing and reopening would take away whatever the user
    // has opened since.
    if (hasMovedOn()) return
    client.closeModal()
    await openSheet()
  }

  const textWhenDone = (request: Promise<unknown>, doneKey: TextKey) => request.then(() => t(doneKey))
  const endedCountText = ({ ended }: { ended: number }) => t('security.endedCount', { count: ended })
  const endOtherSessions = async () => endedCountText(await post('sessions/revoke', { scope: 'others' }))

  function endSession({ dataset: { id, staff } }: HTMLElement): Promise<void> {
    // With a `staff` value the request names that member, and the member's sheet is reopened.
    // Without one it concerns the user's own session, and the security sheet is reopened.
    const work = () => textWhenDone(post('sessions/revoke', { id, ...(staff && { staffId: staff }) }), 'security.ended')
    return runAndReopen(work, staff ? () => memberSheet(staff) : securitySheet)
  }

  // Pressing the chip `owner`, for example, posts `{ required: 'owner' }`.
  const setPolicy = ({ dataset }: HTMLElement): Promise<void> =>
    runAndReopen(
      () => textWhenDone(post('2fa/policy', { required: dataset.id }), 'security.policySaved'),
      securitySheet,
    )

  /** Opens the sheet for the account of another member. @public */
  async function memberSheet(staffId: string): Promise<void> {
    const sessionsRequest = get<Pick<Overview, 'sessions'>>(`sessions?staffId=${encodeURIComponent(staffId)}`)
    // Both requests run at the same time, and the failure of either fails the whole load. The
    // second is needed because the sessions come without the member's name and two-factor state.
    const answers = await loadForSheet(Promise.all([sessionsRequest, get<Overview>('security')]))
    if (!answers) return
    const [{ sessions }, { members = [] }] = answers
    // A member who isn't in the overview gets the id as title and counts as having two-factor
    // sign-in off, which also hides the reset row.
    const { name = staffId, twoFactor = false } = members.find((member) => member.staffId === staffId) ?? {}
    const actionRow = (title: string, subtitle: string, action: string, icon?: Markup) =>
      listRow({ title, subtitle, action, id: staffId, leading: icon })
    // Each row is offered only if it has something to act on. If neither applies, the group is
    // left out below rather than rendered empty.
    const actionRows = [
      sessions.length > 0 &&
        actionRow(t('security.signOutAll'), t('security.signOutAllSub'), 'security-member-signout'),
      twoFactor && actionRow(t('security.reset'), t('security.resetSub'), 'security-member-reset', uiIcon('alert')),
    ]
    const body = [
      fieldGroup(t('security.twoFactor'), listGroup(twoFactorRow(twoFactor))),
      fieldGroup(t('security.sessions'), sessionList(sessions, staffId)),
      actionRows.some(Boolean) && fieldGroup('', listGroup(actionRows)),
    ]
    client.showModal(name, body, null, { footer: false, name: 'account-security-member' })
  }

  /** Asks before `work` runs. Then shows the message that it returns, and reopens the sheet of the member. */
  function askForMember(
    dialogName: string,
    title: string,
    text: string,
    staffId: string,
    work: () => Promise<string>,
  ): void {
    // If `work` fails, the error goes to the modal's caller, and the steps after it are skipped:
    // no success message, and no reopened sheet. The dialog has to close before the member's sheet
    // opens, since closing afterwards would close that sheet.
    const submit = async () => {
      const message = await work()
      client.toast(message)
      client.closeModal()
      await memberSheet(staffId)
    }
    client.showModal(title, html`<p>${text}</p>`, submit, {
      kind: 'dialog',
      danger: true,
      submit: title,
      name: dialogName,
    })
  }

  function askSignOutMember({ dataset: { id = '' } }: HTMLElement): void {
    // The scope `all` with a `staffId` ends every session of that member, whereas `others` in
    // `endOtherSessions` concerns the user's own.
    const endSessions = async () => endedCountText(await post('sessions/revoke', { staffId: id, scope: 'all' }))
    askForMember('security-member-signout', t('security.signOutAll'), t('security.signOutAllConfirm'), id, endSessions)
  }

  function askResetMemberTwoFactor({ dataset: { id = '' } }: HTMLElement): void {
    const resetTwoFactor = () => textWhenDone(post('2fa/reset', { staffId: id }), 'security.resetDone')
    askForMember('security-member-reset', t('security.reset'), t('security.resetConfirm'), id, resetTwoFactor)
  }

  // The keys must match the action names used in the rows, chips and buttons above. Handlers that
  // need an id read it from the dataset of the pressed element.
  const actions: ActionTable = {
    'account-security': securitySheet,
    'security-2fa-on': askTurnOnTwoFactor,
    'security-2fa-recovery': askRenewCodes,
    'security-2fa-off': askTurnOffTwoFactor,
    'security-session-end': endSession,
    'security-sessions-others': () => runAndReopen(endOtherSessions, securitySheet),
    'security-policy': setPolicy,
    'security-member': ({ dataset }) => memberSheet(dataset.id ?? ''),
    'security-member-signout': askSignOutMember,
    'security-member-reset': askResetMemberTwoFactor,
  }
  return { securityRow, securitySheet, memberSheet, turnOn: askTurnOnTwoFactor, actions }
}
