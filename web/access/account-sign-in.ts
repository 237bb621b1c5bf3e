import { findById } from '../../shared/core/validate.ts'
import { ACCOUNT_PASSWORD_MIN, passwordLength } from '../../shared/wire/password-rule.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { accountSession } from '../client/account-session.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { codeOf, failure } from '../device/failure.ts'
import { assertNothingPending, pendingForServer } from '../device/refused/quarantine.ts'
import type { ServerError } from '../device/transport.ts'
import { type TextKey, t } from '../i18n.ts'
import { clearField, formValues } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { ghost } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import {
  accountField,
  currentPasswordField,
  newPasswordFields,
  readNewPassword,
  secretField,
} from './password-fields.ts'
import { hostedServer, PORTAL_URL, signupUrl } from './portal.ts'
import type { Session } from './session.ts'
import { codeField, codeSheetOptions, readCode, showRecoveryCodes } from './two-factor.ts'
import type { setupBody } from './two-factor-setup.ts'

/**
 * Signs owners and managers in to the office, in a browser, with their own account. The session lasts until the server
 * ends it.
 */

export const SESSION_ENDED: readonly string[] = ['SESSION_EXPIRED', 'SESSION_REVOKED', 'SESSION_INVALID']

type AccountClient = Pick<Client, 'envelope' | 'request' | 'persist' | 'sync' | 'showError' | 'uid' | OpensSheets>

interface AccountDeps {
  connect: Session['connect']
  serverUrl: string
  forgotPasswordUrl: string
  loadTwoFactorSetup(): Promise<{ setupBody: typeof setupBody }>
}

interface TwoFactorChallenge {
  twoFactor: string
  challenge: string
}

interface SignInAnswer extends Partial<TwoFactorChallenge> {
  principal?: Principal
  recoveryCodes?: string[]
}

export function createConsoleLogin(client: AccountClient, deps: AccountDeps) {
  let endReason: { code: string } | null = null

  const isSessionEnded = (): boolean => endReason !== null && accountSession(client.envelope)
  const clearEndReason = (): void => {
    endReason = null
  }
  const signedInMember = () => findById(client.envelope?.state.staff, client.envelope?.principal?.staffId)
  /** Email address or id of the signed-in member. */
  const identifier = (): string => signedInMember()?.email || signedInMember()?.id || ''

  function signInForm(): Markup {
    const hasEnded = isSessionEnded()
    const account = accountField(hasEnded ? identifier() : '', t('consoleLogin.accountHelp'))
    const password = secretField('accountPassword', t('consoleLogin.password'), 'current-password')
    return html`<form id="account-login-form" class="launch-form stack">
      ${hasEnded && notice(t(`error.${endReason?.code}` as TextKey), 'warn', { icon: 'lock' })}
      <h2>${t('consoleLogin.title')}</h2>
      <p id="account-login-error" class="modal-error" role="alert" hidden></p>
      ${account}${password}
      <button type="submit" class="primary">${t('consoleLogin.submit')}</button>
      <a href="${deps.forgotPasswordUrl}">${t('consoleLogin.forgot')}</a>${hasEnded && ghost(t('consoleLogin.other'), 'account-other')}
    </form>`
  }

  const ownerKeyTitle = (): Markup => html`<h2 class="launch-key">${uiIcon('lock')}${t('consoleLogin.ownerKey')}</h2>`

  /** Links to the platform that hosts shops. False for a shop with its own server. */
  const signupLink = (): Markup | false =>
    hostedServer(deps.serverUrl, PORTAL_URL) &&
    html`<br><a href="${signupUrl(PORTAL_URL, 'console')}" target="_blank" rel="noopener">${t('consoleLogin.signup')}</a>`

  /** Keeps the workspace of this device, and syncs it. */
  async function resume(principal: Principal): Promise<void> {
    await client.persist((envelope) => ({ ...envelope, principal: { ...envelope.principal, ...principal } }))
    client.render()
    void client.sync(false)
  }

  /**
   * Resumes the workspace on this device if the same member signs in again after the server ended their session. For
   * anybody else it is replaced, which is refused as long as it has unsent commands.
   */
  async function finishSignIn(principal = {} as Principal): Promise<void> {
    const { envelope } = client
    const previous = envelope?.principal
    const isSameMember = previous?.staffId === principal.staffId && previous?.deviceId === principal.deviceId
    if (isSessionEnded() && isSameMember) {
      clearEndReason()
      await resume(principal)
      return
    }
    if (pendingForServer(envelope)) await client.request('DELETE', '/api/session').catch(() => undefined)
    assertNothingPending(envelope, 'consoleLogin.otherPending')
    clearEndReason()
    await deps.connect({ signedIn: principal })
  }

  async function verifyCode(form: HTMLFormElement, challenge: string): Promise<void> {
    let answer: SignInAnswer
    try {
      const body = { challenge, code: readCode(form) }
      answer = (await client.request('POST', '/api/session/account/2fa', body)) as SignInAnswer
    } catch (error) {
      clearField(form, 'twoFactorCode')
      if (codeOf(error) !== 'TWO_FACTOR_EXPIRED') throw error
      client.closeModal()
      client.render()
      client.showError(error)
      return
    }
    client.closeModal()
    // Two-step verification is on now, even if the workspace can't be opened, and the codes are only shown this once.
    const { recoveryCodes: codes } = answer
    await finishSignIn(answer.principal).finally(
      () => codes?.length && showRecoveryCodes(client, codes, client.closeModal),
    )
  }

  async function askSecondFactor({ twoFactor, challenge }: TwoFactorChallenge): Promise<void> {
    let body = html`<p>${t('twoFactor.verifyIntro')}</p>${codeField()}`
    if (twoFactor === 'enroll') {
      const setup = await client.request('POST', '/api/session/account/2fa/setup', { challenge })
      const { secret, uri } = setup as { secret: string; uri: string }
      const { setupBody } = await deps.loadTwoFactorSetup()
      body = html`<p>${t('twoFactor.enrollIntro')}</p>${setupBody(secret, uri)}`
    }
    const options = { ...codeSheetOptions('two-factor-step'), kind: 'sheet' } as const
    client.showModal(t('twoFactor.stepTitle'), body, (form) => verifyCode(form, challenge), options)
  }

  async function requestSignIn(account: string, password: string): Promise<SignInAnswer> {
    if (!account) throw failure('consoleLogin.accountRequired')
    if (passwordLength(password) < ACCOUNT_PASSWORD_MIN) throw failure('error.ACCOUNT_PASSWORD_REQUIRED')
    const { envelope } = client
    const deviceId = accountSession(envelope) ? envelope?.deviceId : client.uid()
    return (await client.request('POST', '/api/session/account', { account, password, deviceId })) as SignInAnswer
  }

  async function signIn(form: HTMLFormElement): Promise<void> {
    const clearPassword = () => clearField(form, 'accountPassword')
    try {
      const { account, accountPassword } = formValues(form)
      const answer = await requestSignIn(String(account ?? '').trim(), String(accountPassword ?? ''))
      if (answer.twoFactor) {
        clearPassword()
        await askSecondFactor({ twoFactor: answer.twoFactor, challenge: answer.challenge ?? '' })
        return
      }
      await finishSignIn(answer.principal)
    } catch (error) {
      // Keep a password that the server hasn't checked: it may be right.
      if ((error as ServerError).status !== undefined) clearPassword()
      throw error
    }
  }

  /**
   * If the error means that the server has ended the account's session, remembers the reason and returns true: the
   * sign-in must be shown. Returns false for later errors.
   */
  function noteFailure(error: unknown): boolean {
    const { status, code = '' } = error as ServerError
    if (status !== 401 || endReason || !accountSession(client.envelope)) return false
    endReason = { code: SESSION_ENDED.includes(code) ? code : 'SESSION_INVALID' }
    return true
  }

  async function changePassword(form: HTMLFormElement, staffId: string): Promise<void> {
    try {
      await client.request('POST', '/api/accounts/password', { staffId, ...readNewPassword(form) })
    } catch (error) {
      throw codeOf(error) === 'ACCOUNT_PASSWORD_INVALID' ? failure('consoleLogin.password.wrongCurrent') : error
    }
    client.closeModal()
    // The server has ended all sessions of the member, including this one.
    endReason = { code: 'SESSION_REVOKED' }
    client.render()
  }

  /** Opens the sheet in which users change their own password. @public */
  function passwordEditor(): void {
    const ownMember = accountSession(client.envelope) ? signedInMember() : undefined
    if (!ownMember) return
    const fields = [currentPasswordField(), ...newPasswordFields()]
    client.showModal(t('consoleLogin.password.title'), fields, (form) => changePassword(form, ownMember.id), {
      kind: 'sheet',
      name: 'own-password',
    })
  }

  const actions: ActionTable = { 'own-password': passwordEditor }
  return {
    section: signInForm,
    ownerKeyTitle,
    signupLink,
    signIn,
    passwordEditor,
    noteFailure,
    blocked: isSessionEnded,
    identifier,
    reset: clearEndReason,
    ended: () => endReason,
    actions,
  }
}
