/*
 * Registers what the kitchen adds to the engine: its commands with the rights they need, extra
 * fields on items, categories, sales and sale lines, and two hooks. The handlers are imported;
 * what is decided here is which shop a command belongs to, and that empty allergy values become
 * undefined.
 */
import { type Allergen, validateAllergens, validateAllergyNote } from '../../schemas/allergens.ts'
import { optional } from '../../schemas/fields.ts'
import type { CommandTable } from '../../state/command-table.ts'
import { shopInData, shopOfRow, shopOfSale } from '../../state/shops.ts'
import type { PluginEngine } from '../bundle.ts'
import { lineExtFields } from './line-data.ts'
import { assertStationUnused, validateStationIds } from './routes.ts'
import { releaseCommand, sendCommand } from './send.ts'
import { messageCommand, printedCommand, reprintCommand } from './slip-commands.ts'
import { cancelVoidedSale } from './void-sale.ts'

/** Rights that sends, releases, messages and print reports have in common. */
const kitchenSenders = { needs: 'kitchen.send', cashier: 'self', waiter: 'self' } as const
const shopOfTicket = shopOfRow('tickets', 'ticketId')
const shopOfSlip = shopOfRow('kitchenOrders', 'orderId')

export const commands = {
  'production.send': {
    run: sendCommand,
    ...kitchenSenders,
    // A send may name a sale instead of a ticket. If the data has both, the sale decides the shop.
    shops: (data, state) => (data.saleId ? shopOfSale(data, state) : shopOfTicket(data, state)),
    practised: true,
    relayed: { carried: true },
  },
  'production.release': { run: releaseCommand, ...kitchenSenders, shops: shopOfTicket, relayed: { carried: true } },
  'production.message': {
    run: messageCommand,
    ...kitchenSenders,
    // A message needs no ticket: the resolver is picked first, then called, and without a ticketId
    // the shop goes through shopInData.
    shops: (data, state) => (data.ticketId ? shopOfTicket : shopInData)(data, state),
    relayed: { carried: true },
  },
  'production.reprint': { run: reprintCommand, needs: 'print.reprint', cashier: 'self', shops: shopOfSlip },
  'production.printed': {
    run: printedCommand,
    ...kitchenSenders,
    shops: shopOfSlip,
    unasked: true,
    relayed: { carried: true },
  },
} satisfies CommandTable

/**
 * Items and categories share this one field set, so a change to its check affects both.
 */
const route = { stationIds: optional(validateStationIds) }

/** Allergies of the guests. Empty values aren't stored. */
const allergy = {
  allergens: optional<Allergen[]>((value, path) => {
    // The list is validated before its length is looked at, so a malformed value reaches the
    // validator and isn't taken for an empty one.
    const allergens = validateAllergens(value, path)
    return allergens.length ? allergens : undefined
  }),
  allergyNote: optional<string>((value, path) => validateAllergyNote(value, path) || undefined),
}

export const engine = {
  commands,
  ext: { items: route, categories: route, sale: allergy, saleLine: lineExtFields },
  hooks: { 'entity.beforeDelete': assertStationUnused, 'refund.afterApply': cancelVoidedSale },
  migrate: (state) => state,
} satisfies PluginEngine
