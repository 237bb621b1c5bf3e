/*
 * Binds a device to one store, lets an unbound one change its active store, and locks the till.
 * Enrolment runs from its sheet into `bindToStore`, which gets a token from the server, rewrites
 * the stored envelope, and then brings the page into line with it. From then on `selectStore`
 * refuses, as the identity reports a bound store.
 */
import { nameOfStore } from '../../shared/state/store-name.ts'
import { receiptPrefix } from '../../shared/wire/receipt-prefix.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import type { Identity } from '../client/identity.ts'
import { lockTill, signInAs } from '../client/signed-in.ts'
import { failure } from '../device/failure.ts'
import { clearMediaCache } from '../device/media.ts'
import { withoutPin } from '../device/sync/put-back.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { notice } from '../ui/states.ts'
import type { EnrolmentDeps } from './enrolment.ts'
import { parseEnrollAnswer, type ServerAccess } from './server-access.ts'
import { type SessionWatcher, saveDrafts } from './session-watcher.ts'

/** Turns a device that the owner has signed in into a till of one shop, or switches it to another shop. */

type SetupClient = Pick<Client, 'envelope' | 'state' | 'page' | 'request' | 'persist' | 'sync' | OpensSheets>

interface TillSetupDeps extends Pick<EnrolmentDeps, 'leaveOffice'> {
  access: ServerAccess
  identity: Pick<Identity, 'applyBoundStore' | 'boundStore' | 'openStores' | 'chooseStore'>
  watchers(): readonly SessionWatcher[]
  /** Closes the sheet that waits for a manager's PIN. */
  cancelApproval(): void
}

export function createTillSetup(client: SetupClient, deps: TillSetupDeps) {
  const { access, identity, watchers, cancelApproval } = deps
  const { page } = client
  const storeName = (id: string) => nameOfStore(client.state, id)

  async function bindToStore(tillName: string): Promise<void> {
    const { envelope } = client
    if (!envelope) return
    // Entries still waiting in the outbox must be sent first, since the steps below replace this
    // device's token and principal.
    if (envelope.outbox.length) throw failure('enroll.syncFirst')
    const { deviceId } = envelope
    const body = { deviceId, name: tillName, storeId: page.activeStore }
    const answer = await client.request('POST', '/api/devices/enroll', body)
    // The store named in the answer wins; the active store is used only if the answer has none.
    // Nothing on the device has changed up to here, so a failed request or an unusable answer
    // leaves it as it was.
    const { token, storeId = page.activeStore } = parseEnrollAnswer(answer)
    await access.open(token)
    await clearMediaCache()
    // Builds on `latest` rather than on the envelope read at the start, so changes stored during
    // the requests survive. Emptying `grants` and `currentStaff` leaves the till without an
    // operator: with no stored grant, a member's first PIN has to be checked online.
    await client.persist((latest) => ({
      ...latest,
      principal: { kind: 'device', deviceId, storeId },
      receiptPrefix: receiptPrefix(latest),
      ...(latest.sent && { sent: latest.sent.map(withoutPin) }),
      grants: {},
      currentStaff: '',
    }))
    // Clears the operator on the page as well, to match the empty `currentStaff` just stored.
    signInAs(page, '', null)
    identity.applyBoundStore()
    client.closeModal()
    client.render()
    // Until then, this device has what the owner sees, such as the hashes of PINs.
    void client.sync(false)
    deps.leaveOffice()
  }

  /** Opens the sheet that makes this device a till of the active store. */
  function enrollDevice(): void {
    if (client.envelope?.demo) throw failure('enroll.demo')
    // One member with a PIN hash is enough. Without any, nobody would have a PIN to open the till
    // with once it is enrolled.
    if (!client.state.staff.some((member) => member.pinHash)) throw failure('enroll.needStaff')
    const storeNote = html`<span data-enroll-store="${page.activeStore}">${t('enroll.boundTo')} <b>${storeName(page.activeStore)}</b> ${t('enroll.changeHint')}</span>`
    const name = field('name', t('enroll.name'), t('enroll.defaultName'), 'text', { required: true, full: true })
    client.showModal(
      t('enroll.title'),
      html`${notice(t('enroll.notice'), 'warn')}${notice(storeNote, 'info', { icon: 'store' })}${name}`,
      (form) => bindToStore(formText(form, 'name')),
      { submit: t('enroll.submit'), cta: true, name: 'enroll-device' },
    )
  }

  /** Opens the sheet to switch to another store. @public */
  function selectStore(): void {
    const boundStoreId = identity.boundStore()
    if (boundStoreId) throw failure('store.boundTo', {}, { name: storeName(boundStoreId) })
    // A store without a name is listed by its id.
    const options = identity.openStores().map(({ id, name }) => ({ id, name: name ?? id }))
    const submit = (form: HTMLFormElement) => {
      // Checked on submit, not on opening, so the sheet can be looked at during a sale, but even
      // one item in the basket blocks the switch.
      if (page.basket.length) throw failure('store.basketBusy')
      identity.chooseStore(formText(form, 'storeId'))
      client.closeModal()
      client.render()
    }
    const picker = field('storeId', t('common.store'), page.activeStore, 'select', { options, full: true })
    client.showModal(t('store.changeTitle'), picker, submit, { kind: 'sheet', name: 'select-store' })
  }

  /** An enrolled till then opens only with a PIN. */
  async function lockDevice(): Promise<void> {
    cancelApproval()
    // Drafts are saved before `lockTill`, while the operator who made them is still signed in.
    await saveDrafts(watchers())
    client.closeModal()
    lockTill(page)
    client.render()
  }

  const actions: ActionTable = {
    'enroll-device': enrollDevice,
    'select-store': selectStore,
    'lock-device': lockDevice,
  }
  // `lockDevice` isn't returned by name; it is reached through the `lock-device` action.
  return { enrollDevice, selectStore, actions }
}
