/*
 * Maps each stock command name to the function that runs it and the rules for running it. Every
 * entry needs `stock.write`. Each `refuses` check is built from a shop function chosen for that
 * command, so adjustments, transfers and documents can differ.
 */
import { requireOwnShops } from '../access/command-rules.ts'
import type { CommandTable } from '../state/command-table.ts'
import { anyShop, shopInData } from '../state/shops.ts'
import { adjustStock, transferStock } from './adjustments.ts'
import { costCorrectCommand } from './costing.ts'
import { documentCommand } from './documents.ts'
import { reorderRulesCommand } from './reorder-rules.ts'
import { documentShops, transferShops } from './stock-shops.ts'

const stockWrite = { needs: 'stock.write', stock: 'reviewed', shops: anyShop } as const
const documentWrite = { run: documentCommand, ...stockWrite, refuses: requireOwnShops(documentShops) }

/**
 * `satisfies` checks the entries against the table type but keeps the exact command names in the
 * type of the constant.
 */
export const STOCK_COMMANDS = {
  'stock.adjust': { run: adjustStock, ...stockWrite, refuses: requireOwnShops(shopInData) },
  'stock.transfer': { run: transferStock, ...stockWrite, refuses: requireOwnShops(transferShops) },
  'stock.rules.set': {
    run: reorderRulesCommand,
    needs: 'stock.write',
    shops: shopInData,
    refuses: requireOwnShops(shopInData),
  },
  'document.save': documentWrite,
  'document.update': documentWrite,
  'stock.cost.correct': {
    run: costCorrectCommand,
    needs: 'stock.write',
    shops: anyShop,
    refuses: requireOwnShops(shopInData),
  },
} satisfies CommandTable
