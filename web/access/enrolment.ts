import { nameOfStore } from '../../shared/state/store-name.ts'
import { codeInFragment, ENROLL_CODE, enrollCode, groupedCode } from '../../shared/wire/enroll-code.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import type { Identity } from '../client/identity.ts'
import { isOwnServer } from '../device/envelope.ts'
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
import { noLongerLent } from './lent-device.ts'
import { type AppBridge, type EnrollAnswer, enrolled, type ServerAccess, serverKey } from './server-access.ts'
import type { Session } from './session.ts'

/** A code from the office makes this device a till, or the till again that it was before it lost its sign-in. */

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
}

export function createEnrolment(client: EnrolmentClient, deps: EnrolmentDeps) {
  const { page, bridge, access } = deps
  let scanArmed = false
  let linkSeen = false
  /** The till that a code makes, until it has its shop. */
  let made: { code: string; deviceId: string; answer?: EnrollAnswer } | undefined

  const workspace = () => client.envelope?.trainingOf ?? client.envelope

  /** The till that this device is, also while somebody practises on it. What it sold and still holds is that till's. */
  function ownTill(): { deviceId: string; storeId: string | undefined } | undefined {
    const real = workspace()
    if (!real || real.demo || real.principal?.kind !== 'device') return undefined
    return { deviceId: real.deviceId, storeId: real.principal.storeId }
  }

  /** The workspace and its queue stay: only the access changes. */
  async function goOn(token: string, apiUrl?: string): Promise<void> {
    await access.open(token, apiUrl)
    await clearMediaCache()
    client.closeModal()
    await client.sync(true)
    deps.identity.applyBoundStore()
    client.render()
  }

  /** The app asks another server than its own, and is back at its own with the answer. */
  async function askAt(apiUrl: string | undefined, path: string, body: object): Promise<unknown> {
    const home = access.current()
    if (apiUrl !== undefined) access.configure({ apiUrl })
    try {
      return await client.request('POST', path, body)
    } finally {
      if (home && access.current() !== home) access.configure({ apiUrl: home })
    }
  }

  async function enrol(form: HTMLFormElement): Promise<void> {
    const values = formValues(form)
    const code = enrollCode(String(values.code ?? ''))
    if (!ENROLL_CODE.test(code)) throw failure('error.ENROLL_CODE_INVALID')
    const apiUrl = access.native() ? serverKey(values.apiUrl) : undefined
    const elsewhere = apiUrl !== undefined && apiUrl !== access.current()
    const till = elsewhere ? undefined : ownTill()
    if (!till && (apiUrl === undefined || elsewhere)) assertNothingPending(client.envelope)
    // A code works once, for one device: where the network failed, only what hasn't arrived is asked for again.
    const newId = () => (access.native() && bridge.config().deviceId) || client.uid()
    if (made?.code !== code) made = { code, deviceId: till?.deviceId ?? newId() }
    const { deviceId } = made
    const name = String(values.name ?? '').trim() || t('enroll.defaultName')
    // Only the shop's own server remembers how a till was called.
    const body = { code, deviceId, ...till, ...(!(till && isOwnServer(workspace())) && { name }) }
    const answer = made.answer ?? enrolled(await askAt(apiUrl, '/api/devices/enroll', body))
    made.answer = answer
    if (till) {
      await goOn(answer.token, apiUrl)
      made = undefined
      return
    }
    await deps.connect({ apiUrl, token: answer.token, deviceId: answer.deviceId || deviceId })
    made = undefined
    client.closeModal()
    // Nobody signs in at a customers' display, and its page says how to go on.
    if (client.envelope?.principal?.profile === 'display') return
    const store = nameOfStore(client.state, answer.storeId)
    client.toast(t('enrollCode.done', { store }))
  }

  function enrollWithCode(apiUrl = '', code = ''): void {
    const codeField = field('code', t('enrollCode.code'), groupedCode(code), 'text', {
      required: true,
      full: true,
      autocomplete: 'off',
      className: 'code-field',
      attrs: html`autocapitalize="characters" autocorrect="off" spellcheck="false"`,
      help: t('enrollCode.codeHelp'),
    })
    const back = ownTill() !== undefined
    const more = back
      ? html`${bridge.offers('scanBarcode') && ghost(t('enrollCode.scan'), 'enroll-scan', { icon: 'qr' })}${ghost(t('reconnect.withKey'), 'reconnect')}`
      : field('name', t('enroll.name'), t('enroll.defaultName'), 'text', { required: true, full: true })
    client.showModal(
      t(back ? 'reconnect.till' : 'enrollCode.enterTitle'),
      html`${notice(t(back ? 'reconnect.tillNotice' : 'enrollCode.enterNotice'))}${access.addressField(apiUrl || undefined)}${codeField}${more}`,
      enrol,
      {
        submit: t(back ? 'reconnect.till' : 'enrollCode.submit'),
        cta: true,
        name: 'enroll-code',
        autofocus: '[name="code"]',
      },
    )
  }

  /** The app answers later, by an event of the window. @public */
  function enrollScan(): void {
    callApp(bridge, 'scanBarcode', 'scan.unavailable')
    scanArmed = true
  }

  /** The window's `tobrena-barcode` event: a setup code only while one is awaited. */
  function enrollScanned(event: Event): void {
    if (!scanArmed) return
    scanArmed = false
    // A setup code is no item for the basket.
    event.stopImmediatePropagation()
    const text = (event as CustomEvent<{ text?: string } | null>).detail?.text
    if (!text) return
    const link = parseEnrollLink(text)
    if (link) enrollWithCode(link.apiUrl ?? '', link.code)
    else client.showError(failure('enrollCode.badQr'))
  }

  /**
   * The code of the enrolment link that this page was opened with, empty when the link has no valid one. It is read
   * once and leaves the address, so that a reload never brings a used code back.
   * @public
   */
  function enrollLinkCode(): string | undefined {
    const view = page.defaultView
    if (linkSeen || access.native() || !view) return undefined
    linkSeen = true
    const { search, hash, pathname } = view.location
    if (!new URLSearchParams(search).has('enroll')) return undefined
    try {
      view.history.replaceState(null, '', pathname)
    } catch {
      // The code works once; what stays in the address opens nothing.
    }
    return codeInFragment(hash) ?? ''
  }

  function followEnrollLink(): void {
    const code = enrollLinkCode()
    if (code !== undefined) enrollWithCode('', code)
  }

  async function renewAccess(form: HTMLFormElement): Promise<void> {
    const values = formValues(form)
    const typed = String(values.token ?? '').trim()
    const apiUrl = access.native() ? serverKey(values.apiUrl) : undefined
    const elsewhere = apiUrl !== undefined && apiUrl !== access.current()
    if (elsewhere) assertNothingPending(client.envelope)
    // A server that somebody else wrote knows no key but the one that signs in.
    const till = isOwnServer(workspace()) ? ownTill() : undefined
    // The app can't give back the key that it has: in its place, a mistyped one would lock everybody out of the till.
    if (!till && apiUrl !== undefined) await askAt(apiUrl, '/api/session', { token: typed })
    // The key of the whole business only proves who stands here: a till stays one, and doesn't keep it.
    const { token } = till
      ? enrolled(await askAt(apiUrl, '/api/devices/enroll', { ...till, token: typed }))
      : { token: typed }
    if (elsewhere) {
      await deps.connect({ apiUrl, token, deviceId: till?.deviceId })
      client.closeModal()
    } else await goOn(token, apiUrl)
  }

  function reconnect(): void {
    client.showModal(
      t('reconnect.title'),
      html`${notice(t('reconnect.notice'))}${access.addressField()}${access.keyField(t('reconnect.token'))}${ownTill() && ghost(t('enrollCode.enter'), 'enroll-code-entry', { icon: 'keypad' })}`,
      renewAccess,
      { submit: t('login.connect'), cta: true, name: 'reconnect', autofocus: '[name="token"]' },
    )
  }

  /** Whoever holds the shop's key is the owner: a forgotten PIN, or none, keeps nobody off their own device. */
  async function ownerReturns(form: HTMLFormElement): Promise<void> {
    const token = formText(form, 'token')
    const apiUrl = access.native() ? access.current() : undefined
    if (apiUrl !== undefined) await askAt(apiUrl, '/api/session', { token })
    await access.open(token, apiUrl)
    await client.persist(noLongerLent)
    client.closeModal()
    client.render()
    void client.sync(false)
  }

  function askOwner(): void {
    const key = access.keyField(t('login.token'), t('lock.ownerKeyHelp'))
    client.showModal(t('lock.owner'), html`${notice(t('lock.ownerNotice'))}${key}`, ownerReturns, {
      submit: t('lock.open'),
      cta: true,
      name: 'owner-key',
      autofocus: '[name="token"]',
    })
  }

  const actions: ActionTable = {
    'owner-key': askOwner,
    'enroll-scan': enrollScan,
    'enroll-code-entry': () => enrollWithCode(),
    reconnect,
  }
  return { enrollWithCode, enrollScan, enrollScanned, enrollLinkCode, followEnrollLink, reconnect, actions }
}

export type Enrolment = ReturnType<typeof createEnrolment>
