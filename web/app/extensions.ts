import type { Shift } from '../../shared/cash/rows.ts'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import type { PluginId } from '../../shared/plugins/index.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { SessionWatcher } from '../access/session-watcher.ts'
import type { PaymentWatcher } from '../checkout/complete-sale.ts'
import type { PayExtra } from '../checkout/pay-session.ts'
import type { Vouchers } from '../checkout/refund-flow.ts'
import type { HiddenKind } from '../client/client.ts'
import type { SlotRenderer, UiSlot } from '../client/slots.ts'
import type { DisplaySnapshot } from '../device/display/snapshot.ts'
import type { PrintedBill } from '../documents/bills.ts'
import type { OpenMoney } from '../payments/open-money.ts'
import type { ReportExtension } from '../reports/report-tabs.ts'
import type { SettingsPages } from '../settings/settings-page.ts'
import type { PageKey } from '../shell/page-list.ts'
import type { Content, Markup } from '../ui/html.ts'

/** Replaces a core page in shops that work differently. */
interface PageReplacement {
  key: PageKey
  draw(normal: () => Markup): Markup
  /** False while the core's page is shown instead. */
  isShown(): boolean
  /** Called when the user goes back from the core's page. */
  show(): void
  /** Called when the core's page is needed, such as to add a customer at the till. */
  hide?(): void
}

/** Extensions by the place where they are shown. Screens read them whenever they are drawn. */
interface Extensions extends Record<UiSlot, SlotRenderer> {
  /** An addition to the payment sheet, such as tips. */
  payment: PayExtra
  /** Observes payments from outside the payment sheet. */
  paymentWatcher: PaymentWatcher
  /** Changes the content of the customer display, such as to a payment code. */
  customerSees: (snapshot: DisplaySnapshot) => DisplaySnapshot
  /** Below an open receipt. */
  receipt: (sale: ReceiptRecord) => Content
  /** An action on an open receipt. */
  receiptAction: (sale: ReceiptRecord) => Content
  /** Sells value items, which need their own sheet. */
  valueItem: (item: Item) => unknown
  /** Changes the basket's lines for the sale. */
  soldLines: (lines: readonly BasketLine[]) => readonly BasketLine[]
  /** Creates cards for store credit without a customer. */
  vouchers: Vouchers
  /** On a basket line, by its index. */
  basketLine: (index: number) => Content
  /** A row in the till's menu of tools. */
  tillTool: () => Content
  /** Called for each bill printed for an open ticket. */
  bill: (bill: PrintedBill) => void
  /** In the sheet of a customer. */
  customer: (customerId: string) => Content
  /** In the same sheet, below the account's entries. */
  customerPast: (customerId: string) => Content
  /** Payments in a shift that aren't part of a sale yet. */
  openMoney: (shiftId: string) => readonly OpenMoney[]
  /** Beside the figures of a shift, open or closed. */
  shift: (shift: Shift) => Content
  /** Additional settings pages. */
  settingsPages: Partial<SettingsPages>
  /** Rows on the settings page, beside accounts and features. */
  settingsRow: () => Content
  /** On the page of this device, below its hardware. */
  device: () => Content
  /** On the lock screen, below the members. */
  lock: () => Content
  /** Hides parts that this shop doesn't use. */
  hides: (kind: HiddenKind, id: string) => boolean
  page: PageReplacement
  /** Renames a menu entry. Undefined keeps its name. */
  navLabel: (id: string) => string | undefined
  /** True if the pages of till and office are shown together. */
  everywhere: () => boolean
  /** Reports for certain shops, with the order of all of them. */
  reports: ReportExtension
  /** Data attributes of the root element, for style sheets. */
  mark: () => Readonly<Record<string, string>>
  /** Warnings under the top bar of every page. */
  banner: () => Markup | false
  topBar: () => Content
  /** Observes sign-ins, syncs and the workspace. */
  session: SessionWatcher
}

type ExtensionLists = {
  [Place in keyof Extensions]?: Array<{ extension: Extensions[Place]; plugin: PluginId | undefined }>
}

export function createExtensions(isOn: (plugin: PluginId) => boolean) {
  const lists: ExtensionLists = {}
  return {
    /** With `plugin`, the extension applies only in stores where that plugin is on. */
    add<Place extends keyof Extensions>(place: Place, extension: Extensions[Place], plugin?: PluginId): void {
      const list: NonNullable<ExtensionLists[Place]> = lists[place] ?? []
      list.push({ extension, plugin })
      lists[place] = list
    },
    at: <Place extends keyof Extensions>(place: Place): Array<Extensions[Place]> =>
      (lists[place] ?? []).filter(({ plugin }) => !plugin || isOn(plugin)).map(({ extension }) => extension),
  }
}
