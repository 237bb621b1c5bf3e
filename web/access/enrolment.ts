import { findById } from '../../shared/core/validate.ts'
import { codeInFragment, ENROLL_CODE, enrollCode, groupedCode } from '../../shared/wire/enroll-code.ts'
import type { ActionTable, Client } from '../app/client.ts'
import type { Identity } from '../app/identity.ts'
import { failure } from '../device/failure.ts'
import { clearMediaCache } from '../device/media.ts'
import { pendingForServer } from '../device/refused/quarantine.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { notice } from '../ui/states.ts'
import { parseEnrollLink } from './enroll-link.ts'
import { type AppBridge, type ServerAccess, serverKey } from './server-access.ts'
import type { Session } from './session.ts'

/** A code from the office makes this device a till; a new access key brings one back that lost its server. */

type EnrolmentClient = Pick<
  Client,
  'envelope' | 'state' | 'request' | 'sync' | 'render' | 'showModal' | 'closeModal' | 'toast' | 'showError' | 'uid'
>

export interface EnrolmentDeps {
  page: Document
  bridge: AppBridge
  access: ServerAccess
  connect: Session['connect']
  identity: Pick<Identity, 'applyBoundStore'>
}

interface EnrollAnswer {
  token?: string
  deviceId?: string
  storeId?: string
}

export function createEnrolment(client: EnrolmentClient, deps: EnrolmentDeps) {
  const { page, bridge, access } = deps
  let scanArmed = false
  let linkSeen = false
  /** The till that a code makes, until it has its shop. */
  let made: { code: string; deviceId: string; answer?: EnrollAnswer } | undefined

  /** Another server is another workspace: what still waits here would never arrive. */
  function refuseOtherServer(elsewhere: boolean): void {
    const count = elsewhere ? pendingForServer(client.envelope) : 0
    if (count) throw failure('enroll.serverOutbox', {}, { count })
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
    refuseOtherServer(apiUrl === undefined || apiUrl !== access.current())
    // A code works once, for one device: where the network failed, only what hasn't arrived is asked for again.
    if (made?.code !== code) made = { code, deviceId: (access.native() && bridge.config().deviceId) || client.uid() }
    const { deviceId } = made
    const body = { code, deviceId, name: String(values.name ?? '').trim() }
    made.answer ??= (await askAt(apiUrl, '/api/devices/enroll', body)) as EnrollAnswer
    const { answer } = made
    if (!answer.token) throw failure('enroll.noToken')
    await deps.connect({ apiUrl, token: answer.token, deviceId: answer.deviceId || deviceId })
    made = undefined
    client.closeModal()
    const store = findById(client.state.stores, answer.storeId)?.name || answer.storeId || '—'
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
    const nameField = field('name', t('enroll.name'), t('enroll.defaultName'), 'text', { required: true, full: true })
    client.showModal(
      t('enrollCode.enterTitle'),
      html`${notice(t('enrollCode.enterNotice'))}${access.addressField(apiUrl || undefined)}${codeField}${nameField}`,
      enrol,
      { submit: t('enrollCode.submit'), cta: true, name: 'enroll-code', autofocus: '[name="code"]' },
    )
  }

  /** The app answers later, by an event of the window. */
  function enrollScan(): void {
    scanArmed = true
    const answer = bridge.bridgeCall('scanBarcode') as { ok?: boolean; error?: string } | null
    if (answer?.ok !== false) return
    scanArmed = false
    throw answer.error ? new Error(answer.error) : failure('scan.unavailable')
  }

  /** The window's `tobrena-barcode` event: a setup code only while one is awaited. */
  function enrollScanned(event: Event): void {
    if (!scanArmed) return
    scanArmed = false
    const text = (event as CustomEvent<{ text?: string } | null>).detail?.text
    if (!text) return
    const link = parseEnrollLink(text)
    if (link) enrollWithCode(link.apiUrl ?? '', link.code)
    else client.showError(failure('enrollCode.badQr'))
  }

  /**
   * The code of the enrolment link that this page was opened with, empty when the link has no valid one. It is read
   * once and leaves the address, so that a reload never brings a used code back.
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

  async function renewAccess(form: HTMLFormElement): Promise<void> {
    const values = formValues(form)
    const token = String(values.token ?? '').trim()
    const apiUrl = access.native() ? serverKey(values.apiUrl) : undefined
    const elsewhere = apiUrl !== undefined && apiUrl !== access.current()
    refuseOtherServer(elsewhere)
    // The app can't give back the key that it has: in its place, a mistyped one would lock everybody out of the till.
    if (apiUrl !== undefined) await askAt(apiUrl, '/api/session', { token })
    if (elsewhere) {
      await deps.connect({ apiUrl, token })
      client.closeModal()
      return
    }
    await access.open(token, apiUrl)
    await clearMediaCache()
    client.closeModal()
    await client.sync(true)
    deps.identity.applyBoundStore()
    client.render()
  }

  /** The workspace and its queue stay: only the access changes. */
  function reconnect(): void {
    const key = field('token', t('reconnect.token'), '', 'password', {
      required: true,
      full: true,
      autocomplete: 'off',
    })
    client.showModal(
      t('reconnect.title'),
      html`${notice(t('reconnect.notice'))}${access.addressField()}${key}`,
      renewAccess,
      { submit: t('login.connect'), cta: true, name: 'reconnect', autofocus: '[name="token"]' },
    )
  }

  const actions: ActionTable = {
    'enroll-scan': enrollScan,
    'enroll-code-entry': () => enrollWithCode(),
    reconnect,
  }
  return { enrollWithCode, enrollScan, enrollScanned, enrollLinkCode, reconnect, actions }
}

export type Enrolment = ReturnType<typeof createEnrolment>
