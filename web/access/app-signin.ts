import { isPlainObject, type PlainObject } from '../../shared/core/validate.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { codeOf, failure } from '../device/failure.ts'
import type { Bridge } from '../device/hardware/bridge.ts'
import { assertNothingPending } from '../device/refused/quarantine.ts'
import { t } from '../i18n.ts'
import { showFormError } from '../shell/form-check.ts'
import { field } from '../ui/fields.ts'
import { clearField, formText, formValues } from '../ui/forms.ts'
import { fill, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { ghost, listGroup, listRow } from '../ui/kit.ts'
import { parsedAddress } from '../ui/web-address.ts'
import { TYPED_SECRET } from './password-fields.ts'
import { PIN_PATTERN } from './pin-pad.ts'
import {
  hasPlatform,
  hostedServer,
  knownWorkspace,
  portalBase,
  readLastSignIn,
  signupUrl,
  writeLastSignIn,
} from './portal.ts'
import type { ServerAccess } from './server-access.ts'
import type { Session } from './session.ts'
import { type Candidate, candidatesOf } from './sign-in-answer.ts'
import { codeField, codeSheet, readCode } from './two-factor.ts'

/** The Android app makes itself a till with its owner's account. It knows no server yet, and asks the portal. */

const FORM = 'app-signin-form'
const EMAIL = /^[^\s@]+@[^\s@]+$/
const LONGEST_PIN = 8
const LONGEST_NAME = 80
/** After these the whole sign-in starts anew. */
const DEAD: readonly unknown[] = [
  'ENROLL_TICKET_EXPIRED',
  'ENROLL_TICKET_INVALID',
  'TWO_FACTOR_EXPIRED',
  'TWO_FACTOR_LOCKED',
]

type SigninClient = Pick<Client, 'envelope' | 'state' | 'request' | 'showError' | 'errorText' | 'uid' | OpensSheets>

interface AppSigninDeps {
  page: Document
  bridge: Pick<Bridge, 'config' | 'offers'>
  access: Pick<ServerAccess, 'configure' | 'current'>
  connect: Session['connect']
  preferences: Pick<Storage, 'getItem' | 'setItem'> | undefined
}

/** A sign-in under way, in memory only. The password is in its first call and nowhere else. */
interface Flow {
  email: string
  deviceId: string
  choices: readonly Candidate[]
  entry?: Candidate
  storeId: string
  tillName: string
}

export function createAppSignin(client: SigninClient, deps: AppSigninDeps) {
  const { page, bridge, access, preferences } = deps
  let flow: Flow | null = null
  let advanced: boolean | null = null

  const portalUrl = () => portalBase(bridge.config())
  const formOnPage = () => page.getElementById(FORM) as HTMLFormElement | null
  const passwordIn = (form: HTMLFormElement | null) => form?.querySelector<HTMLInputElement>('[name="signinPassword"]')

  /** The app calls the one server it is set to: for the time of a call that is the portal, and no key goes there. */
  async function portal(path: string, body: object): Promise<PlainObject> {
    const [home, base] = [access.current(), portalUrl()]
    access.configure({ apiUrl: base, token: '' })
    try {
      const answer = await client.request('POST', path, body)
      return isPlainObject(answer) ? answer : {}
    } finally {
      if (home && home !== base) access.configure({ apiUrl: home })
    }
  }

  // ---------- what the launch screen shows ----------

  function form(): Markup {
    const last = readLastSignIn(preferences)
    const workspace = knownWorkspace(last, access.current(), portalUrl())
    const own = { full: true, attrs: TYPED_SECRET }
    const email = field('signinEmail', t('signin.email'), last.email ?? '', 'text', {
      ...own,
      inputmode: 'email',
      autocomplete: 'username',
    })
    const password = field('signinPassword', t('signin.password'), '', 'password', {
      ...own,
      autocomplete: 'current-password',
    })
    const reveal = html`<button type="button" class="icon-button" data-action="app-signin-reveal" aria-label="${t('signin.show')}" aria-pressed="false">${uiIcon('eye')}</button>`
    const forgot =
      workspace &&
      html`<a href="${workspace}/console/forgot" data-action="app-signin-forgot">${t('consoleLogin.forgot')}</a>`
    return html`<form id="${FORM}" class="launch-form stack">
      <p id="app-signin-error" class="modal-error" role="alert" hidden></p>
      ${email}<div class="revealed">${password}${reveal}</div>
      <button type="submit" class="primary">${t('signin.submit')}</button>${forgot}
    </form>`
  }

  /** Whoever has a server of their own finds its key form open; afterwards it stays as it was left. */
  function isAdvanced(): boolean {
    const shown = page.querySelector<HTMLDetailsElement>('.launch-advanced')
    if (shown) advanced = shown.open
    const server = access.current()
    return advanced ?? (server !== '' && !hostedServer(server, portalUrl()))
  }

  function more(ownerKeyForm: Markup): Markup {
    const scan = bridge.offers('scanBarcode') && ghost(t('enrollCode.scan'), 'enroll-scan', { icon: 'qr' })
    const portal = portalUrl()
    const links = html`<p class="launch-links"><button type="button" class="text-button" data-action="start-demo">${t('login.demo')}</button>${hasPlatform(portal) && html`<a href="${signupUrl(portal, 'app')}" data-action="app-signup">${t('signin.create')}</a>`}</p>`
    return html`<section class="stack"><h2 class="launch-key">${t('signin.deviceCode')}</h2>${scan}${ghost(t('enrollCode.enter'), 'enroll-code-entry', { icon: 'keypad' })}</section>${links}
      <details class="launch-advanced" ${isAdvanced() && html`open`}><summary>${t('signin.advanced')}</summary><p class="muted">${t('signin.advancedHelp')}</p>${ownerKeyForm}</details>`
  }

  function reveal(button: HTMLElement): void {
    const password = passwordIn(formOnPage())
    if (!password) return
    const shown = password.type === 'password'
    password.type = shown ? 'text' : 'password'
    button.setAttribute('aria-pressed', String(shown))
    button.setAttribute('aria-label', t(shown ? 'signin.hide' : 'signin.show'))
    fill(button, uiIcon(shown ? 'eye-off' : 'eye'))
    password.focus({ preventScroll: true })
  }

  // ---------- the steps ----------

  /** Ends the sign-in, and says why where it began. */
  function restart(error: unknown): void {
    flow = null
    client.closeModal()
    const form = formOnPage()
    const password = passwordIn(form)
    if (password) password.value = ''
    if (form) showFormError(form, error, client)
    else client.showError(error)
    password?.focus({ preventScroll: true })
  }

  /** A step's failure stays in its sheet, unless it ends the whole sign-in. */
  async function step<T>(work: () => Promise<T>): Promise<T | null> {
    try {
      return await work()
    } catch (error) {
      if (!DEAD.includes(codeOf(error))) throw error
      restart(error)
      return null
    }
  }

  const invalid = () => failure('error.ACCOUNT_INVALID')

  function enter(entry: Candidate): void {
    if (entry.twoFactor) askCode(entry)
    else chooseStore(entry)
  }

  async function signIn(form: HTMLFormElement): Promise<void> {
    const { signinEmail, signinPassword } = formValues(form)
    const email = String(signinEmail ?? '').trim()
    if (!EMAIL.test(email)) throw failure('signin.emailRequired')
    if (!signinPassword) throw failure('signin.passwordRequired')
    try {
      assertNothingPending(client.envelope)
      const deviceId = bridge.config().deviceId || client.uid()
      const answer = await portal('/api/app/signin', { email, password: signinPassword, deviceId })
      const choices = candidatesOf(answer)
      flow = { email, deviceId, choices, storeId: '', tillName: '' }
      const [only] = choices
      if (!only) throw invalid()
      if (choices.length > 1) chooseWorkspace(choices)
      else enter(only)
    } catch (error) {
      flow = null
      clearField(form, 'signinPassword')
      throw error
    }
  }

  function chooseWorkspace(choices: readonly Candidate[]): void {
    const rows = choices.map(({ workspace: { name, slug, apiUrl } }, at) => {
      const subtitle = parsedAddress(apiUrl)?.hostname ?? slug
      return listRow({ leading: uiIcon('store'), title: name, subtitle, action: 'app-signin-workspace', id: at })
    })
    const body = html`<p>${t('signin.workspaceIntro')}</p>${listGroup(rows)}`
    client.showModal(t('signin.workspaceTitle'), body, null, { footer: false, name: 'app-signin-workspace' })
  }

  function takeWorkspace({ dataset }: HTMLElement): void {
    const entry = flow?.choices[Number(dataset.id)]
    if (!entry) return
    client.closeModal()
    try {
      enter(entry)
    } catch (error) {
      restart(error)
    }
  }

  /** Setting two-step verification up takes a page of its own, which the office has. */
  function askCode(before: Candidate): void {
    if (before.twoFactor === 'enroll') throw failure('error.TWO_FACTOR_SETUP_IN_CONSOLE')
    const { workspace, challenge } = before
    const submit = async (form: HTMLFormElement) => {
      const code = readCode(form)
      const { email, deviceId } = flow ?? {}
      const body = { email, deviceId, challenge, code, workspace: workspace.slug }
      try {
        const answer = await step(() => portal('/api/app/signin', body))
        if (!answer) return
        const found = candidatesOf(answer).filter((entry) => entry.ticket)
        const entry = found.length > 1 ? found.find((one) => one.workspace.slug === workspace.slug) : found[0]
        if (!entry) throw invalid()
        const { slug, name, apiUrl } = entry.workspace
        const known = {
          slug: slug || workspace.slug,
          name: name || workspace.name,
          apiUrl: apiUrl || workspace.apiUrl,
        }
        chooseStore({ ...entry, workspace: known })
      } catch (error) {
        clearField(form, 'twoFactorCode')
        throw error
      }
    }
    const line = workspace.name && html`<p>${t('signin.workspaceLine', { name: workspace.name })}</p>`
    const body = html`<p>${t('twoFactor.verifyIntro')}</p>${line}${codeField()}`
    client.showModal(t('twoFactor.stepTitle'), body, submit, codeSheet('app-signin-2fa'))
  }

  function chooseStore(entry: Candidate): void {
    const { stores, workspace } = entry
    const [only] = stores
    if (!only) throw failure('error.NO_ENROLLABLE_STORE')
    if (flow) flow.entry = entry
    if (stores.length === 1) {
      nameTill(only.id)
      return
    }
    const rows = stores.map(({ id, name }) =>
      listRow({ leading: uiIcon('store'), title: name, action: 'app-signin-store', id }),
    )
    const body = html`<p>${t('signin.storeIntro', { workspace: workspace.name })}</p>${listGroup(rows)}`
    client.showModal(t('signin.storeTitle'), body, null, { footer: false, name: 'app-signin-store' })
  }

  function nameTill(storeId: string): void {
    const entry = flow?.entry
    if (!flow || !entry) return
    flow.storeId = storeId
    const store = nameOfStore(entry, storeId)
    const intro = t('signin.tillIntro', { name: entry.name || flow.email, store })
    const name = field('tillName', t('enroll.name'), flow.tillName || t('enroll.defaultName'), 'text', {
      full: true,
      attrs: html`maxlength="${LONGEST_NAME}"`,
    })
    const submit = async (form: HTMLFormElement) => {
      const tillName = formText(form, 'tillName')
      if (!tillName) throw failure('signin.tillRequired')
      if (flow) flow.tillName = tillName
      if (entry.hasPin) await enrol()
      else choosePin(entry)
    }
    client.showModal(t('signin.tillTitle'), html`<p>${intro}</p>${name}`, submit, {
      submit: t(entry.hasPin ? 'enrollCode.submit' : 'signin.next'),
      cta: true,
      name: 'app-signin-till',
    })
  }

  function choosePin(entry: Candidate): void {
    const attrs = html`maxlength="${LONGEST_PIN}"`
    const own = { full: true, inputmode: 'numeric', autocomplete: 'new-password', attrs }
    const body = html`<p>${t('signin.pinIntro', { name: entry.name || flow?.email })}</p>${field('signinPin', t('onboarding.pin'), '', 'password', own)}${field('signinPinConfirm', t('onboarding.pinConfirm'), '', 'password', own)}`
    const submit = async (form: HTMLFormElement) => {
      const { signinPin, signinPinConfirm } = formValues(form)
      const pin = String(signinPin ?? '')
      const wrong = !PIN_PATTERN.test(pin) ? 'edit.pinFormat' : pin !== signinPinConfirm && 'onboarding.pinMismatch'
      if (wrong) {
        clearField(form, 'signinPinConfirm')
        throw failure(wrong)
      }
      await enrol(pin)
    }
    client.showModal(t('signin.pinTitle'), body, submit, {
      submit: t('enrollCode.submit'),
      cta: true,
      name: 'app-signin-pin',
      autofocus: '[name="signinPin"]',
    })
  }

  /** The key of the new till, and what is to be told about the PIN. */
  async function requestTill({ deviceId, tillName: name, storeId }: Flow, entry: Candidate, pin?: string) {
    const call = (more = {}) => {
      const { workspace, ticket } = entry
      return portal('/api/app/enroll', { workspace: workspace.slug, ticket, deviceId, name, storeId, ...more })
    }
    if (pin === undefined) return { answer: await call() }
    try {
      const answer = await call({ pin })
      return { answer, ...(answer.pinSet === false && { note: t('signin.pinNotSet') }) }
    } catch (error) {
      // The member got one meanwhile, on another till or in the office: it opens this till too.
      if (codeOf(error) !== 'PIN_ALREADY_SET') throw error
      entry.hasPin = true
      return { answer: await call(), note: t('error.PIN_ALREADY_SET') }
    }
  }

  async function enrol(pin?: string): Promise<void> {
    const now = flow
    const entry = now?.entry
    if (!now || !entry) return
    const made = await step(() => requestTill(now, entry, pin))
    if (!made) return
    const { answer, note } = made
    const [apiUrl, token] = [String(answer.apiUrl ?? '').trim(), String(answer.token ?? '')]
    if (!apiUrl || !token) throw failure('enroll.noToken')
    const { workspace } = entry
    writeLastSignIn(preferences, { email: now.email, apiUrl: workspace.apiUrl, workspace: workspace.name })
    flow = null
    client.closeModal()
    await deps.connect({ apiUrl, token, deviceId: String(answer.deviceId ?? '') })
    const storeId = String(answer.storeId || now.storeId)
    client.toast(t('enrollCode.done', { store: nameOfStore(client.state, storeId) }))
    if (note) client.toast(note, { error: true })
  }

  /** The app hands pages of elsewhere to the system's browser. */
  const leave = (link: HTMLElement) => page.defaultView?.location.assign((link as HTMLAnchorElement).href)

  const actions: ActionTable = {
    'app-signin-reveal': reveal,
    'app-signin-workspace': takeWorkspace,
    'app-signin-store': ({ dataset }) => nameTill(dataset.id ?? ''),
    'app-signup': leave,
    'app-signin-forgot': leave,
  }
  return { form, more, actions, forms: { [FORM]: signIn } }
}
