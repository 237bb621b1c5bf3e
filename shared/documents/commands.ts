/*
 * Connects each document command to its handler and to the rules on who may run it and for which
 * shop. The handlers check the data and change the state; this table holds only what is decided
 * around them.
 */
import { refuseBillCopy } from '../access/command-rules.ts'
import type { CommandTable } from '../state/command-table.ts'
import { anyShop, shopOfSale } from '../state/shops.ts'
import { recordBill, releaseBill } from './bill-commands.ts'
import { issueReceipt, recordReprint } from './receipt-documents.ts'
import { recordReceiptShare } from './whatsapp.ts'

/**
 * `as const` keeps 'self' a literal type, without which the spread rows could fail the `satisfies`
 * check.
 */
const billSpec = { needs: null, cashier: 'self', waiter: 'self', shops: anyShop } as const

export const DOCUMENT_COMMANDS = {
  'receipt.whatsapp': { run: recordReceiptShare, needs: 'receipt.send', cashier: 'self', shops: shopOfSale },
  'receipt.issue': { run: issueReceipt, needs: null, cashier: 'self', shops: anyShop, practised: true, paper: true },
  'print.reprint': {
    run: recordReprint,
    needs: 'print.reprint',
    cashier: 'self',
    shops: anyShop,
    practised: true,
    paper: true,
  },
  'ticket.bill': { run: recordBill, ...billSpec, refuses: refuseBillCopy, practised: true, paper: true, relayed: {} },
  'ticket.unbill': { run: releaseBill, ...billSpec },
} satisfies CommandTable
