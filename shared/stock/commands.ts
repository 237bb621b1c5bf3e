import type { CommandTable } from '../state/command-table.ts'
import { anyShop, ofData } from '../state/shops.ts'
import { adjustStock, transferStock } from './adjustments.ts'
import { costCorrectCommand } from './costing.ts'
import { documentCommand } from './documents.ts'
import { reorderRulesCommand } from './reorder-rules.ts'

export const STOCK_COMMANDS = {
  'stock.adjust': { run: adjustStock, needs: 'stock.write', stock: 'reviewed', shops: anyShop },
  'stock.transfer': { run: transferStock, needs: 'stock.write', stock: 'reviewed', shops: anyShop },
  'stock.rules.set': { run: reorderRulesCommand, needs: 'stock.write', shops: ofData },
  'document.save': { run: documentCommand, needs: 'stock.write', stock: 'reviewed', shops: anyShop },
  'document.update': { run: documentCommand, needs: 'stock.write', stock: 'reviewed', shops: anyShop },
  'stock.cost.correct': { run: costCorrectCommand, needs: 'stock.write', shops: anyShop },
} satisfies CommandTable
