import type { CommandTable } from '../state/command-table.ts'
import { ofData } from '../state/shops.ts'
import { adjustStock, transferStock } from './adjustments.ts'
import { costCorrectCommand } from './costing.ts'
import { documentCommand } from './documents.ts'
import { reorderRulesCommand } from './reorder-rules.ts'

export const STOCK_COMMANDS = {
  'stock.adjust': { run: adjustStock, needs: 'stock.write', reviewed: true },
  'stock.transfer': { run: transferStock, needs: 'stock.write', reviewed: true },
  'stock.rules.set': { run: reorderRulesCommand, needs: 'stock.write', shops: ofData },
  'document.save': { run: documentCommand, needs: 'stock.write', reviewed: true },
  'document.update': { run: documentCommand, needs: 'stock.write', reviewed: true },
  'stock.cost.correct': { run: costCorrectCommand, needs: 'stock.write' },
} satisfies CommandTable
