/*
 * Builds everything that puts a bill or receipt on paper or sends it to a phone, around one
 * dispatch and one chat sheet that the parts share. Order matters: bills need the dispatch, chat
 * sheet and open totals, and the chat part needs the finished receipts to lead back to one.
 * Plugins join in through extensions for bills, receipts and receipt actions.
 */
import { createVoidRules } from '../../checkout/void-rules.ts'
import { createBills } from '../../documents/bills.ts'
import { createDispatch, type PrintingDeps } from '../../documents/printing.ts'
import { createReceiptOriginals, type OriginalsDeps } from '../../documents/receipt-originals.ts'
import { createReceiptsUI } from '../../documents/receipts.ts'
import { createShareText } from '../../documents/share-text.ts'
import { createChatSheet, createOpenExternal, createWhatsApp } from '../../documents/whatsapp.ts'
import { createOpenTotals } from '../../tickets/open-totals.ts'
import type { Core } from '../core.ts'

type PapersDeps = PrintingDeps & Pick<OriginalsDeps, 'isBusy'>

/** Wires bills and receipts, printed or sent to a phone. */
export function createPapers({ client, platform, extensions }: Core, deps: PapersDeps) {
  const { page, bridge, preferences } = platform
  const dispatch = createDispatch(client, deps)
  const shareText = createShareText(client, bridge, globalThis.navigator, page)
  const openExternal = createOpenExternal(page, bridge)
  const chatSheet = createChatSheet(client, page, openExternal)
  const ticketTotal = createOpenTotals(client)
  const bills = createBills(client, {
    onBill(bill) {
      for (const observer of extensions.at('bill')) observer(bill)
    },
    dispatch,
    chatSheet,
    ticketTotal,
  })
  const voidRules = createVoidRules(client)
  const receipts = createReceiptsUI(client, {
    ...voidRules,
    dispatch,
    originals: createReceiptOriginals(client, { preferences, isBusy: deps.isBusy }),
    document: page,
    // The extensions are looked up at each drawing, so subjects that register after this wiring
    // still add their content.
    extraContent: (sale) => extensions.at('receipt').map((draw) => draw(sale)),
    extraActions: (sale) => extensions.at('receiptAction').map((draw) => draw(sale)),
    shareText,
  })
  const parts = [bills, receipts, createWhatsApp(client, { chatSheet, backToReceipt: receipts.reopenReceipt })]
  return { dispatch, shareText, openExternal, chatSheet, ticketTotal, bills, voidRules, receipts, parts }
}

/**
 * Derived from the return value, so a member added or removed there changes the type for all users
 * of it.
 */
export type Papers = ReturnType<typeof createPapers>
