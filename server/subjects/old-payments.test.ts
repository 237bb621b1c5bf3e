/*
 * Checks that payments which have left memory still take part in listing, confirming and
 * refunding. One shop file goes through a long life here: filled by a server, turned back into the
 * earlier format, opened with and without a failing disk, and tidied months later. The helpers
 * read the variables server and now at each call, so they keep working after the file is reopened
 * or the clock is moved.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { EXTERNAL_SERVICES } from '../../dev/outside/external-services.ts'
import { longListParts } from '../../shared/core/long-list.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { command, item, NOON } from '../../shared/testing/shop.ts'
import { readFileFormat, toStoredText } from '../file/shop-file.ts'
import { openShopFile } from '../opened-shop.ts'
import { coffeeSale } from '../testing.ts'

const OLD_PAYMENTS = 2_500

let folder = ''
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'payments-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

/** Stores payments among the facts, as earlier versions of this program did. */
function writeEarlierFormat(path: string): void {
  const file = new DatabaseSync(path)
  file.exec('begin')
  const addFact = file.prepare('insert into facts values (?, ?, ?)')
  for (const [table, list] of Object.entries({
    list_paymentAttempts: 'payment-attempts',
    list_paymentExceptions: 'payment-exceptions',
  })) {
    // Read by place, so that the facts are added in the order of the list.
    for (const stored of file.prepare(`select row from ${table} order by place`).all()) {
      const row = JSON.parse(stored.row)
      addFact.run(`row ${list} ${row.id}`, ...toStoredText({ kind: 'row', list, id: row.id, row }))
    }
    // The name in lists is that of the table without its prefix: list_paymentAttempts becomes
    // paymentAttempts.
    file.exec(`drop table ${table}; delete from lists where name = '${table.slice('list_'.length)}'`)
  }
  // Marks the file as format 1, which readFileFormat is expected to return further down.
  file.exec('drop table tallies; pragma application_id = 1; commit')
  file.close()
}

test('provider payments that left memory after months can still be listed, confirmed and refunded', async () => {
  const path = join(folder, 'shop.db')
  let now = Date.parse(NOON)
  const open = () => openShopFile(path, { mail: () => undefined, services: EXTERNAL_SERVICES, now: () => now })
  let server = open()
  const headers = { authorization: `Bearer ${server.newOwnerKey()}` }
  // Returns the parsed answer without its HTTP status, so refusals are recognised by their code.
  async function ask(call: string, body?: object) {
    const [method = '', url = ''] = call.split(' ')
    const request = { method, url, headers, ...(body && { body: JSON.stringify(body) }) }
    return JSON.parse(String((await server.handle(request)).content))
  }
  const send = (...commands: object[]) => ask('POST /api/commands', { commands })
  const start = (id: string, more: object = {}) =>
    ask('POST /api/payments/attempts', { id, methodId: 'terminal', amount: 25_000, ...more })
  const refund = (id: string, amount: number) => start(id, { kind: 'refund', refundOf: 'paid-0001', amount })
  const play = (id: string, deed: string) => ask(`POST /api/provider/transactions/${id}`, { deed })
  const listed = async () =>
    (await ask('GET /api/payments/exceptions')).exceptions.map(({ attemptId }: { attemptId: string }) => attemptId)
  // Counts the rows held in memory for each long list: its recent part, or the whole list if it
  // has no parts.
  const inMemory = () =>
    Object.values(server.shop.longLists).map((rows) => (longListParts(rows)?.recent ?? rows).length)

  await ask('POST /api/provider/connect', {})
  await send(
    command('settings.update', { requireShift: false }),
    command('entity.upsert', item('coffee', 25_000), { entity: 'items' }),
  )
  await start('paid-0001', { saleId: 'one' })
  await play('paid-0001', 'pay')
  // This attempt stays pending, and must still block another one for the same sale months later.
  await start('late-0001', { saleId: 'two' })
  now += DAY_MS / 24
  expect(await listed()).toEqual(['paid-0001'])
  const { paymentAttempts, paymentExceptions } = server.shop.longLists
  // The copies get their own ids, and their exceptions count as resolved, so they fill memory
  // without appearing in the list.
  for (let count = 0; count < OLD_PAYMENTS; count++) {
    const id = `old-${count}`
    const at = new Date(now).toISOString()
    const attempt = { ...paymentAttempts[0], id, saleId: id, startedAt: now }
    const exception = { ...paymentExceptions[0], id, attemptId: id, resolved: { resolution: 'refunded', at } }
    server.shop.record({ kind: 'row', list: 'payment-attempts', id, row: attempt })
    server.shop.record({ kind: 'row', list: 'payment-exceptions', id, row: exception })
  }
  // The server's clock is a year behind that of its tills.
  const nextYear = new Date(now + 365 * DAY_MS).toISOString()
  await send(...Array.from({ length: 10 }, () => coffeeSale({ actor: 'owner', at: nextYear })))
  server.tidy()
  // The filler plus paid-0001 and late-0001 makes 2,502 attempts, and the filler plus the
  // exception of paid-0001 makes 2,501 exceptions: sales dated a year ahead must not push them
  // out.
  expect(inMemory()).toEqual([OLD_PAYMENTS + 2, OLD_PAYMENTS + 1])
  server.close()
  writeEarlierFormat(path)

  const file = new DatabaseSync(path)
  // A deletion from facts now fails, so opening must stop halfway and leave the file in its
  // earlier format.
  file.exec("create trigger full before delete on facts begin select raise(abort, 'disk is full'); end")
  expect(open).toThrow('disk is full')
  expect(readFileFormat(file)).toBe(1)
  file.exec('drop trigger full')
  file.close()

  server = open()
  expect(inMemory()).toEqual([OLD_PAYMENTS + 2, OLD_PAYMENTS + 1])
  now += 90 * DAY_MS
  await send(coffeeSale({ actor: 'owner', at: new Date(now).toISOString() }))
  server.tidy()
  expect(inMemory()).toEqual([0, 0])

  expect(await listed()).toEqual(['paid-0001'])
  expect(await refund('back-0001', 10_000)).toMatchObject({ attempt: { state: 'succeeded' } })
  expect(await start('next-0002', { saleId: 'two' })).toMatchObject({ code: 'PAYMENT_ATTEMPT_PENDING' })
  await play('late-0001', 'pay')
  server.close()

  server = open()
  // The one attempt is the refund of 10,000, added after everything had left memory; next-0002 was
  // refused.
  expect(inMemory()).toEqual([1, 0])
  expect(await ask('GET /api/payments/attempts/late-0001')).toMatchObject({ attempt: { state: 'succeeded' } })
  // With 10,000 refunded already, 20,000 more would exceed the 25,000 paid, while 15,000 fits
  // exactly and settles the exception.
  expect(await refund('back-0002', 20_000)).toMatchObject({ code: 'REFUND_EXCEEDS_PAYMENT' })
  await refund('back-0002', 15_000)
  expect(await listed()).toEqual([])
  server.close()
})
