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
import { codeField, codeSheet, readCode, showRecoveryCodes } from './two-factor.ts'
import { setupBody } from './two-factor-setup.ts'

/** Where an owner or a manager looks after their account, and the owner after everybody's. */

const POLICIES = ['off', 'owner', 'dashboard'] as const

interface SessionRow {
  id: string
  agent?: string
  ip?: string
  lastSeenAt?: string
  current?: boolean
}

interface MemberRow {
  staffId: string
  name: string
  self?: boolean
  twoFactor: boolean
  required?: boolean
  sessions: number
}

/** Who tried to get in from one place, and could not. */
interface FailedRow {
  /** Empty for a name that nobody has. */
  staffId: string
  agent: string
  ip: string
  count: number
  at: string
}

interface Overview {
  /** Absent for the business's key, which is nobody's account. */
  twoFactor?: { enabled: boolean; required: boolean; recoveryLeft: number }
  sessions: SessionRow[]
  policy: (typeof POLICIES)[number]
  /** Told to an owner only. */
  members?: MemberRow[]
  failed?: FailedRow[]
}

type SecurityClient = Pick<Client, 'state' | 'envelope' | 'page' | 'role' | 'request' | OpensSheets>

export function createAccountSecurity(client: SecurityClient) {
  const { get, post, tellFailure, toShow } = createAccountCalls(client)
  const allowed = () => runsShop(client.role()) && !client.envelope?.demo

  function securityRow(): Content {
    if (!allowed()) return ''
    const [title, subtitle] = [t('security.nav'), t('security.navSub')]
    return listRow({ leading: uiIcon('lock'), title, subtitle, action: 'account-security' })
  }

  /** The sign-ins, and what can be done about all of them. */
  function sessionList(sessions: readonly SessionRow[], staffId?: string, more?: Content): Content {
    if (!sessions.length) return t('security.noSessions')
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
    return listGroup([rows, more])
  }

  const twoFactorState = (on: boolean, subtitle?: string): Markup =>
    listRow({
      leading: uiIcon('lock'),
      title: t('security.twoFactorName'),
      subtitle,
      trailing: statusLine(t(on ? 'security.on' : 'security.off'), on ? 'ok' : 'off'),
    })

  function ownTwoFactor({ enabled, required, recoveryLeft }: NonNullable<Overview['twoFactor']>): Markup {
    const left = enabled ? t('security.recoveryLeft', { count: recoveryLeft }) : t('security.twoFactorOffSub')
    const step = (name: 'turnOn' | 'turnOff' | 'newCodes', action: string) =>
      listRow({ title: t(`security.${name}`), subtitle: t(`security.${name}Sub`), action })
    const steps = enabled
      ? [step('newCodes', 'security-2fa-recovery'), !required && step('turnOff', 'security-2fa-off')]
      : step('turnOn', 'security-2fa-on')
    const help = t(required ? 'security.requiredHelp' : 'security.twoFactorHelp')
    return fieldGroup(t('security.twoFactor'), listGroup([twoFactorState(enabled, left), steps]), { help })
  }

  function ownSessions(sessions: readonly SessionRow[]): Markup {
    const others =
      sessions.some((session) => !session.current) &&
      listRow({
        title: t('security.signOutOthers'),
        subtitle: t('security.signOutOthersSub'),
        action: 'security-sessions-others',
      })
    const list = sessionList(sessions, undefined, others)
    return fieldGroup(t('security.sessions'), list, { help: t('security.sessionsHelp') })
  }

  function memberState({ twoFactor, required }: MemberRow): string {
    if (twoFactor) return t('security.memberOn')
    return t(required ? 'security.memberMissing' : 'security.memberOff')
  }

  function everybody(policy: Overview['policy'], members: readonly MemberRow[]): Markup[] {
    const options = POLICIES.map((id) => ({ id, label: t(`security.policy.${id}`) }))
    const rule = chips({ label: t('security.policy'), action: 'security-policy', value: policy, options })
    const rows = members
      .filter((member) => !member.self)
      .map((member) =>
        listRow({
          avatar: member.name,
          title: member.name,
          subtitle: joinFacts([memberState(member), t('security.sessionCount', { count: member.sessions })]),
          action: 'security-member',
          id: member.staffId,
        }),
      )
    return [
      fieldGroup(t('security.policy'), rule, { help: t(`security.policyHelp.${policy}`) }),
      fieldGroup(t('security.members'), rows.length ? listGroup(rows) : t('security.noMembers')),
    ]
  }

  function failedSignIns(failed: readonly FailedRow[]): Markup {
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

  /** @public */
  async function securitySheet(): Promise<void> {
    if (!allowed()) return void client.toast(t('auth.ownerOnly'), { error: true })
    const overview = await toShow(get<Overview>('security'))
    if (!overview) return
    const { twoFactor, sessions, policy, members, failed } = overview
    const own = twoFactor && [ownTwoFactor(twoFactor), ownSessions(sessions)]
    const body = [own, members && everybody(policy, members), failed && failedSignIns(failed)]
    client.showModal(t('security.title'), body, null, { footer: false, name: 'account-security' })
  }

  function showCodes(codes: readonly string[]): void {
    const done = async () => {
      client.closeModal()
      await securitySheet()
    }
    showRecoveryCodes(client, codes, done)
  }

  interface Codes {
    recoveryCodes: string[]
  }

  function confirmSetup({ secret, uri }: { secret: string; uri: string }): void {
    const submit = async (form: HTMLFormElement) => {
      const { recoveryCodes } = await post<Codes>('2fa/confirm', { code: readCode(form) })
      showCodes(recoveryCodes)
      client.toast(t('security.enabled'))
    }
    client.showModal(t('security.turnOn'), setupBody(secret, uri), submit, codeSheet('two-factor-setup'))
  }

  function turnOn(): void {
    const body = html`<p>${t('security.passwordFirst')}</p>${currentPasswordField()}`
    const submit = async (form: HTMLFormElement) => {
      const { currentPassword } = formValues(form)
      confirmSetup(await post('2fa/setup', { currentPassword }))
    }
    client.showModal(t('security.turnOn'), body, submit, {
      submit: t('security.continue'),
      name: 'two-factor-password',
    })
  }

  function renewCodes(): void {
    const submit = async (form: HTMLFormElement) =>
      showCodes((await post<Codes>('2fa/recovery', { code: readCode(form) })).recoveryCodes)
    const body = html`<p>${t('security.newCodesIntro')}</p>${codeField()}`
    const options = { ...codeSheet('two-factor-renew'), submit: t('security.newCodes') }
    client.showModal(t('security.newCodes'), body, submit, options)
  }

  function turnOff(): void {
    const submit = async (form: HTMLFormElement) => {
      const code = readCode(form)
      await post('2fa/disable', { currentPassword: formValues(form).currentPassword, code })
      client.closeModal()
      client.toast(t('security.disabled'))
      await securitySheet()
    }
    const body = html`<p>${t('security.turnOffIntro')}</p>${currentPasswordField()}${codeField()}`
    const options = { submit: t('security.turnOff'), danger: true, name: 'two-factor-disable' }
    client.showModal(t('security.turnOff'), body, submit, options)
  }

  /** One tap and done; the sheet then shows how things stand, also when the server refused. */
  async function atOnce(work: () => Promise<string>, sheet: () => Promise<void>): Promise<void> {
    const goneOn = watchPresses(client.page)
    try {
      client.toast(await work())
    } catch (error) {
      tellFailure(error)
    }
    if (goneOn()) return
    client.closeModal()
    await sheet()
  }

  const said = (asked: Promise<unknown>, done: TextKey) => asked.then(() => t(done))
  const endedText = ({ ended }: { ended: number }) => t('security.endedCount', { count: ended })
  const endOthers = async () => endedText(await post('sessions/revoke', { scope: 'others' }))

  function endSession({ dataset: { id, staff } }: HTMLElement): Promise<void> {
    const work = () => said(post('sessions/revoke', { id, ...(staff && { staffId: staff }) }), 'security.ended')
    return atOnce(work, staff ? () => memberSheet(staff) : securitySheet)
  }

  const setPolicy = ({ dataset }: HTMLElement): Promise<void> =>
    atOnce(() => said(post('2fa/policy', { required: dataset.id }), 'security.policySaved'), securitySheet)

  /** @public */
  async function memberSheet(staffId: string): Promise<void> {
    const sessionsOf = get<Pick<Overview, 'sessions'>>(`sessions?staffId=${encodeURIComponent(staffId)}`)
    const found = await toShow(Promise.all([sessionsOf, get<Overview>('security')]))
    if (!found) return
    const [{ sessions }, { members = [] }] = found
    const { name = staffId, twoFactor = false } = members.find((member) => member.staffId === staffId) ?? {}
    const step = (title: string, subtitle: string, action: string, icon?: Markup) =>
      listRow({ title, subtitle, action, id: staffId, leading: icon })
    const steps = [
      sessions.length > 0 && step(t('security.signOutAll'), t('security.signOutAllSub'), 'security-member-signout'),
      twoFactor && step(t('security.reset'), t('security.resetSub'), 'security-member-reset', uiIcon('alert')),
    ]
    const body = [
      fieldGroup(t('security.twoFactor'), listGroup(twoFactorState(twoFactor))),
      fieldGroup(t('security.sessions'), sessionList(sessions, staffId)),
      steps.some(Boolean) && fieldGroup('', listGroup(steps)),
    ]
    client.showModal(name, body, null, { footer: false, name: 'account-security-member' })
  }

  function confirmed(name: string, title: string, text: string, staffId: string, work: () => Promise<string>): void {
    const submit = async () => {
      const done = await work()
      client.toast(done)
      client.closeModal()
      await memberSheet(staffId)
    }
    client.showModal(title, html`<p>${text}</p>`, submit, { kind: 'dialog', danger: true, submit: title, name })
  }

  function signOutMember({ dataset: { id = '' } }: HTMLElement): void {
    const work = async () => endedText(await post('sessions/revoke', { staffId: id, scope: 'all' }))
    confirmed('security-member-signout', t('security.signOutAll'), t('security.signOutAllConfirm'), id, work)
  }

  function resetMember({ dataset: { id = '' } }: HTMLElement): void {
    const work = () => said(post('2fa/reset', { staffId: id }), 'security.resetDone')
    confirmed('security-member-reset', t('security.reset'), t('security.resetConfirm'), id, work)
  }

  const actions: ActionTable = {
    'account-security': securitySheet,
    'security-2fa-on': turnOn,
    'security-2fa-recovery': renewCodes,
    'security-2fa-off': turnOff,
    'security-session-end': endSession,
    'security-sessions-others': () => atOnce(endOthers, securitySheet),
    'security-policy': setPolicy,
    'security-member': ({ dataset }) => memberSheet(dataset.id ?? ''),
    'security-member-signout': signOutMember,
    'security-member-reset': resetMember,
  }
  return { securityRow, securitySheet, memberSheet, turnOn, actions }
}
