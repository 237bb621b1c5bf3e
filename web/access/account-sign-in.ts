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
import { codeField, codeSheet, readCode, showRecoveryCodes } from './two-factor.ts'
import type { setupBody } from './two-factor-setup.ts'

/** An owner or a manager opens the office in a browser with an account of their own, until the server ends it. */

export const SESSION_ENDED: readonly string[] = ['SESSION_EXPIRED', 'SESSION_REVOKED', 'SESSION_INVALID']

type AccountClient = Pick<Client, 'envelope' | 'request' | 'persist' | 'sync' | 'showError' | 'uid' | OpensSheets>

interface AccountDeps {
  connect: Session['connect']
  /** Where the shop's server is. */
  home: string
  /** The page that an account's forgotten password leads to. */
  forgotPage: string
  bringSetup(): Promise<{ setupBody: typeof setupBody }>
}

interface Challenge {
  twoFactor: string
  challenge: string
}

interface SignInAnswer extends Partial<Challenge> {
  principal?: Principal
  recoveryCodes?: string[]
}

export function createConsoleLogin(client: AccountClient, deps: AccountDeps) {
  let ended: { code: string } | null = null

  const blocked = (): boolean => ended !== null && accountSession(client.envelope)
  const reset = (): void => {
    ended = null
  }
  const member = () => findById(client.envelope?.state.staff, client.envelope?.principal?.staffId)
  const identifier = (): string => member()?.email || member()?.id || ''

  function section(): Markup {
    const again = blocked()
    const account = accountField(again ? identifier() : '', t('consoleLogin.accountHelp'))
    const password = secretField('accountPassword', t('consoleLogin.password'), 'current-password')
    return html`<form id="account-login-form" class="launch-form stack">
      ${again && notice(t(`error.${ended?.code}` as TextKey), 'warn', { icon: 'lock' })}
      <h2>${t('consoleLogin.title')}</h2>
      <p id="account-login-error" class="modal-error" role="alert" hidden></p>
      ${account}${password}
      <button type="submit" class="primary">${t('consoleLogin.submit')}</button>
      <a href="${deps.forgotPage}">${t('consoleLogin.forgot')}</a>${again && ghost(t('consoleLogin.other'), 'account-other')}
    </form>`
  }

  const ownerKeyTitle = (): Markup => html`<h2 class="launch-key">${uiIcon('lock')}${t('consoleLogin.ownerKey')}</h2>`

  /** Leads to the platform that gives out shops. One with a server of its own belongs to none. */
  const signupLink = (): Markup | false =>
    hostedServer(deps.home, PORTAL_URL) &&
    html`<br><a href="${signupUrl(PORTAL_URL, 'console')}" target="_blank" rel="noopener">${t('consoleLogin.signup')}</a>`

  async function resume(principal: Principal): Promise<void> {
    await client.persist((envelope) => ({ ...envelope, principal: { ...envelope.principal, ...principal } }))
    client.render()
    void client.sync(false)
  }

  /** The same member goes on with the workspace that is here. Another one must not inherit work that still waits in it. */
  async function finish(principal = {} as Principal): Promise<void> {
    const { envelope } = client
    const stored = envelope?.principal
    const same = stored?.staffId === principal.staffId && stored?.deviceId === principal.deviceId
    if (blocked() && same) {
      reset()
      await resume(principal)
      return
    }
    if (pendingForServer(envelope)) await client.request('DELETE', '/api/session').catch(() => undefined)
    assertNothingPending(envelope, 'consoleLogin.otherPending')
    reset()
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
    // Two-step verification is on by now, whether or not the workspace opens: the codes show this once.
    const { recoveryCodes: codes } = answer
    await finish(answer.principal).finally(() => codes?.length && showRecoveryCodes(client, codes, client.closeModal))
  }

  async function secondStep({ twoFactor, challenge }: Challenge): Promise<void> {
    let body = html`<p>${t('twoFactor.verifyIntro')}</p>${codeField()}`
    if (twoFactor === 'enroll') {
      const setup = await client.request('POST', '/api/session/account/2fa/setup', { challenge })
      const { secret, uri } = setup as { secret: string; uri: string }
      const { setupBody } = await deps.bringSetup()
      body = html`<p>${t('twoFactor.enrollIntro')}</p>${setupBody(secret, uri)}`
    }
    const options = { ...codeSheet('two-factor-step'), kind: 'sheet' } as const
    client.showModal(t('twoFactor.stepTitle'), body, (form) => verifyCode(form, challenge), options)
  }

  async function openAccount(account: string, password: string): Promise<SignInAnswer> {
    if (!account) throw failure('consoleLogin.accountRequired')
    if (passwordLength(password) < ACCOUNT_PASSWORD_MIN) throw failure('error.ACCOUNT_PASSWORD_REQUIRED')
    const { envelope } = client
    const deviceId = accountSession(envelope) ? envelope?.deviceId : client.uid()
    return (await client.request('POST', '/api/session/account', { account, password, deviceId })) as SignInAnswer
  }

  async function signIn(form: HTMLFormElement): Promise<void> {
    const empty = () => clearField(form, 'accountPassword')
    try {
      const { account, accountPassword } = formValues(form)
      const answer = await openAccount(String(account ?? '').trim(), String(accountPassword ?? ''))
      if (answer.twoFactor) {
        empty()
        await secondStep({ twoFactor: answer.twoFactor, challenge: answer.challenge ?? '' })
        return
      }
      await finish(answer.principal)
    } catch (error) {
      // A password that no server has judged may be right: it stays in its field.
      if ((error as ServerError).status !== undefined) empty()
      throw error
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
    try {
      await client.request('POST', '/api/accounts/password', { staffId, ...readNewPassword(form) })
    } catch (error) {
      throw codeOf(error) === 'ACCOUNT_PASSWORD_INVALID' ? failure('consoleLogin.password.wrongCurrent') : error
    }
    client.closeModal()
    // The server closed every sign-in of the member, this one too.
    ended = { code: 'SESSION_REVOKED' }
    client.render()
  }

  /** @public */
  function passwordEditor(): void {
    const own = accountSession(client.envelope) ? member() : undefined
    if (!own) return
    const fields = [currentPasswordField(), ...newPasswordFields()]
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
