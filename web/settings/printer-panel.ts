/*
 * Builds the settings page of the receipt printer. The owner gets a form and the search for
 * printers, while others see a summary. The handlers behind the buttons live elsewhere and are
 * tied to this page by action names, by the field names and by `PRINTER_LIST_ID`. Settings are
 * read from the client's state on each drawing, so the page holds no copy that could become
 * outdated.
 */
import type { Settings } from '../../shared/schemas/settings.ts'
import type { Client } from '../client/client.ts'
import type { Bridge } from '../device/hardware/bridge.ts'
import { t } from '../i18n.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { settingSwitch } from './settings-form.ts'
import type { SettingsPage } from './settings-page.ts'

/** Id of the element that lists the printers found. */
export const PRINTER_LIST_ID = 'printer-list'
/**
 * `as const` turns the list into a type of exact names. `TYPE_NAMES` is keyed by it, so a type
 * added here without a name there doesn't compile.
 */
const PRINTER_TYPES = ['system', 'network', 'bluetooth', 'usb', 'kozen'] as const
/**
 * The names are functions so that `t` runs at drawing time and follows the current language, not
 * the one set when the module was loaded.
 */
const TYPE_NAMES: Readonly<Record<(typeof PRINTER_TYPES)[number], () => string>> = {
  system: () => t('settings.printer.system'),
  network: () => t('settings.printer.network'),
  bluetooth: () => 'Bluetooth ESC/POS',
  usb: () => 'USB ESC/POS',
  kozen: () => t('settings.printer.kozen'),
}

/** The printer of the shop's receipts: one setting for all tills. */
export function createPrinterPanel(
  client: Pick<Client, 'state' | 'role' | 'can'>,
  { native }: Pick<Bridge, 'native'>,
): SettingsPage {
  const settings = (): Settings => client.state.settings
  // An empty name counts as missing too. The form field is filled with this fallback as its real
  // value, so saving the form can store the default name.
  const printerName = () => settings().printerName || t('settings.printer.defaultName')

  // `choosePrinter` writes to `printerName`, `printerAddress` and `printerType` by these names;
  // renaming a field here would make it skip that field silently. The port is limited to 1 to
  // 65535, the usable range of TCP ports.
  function printerFields() {
    const { printerType, printerAddress, printerPort, paperWidth } = settings()
    return [
      field('printerName', t('common.name'), printerName(), 'text', { full: true, attrs: { maxlength: 120 } }),
      field('printerType', t('settings.printer.connection'), printerType, 'select', {
        options: PRINTER_TYPES.map((id) => ({ id, name: TYPE_NAMES[id]() })),
      }),
      field('paperWidth', t('settings.printer.paper'), paperWidth, 'select', {
        options: [58, 80].map((id) => ({ id, name: `${id} mm` })),
      }),
      field('printerAddress', t('settings.printer.address'), printerAddress, 'text', { attrs: { maxlength: 300 } }),
      field('printerPort', t('settings.printer.port'), printerPort, 'number', {
        min: 1,
        max: 65_535,
        step: 1,
        required: true,
        money: false,
      }),
      settingSwitch(settings(), 'autoPrint', { label: t('settings.printer.auto') }),
    ]
  }

  /** For everybody but the owner, who alone can change the printer. */
  function printerSummary(): Markup {
    // For a network printer with 80 mm paper, the subtitle is the name of the connection followed
    // by '80 mm'.
    const { printerType, paperWidth } = settings()
    const subtitle = `${TYPE_NAMES[printerType]()} · ${paperWidth} mm`
    return listGroup(listRow({ leading: uiIcon('print'), title: printerName(), subtitle }))
  }

  const row = (icon: IconName, title: string, action: string) => listRow({ leading: uiIcon(icon), title, action })

  return {
    icon: 'print',
    title: () => t('settings.tab.printers'),
    summary: () => `${printerName()} · ${TYPE_NAMES[settings().printerType]()}`,
    form: true,
    body() {
      // The role decides on the form and the search, while the test print is there for everybody.
      const isOwner = client.role() === 'owner'
      // Opening the drawer from here happens without a sale, so both rights are needed. With only
      // one of them the row is left out.
      const opensDrawer = client.can('drawer.open') && client.can('drawer.noSale')
      // The element for the search results starts empty and is filled by `discoverPrinters`. Its
      // `status` role lets screen readers announce the results. It has to be drawn together with
      // the search row, as the search does nothing without it.
      return [
        fieldGroup(t('settings.printer.title'), isOwner ? printerFields() : printerSummary(), {
          help: t(native() ? 'settings.printer.native' : 'settings.printer.browser'),
        }),
        isOwner && listGroup(row('search', t('settings.printer.discover'), 'discover-printers')),
        isOwner && html`<div id="${PRINTER_LIST_ID}" role="status"></div>`,
        listGroup([
          row('receipt', t('settings.printer.test'), 'test-print'),
          opensDrawer && row('drawer', t('settings.printer.drawer'), 'open-drawer'),
        ]),
      ]
    },
  }
}
