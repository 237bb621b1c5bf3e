import { nameOfStore } from '../../shared/state/store-name.ts'
import { codeInFragment, ENROLL_CODE, enrollCode, groupedCode } from '../../shared/wire/enroll-code.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import type { Identity } from '../client/identity.ts'
import { failure } from '../device/failure.ts'
import { callApp } from '../device/hardware/bridge.ts'
import { clearMediaCache } from '../device/media.ts'
import { assertNothingPending } from '../device/refused/quarantine.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formText, formValues } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import { parseEnrollLink } from './enroll-link.ts'
import { clearLent, isOwnersDevice } from './lent-device.ts'
import { type AppBridge, type EnrollAnswer, parseEnrollAnswer, type ServerAccess, serverKey } from './server-access.ts'
import type { Session } from './session.ts'

/** Makes this device a till with a code from the office, or reconnects a till whose key no longer works. */

type EnrolmentClient = Pick<
  Client,
  'envelope' | 'state' | 'request' | 'persist' | 'sync' | 'showError' | 'uid' | OpensSheets
>

export interface EnrolmentDeps {
  page: Document
  bridge: AppBridge
  access: ServerAccess
  connect: Session['connect']
  identity: Pick<Identity, 'applyBoundStore'>
  /** Shows the till's pages if this device shows the office's. */
  leaveOffice(): void
}

export function createEnrolment(client: EnrolmentClient, deps: EnrolmentDeps) {
  const { page, bridge, access } = deps
  let isLinkRead = false
  /** An enrolment in progress, kept until the shop's data has been loaded. */
  let pending: { code: string; deviceId: string; answer?: EnrollAnswer } | undefined

  const realEnvelope = () => client.envelope?.trainingOf ?? client.envelope

  /** The till that this device already is, even during training. Its unsent sales belong to that till. */
  function ownTill(): { deviceId: string; storeId: string | undefined } | undefined {
    const envelope = realEnvelope()
    if (!envelope || envelope.demo || envelope.principal?.kind !== 'device') return undefined
    return { deviceId: envelope.deviceId, storeId: envelope.principal.storeId }
  }

  /** Changes only the key. The workspace and its queue stay. */
  async function restoreAccess(token: string, apiUrl?: string): Promise<void> {
    await access.open(token, apiUrl)
    await clearMediaCache()
    client.closeModal()
    await client.sync(true)
    deps.identity.applyBoundStore()
    client.render()
  }

  /**
   * Posts to `apiUrl`. The app can only call the server that it is configured for, so this is changed during the
   * request.
   */
  async function postToServer(apiUrl: string | undefined, path: string, body: object): Promise<unknown> {
    const ownUrl = access.serverUrl()
    if (apiUrl !== undefined) access.configure({ apiUrl })
    try {
      return await client.request('POST', path, body)
    } finally {
      if (ownUrl && access.serverUrl() !== ownUrl) access.configure({ apiUrl: ownUrl })
    }
  }

  /** Makes this device a till. One that already is a till gets a new key. */
  async function submitSetupCode(form: HTMLFormElement): Promise<void> {
    const values = formValues(form)
    const code = enrollCode(String(values.code ?? ''))
    if (!ENROLL_CODE.test(code)) throw failure('error.ENROLL_CODE_INVALID')
    const apiUrl = access.native() ? serverKey(values.apiUrl) : undefined
    const isOtherServer = apiUrl !== undefined && apiUrl !== access.serverUrl()
    const till = isOtherServer ? undefined : ownTill()
    if (!till && (apiUrl === undefined || isOtherServer)) assertNothingPending(client.envelope)
    // A code works once, for one device. If the network fails, the next attempt keeps the device id and repeats only
    // what is missing.
    const newDeviceId = () => (access.native() && bridge.config().deviceId) || client.uid()
    if (pending?.code !== code) pending = { code, deviceId: till?.deviceId ?? newDeviceId() }
    const { deviceId } = pending
    const name = String(values.name ?? '').trim() || t('enroll.defaultName')
    // Third-party servers don't remember a till's name.
    const body = { code, deviceId, ...till, ...((!till || realEnvelope()?.state.thirdParty) && { name }) }
    const answer = pending.answer ?? parseEnrollAnswer(await postToServer(apiUrl, '/api/devices/enroll', body))
    pending.answer = answer
    if (till) {
      await restoreAccess(answer.token, apiUrl)
      pending = undefined
      return
    }
    await deps.connect({ apiUrl, token: answer.token, deviceId: answer.deviceId || deviceId })
    pending = undefined
    client.closeModal()
    // Nobody signs in on a customer display, and its page explains the next step.
    if (client.envelope?.principal?.profile === 'display') return
    const store = nameOfStore(client.state, answer.storeId)
    client.toast(t('enrollCode.done', { store }))
    deps.leaveOffice()
  }

  /** Opens the sheet for a setup code. */
  function enrollWithCode(apiUrl = '', code = ''): void {
    const codeField = field('code', t('enrollCode.code'), groupedCode(code), 'text', {
      required: true,
      full: true,
      autocomplete: 'off',
      className: 'code-field',
      attrs: html`autocapitalize="characters" autocorrect="off" spellcheck="false"`,
      help: t('enrollCode.codeHelp'),
    })
    const isTill = ownTill() !== undefined
    const extraFields = isTill
      ? html`${bridge.offers('scanBarcode') && ghost(t('enrollCode.scan'), 'enroll-scan', { icon: 'qr' })}${ghost(t('reconnect.withKey'), 'reconnect')}`
      : field('name', t('enroll.name'), t('enroll.defaultName'), 'text', { required: true, full: true })
    client.showModal(
      t(isTill ? 'reconnect.till' : 'enrollCode.enterTitle'),
      html`${isOwnersDevice(client.envelope) && notice(t('enroll.notice'), 'warn')}${notice(t(isTill ? 'reconnect.tillNotice' : 'enrollCode.enterNotice'))}${access.addressField(apiUrl || undefined)}${codeField}${extraFields}`,
      submitSetupCode,
      {
        submit: t(isTill ? 'reconnect.till' : 'enrollCode.submit'),
        cta: true,
        name: 'enroll-code',
        autofocus: '[name="code"]',
      },
    )
  }

  /** The app answers later, with an event on the window. @public */
  function enrollScan(): void {
    callApp(bridge, 'scanBarcode', 'scan.unavailable')
  }

  /** Handles the window's `tobrena-barcode` event while the button for it is shown. Other scans are for the till. */
  function enrollScanned(event: Event): void {
    if (!page.querySelector('[data-action="enroll-scan"]')) return
    // Otherwise the till would look for an item with this barcode.
    event.stopImmediatePropagation()
    const text = (event as CustomEvent<{ text?: string } | null>).detail?.text
    if (!text) return
    const link = parseEnrollLink(text)
    if (link) enrollWithCode(link.apiUrl ?? '', link.code)
    else client.showError(failure('enrollCode.badQr'))
  }

  /**
   * The code of the enrolment link that opened this page: empty if the link has no valid one, undefined without a link.
   * Read only once, and removed from the address, so that a reload doesn't bring a used code back. @public
   */
  function enrollLinkCode(): string | undefined {
    const view = page.defaultView
    if (isLinkRead || access.native() || !view) return undefined
    isLinkRead = true
    const { search, hash, pathname } = view.location
    if (!new URLSearchParams(search).has('enroll')) return undefined
    try {
      view.history.replaceState(null, '', pathname)
    } catch {
      // The code works only once, so it may stay in the address.
    }
    return codeInFragment(hash) ?? ''
  }

  function followEnrollLink(): void {
    const code = enrollLinkCode()
    if (code !== undefined) enrollWithCode('', code)
  }

  async function renewAccess(form: HTMLFormElement): Promise<void> {
    const values = formValues(form)
    const key = String(values.token ?? '').trim()
    const apiUrl = access.native() ? serverKey(values.apiUrl) : undefined
    const isOtherServer = apiUrl !== undefined && apiUrl !== access.serverUrl()
    if (isOtherServer) assertNothingPending(client.envelope)
    // Third-party servers can't exchange the owner key for a till's key.
    const till = realEnvelope()?.state.thirdParty ? undefined : ownTill()
    // The app can't return its current key, so check the new one first: a mistyped key would lock everybody out of the
    // till.
    if (!till && apiUrl !== undefined) await postToServer(apiUrl, '/api/session', { token: key })
    // On a till, the owner key only proves who is here. The till gets its own key in return, and doesn't keep the
    // owner's.
    const { token } = till
      ? parseEnrollAnswer(await postToServer(apiUrl, '/api/devices/enroll', { ...till, token: key }))
      : { token: key }
    if (isOtherServer) {
      await deps.connect({ apiUrl, token, deviceId: till?.deviceId })
      client.closeModal()
    } else await restoreAccess(token, apiUrl)
  }

  /** Opens the sheet for a new key. */
  function reconnect(): void {
    client.showModal(
      t('reconnect.title'),
      html`${notice(t('reconnect.notice'))}${access.addressField()}${access.keyField(t('reconnect.token'))}${ownTill() && ghost(t('enrollCode.enter'), 'enroll-code-entry', { icon: 'keypad' })}`,
      renewAccess,
      { submit: t('login.connect'), cta: true, name: 'reconnect', autofocus: '[name="token"]' },
    )
  }

  /** Unlocks the owner's own device with the owner key, in case they forgot their PIN or have none. */
  async function reclaimDevice(form: HTMLFormElement): Promise<void> {
    const token = formText(form, 'token')
    const apiUrl = access.native() ? access.serverUrl() : undefined
    if (apiUrl !== undefined) await postToServer(apiUrl, '/api/session', { token })
    await access.open(token, apiUrl)
    await client.persist(clearLent)
    client.closeModal()
    client.render()
    void client.sync(false)
  }

  function askOwnerKey(): void {
    const key = access.keyField(t('login.token'), t('lock.ownerKeyHelp'))
    client.showModal(t('lock.owner'), html`${notice(t('lock.ownerNotice'))}${key}`, reclaimDevice, {
      submit: t('lock.open'),
      cta: true,
      name: 'owner-key',
      autofocus: '[name="token"]',
    })
  }

  const actions: ActionTable = {
    'owner-key': askOwnerKey,
    'enroll-scan': enrollScan,
    'enroll-code-entry': () => enrollWithCode(),
    reconnect,
  }
  return { enrollWithCode, enrollScan, enrollScanned, enrollLinkCode, followEnrollLink, reconnect, actions }
}

export type Enrolment = ReturnType<typeof createEnrolment>
