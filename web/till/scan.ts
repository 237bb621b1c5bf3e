import { sum } from '../../shared/core/money.ts'
import type { ActionTable, Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { type Bridge, callApp } from '../device/hardware/bridge.ts'
import { acceptsText, createScanListener, type ScanField } from '../device/hardware/scan-listener.ts'
import { createScanSources } from '../device/hardware/scan-sources.ts'
import type { Sheets } from '../shell/sheets.ts'
import { field } from '../ui/fields.ts'
import type { Basket } from './basket.ts'
import { findByCode } from './codes.ts'

/** Who gets a scanned code: the sheet that counts goods, or the basket. */

interface ScanDeps {
  basket: Pick<Basket, 'addByCode'>
  bridge: Pick<Bridge, 'offers' | 'bridgeCall'>
  sheets: Pick<Sheets, 'modalOpen' | 'modalName' | 'takesScan' | 'standsAside'>
  /** The PIN screen is shown. */
  locked(): boolean
  needsShift(): boolean
  scheduleCart(): void
  tillShown(): boolean
  store: Pick<Storage, 'getItem' | 'setItem'> | undefined
}

interface ScanRoute {
  field?: ScanField | null
  /** A code that names nothing may stay in its field, to filter a list by it. */
  lenient?: boolean
}

type ScanClient = Pick<Client, 'envelope' | 'state' | 'page' | 't' | 'toast' | 'errorText' | 'showModal' | 'closeModal'>

export function createScan(client: ScanClient, deps: ScanDeps) {
  const { t, toast, page } = client
  const { basket, bridge, sheets } = deps

  const cameraScan = (): boolean => bridge.offers('scanBarcode')

  function refuse(text: string): true {
    toast(text, { error: true })
    return true
  }

  /** False when nobody used the code: its field then keeps what was typed. */
  function routeScan(raw: string, { field = null, lenient = false }: ScanRoute = {}): boolean {
    const code = raw.trim()
    if (!code || !client.envelope || deps.locked()) return false
    if (sheets.standsAside()) client.closeModal()
    const asked = sheets.modalName() === 'scan'
    if (sheets.modalOpen() && !asked) {
      const take = sheets.takesScan()
      return take ? take(code, { lenient }) : !lenient && refuse(t('scan.closeDialog'))
    }
    if (!deps.tillShown() || (field && field.id !== 'search')) return refuse(t('scan.notHere'))
    if (deps.needsShift()) return refuse(t('scan.openShift'))
    if (asked) client.closeModal()
    const before = sum(page.basket, ({ quantity }) => quantity)
    try {
      if (!basket.addByCode(code)) return refuse(t('scan.noCode', { code }))
    } catch (error) {
      return refuse(client.errorText(error))
    }
    deps.scheduleCart()
    // What was refused, or is still to be chosen, says so itself.
    if (sum(page.basket, ({ quantity }) => quantity) > before) toast(t('scan.scanned'))
    return true
  }

  function submitCode(form: HTMLFormElement): void {
    const code = String(new FormData(form).get('code') ?? '')
    if (!findByCode(code, page.basketCatalog?.items ?? client.state.items)) throw new Error(t('scan.noMatch'))
    // An item with choices opens a sheet of its own.
    client.closeModal()
    basket.addByCode(code)
  }

  function scan(): void {
    if (cameraScan()) {
      callApp(bridge, 'scanBarcode', 'scan.unavailable')
      return
    }
    const code = field('code', t('item.barcode'), '', 'text', {
      required: true,
      help: t('scan.help'),
      attrs: { 'data-scan-enter': true },
    })
    client.showModal(t('scan.title'), code, submitCode, {
      name: 'scan',
      kind: 'sheet',
      submit: t('scan.submit'),
      autofocus: '[name="code"]',
    })
  }

  function scanBox(box: HTMLInputElement): boolean {
    const code = box.value.trim()
    if (code && routeScan(code, { field: box, lenient: box.dataset.scanBox === 'filter' })) {
      box.value = ''
      box.dispatchEvent(new Event('input', { bubbles: true }))
    }
    return true
  }

  const sources = createScanSources({
    onScan: (text, from) => routeScan(text, { field: from, lenient: acceptsText(from) }),
    store: deps.store,
    deviceId: () => client.envelope?.deviceId ?? '',
  })

  /** What the app's camera read. Without a workspace it was the code of a new till. */
  function fromCamera(event: Event): void {
    const { text, format, error } = (event as CustomEvent).detail ?? {}
    if (!client.envelope) return
    if (error) refuse(String(error))
    else sources.accept({ text, symbology: format }, { source: 'camera' })
  }

  function installScans(view: Window): void {
    createScanListener({ onScan: (text, from) => sources.accept(text, { source: 'hid', field: from }) }).attach(view)
    view.addEventListener('tobrena-barcode', fromCamera)
  }

  const actions: ActionTable = { scan }
  return {
    sources,
    installScans,
    routeScan,
    cameraScan,
    actions,
    enter: [{ in: 'anywhere', on: '[data-scan-box]', run: scanBox }],
  } satisfies Screen & Record<string, unknown>
}
