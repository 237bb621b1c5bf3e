/*
 * Connects the restaurant commands to their handlers, with the permission each needs and the shops
 * it concerns. Saving zones and tables accepts any shop, while moving and merging work out the
 * shops from the command and its tickets.
 */
import { FIELD } from '../../schemas/fields.ts'
import type { CommandTable } from '../../state/command-table.ts'
import { anyShop, shopInDataAndRow, shopOfRow } from '../../state/shops.ts'
import type { PluginEngine } from '../bundle.ts'
import { saveTable, saveZone } from './configure.ts'
import { mergeTables, moveTable } from './move.ts'

/**
 * Spread into both ticket commands, so that moving and merging keep the same sender rules.
 */
const ticketSenders = { cashier: 'self', waiter: 'self' } as const

export const commands = {
  'restaurant.zone.save': { run: saveZone, needs: 'catalog.write', shops: anyShop },
  'restaurant.table.save': { run: saveTable, needs: 'catalog.write', shops: anyShop },
  'restaurant.table.move': {
    run: moveTable,
    ...ticketSenders,
    needs: 'table.move',
    shops: shopInDataAndRow('tickets'),
    practised: true,
    relayed: { carried: true },
  },
  'restaurant.table.merge': {
    run: mergeTables,
    ...ticketSenders,
    needs: 'ticket.merge',
    // A merge names two tickets, so the shops found through targetId are added to the first ones.
    shops: (data, state) => [
      ...shopInDataAndRow('tickets')(data, state),
      ...shopOfRow('tickets', 'targetId')(data, state),
    ],
    practised: true,
    relayed: { carried: true, atomic: true },
  },
} satisfies CommandTable

export const engine = {
  commands,
  /** Table and number of the guests of a ticket. */
  ext: { sale: { tableId: FIELD.str(64), covers: FIELD.int(0, 99) } },
  // Stored data needs no conversion, so the state is returned unchanged.
  migrate: (state) => state,
} satisfies PluginEngine
