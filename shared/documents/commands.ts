import { billCopyForManagers } from '../access/command-rules.ts'
import type { CommandTable } from '../state/command-table.ts'
import { anyShop, ofSale } from '../state/shops.ts'
import { billTicket, releaseBill } from './bill-commands.ts'
import { issueReceipt, reprintReceipt } from './issues.ts'
import { shareReceipt } from './whatsapp.ts'

const bill = { needs: null, cashier: 'self', waiter: 'self', shops: anyShop } as const

export const DOCUMENT_COMMANDS = {
  'receipt.whatsapp': { run: shareReceipt, needs: 'receipt.send', cashier: 'self', shops: ofSale },
  'receipt.issue': { run: issueReceipt, needs: null, cashier: 'self', shops: anyShop, practised: true, paper: true },
  'print.reprint': {
    run: reprintReceipt,
    needs: 'print.reprint',
    cashier: 'self',
    shops: anyShop,
    practised: true,
    paper: true,
  },
  'ticket.bill': { run: billTicket, ...bill, refuses: billCopyForManagers, practised: true, paper: true, relayed: {} },
  'ticket.unbill': { run: releaseBill, ...bill },
} satisfies CommandTable
