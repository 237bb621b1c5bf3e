/*
 * Maps the catalogue commands to the functions that run them, with the conditions under which each
 * may be sent. The three availability commands spread one shared rule set into their entries.
 */
import { refuseOtherShop } from '../access/command-rules.ts'
import type { CommandTable } from '../state/command-table.ts'
import { anyShop } from '../state/shops.ts'
import { pauseItem, resumeItem, setPortions } from './availability.ts'
import { barcodeCommand } from './barcodes.ts'
import { reorderCatalog } from './layout.ts'

const AVAILABILITY_RULES = {
  needs: 'sale.complete',
  cashier: 'self',
  shops: anyShop,
  refuses: refuseOtherShop,
} as const

export const CATALOGUE_COMMANDS = {
  'availability.pause': { run: pauseItem, ...AVAILABILITY_RULES },
  'availability.resume': { run: resumeItem, ...AVAILABILITY_RULES },
  'availability.portions': { run: setPortions, ...AVAILABILITY_RULES },
  'items.barcodes': { run: barcodeCommand, needs: 'stock.write', shops: anyShop },
  'catalog.reorder': {
    run: reorderCatalog,
    needs: 'catalog.write',
    shops: anyShop,
    // Only the target favorites goes through refuseOtherShop here; another target gives null.
    refuses: (sending) => (sending.data.target === 'favorites' ? refuseOtherShop(sending) : null),
  },
} satisfies CommandTable
