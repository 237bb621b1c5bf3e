import type { CommandTable } from '../state/command-table.ts'
import { pauseItem, resumeItem, setPortions } from './availability.ts'
import { barcodeCommand } from './barcodes.ts'
import { reorderCatalog } from './layout.ts'

export const CATALOGUE_COMMANDS = {
  'availability.pause': { run: pauseItem, needs: 'sale.complete', cashier: 'self' },
  'availability.resume': { run: resumeItem, needs: 'sale.complete', cashier: 'self' },
  'availability.portions': { run: setPortions, needs: 'sale.complete', cashier: 'self' },
  'items.barcodes': { run: barcodeCommand, needs: 'stock.write' },
  'catalog.reorder': { run: reorderCatalog, needs: 'catalog.write' },
} satisfies CommandTable
