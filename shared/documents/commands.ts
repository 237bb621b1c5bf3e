import type { CommandTable } from '../state/command-table.ts'
import { ofSale } from '../state/shops.ts'
import { billTicket, releaseBill } from './bill-commands.ts'
import { issueReceipt, reprintReceipt } from './issues.ts'
import { shareReceipt } from './whatsapp.ts'

export const DOCUMENT_COMMANDS = {
  'receipt.whatsapp': { run: shareReceipt, needs: 'receipt.send', cashier: 'shift', shops: ofSale },
  'receipt.issue': { run: issueReceipt, cashier: 'shift' },
  'print.reprint': { run: reprintReceipt, needs: 'print.reprint', cashier: 'shift' },
  'ticket.bill': { run: billTicket, cashier: 'shift', waiter: 'self' },
  'ticket.unbill': { run: releaseBill, cashier: 'shift', waiter: 'self' },
} satisfies CommandTable
