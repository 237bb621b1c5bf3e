/*
 * Handles the printer buttons: searching, choosing a printer, the test print and the cash drawer.
 * A search asks the app through the bridge and lists the answer in the element that the printer
 * panel provides. Each row carries its printer as JSON, which `choosePrinter` reads back and
 * copies into the form's fields. The drawer opens through the hardware queue if there is one, and
 * otherwise through the app, but in both cases only by way of `noSaleOpening`.
 */
import { isPlainObject, objectsIn } from '../../shared/core/validate.ts'
import { printerConfig } from '../../shared/documents/paper.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { type Bridge, callApp } from '../device/hardware/bridge.ts'
import type { Hardware } from '../device/hardware/hardware.ts'
import { t } from '../i18n.ts'
import { fill } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import { PRINTER_LIST_ID } from './printer-panel.ts'

/** Finds and tests a printer, and opens the cash drawer connected to it. */

interface PrinterActionsDeps {
  bridge: Pick<Bridge, 'native' | 'bridgeCall'>
  document: Document
  hardware: Pick<Hardware, 'available' | 'submit'>
  /** Records who opens the drawer, and then calls `open`. If that can't be recorded, the drawer stays shut. */
  noSaleOpening(open: () => unknown): Promise<void>
  testPrint(): Promise<void>
}

/**
 * All fields are optional, because the data comes from the device; the code that uses them
 * supplies the fallbacks.
 */
interface FoundPrinter {
  id?: string
  name?: string
  address?: string
  type?: string
}

function parsePrinters(answer: unknown): { printers: FoundPrinter[]; bluetooth: boolean } {
  // The answer is either an object with `devices` or the devices themselves. Bluetooth counts as
  // refused only if the permission is exactly `false`; an answer that doesn't mention it counts as
  // allowed.
  const { devices, bluetoothPermission } = isPlainObject(answer) ? answer : { devices: answer }
  return { printers: objectsIn(devices), bluetooth: bluetoothPermission !== false }
}

export function createPrinterActions(client: Pick<Client, 'state' | 'toast'>, deps: PrinterActionsDeps): ActionTable {
  const { bridge, document, hardware } = deps

  function printerRow(printer: FoundPrinter) {
    const { id, name, address, type } = printer
    // The title falls back from the name to the address and then to the id, so that a nameless
    // printer can still be told apart.
    return listRow({
      leading: uiIcon('print'),
      title: name || address || id || '',
      subtitle: [type, address || id].filter(Boolean).join(' · '),
      trailing: t('printer.select'),
      action: 'choose-printer',
      attrs: { 'data-printer': JSON.stringify(printer) },
    })
  }

  function discoverPrinters(): void {
    const list = document.getElementById(PRINTER_LIST_ID)
    if (!list) return
    // A browser has no bridge to ask, so a hint takes the place of the list.
    if (!bridge.native()) {
      fill(list, notice(t('printer.browserHint')))
      return
    }
    const { printers, bluetooth } = parsePrinters(bridge.bridgeCall('printers'))
    // An empty list can have two reasons, and a refused Bluetooth permission gets its own message.
    const emptyNotice = () => notice(t(bluetooth ? 'printer.none' : 'printer.bluetooth'), 'warn')
    fill(list, printers.length ? listGroup(printers.map(printerRow)) : emptyNotice())
  }

  /** Only fills in the form, which still has to be saved. */
  function choosePrinter({ dataset }: HTMLElement): void {
    const { address, id, name, type }: FoundPrinter = JSON.parse(dataset.printer ?? '{}')
    const setField = (field: string, value: string) => {
      // Fields that aren't on the page are skipped without an error.
      const input = document.querySelector<HTMLInputElement>(`.main [name="${field}"]`)
      if (input) input.value = value
    }
    // Some printers have only an id, which then serves as the address.
    setField('printerAddress', address || id || '')
    setField('printerName', name || t('printer.defaultName'))
    // If the device reports no type, the connection selected in the form stays.
    if (type) setField('printerType', type)
    client.toast(t('printer.selected'))
  }

  // Runs only as the callback of `noSaleOpening`. Calling it directly would open the drawer
  // without a record.
  async function triggerDrawer(): Promise<void> {
    if (hardware.available()) {
      const label = t('hw.kind.drawer')
      // Here the job is only queued, and the toast says so; the branch for the app below reports
      // the request as sent.
      await hardware.submit({ kind: 'drawer', operation: 'drawer.open', label, destination: 'cashier' })
      client.toast(t('hw.toast.queued'))
      return
    }
    callApp(bridge, 'openDrawer', 'printer.drawerFailed', { printer: printerConfig(client.state.settings) })
    client.toast(t('printer.drawerSent'))
  }

  /** Records who opens the drawer, and then opens it. */
  async function openDrawer(): Promise<void> {
    // Checked before anything is recorded, so that a device without a way to open the drawer
    // leaves no record of an opening.
    if (!hardware.available() && !bridge.native()) throw new Error(t('printer.drawerNative'))
    await deps.noSaleOpening(triggerDrawer)
  }

  return {
    'test-print': deps.testPrint,
    'discover-printers': discoverPrinters,
    'choose-printer': choosePrinter,
    'open-drawer': openDrawer,
  }
}
