/*
 * Checks the rules that applyCommand keeps for tills and the server: a malformed command is
 * refused with a clear code, an accepted one leaves the old state untouched, and the same command
 * can't be applied twice. Frozen states turn an unwanted write into an error instead of a silent
 * change. Further tests guard the sharing of unchanged rows between states, and the command names
 * that queued commands depend on.
 */
import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { command, deepFreeze, refusal, run, shop } from '../testing/shop.ts'
import { applyCommand } from './apply.ts'
import { COMMAND_TYPES, COMMANDS } from './commands.ts'

/**
 * A valid command by default. The overrides come last, so a case can break one field and leave the
 * others valid.
 */
const change = (more: Record<string, unknown> = {}) => ({
  ...command('settings.update', { businessName: 'Warung Ana' }),
  ...more,
})

// The last column is only a part of the message, so a code alone is enough, as for the time with
// four fraction digits. The limits are tested one step past the edge: 161 characters where 160 are
// allowed, and ten actions where nine are. The __proto__ case needs JSON.parse, which creates a
// real key of that name; in an object literal it would set the prototype instead.
test.each<[string, Record<string, unknown>, string]>([
  ['the field grant', { grant: 'x' }, 'UNKNOWN_FIELD: command.grant is not a known field'],
  ['the field catalogVersion', { catalogVersion: 'v1' }, 'UNKNOWN_FIELD: command.catalogVersion is not a known field'],
  ['an id of 161 characters', { id: 'a'.repeat(161) }, 'INVALID_ID: command.id must be 1-160 chars'],
  [
    'a time without a time zone',
    { at: '2026-03-02T04:00:00' },
    'INVALID_DATE: command.at must be an ISO 8601 date-time string',
  ],
  ['a time with four fraction digits', { at: '2026-03-02T04:00:00.1234Z' }, 'INVALID_DATE'],
  ['no data', { data: null }, 'INVALID_TYPE: command.data must be an object'],
  ['the key __proto__', { data: JSON.parse('{"__proto__":{}}') }, 'FORBIDDEN_KEY: command.data.__proto__'],
  ['an unknown type', { type: 'launch' }, 'UNKNOWN_COMMAND: Unknown command: launch'],
  ['null as its approval', { approval: null }, 'INVALID_TYPE: command.approval must be an object'],
  [
    'an approval of an unknown action',
    { approval: { staffId: 'owner', actions: ['tip'] } },
    'INVALID_APPROVAL: command.approval.actions[0] is not a known action',
  ],
  [
    'an approval of null',
    { approval: { staffId: 'owner', actions: [null] } },
    'INVALID_APPROVAL: command.approval.actions[0] is not a known action',
  ],
  [
    'an approval of ten actions',
    { approval: { staffId: 'owner', actions: Array(10).fill('void') } },
    'INVALID_ARRAY: command.approval.actions may hold at most 9 items',
  ],
])('applyCommand refuses a command with %s', (_name, more, message) => {
  // Modules run in strict mode, so a write to the frozen state throws.
  const state = deepFreeze(shop())
  expect(refusal(() => applyCommand(state, change(more)))).toContain(message)
})

test('applyCommand changes a copy of the state, logs the command, and refuses it the second time', () => {
  const before = deepFreeze(shop())
  // A second guard beside the freeze: the text is compared after the command, to show that the old
  // state still has the same content.
  const text = JSON.stringify(before)
  // The odd approval values test what the log keeps. The plain string 'permission' is stored as an
  // object with an action, offline: 1 becomes false because it isn't true itself, and self: 'yes'
  // is left out.
  const record = change({
    at: '2026-03-02T12:00:00.5+08:00',
    approval: { staffId: 'owner', actions: ['permission'], self: 'yes', offline: 1 },
  })
  const after = deepFreeze(applyCommand(before, record))

  expect(after.settings.businessName).toBe('Warung Ana')
  expect(JSON.stringify(before)).toBe(text)
  // The time stays as the command wrote it, with its offset and single fraction digit. Entity and
  // refId are null because this command names no entity and its data has neither an id nor a
  // saleId.
  expect(after.audit.at(-1)).toEqual({
    id: record.id,
    type: 'settings.update',
    entity: null,
    actor: 'owner',
    deviceId: 'till-1',
    at: '2026-03-02T12:00:00.5+08:00',
    refId: null,
    approval: { staffId: 'owner', actions: [{ action: 'permission' }], offline: false },
  })
  // The audit row just added holds the command's id, and that is how the repeat is recognised.
  // Without this, a till that sends a command again would apply it twice.
  expect(refusal(() => applyCommand(after, record))).toBe('COMMAND_EXISTS: Command already applied')
})

test('the old and the new state share the rows that a command didn’t change', () => {
  // A list that the state model doesn't declare. It has to pass through two commands with its row
  // still the same object.
  const laterList = [{ id: 'row' }]
  const before = run({ ...shop(), laterList } as State, change())
  const after = run(before, command('entity.upsert', { id: 'coffee', price: 1 }, { entity: 'items' }))
  expect((after as State & { laterList: unknown[] }).laterList[0]).toBe(laterList[0])
  // Compares by identity, so a deep copy would fail even with equal content. Only the edited
  // coffee row may be replaced, and the older state must keep its price of 25,000 while the newer
  // one has 1.
  expect(after.items[1]).toBe(before.items[1])
  expect([before, after].map(({ items }) => items[0]?.price)).toEqual([25_000, 1])
})

/** Tills have these names in their queues, so they must never change. */
const KNOWN_COMMANDS = `
  entity.upsert entity.delete entity.import
  settings.update settings.chargesPreset
  plugins.enable plugins.disable plugins.configure
  availability.pause availability.resume availability.portions
  items.barcodes
  catalog.reorder
  sale.complete sale.refund sale.repay sale.archive sale.tip sale.paymentProof sale.setCustomer
  ticket.save ticket.delete ticket.split ticket.merge ticket.lines.add ticket.claim ticket.pay ticket.refundPayment ticket.bill ticket.unbill
  kitchen.send kitchen.status
  receipt.whatsapp receipt.issue receipt.email
  print.reprint
  shift.open shift.close
  cash.move
  drawer.open
  stock.adjust stock.transfer stock.rules.set stock.cost.correct
  document.save document.update
  statement.email
  training.configure training.start training.stop
  account.settle account.open account.update account.transfer account.close account.reopen account.writeoff account.post
  task.save task.complete
  staff.count.submit staff.delivery.submit staff.stockop.submit staff.transfer.request staff.transfer.approve staff.transfer.ship staff.transfer.receive staff.transfer.cancel staff.document.review staff.task.complete staff.count.session staff.delivery.expect staff.config.update staff.* staff.clock.in staff.clock.breakStart staff.clock.breakEnd staff.clock.out staff.clock.correct staff.clock.config staff.clock.*
  deposit.take deposit.refund
  prepaid.issue prepaid.batch prepaid.adjust prepaid.expire
  value.adjust value.expire
  engagement.save engagement.status engagement.cancel engagement.autocancel
  team.commission.rule team.commission.validate team.commission.void team.commission.pay team.pool.validate team.pool.void
  production.send production.release production.message production.reprint production.printed
  restaurant.zone.save restaurant.table.save restaurant.table.move restaurant.table.merge
`

test('all command names that tills may have in their queues are known', () => {
  // Extra commands are allowed, but removing or renaming a listed one fails. The list includes
  // patterns such as staff.*, which are keys of the table as well.
  expect([...COMMANDS.keys()]).toEqual(expect.arrayContaining(KNOWN_COMMANDS.trim().split(/\s+/)))
  // The patterns belong in the table only; the list of command types must hold full names.
  expect(COMMAND_TYPES.filter((type) => type.endsWith('*'))).toEqual([])
})
