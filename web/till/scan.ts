import { sum } from '../../shared/core/money.ts'
import type { ActionTable, Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { syncInBackground } from '../client/sync-briefly.ts'
import { type Bridge, callApp } from '../device/hardware/bridge.ts'
import { acceptsText, createScanListener, type ScanField } from '../device/hardware/scan-listener.ts'
import { createScanSources } from '../device/hardware/scan-sources.ts'
import type { Sheets } from '../shell/sheets.ts'
import { field } from '../ui/fields.ts'
import type { Basket } from './basket.ts'
import { findByCode } from './codes.ts'

/** Routes scanned codes to the open sheet or the basket. */

interface ScanDeps {
  basket: Pick<Basket, 'addByCode'>
  bridge: Pick<Bridge, 'offers' | 'bridgeCall'>
  sheets: Pick<Sheets, 'modalOpen' | 'modalName' | 'scanHandler' | 'isAside'>
  /** True while the PIN screen is shown. */
  locked(): boolean
  needsShift(): boolean
  scheduleCart(): void
  tillShown(): boolean
  store: Pick<Storage, 'getItem' | 'setItem'> | undefined
}

interface ScanRoute {
  field?: ScanField | null
  /** Unknown codes stay in the field, to filter a list. */
  lenient?: boolean
}

type ScanClient = Pick<
  Client,
  'envelope' | 'state' | 'page' | 't' | 'toast' | 'errorText' | 'sync' | 'networkDown' | 'showModal' | 'closeModal'
>

export function createScan(client: ScanClient, deps: ScanDeps) {
  const { t, toast, page } = client
  const { basket, bridge, sheets } = deps

  /** True if the app can scan with the device's camera. */
  const cameraScan = (): boolean => bridge.offers('scanBarcode')

  /** Returns true: the code was dealt with. */
  function showScanError(text: string): true {
    toast(text, { error: true })
    return true
  }

  /**
   * Passes a code to the open sheet, or adds its item to the basket. Returns false if the code wasn't used, so that the
   * field keeps it.
   */
  function routeScan(raw: string, { field = null, lenient = false }: ScanRoute = {}): boolean {
    const code = raw.trim()
    if (!code || !client.envelope || deps.locked()) return false
    // The office may have just created the item: the next scan then finds it.
    if (!findByCode(code, client.state.items)) void syncInBackground(client)
    if (sheets.isAside()) client.closeModal()
    const isCodeSheet = sheets.modalName() === 'scan'
    if (sheets.modalOpen() && !isCodeSheet) {
      const handleScan = sheets.scanHandler()
      return handleScan ? handleScan(code, { lenient }) : !lenient && showScanError(t('scan.closeDialog'))
    }
    if (!deps.tillShown() || (field && field.id !== 'search')) return showScanError(t('scan.notHere'))
    if (deps.needsShift()) return showScanError(t('scan.openShift'))
    if (isCodeSheet) client.closeModal()
    const countBefore = sum(page.basket, ({ quantity }) => quantity)
    try {
      if (!basket.addByCode(code)) return showScanError(t('scan.noCode', { code }))
    } catch (error) {
      return showScanError(client.errorText(error))
    }
    deps.scheduleCart()
    // Errors and open choices have their own messages.
    if (sum(page.basket, ({ quantity }) => quantity) > countBefore) {
      toast(t('scan.scanned'), { replaces: t('scan.noCode', { code }) })
    }
    return true
  }

  function submitCode(form: HTMLFormElement): void {
    const code = String(new FormData(form).get('code') ?? '')
    if (!findByCode(code, page.basketCatalog?.items ?? client.state.items)) throw new Error(t('scan.noMatch'))
    // Close first, since an item with choices opens another sheet.
    client.closeModal()
    basket.addByCode(code)
  }

  function openScanner(): void {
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

  /** Uses the code in a field, and clears the field then. Returns true, so that the Enter key doesn't submit a form. */
  function handleScanBox(box: HTMLInputElement): boolean {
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

  /** Before a till is set up, the setup screen handles the code. */
  function handleCameraScan(event: Event): void {
    const { text, format, error } = (event as CustomEvent).detail ?? {}
    if (!client.envelope) return
    if (error) showScanError(String(error))
    else sources.accept({ text, symbology: format }, { source: 'camera' })
  }

  function installScans(view: Window): void {
    createScanListener({ onScan: (text, from) => sources.accept(text, { source: 'hid', field: from }) }).attach(view)
    view.addEventListener('tobrena-barcode', handleCameraScan)
  }

  const actions: ActionTable = { scan: openScanner }
  return {
    sources,
    installScans,
    routeScan,
    cameraScan,
    actions,
    enter: [{ in: 'anywhere', on: '[data-scan-box]', run: handleScanBox }],
  } satisfies Screen & Record<string, unknown>
}
