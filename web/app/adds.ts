import type { Shift } from '../../shared/cash/rows.ts'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import type { PluginId } from '../../shared/plugins/index.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { SessionWatcher } from '../access/watchers.ts'
import type { PaymentWatcher } from '../checkout/complete-sale.ts'
import type { Vouchers } from '../checkout/giving-back.ts'
import type { PayExtra } from '../checkout/pay-session.ts'
import type { HiddenKind } from '../client/client.ts'
import type { SlotRenderer, UiSlot } from '../client/slots.ts'
import type { DisplaySnapshot } from '../device/display/snapshot.ts'
import type { PrintedBill } from '../documents/bills.ts'
import type { OpenMoney } from '../payments/open-money.ts'
import type { OwnReports } from '../reports/report-tabs.ts'
import type { SettingsPages } from '../settings/settings-page.ts'
import type { PageKey } from '../shell/page-list.ts'
import type { Content, Markup } from '../ui/html.ts'

/** A page of the core as a shop that works in another way sees it. */
interface OtherPage {
  key: PageKey
  draw(normal: () => Markup): Markup
  /** The core's own page is out of sight now, and must take nothing in. */
  covers(): boolean
  /** Somebody goes back from the core's page. */
  cover(): void
  /** Somebody brings something to the core's page, such as a customer to the till. */
  open?(): void
}

/** What a subject may add to screens of another, by the place where it stands. The screen reads it when it draws. */
interface Adds extends Record<UiSlot, SlotRenderer> {
  /** What some payments ask beside their amount. */
  payment: PayExtra
  /** Follows a payment from outside the till's own screen. */
  paymentWatcher: PaymentWatcher
  /** Puts something of its own on the customer's display, such as the code of a payment. */
  customerSees: (shown: DisplaySnapshot) => DisplaySnapshot
  /** Below an open receipt. */
  receipt: (sale: ReceiptRecord) => Content
  /** Among what can be done with an open receipt. */
  receiptAction: (sale: ReceiptRecord) => Content
  /** Sells an item that isn't rung up like goods. */
  valueItem: (item: Item) => unknown
  /** The basket's lines as they are sold. */
  soldLines: (lines: readonly BasketLine[]) => readonly BasketLine[]
  /** New cards for store credit that nobody in particular holds. */
  vouchers: Vouchers
  /** On a line of the basket, by its place. */
  basketLine: (index: number) => Content
  /** A row among the rarer tools of the till. */
  tillTool: () => Content
  /** Learns of each bill that was printed for an open ticket. */
  bill: (bill: PrintedBill) => void
  /** In the sheet of a customer. */
  customer: (customerId: string) => Content
  /** In the same sheet, after the entries of their account. */
  customerPast: (customerId: string) => Content
  /** Money that came in a shift, and that no sale counts yet. */
  openMoney: (shiftId: string) => readonly OpenMoney[]
  /** Beside the figures of a shift, open or closed. */
  shift: (shift: Shift) => Content
  /** Pages of the settings that have their place in the list. */
  settingsPages: Partial<SettingsPages>
  /** Rows of the settings, with those of the accounts and the shop's features. */
  settingsRow: () => Content
  /** Below what hangs on this device, on its own page. */
  device: () => Content
  /** Below the faces of a locked till. */
  lock: () => Content
  /** What the way this shop works leaves out. */
  hides: (kind: HiddenKind, id: string) => boolean
  /** Stands in the place of a page. */
  page: OtherPage
  /** What the menu calls a page, or several of one purpose; nothing leaves them their name. */
  navLabel: (id: string) => string | undefined
  /** Whoever works here has the pages of the till and those of the office in one place. */
  everywhere: () => boolean
  /** Reports that only some shops read, and the order of all of them there. */
  reports: OwnReports
  /** On the root element, for style sheets. */
  mark: () => Readonly<Record<string, string>>
  /** What whoever runs the shop must know, under the top bar of every page. */
  banner: () => Markup | false
  /** Between the state of the printers and the shop's name. */
  topBar: () => Content
  /** Follows who works here, and with which workspace. */
  session: SessionWatcher
}

type Places = { [Place in keyof Adds]?: Array<{ one: Adds[Place]; plugin: PluginId | undefined }> }

export function createAdds(isOn: (plugin: PluginId) => boolean) {
  const places: Places = {}
  return {
    /** What a plugin adds is there only while it is on in the shop at work. */
    add<Place extends keyof Adds>(place: Place, one: Adds[Place], plugin?: PluginId): void {
      const added: NonNullable<Places[Place]> = places[place] ?? []
      added.push({ one, plugin })
      places[place] = added
    },
    to: <Place extends keyof Adds>(place: Place): Array<Adds[Place]> =>
      (places[place] ?? []).filter(({ plugin }) => !plugin || isOn(plugin)).map(({ one }) => one),
  }
}
