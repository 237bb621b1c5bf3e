/*
 * Leads an owner from the launch form to a connected till: account, workspace, code, store, till
 * name and PIN, leaving out the questions that the answers make needless. Each step opens the
 * sheet of the next, and the shared `flow` carries what is known so far. It is set to null when
 * the sign-in ends or has to restart, and a workspace or store row tapped after that does nothing.
 * Requests go through `callPortal`, which switches the app's server while they run.
 * `enrollAndConnect` comes last: it trades the ticket for an address and a token and hands them to
 * `connect`.
 */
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
import { SECRET_INPUT_ATTRS } from './password-fields.ts'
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
import { type Candidate, parseCandidates } from './sign-in-answer.ts'
import { codeField, codeSheetOptions, readCode } from './two-factor.ts'

/**
 * Sets up the Android app as a till with the owner's account. The app doesn't know the shop's server yet, so it asks
 * the portal.
 */

const FORM_ID = 'app-signin-form'
const EMAIL_PATTERN = /^[^\s@]+@[^\s@]+$/
/**
 * Only limits typing in the PIN fields; `PIN_PATTERN` decides whether a PIN is accepted.
 */
const MAX_PIN_LENGTH = 8
const MAX_NAME_LENGTH = 80
/** Error codes after which the whole sign-in must be repeated. */
const RESTART_CODES: readonly unknown[] = [
  'ENROLL_TICKET_EXPIRED',
  'ENROLL_TICKET_INVALID',
  'TWO_FACTOR_EXPIRED',
  'TWO_FACTOR_LOCKED',
]

type SigninClient = Pick<Client, 'envelope' | 'state' | 'request' | 'showError' | 'errorText' | 'uid' | OpensSheets>

/**
 * `access` must steer the same app that `client.request` sends from, since `callPortal` changes
 * the address in one and then relies on it in the other.
 */
interface AppSigninDeps {
  page: Document
  bridge: Pick<Bridge, 'config' | 'offers'>
  access: Pick<ServerAccess, 'configure' | 'serverUrl'>
  connect: Session['connect']
  preferences: Pick<Storage, 'getItem' | 'setItem'> | undefined
}

/** A sign-in in progress, only in memory. The password is sent with the first request and never kept. */
interface SignInFlow {
  email: string
  deviceId: string
  /**
   * The rows of the workspace sheet refer to these by index, so the order must not change during a
   * sign-in.
   */
  choices: readonly Candidate[]
  /**
   * Missing until `askStore` gets a candidate with at least one store. `askTillName` and
   * `enrollAndConnect` do nothing without it.
   */
  entry?: Candidate
  storeId: string
  /**
   * Offered again if the name sheet is opened once more in the same sign-in.
   */
  tillName: string
}

export function createAppSignin(client: SigninClient, deps: AppSigninDeps) {
  const { page, bridge, access, preferences } = deps
  let flow: SignInFlow | null = null
  // Null until the details element has been found on the page once; until then the default in
  // `showsAdvanced` applies.
  let isAdvancedOpen: boolean | null = null

  const portalUrl = () => portalBase(bridge.config())
  const findForm = () => page.getElementById(FORM_ID) as HTMLFormElement | null
  const findPasswordInput = (form: HTMLFormElement | null) =>
    form?.querySelector<HTMLInputElement>('[name="signinPassword"]')

  /**
   * Posts to the portal. The app can only call the server that it is configured for, so this is changed during the
   * request, without a key.
   */
  async function callPortal(path: string, body: object): Promise<PlainObject> {
    // The app's own address must be read before the switch, or there would be nothing to go back
    // to.
    const [ownUrl, portalAddress] = [access.serverUrl(), portalUrl()]
    access.configure({ apiUrl: portalAddress, token: '' })
    try {
      const answer = await client.request('POST', path, body)
      // Any other answer becomes an empty object, so callers find no candidates or no token and
      // fail with their own error.
      return isPlainObject(answer) ? answer : {}
    } finally {
      // Runs after a failed request, too. An app without a server of its own has nothing to
      // restore and stays set to the portal.
      if (ownUrl && ownUrl !== portalAddress) access.configure({ apiUrl: ownUrl })
    }
  }

  // ---------- launch screen ----------

  function signInForm(): Markup {
    // The last sign-in fills in the email and helps to find the workspace. The link for a
    // forgotten password leads to that workspace, so it is left out when none is known.
    const lastSignIn = readLastSignIn(preferences)
    const workspace = knownWorkspace(lastSignIn, access.serverUrl(), portalUrl())
    const fieldOptions = { full: true, attrs: SECRET_INPUT_ATTRS }
    const email = field('signinEmail', t('signin.email'), lastSignIn.email ?? '', 'text', {
      ...fieldOptions,
      inputmode: 'email',
      autocomplete: 'username',
    })
    const password = field('signinPassword', t('signin.password'), '', 'password', {
      ...fieldOptions,
      autocomplete: 'current-password',
    })
    const reveal = html`<button type="button" class="icon-button" data-action="app-signin-reveal" aria-label="${t('signin.show')}" aria-pressed="false">${uiIcon('eye')}</button>`
    const forgot =
      workspace &&
      html`<a href="${workspace}/console/forgot" data-action="app-signin-forgot">${t('consoleLogin.forgot')}</a>`
    return html`<form id="${FORM_ID}" class="launch-form stack">
      <p id="app-signin-error" class="modal-error" role="alert" hidden></p>
      ${email}<div class="revealed">${password}${reveal}</div>
      <button type="submit" class="primary">${t('signin.submit')}</button>${forgot}
    </form>`
  }

  /**
   * Open at first if the shop has its own server, since the form for its key is there. Then it stays as the user left
   * it.
   */
  function showsAdvanced(): boolean {
    // An element already on the page shows what the user did last, so its state is carried over
    // into the new markup.
    const details = page.querySelector<HTMLDetailsElement>('.launch-advanced')
    if (details) isAdvancedOpen = details.open
    const server = access.serverUrl()
    return isAdvancedOpen ?? (server !== '' && !hostedServer(server, portalUrl()))
  }

  function otherSignIns(ownerKeyForm: Markup): Markup {
    // The button is shown only if the device can scan; entering the code by hand is offered in
    // either case.
    const scanButton = bridge.offers('scanBarcode') && ghost(t('enrollCode.scan'), 'enroll-scan', { icon: 'qr' })
    const portal = portalUrl()
    const links = html`<p class="launch-links"><button type="button" class="text-button" data-action="start-demo">${t('login.demo')}</button>${hasPlatform(portal) && html`<a href="${signupUrl(portal, 'app')}" data-action="app-signup">${t('signin.create')}</a>`}</p>`
    return html`<section class="stack"><h2 class="launch-key">${t('signin.deviceCode')}</h2>${scanButton}${ghost(t('enrollCode.enter'), 'enroll-code-entry', { icon: 'keypad' })}</section>${links}
      <details class="launch-advanced" ${showsAdvanced() && html`open`}><summary>${t('signin.advanced')}</summary><p class="muted">${t('signin.advancedHelp')}</p>${ownerKeyForm}</details>`
  }

  // The input's type is the state: it changes between `password` and `text`, and the button's
  // label, icon and pressed state follow from it. The focus then goes to the field so that typing
  // can continue.
  function togglePasswordVisibility(button: HTMLElement): void {
    const password = findPasswordInput(findForm())
    if (!password) return
    const shouldShow = password.type === 'password'
    password.type = shouldShow ? 'text' : 'password'
    button.setAttribute('aria-pressed', String(shouldShow))
    button.setAttribute('aria-label', t(shouldShow ? 'signin.hide' : 'signin.show'))
    fill(button, uiIcon(shouldShow ? 'eye-off' : 'eye'))
    password.focus({ preventScroll: true })
  }

  // ---------- steps of the sign-in ----------

  /** Ends the sign-in and shows the reason on its form. */
  function restart(error: unknown): void {
    // Cleared along with the sheet, so that the next attempt has to start from the form with a new
    // request.
    flow = null
    client.closeModal()
    const form = findForm()
    const password = findPasswordInput(form)
    if (password) password.value = ''
    // The form may not be on the page at this moment; then the client shows the error itself.
    if (form) showFormError(form, error, client)
    else client.showError(error)
    password?.focus({ preventScroll: true })
  }

  /**
   * Leaves errors to the open sheet, except those that end the whole sign-in: then it is restarted, and the result is
   * null.
   */
  async function runStep<T>(work: () => Promise<T>): Promise<T | null> {
    // The steps passed in resolve to objects, so callers can take null to mean that the sign-in
    // has ended and they must stop.
    try {
      return await work()
    } catch (error) {
      // `TWO_FACTOR_EXPIRED` closes the sheet and goes back to the form, while a code outside the
      // list is thrown on, so the sheet stays open for another try.
      if (!RESTART_CODES.includes(codeOf(error))) throw error
      restart(error)
      return null
    }
  }

  const invalidAccountError = () => failure('error.ACCOUNT_INVALID')

  // This can throw before a sheet opens, if two-step verification isn't set up or there is no
  // store. Both callers catch that and end the flow.
  function continueSignIn(entry: Candidate): void {
    if (entry.twoFactor) askCode(entry)
    else askStore(entry)
  }

  async function signIn(form: HTMLFormElement): Promise<void> {
    const { signinEmail, signinPassword } = formValues(form)
    const email = String(signinEmail ?? '').trim()
    if (!EMAIL_PATTERN.test(email)) throw failure('signin.emailRequired')
    if (!signinPassword) throw failure('signin.passwordRequired')
    // The checks above throw outside this `try`, so a mistyped email leaves the password in its
    // field. From here on, a failure clears it.
    try {
      // Comes before the request, so that an objection stops the sign-in while the app's server is
      // still unchanged.
      assertNothingPending(client.envelope)
      // An empty id is replaced as well. The id is kept in `flow`, since the code and the
      // enrollment must be sent with the same one.
      const deviceId = bridge.config().deviceId || client.uid()
      const answer = await callPortal('/api/app/signin', { email, password: signinPassword, deviceId })
      const choices = parseCandidates(answer)
      // Set before the next step runs, because `askStore` and `askTillName` write into it. The
      // `catch` removes it again.
      flow = { email, deviceId, choices, storeId: '', tillName: '' }
      const [firstEntry] = choices
      if (!firstEntry) throw invalidAccountError()
      if (choices.length > 1) showWorkspaces(choices)
      else continueSignIn(firstEntry)
    } catch (error) {
      flow = null
      clearField(form, 'signinPassword')
      throw error
    }
  }

  function showWorkspaces(choices: readonly Candidate[]): void {
    const rows = choices.map(({ workspace: { name, slug, apiUrl } }, index) => {
      // Names alone may not tell two workspaces apart, so the row adds the host name, or the slug
      // if the address can't be parsed.
      const subtitle = parsedAddress(apiUrl)?.hostname ?? slug
      return listRow({ leading: uiIcon('store'), title: name, subtitle, action: 'app-signin-workspace', id: index })
    })
    const body = html`<p>${t('signin.workspaceIntro')}</p>${listGroup(rows)}`
    client.showModal(t('signin.workspaceTitle'), body, null, { footer: false, name: 'app-signin-workspace' })
  }

  function selectWorkspace({ dataset }: HTMLElement): void {
    // Without a flow, or with an id that is no valid index, this is undefined and the tap is
    // ignored.
    const entry = flow?.choices[Number(dataset.id)]
    if (!entry) return
    // Closed before the next step, which opens a sheet of its own. If that step throws, no sheet
    // is left to show the error, so `restart` puts it on the form.
    client.closeModal()
    try {
      continueSignIn(entry)
    } catch (error) {
      restart(error)
    }
  }

  /** Two-step verification can be set up in the office, but not here. */
  function askCode(entry: Candidate): void {
    if (entry.twoFactor === 'enroll') throw failure('error.TWO_FACTOR_SETUP_IN_CONSOLE')
    const { workspace, challenge } = entry
    const submit = async (form: HTMLFormElement) => {
      const code = readCode(form)
      const { email, deviceId } = flow ?? {}
      // The challenge from the first answer takes the place of the password, which is no longer at
      // hand.
      const body = { email, deviceId, challenge, code, workspace: workspace.slug }
      try {
        const answer = await runStep(() => callPortal('/api/app/signin', body))
        if (!answer) return
        // Only a candidate with a ticket can be enrolled, so one that still asks for a code
        // doesn't count as signed in.
        const entries = parseCandidates(answer).filter((candidate) => candidate.ticket)
        // A single candidate is taken whatever its slug. Among several, only the workspace that
        // the code was asked for will do.
        const signedInEntry =
          entries.length > 1 ? entries.find((candidate) => candidate.workspace.slug === workspace.slug) : entries[0]
        if (!signedInEntry) throw invalidAccountError()
        const { slug, name, apiUrl } = signedInEntry.workspace
        // The second answer may leave out details that the first one had: an empty name after an
        // earlier `Bar` gives `Bar`.
        const completeWorkspace = {
          slug: slug || workspace.slug,
          name: name || workspace.name,
          apiUrl: apiUrl || workspace.apiUrl,
        }
        askStore({ ...signedInEntry, workspace: completeWorkspace })
      } catch (error) {
        clearField(form, 'twoFactorCode')
        throw error
      }
    }
    const workspaceLine = workspace.name && html`<p>${t('signin.workspaceLine', { name: workspace.name })}</p>`
    const body = html`<p>${t('twoFactor.verifyIntro')}</p>${workspaceLine}${codeField()}`
    client.showModal(t('twoFactor.stepTitle'), body, submit, codeSheetOptions('app-signin-2fa'))
  }

  /** Asks nothing if there is only one store. */
  function askStore(entry: Candidate): void {
    const { stores, workspace } = entry
    const [firstStore] = stores
    if (!firstStore) throw failure('error.NO_ENROLLABLE_STORE')
    // Stored after the check above, so an entry in `flow` has at least one store.
    if (flow) flow.entry = entry
    if (stores.length === 1) {
      askTillName(firstStore.id)
      return
    }
    const rows = stores.map(({ id, name }) =>
      listRow({ leading: uiIcon('store'), title: name, action: 'app-signin-store', id }),
    )
    const body = html`<p>${t('signin.storeIntro', { workspace: workspace.name })}</p>${listGroup(rows)}`
    client.showModal(t('signin.storeTitle'), body, null, { footer: false, name: 'app-signin-store' })
  }

  function askTillName(storeId: string): void {
    const entry = flow?.entry
    if (!flow || !entry) return
    // The id comes from the only store or from the tapped row, and `enrollAndConnect` sends it
    // later.
    flow.storeId = storeId
    const store = nameOfStore(entry, storeId)
    const intro = t('signin.tillIntro', { name: entry.name || flow.email, store })
    const name = field('tillName', t('enroll.name'), flow.tillName || t('enroll.defaultName'), 'text', {
      full: true,
      attrs: html`maxlength="${MAX_NAME_LENGTH}"`,
    })
    const submit = async (form: HTMLFormElement) => {
      const tillName = formText(form, 'tillName')
      if (!tillName) throw failure('signin.tillRequired')
      // Saved before the request, so the name outlasts a failed one. `flow` is checked again
      // because it may have ended while the sheet was open.
      if (flow) flow.tillName = tillName
      // Read on submit rather than when the sheet opens, since `requestTill` can set `hasPin` in
      // between.
      if (entry.hasPin) await enrollAndConnect()
      else askNewPin(entry)
    }
    client.showModal(t('signin.tillTitle'), html`<p>${intro}</p>${name}`, submit, {
      submit: t(entry.hasPin ? 'enrollCode.submit' : 'signin.next'),
      cta: true,
      name: 'app-signin-till',
    })
  }

  function askNewPin(entry: Candidate): void {
    const attrs = html`maxlength="${MAX_PIN_LENGTH}"`
    const fieldOptions = { full: true, inputmode: 'numeric', autocomplete: 'new-password', attrs }
    const body = html`<p>${t('signin.pinIntro', { name: entry.name || flow?.email })}</p>${field('signinPin', t('onboarding.pin'), '', 'password', fieldOptions)}${field('signinPinConfirm', t('onboarding.pinConfirm'), '', 'password', fieldOptions)}`
    const submit = async (form: HTMLFormElement) => {
      const { signinPin, signinPinConfirm } = formValues(form)
      const pin = String(signinPin ?? '')
      // The format is checked first: `12a` fails there, while `4712` repeated as `4713` fails the
      // comparison. If both checks pass, the result is false.
      const errorKey = !PIN_PATTERN.test(pin) ? 'edit.pinFormat' : pin !== signinPinConfirm && 'onboarding.pinMismatch'
      if (errorKey) {
        // The first field keeps its text, so only the repetition has to be typed again.
        clearField(form, 'signinPinConfirm')
        throw failure(errorKey)
      }
      await enrollAndConnect(pin)
    }
    client.showModal(t('signin.pinTitle'), body, submit, {
      submit: t('enrollCode.submit'),
      cta: true,
      name: 'app-signin-pin',
      autofocus: '[name="signinPin"]',
    })
  }

  /** Enrolls the device. `note` says why the PIN was not set. */
  async function requestTill({ deviceId, tillName: name, storeId }: SignInFlow, entry: Candidate, pin?: string) {
    // Both attempts below use the same ticket, device, name and store; they differ only in the
    // PIN.
    const enroll = (extraFields = {}) => {
      const { workspace, ticket } = entry
      return callPortal('/api/app/enroll', {
        workspace: workspace.slug,
        ticket,
        deviceId,
        name,
        storeId,
        ...extraFields,
      })
    }
    if (pin === undefined) return { answer: await enroll() }
    try {
      const answer = await enroll({ pin })
      // Only an explicit `false` gives the note; an answer without `pinSet` counts as a success.
      return { answer, ...(answer.pinSet === false && { note: t('signin.pinNotSet') }) }
    } catch (error) {
      // The member has got a PIN on another till or in the office. It opens this till, too.
      if (codeOf(error) !== 'PIN_ALREADY_SET') throw error
      // Noted on the shared candidate, so the name sheet no longer leads to a new PIN if it is
      // used again.
      entry.hasPin = true
      return { answer: await enroll(), note: t('error.PIN_ALREADY_SET') }
    }
  }

  async function enrollAndConnect(pin?: string): Promise<void> {
    // Held in a local constant, since the email and the store are still needed after `flow` is
    // cleared.
    const currentFlow = flow
    const entry = currentFlow?.entry
    if (!currentFlow || !entry) return
    const result = await runStep(() => requestTill(currentFlow, entry, pin))
    if (!result) return
    const { answer, note } = result
    const [apiUrl, token] = [String(answer.apiUrl ?? '').trim(), String(answer.token ?? '')]
    // Comes before anything is stored or closed, so an answer without an address or token leaves
    // the sheet open with this error.
    if (!apiUrl || !token) throw failure('enroll.noToken')
    const { workspace } = entry
    // Remembers the workspace's address from the candidate, not the one in the answer, and leaves
    // the token out.
    writeLastSignIn(preferences, { email: currentFlow.email, apiUrl: workspace.apiUrl, workspace: workspace.name })
    // Cleared before the wait for `connect`, so another submit in the meantime returns early
    // instead of enrolling twice.
    flow = null
    client.closeModal()
    await deps.connect({ apiUrl, token, deviceId: String(answer.deviceId ?? '') })
    // The store in the answer wins over the chosen one. Its name is looked up in `client.state`,
    // which is why this waits for `connect`.
    const storeId = String(answer.storeId || currentFlow.storeId)
    client.toast(t('enrollCode.done', { store: nameOfStore(client.state, storeId) }))
    if (note) client.toast(note, { error: true })
  }

  /** The app opens other sites in the system's browser. */
  const openLink = (link: HTMLElement) => page.defaultView?.location.assign((link as HTMLAnchorElement).href)

  // The keys must match the `data-action` names in the markup and the rows above, or a tap finds
  // no handler.
  const actions: ActionTable = {
    'app-signin-reveal': togglePasswordVisibility,
    'app-signin-workspace': selectWorkspace,
    'app-signin-store': ({ dataset }) => askTillName(dataset.id ?? ''),
    'app-signup': openLink,
    'app-signin-forgot': openLink,
  }
  return { form: signInForm, otherSignIns, actions, forms: { [FORM_ID]: signIn } }
}
