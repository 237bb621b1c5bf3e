/*
 * Shows an account's statement in a layer with a canvas below it, asks for a signature there and
 * on the customer display at once, and stores the first image that arrives. The open layer, its
 * pad and the key to save under live in one shared variable, `signing`, and the buttons have
 * nothing to act on while it is null. Images from both sources pass through `saveSignature`, which
 * closes the layer only after the device has stored the record.
 */
import { findAccount } from '../../shared/value/account.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { watchPresses } from '../client/watch-presses.ts'
import { askOnDisplay } from '../device/display/ask.ts'
import { createNotes } from '../device/notes.ts'
import { createSignaturePad, type SignaturePad } from '../device/signature-pad.ts'
import { receiptWords } from '../documents/receipt-words.ts'
import { t } from '../i18n.ts'
import { type Layer, openLayer } from '../shell/layer.ts'
import { html } from '../ui/html.ts'
import { appBar, ghost, primary } from '../ui/kit.ts'
import { dayAndMonth, lineDetail, lineTitle } from './account-words.ts'
import type { Statements } from './statements.ts'

/**
 * Guests read their statement, then sign with a finger, here or on the customer display. Signatures stay on this
 * device.
 */

export const SIGN_KEY = 'tobrena-folio-signatures'
/** The device's storage is small, and the till needs it to work: older signatures are deleted. */
const MAX_SIGNATURES = 50

interface Signature {
  accountId: string
  at: string
  image: string
}

export function createSignatures(store: Storage | undefined) {
  const notes = createNotes(store)
  const readAll = () => notes.readRecord<Signature>(SIGN_KEY)

  /** False if the device has no space left. */
  function save(key: string, signature: Signature): boolean {
    // Taking out the old entry first moves a key that is signed again to the end, so it counts as
    // the newest. With 50 stored and a new key there are 51 entries, and `slice` drops the first.
    // Age is nothing but the order of the object's members, which JSON keeps as long as keys are
    // not plain whole numbers.
    const previous = Object.entries(readAll()).filter(([savedKey]) => savedKey !== key)
    const entries = [...previous, [key, signature] as const].slice(-MAX_SIGNATURES)
    return notes.write(SIGN_KEY, JSON.stringify(Object.fromEntries(entries)))
  }

  return { imageOf: (key: string): string | undefined => readAll()[key]?.image, save }
}

type Signatures = ReturnType<typeof createSignatures>

interface Signing {
  accountId: string
  key: string
  layer: Layer
  pad: SignaturePad
}

export function createSignatureScreen(
  client: Pick<Client, 'state' | 'page' | 'money' | 'now' | 'toast'>,
  deps: { document: Document; statements: Pick<Statements, 'loadModel' | 'modelText'>; signatures: Signatures },
) {
  const { money } = client
  let signing: Signing | null = null

  /**
   * Shows the account's statement, and asks for a signature below it, here and on the customer display. It is saved
   * under `key`. @public
   */
  async function signatureScreen(accountId: string, key: string): Promise<void> {
    if (!findAccount(client.state, accountId)) return
    // Must start before the await: a press while the statement loads then makes the result stale,
    // and no layer opens over what the user went on to.
    const hasMovedOn = watchPresses(client.page)
    const model = await deps.statements.loadModel(accountId)
    if (hasMovedOn()) return
    const { lines, closing, opening, refs } = model
    const title = t('folios.sign.title')
    const row = (label: string, amount: number) =>
      html`<p><span>${label}</span><span class="amount">${money(amount)}</span></p>`
    const statementText = html`<div class="sign-text"><h3>${t('statement.title', { label: refs.label })}</h3>${
      opening !== 0 && row(t('statement.opening'), opening)
    }${lines.map((line) => row([`${dayAndMonth(line.at)} ${lineTitle(line)}`, lineDetail(line, money)].filter(Boolean).join(' · '), line.amount))}<p class="sign-total"><span>${t('statement.closing')}</span><b class="amount">${money(closing)}</b></p></div>`
    const signArea = html`<div class="sign-pad stack"><p class="muted">${t('folios.sign.hint')}</p><p class="sign-remote" role="status" hidden>${t('folios.sign.remote')}</p><canvas width="640" height="240" aria-label="${title}"></canvas><p class="modal-error" role="alert" hidden></p></div>`
    const bar = appBar({ title, leading: { action: 'sign-back', label: t('qris.back'), attrs: { 'data-back': true } } })
    const foot = html`${ghost(t('folios.sign.clear'), 'sign-clear')}${primary(t('folios.sign.confirm'), 'sign-confirm')}`
    // Without this, `signing` would be overwritten below and `close` could no longer reach the
    // earlier layer. From here to the assignment nothing awaits, so no button press can meet a
    // half-built screen.
    signing?.layer.close()
    const layer = openLayer(
      deps.document,
      html`<div class="modal-backdrop is-page signature-screen"><section class="modal is-page wide" role="dialog" aria-modal="true" aria-label="${title}">${bar}<div class="modal-body">${statementText}${signArea}</div><footer class="modal-footer">${foot}</footer></section></div>`,
      () => remote.cancel(),
    )
    // Uses the language of the receipts, and the message form of the statement, without columns.
    // `saveSignature` stores under whatever `signing` holds at that moment, so the `isConnected`
    // check also keeps a late image for a closed layer from being saved under the key of the next
    // one.
    const remote = askOnDisplay(deps.document, {
      id: key,
      title: receiptWords(client.state.settings).t('folios.sign.title'),
      text: deps.statements.modelText(model, 0),
      // The first signature counts, here or on the display.
      onImage: (image) => layer.root.isConnected && saveSignature(image),
      onEnd: () => toggleRemote(false),
    })
    const toggleRemote = (isVisible: boolean) =>
      layer.root.querySelector('.sign-remote')?.toggleAttribute('hidden', !isVisible)
    // The remark about the display starts hidden, and appears only if the display took the
    // request.
    toggleRemote(remote.accepted)
    const pad = createSignaturePad(layer.root.querySelector('canvas') as HTMLCanvasElement)
    signing = { accountId, key, layer, pad }
    layer.root.querySelector('canvas')?.addEventListener('pointerdown', () => showError(''))
  }

  // An empty text hides the message again. Without an open layer this does nothing.
  function showError(text: string): void {
    const element = signing?.layer.root.querySelector<HTMLElement>('.modal-error')
    if (!element) return
    element.hidden = !text
    element.textContent = text
  }

  function close(): void {
    signing?.layer.close()
    signing = null
  }

  // `at` is the moment of saving, not of opening. If the device is full, the layer and the drawing
  // stay, so the guest can confirm again without signing anew.
  function saveSignature(image: string): void {
    if (!signing) return
    const { accountId, key } = signing
    if (!deps.signatures.save(key, { accountId, at: client.now(), image })) {
      showError(t('folios.sign.failed'))
      return
    }
    close()
    client.toast(t('folios.sign.saved'))
  }

  function confirm(): void {
    if (!signing) return
    const { pad } = signing
    if (pad.empty()) showError(t('folios.sign.empty'))
    else saveSignature(pad.png())
  }

  const actions: ActionTable = {
    // Each check-out gets a signature of its own.
    'tf-sign': ({ dataset: { id = '' } }) => signatureScreen(id, `close:${id}:${client.now()}`),
    'sign-clear': () => {
      // Clearing concerns the pad on this device alone; the request on the display goes on.
      signing?.pad.clear()
      showError('')
    },
    'sign-confirm': confirm,
    'sign-back': close,
  }
  return { signatureScreen, actions }
}
