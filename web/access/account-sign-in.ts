import { findById } from '../../shared/core/validate.ts'
import type { ActionTable, Client } from '../app/client.ts'
import type { Principal } from '../device/envelope.ts'
import type { ServerError } from '../device/transport.ts'
import { type TextKey, t } from '../i18n.ts'
import { clearRefusal, showRefusal } from '../shell/form-check.ts'
import { field } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { ghost } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import { accountSession } from './account-session.ts'
import { codeOf, failure } from './failure.ts'
import { pendingForServer } from './server-access.ts'
import type { Session } from './session.ts'
import { codeField, type QrDrawing, readCode, recoveryBody, setupBody } from './two-factor.ts'

/** An owner or a manager opens the office in a browser with an account of their own, until the server ends it. */

/** Counted in characters as people see them. */
export const ACCOUNT_PASSWORD_MIN = 10
const ACCOUNT_PASSWORD_MAX = 256
export const SESSION_ENDED: readonly string[] = ['SESSION_EXPIRED', 'SESSION_REVOKED', 'SESSION_INVALID']

/** Where a new business gets its workspace: the portal of the hosted service. */
export const PORTAL_URL = 'https://tobrena.example'
const CONSOLE_SIGNUP_URL = `${PORTAL_URL}/?from=console`

type AccountClient = Pick<
  Client,
  | 'envelope'
  | 'request'
  | 'persist'
  | 'sync'
  | 'render'
  | 'showModal'
  | 'closeModal'
  | 'showError'
  | 'errorText'
  | 'uid'
>

export interface AccountDeps {
  native(): boolean
  connect: Session['connect']
  /** The page that an account's forgotten password leads to. */
  forgotPage?: string
  qrSvg?: QrDrawing
}

interface Challenge {
  twoFactor: string
  challenge: string
}

interface SignInAnswer extends Partial<Challenge> {
  principal?: Principal
  recoveryCodes?: string[]
}

const passwordLength = (password: string) => [...password].length
const TYPED_SECRET = html`autocapitalize="none" spellcheck="false"`

export function createConsoleLogin(client: AccountClient, deps: AccountDeps) {
  let ended: { code: string } | null = null

  const blocked = (): boolean => ended !== null && accountSession(client.envelope)
  const reset = (): void => {
    ended = null
  }
  const member = () => findById(client.envelope?.state.staff, client.envelope?.principal?.staffId)
  const identifier = (): string => member()?.email || member()?.id || ''

  function section(): Content {
    if (deps.native()) return ''
    const again = blocked()
    const own = { required: true, full: true }
    const account = field('account', t('consoleLogin.account'), again ? identifier() : '', 'text', {
      ...own,
      autocomplete: 'username',
      help: t('consoleLogin.accountHelp'),
      attrs: TYPED_SECRET,
    })
    const password = field('accountPassword', t('consoleLogin.password'), '', 'password', {
      ...own,
      autocomplete: 'current-password',
      attrs: TYPED_SECRET,
    })
    const forgot = deps.forgotPage && html`<a href="${deps.forgotPage}">${t('consoleLogin.forgot')}</a>`
    return html`<form id="account-login-form" class="launch-form">
      ${again && notice(t(`error.${ended?.code}` as TextKey), 'warn', { icon: 'lock' })}
      <h2>${t('consoleLogin.title')}</h2>
      <p id="account-login-error" class="modal-error" role="alert" hidden></p>
      ${account}${password}
      <button type="submit" class="primary">${t('consoleLogin.submit')}</button>
      ${forgot}${again && ghost(t('consoleLogin.other'), 'account-other')}
    </form>`
  }

  const ownerKeyTitle = (): Markup | '' =>
    deps.native() ? '' : html`<h2 class="launch-key">${uiIcon('lock')}${t('consoleLogin.ownerKey')}</h2>`

  const signupLink = (): Markup | '' =>
    deps.native()
      ? ''
      : html`<br><a href="${CONSOLE_SIGNUP_URL}" target="_blank" rel="noopener">${t('consoleLogin.signup')}</a>`

  async function resume(principal: Principal): Promise<void> {
    await client.persist((envelope) => ({ ...envelope, principal: { ...envelope.principal, ...principal } }))
    client.render()
    void client.sync(false)
  }

  /** The same member goes on over the workspace that is here; another one must not inherit what still waits. */
  async function finish(principal = {} as Principal): Promise<void> {
    const { envelope } = client
    const stored = envelope?.principal
    const same = stored?.staffId === principal.staffId && stored?.deviceId === principal.deviceId
    if (blocked() && same) {
      reset()
      await resume(principal)
      return
    }
    const count = pendingForServer(envelope)
    if (count) {
      await client.request('DELETE', '/api/session').catch(() => undefined)
      throw failure('consoleLogin.otherPending', {}, { count })
    }
    reset()
    await deps.connect({ signedIn: principal })
  }

  function showRecoveryCodes(codes: readonly string[]): void {
    client.showModal(t('twoFactor.recoveryTitle'), recoveryBody(codes), client.closeModal, {
      submit: t('twoFactor.recoverySaved'),
      name: 'two-factor-recovery',
    })
  }

  async function verifyCode(form: HTMLFormElement, challenge: string): Promise<void> {
    let answer: SignInAnswer
    try {
      const body = { challenge, code: readCode(form) }
      answer = (await client.request('POST', '/api/session/account/2fa', body)) as SignInAnswer
    } catch (error) {
      const typed = form.querySelector<HTMLInputElement>('[name="twoFactorCode"]')
      if (typed) typed.value = ''
      if (codeOf(error) !== 'TWO_FACTOR_EXPIRED') throw error
      client.closeModal()
      client.render()
      client.showError(error)
      return
    }
    client.closeModal()
    try {
      await finish(answer.principal)
    } catch (error) {
      client.showError(error)
    }
    // Two-step verification is on by now, whether or not the workspace opened: the codes show this once.
    if (answer.recoveryCodes?.length) showRecoveryCodes(answer.recoveryCodes)
  }

  async function secondStep({ twoFactor, challenge }: Challenge): Promise<void> {
    let body = html`<p>${t('twoFactor.verifyIntro')}</p>${codeField()}`
    if (twoFactor === 'enroll') {
      const setup = await client.request('POST', '/api/session/account/2fa/setup', { challenge })
      const { secret, uri } = setup as { secret: string; uri: string }
      body = html`<p>${t('twoFactor.enrollIntro')}</p>${setupBody(secret, uri, deps.qrSvg)}`
    }
    client.showModal(t('twoFactor.stepTitle'), body, (form) => verifyCode(form, challenge), {
      kind: 'sheet',
      submit: t('twoFactor.verify'),
      name: 'two-factor-step',
      autofocus: '[name="twoFactorCode"]',
    })
  }

  async function openAccount(account: string, password: string): Promise<SignInAnswer> {
    if (!account) throw failure('consoleLogin.accountRequired', { code: 'ACCOUNT_INPUT' })
    if (passwordLength(password) < ACCOUNT_PASSWORD_MIN) throw failure('error.ACCOUNT_PASSWORD_REQUIRED')
    const { envelope } = client
    const deviceId = accountSession(envelope) ? envelope?.deviceId : client.uid()
    return (await client.request('POST', '/api/session/account', { account, password, deviceId })) as SignInAnswer
  }

  async function signIn(form: HTMLFormElement): Promise<void> {
    const button = form.querySelector<HTMLButtonElement>('[type="submit"]')
    const password = form.querySelector<HTMLInputElement>('[name="accountPassword"]')
    clearRefusal(form)
    if (button) button.disabled = true
    try {
      const { account, accountPassword } = formValues(form)
      const answer = await openAccount(String(account ?? '').trim(), String(accountPassword ?? ''))
      if (answer.twoFactor) {
        if (password) password.value = ''
        if (button) button.disabled = false
        await secondStep({ twoFactor: answer.twoFactor, challenge: answer.challenge ?? '' })
        return
      }
      await finish(answer.principal)
    } catch (error) {
      if (password && codeOf(error) !== 'ACCOUNT_INPUT') password.value = ''
      if (button) button.disabled = false
      showRefusal(form, error, client)
    }
  }

  /** True when this answer of the server ended the account's sign-in: its page must show. The first reason stays. */
  function noteFailure(error: unknown): boolean {
    const { status, code = '' } = error as ServerError
    if (status !== 401 || ended || !accountSession(client.envelope)) return false
    ended = { code: SESSION_ENDED.includes(code) ? code : 'SESSION_INVALID' }
    return true
  }

  async function changePassword(form: HTMLFormElement, staffId: string): Promise<void> {
    const values = formValues(form)
    const password = String(values.newPassword ?? '')
    const length = passwordLength(password)
    if (length < ACCOUNT_PASSWORD_MIN || length > ACCOUNT_PASSWORD_MAX) throw failure('error.ACCOUNT_PASSWORD_WEAK')
    if (password !== values.confirmPassword) throw failure('staff.password.mismatch')
    try {
      await client.request('POST', '/api/accounts/password', {
        staffId,
        password,
        currentPassword: String(values.currentPassword ?? ''),
      })
    } catch (error) {
      throw codeOf(error) === 'ACCOUNT_PASSWORD_INVALID' ? failure('consoleLogin.password.wrongCurrent') : error
    }
    client.closeModal()
    // The server closed every sign-in of the member, this one too.
    ended = { code: 'SESSION_REVOKED' }
    client.render()
  }

  function passwordEditor(): void {
    const own = accountSession(client.envelope) ? member() : undefined
    if (!own) return
    const secret = (name: string, label: TextKey, autocomplete: string, help?: string) =>
      field(name, t(label), '', 'password', { required: true, full: true, autocomplete, help, attrs: TYPED_SECRET })
    const fields = [
      secret('currentPassword', 'staff.password.current', 'current-password'),
      secret('newPassword', 'staff.password.new', 'new-password', t('staff.password.newHelp')),
      secret('confirmPassword', 'staff.password.confirm', 'new-password'),
    ]
    client.showModal(t('consoleLogin.password.title'), fields, (form) => changePassword(form, own.id), {
      kind: 'sheet',
      name: 'own-password',
    })
  }

  const actions: ActionTable = { 'own-password': passwordEditor }
  return {
    section,
    ownerKeyTitle,
    signupLink,
    signIn,
    passwordEditor,
    noteFailure,
    blocked,
    identifier,
    reset,
    ended: () => ended,
    actions,
  }
}
