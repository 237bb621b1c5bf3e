/*
 * Runs shop servers on real files in a temporary folder and checks that sales survive crashes,
 * full disks, damaged pages and swapped files. `trade` fills a new shop with two sales and returns
 * the owner's key; `start` closes the servers listed in `open` and opens the file at `path`, so
 * calling it again is a restart, and a test that sets `path` restarts on another file. Most damage
 * is done between these steps, through a second database connection or by changing the file's
 * bytes. A test then reads the shop with `pull` and searches the collected reports.
 */
import { EventEmitter } from 'node:events'
import {
  copyFileSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { EXTERNAL_SERVICES } from '../../dev/outside/external-services.ts'
import type { State } from '../../shared/state/model.ts'
import { command, item, NOON } from '../../shared/testing/shop.ts'
import { emptyLongLists } from '../long-lists.ts'
import { openShopFile } from '../opened-shop.ts'
import { openServer, reportDamage } from '../running.ts'
import type { ShopServer } from '../server.ts'
import { photoId } from '../subjects/media.ts'
import { wholeText } from '../test-fetch.ts'
import { coffeeSale } from '../testing.ts'
import { backUp } from './backup.ts'
import { replaceFile } from './make-file.ts'
import { requestRevocation } from './revoke.ts'
import { readFileFormat, toStoredText } from './shop-file.ts'
import { openStore } from './store.ts'

const DAY = 86_400_000
/**
 * Must equal the page size that the tables are created with, since the helpers below turn page
 * numbers into byte offsets with it.
 */
const PAGE = 8_192
/**
 * Forty base64 characters of six bits each are 240 bits, so the photo is 30 zero bytes. The tests
 * compare it with `Buffer.alloc(30)`.
 */
const PHOTO = `data:image/png;base64,${'A'.repeat(40)}`

let folder = ''
let path = ''
let open: ShopServer[] = []
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'store-'))
  path = join(folder, 'shop.db')
})
// Servers are closed before their folder is removed. A server that a test opens without `start`
// isn't in `open`, so that test has to close it.
afterEach(() => {
  for (const server of open) server.close()
  open = []
  rmSync(folder, { recursive: true })
})

/**
 * The earlier server has to be closed first, since a second one is refused while it has the file
 * open. Many tests have closed it already, so `close` must bear being called twice. With
 * `leaveOutDamaged` the file is repaired instead of refused.
 */
function start(days = 0, leaveOutDamaged = false) {
  for (const server of open) server.close()
  const reported: unknown[] = []
  const report = (text: unknown) => void reported.push(text)
  const server = openShopFile(path, {
    mail: () => undefined,
    report,
    // The clock stands still at noon of a fixed day, so which receipts count as old doesn't depend
    // on when the tests run.
    now: () => Date.parse(NOON) + days * DAY,
    leaveOutDamaged,
  })
  open = [server]
  const ask = async (key: string, method: string, url: string, body?: object) => {
    const headers = { authorization: `Bearer ${key}` }
    const answer = await server.handle({
      method,
      url,
      headers,
      ...(body && { body: JSON.stringify(body) }),
    })
    // The members of the JSON answer are put beside the status, so a test can match both in one
    // object.
    return { status: answer.status, ...JSON.parse(String(wholeText(answer))) }
  }
  const send = (key: string, ...commands: object[]) =>
    ask(key, 'POST', '/api/commands', { commands, deviceId: 'till-1' })
  const pull = async (key: string): Promise<State> => (await ask(key, 'GET', '/api/bootstrap')).state
  return { server, reported, ask, send, pull }
}

const sale = (more: object = {}) => coffeeSale({ actor: 'owner', ...more })

/**
 * Leaves its server running, so the latest changes may still be in the log beside the file. Tests
 * that change the file's bytes close the server first. The same photo is sent twice, with the item
 * and with the cash movement.
 */
async function trade() {
  const { server, send } = start()
  const key = server.newOwnerKey()
  const goods = command('entity.upsert', item('coffee', 25_000, { image: PHOTO } as object), { entity: 'items' })
  const free = command('settings.update', { requireShift: false })
  const ana = command('entity.upsert', { id: 'ana', name: 'Ana', role: 'owner' }, { entity: 'staff' })
  const day = command('shift.open', { id: 'day', staffId: 'ana', startingCash: 50_000 })
  const ice = command('cash.move', { shiftId: 'day', type: 'out', amount: 5_000, note: 'Ice', photos: [PHOTO] })
  expect(await send(key, free, goods, ana, day, ice, sale(), sale())).toMatchObject({ status: 200 })
  return key
}

test('a shop file copied after a crash has all confirmed data, photos and catalogues', async () => {
  const key = await trade()
  const [first] = open
  // The state is copied through JSON because the first server goes on holding the original, and
  // because a state read from the file has been through JSON too.
  const before = { ...first?.shop, state: JSON.parse(JSON.stringify(first?.shop.state)) }
  // The files after a crash.
  for (const end of ['', '-wal']) copyFileSync(path + end, `${join(folder, 'copy.db')}${end}`)
  // `start` now closes the first server on the old path and opens the copy, which was made while
  // that server was still running.
  path = join(folder, 'copy.db')
  const { server, send } = start()
  const { shop } = server
  expect(shop.state).toEqual(before.state)
  for (const part of ['catalogVersion', 'changes', 'version', 'secrets', 'lists'] as const)
    expect(shop[part]).toEqual(before[part])
  const [, photo = ''] = shop.state.cashMovements[0]?.photos?.[0]?.split(':') ?? []
  expect(Buffer.from(shop.photos.get(photo)?.bytes ?? [])).toEqual(Buffer.alloc(30))
  expect(await send(key, sale({ catalogVersion: `shop:${shop.catalogVersion}` }))).toMatchObject({ status: 200 })
})

test('a sale that can’t be written to disk isn’t recorded, and is accepted when it is sent again', async () => {
  const key = await trade()
  const { server, send, pull, reported } = start()
  // Another program locks the file for longer than the timeout.
  const other = new DatabaseSync(path)
  // Takes the write lock at once without changing anything. The server's database calls block this
  // thread, so the lock can't be released while the server waits for it.
  other.exec('begin immediate')
  expect(await send(key, sale({ id: 'lost' }))).toMatchObject({ status: 500 })
  other.exec('rollback')
  other.close()
  expect(String(reported)).toContain('could not be written')
  // The failed sale must be gone from memory as well as from disk. It can then be sent again under
  // the same id, and a restart finds 2 + 1 = 3 sales.
  expect(server.shop.accepted.has('lost')).toBe(false)
  expect((await pull(key)).sales).toHaveLength(2)
  expect(await send(key, sale({ id: 'lost' }))).toMatchObject({ status: 200 })
  expect(start().server.shop.state.sales).toHaveLength(3)
})

test('two tills that saved at once both get the error of a failed write', () => {
  const store = openStore(path)
  let isFull = true
  // Writing this shift calls `toJSON`, which fails as a full disk would, in the middle of the
  // transaction.
  const last = {
    toJSON: () => {
      if (isFull) throw new Error('No room')
      return {}
    },
  }
  // Members are written in this order, so the sale has been handled when the shift fails. The
  // transaction has to undo it.
  const state = { sales: [{ id: 'one' }], shifts: [last] } as unknown as State
  store.setMemorySource(() => ({ state, longLists: emptyLongLists(), catalogues: [], changes: 0, lastCommand: '' }))
  // `flush` returns at once if nothing is pending, so a row is needed to make it write the state.
  store.append({ kind: 'shop', id: 'one' })
  expect(store.flush).toThrow('No room')
  isFull = false
  // The shift could be written now, yet the second caller must still get the first error: its row
  // was in the same failed write, and an answer without an error would confirm it.
  expect(store.flush).toThrow('No room')
  store.close()
})

test('refused sales with almost equal ids are both kept after a restart', async () => {
  const key = await trade()
  // SQLite may end a text at a null character. Without the escaping in `factKey`, both refusals
  // could get the key of `paid`, and the second would replace the first.
  const ids = ['paid', 'paid\0']
  const { send } = start()
  await send(key, ...ids.map((id) => coffeeSale({ actor: 'owner', id }, { shiftId: 'gone' })))
  expect([...start().server.shop.refusals.keys()]).toEqual(ids)
})

test('only one server can open a shop file, and it revokes a till that another program names', async () => {
  const key = await trade()
  const { server, ask } = start()
  expect(() => openShopFile(path, { mail: () => undefined })).toThrow(`Another shop server has ${path} open`)
  const { code } = await ask(key, 'POST', '/api/devices/enroll-code', { storeId: 'main' })
  await ask(key, 'POST', '/api/devices/enroll', { code, deviceId: 'till-2', name: 'Bar' })
  // The promises are awaited only after `answerRevocations`, since it is this same process that
  // answers them. Awaiting one here would wait for an answer that nobody gives.
  const asked = [requestRevocation(path, 'Bar'), requestRevocation(path, 'Ba')]
  server.answerRevocations()
  expect(await asked[0]).toBe('Bar')
  // `Ba` is only the beginning of a till's name. It must be refused instead of revoking `Bar`, and
  // the refusal reaches the asker as an error.
  await expect(asked[1]).rejects.toThrow('No till is called “Ba”')
  expect(server.shop.devices.get('till-2')?.active).toBe(false)
  server.close()
  // Without a running server there is nobody to answer, so the request ends with undefined instead
  // of waiting.
  expect(await requestRevocation(path, 'Bar')).toBeUndefined()
})

test('a deleted shop file is written again, and a replaced one is kept under another name', async () => {
  const key = await trade()
  const [copy, link] = [join(folder, 'copy.db'), join(folder, 'link.db')]
  backUp(copy, path)
  const { server, send, pull, reported } = start()
  symlinkSync(path, link)
  // The link leads to the same file, so another path to it must not get round the lock.
  expect(() => openShopFile(link, { mail: () => undefined })).toThrow('Another shop server')
  const sell = async () => (await send(key, sale())).status
  rmSync(path)
  // The first sale notices that the file is gone and fails while the file is written again. The
  // second one is stored, which makes three sales.
  expect([await sell(), await sell()]).toEqual([500, 200])
  expect(String(reported)).toContain('is there again')
  renameSync(copy, path)
  expect([await sell(), await sell()]).toEqual([500, 200])
  // Three and not four: the copy that was moved here has the two sales of `trade`, and one was
  // accepted after it. The three sales from before the move are in the file kept under another
  // name, which is opened below.
  expect((await pull(key)).sales).toHaveLength(3)
  const [kept = ''] = /(?<=kept as ).+db\S+Z/.exec(String(reported)) ?? []
  server.close()
  path = kept
  expect((await start().pull(key)).sales).toHaveLength(3)
})

test('a server stops writing to its file if another one was copied over it', async () => {
  const key = await trade()
  const copy = join(folder, 'copy.db')
  backUp(copy, path)
  const { server, send, reported } = start()
  expect(await send(key, sale())).toMatchObject({ status: 200 })
  // Copying writes into the file that the server has open, whereas the rename in the test above
  // puts a different file in its place.
  copyFileSync(copy, path)
  // Tried twice, because here the server must not recover by itself as it does after a deletion or
  // a rename.
  for (let times = 0; times < 2; times++) expect(await send(key, sale())).toMatchObject({ status: 500 })
  expect(String(reported)).toContain('Stop this server')
  server.close()
  // Closing normally merges the log into the file. Here that would mix pages of two shops, so the
  // copied file must stay the same to the last byte.
  expect(readFileSync(path).equals(readFileSync(copy))).toBe(true)
})

test('a shop file whose log is missing is refused, instead of opening as an older or new shop', async () => {
  const key = await trade()
  const [copy, empty] = ['copy.db', 'empty.db'].map((name) => join(folder, name)) as [string, string]
  // Only the main file is copied. What the running server wrote last is still in its log, so the
  // copy is an older shop.
  copyFileSync(path, copy)
  writeFileSync(empty, '')
  const opened = (file: string, leaveOutDamaged = false) =>
    openShopFile(file, { mail: () => undefined, report: () => undefined, leaveOutDamaged })
  expect(() => opened(copy)).toThrow('lacks what the shop did last')
  // An empty file is refused even when repairing, since there is no journal to rebuild a shop
  // from.
  expect(() => opened(empty, true)).toThrow('is not whole')
  opened(copy, true).close()
  // Moves the log into the main file, so the next copy has both sales without a log.
  open[0]?.checkpoint()
  copyFileSync(path, copy)
  const later = opened(copy, true)
  expect(later.shop.state.sales).toHaveLength(2)
  later.close()
  // A log without its file shows that there was a shop, so it must not be taken for a new one.
  writeFileSync(`${join(folder, 'gone.db')}-wal`, 'some')
  expect(() => opened(join(folder, 'gone.db'))).toThrow('is missing')
  // The server of `trade` still has this file open. `start` closes it first, and the shop has to
  // be back in place when the next server opens it.
  rmSync(path)
  expect((await start().pull(key)).sales).toHaveLength(2)
})

function rootOf(table: string): number {
  const file = new DatabaseSync(path)
  const { page } = file.prepare('select rootpage page from sqlite_schema where name = ?').get(table)
  file.close()
  return page
}

/** Simulated disk faults: a lost page, and a changed digit. */
function losePage(table: string, { isFirstLeaf = false } = {}): void {
  // SQLite counts pages from 1, so page 5 starts at byte 4 × 8,192 = 32,768. With `isFirstLeaf`
  // the root must be an inner page: bytes 12 and 13 give the offset of its first cell, and that
  // cell begins with the number of its first child. The fill value 7 isn't a valid page type.
  const root = rootOf(table)
  const bytes = readFileSync(path)
  const rootPage = bytes.subarray((root - 1) * PAGE)
  const page = isFirstLeaf ? rootPage.readUInt32BE(rootPage.readUInt16BE(12)) : root
  writeFileSync(path, bytes.fill(7, (page - 1) * PAGE, page * PAGE))
}
/**
 * Changes the row but not its `sum`, so SQLite finds nothing wrong and only the checksum shows the
 * damage. In the journal this hits three lines: the item with its price, and the two sales.
 */
function flipDigit(table: string): void {
  const file = new DatabaseSync(path)
  file.exec(
    `update ${table} set row = replace(row, '25000', '25001') where row like '%"sale.complete"%' or row like '%25000%'`,
  )
  file.close()
}

test.each([
  ['a page of a list', losePage, 'list_shifts'],
  ['a digit in a list', flipDigit, 'list_sales'],
  ['the names of its lists', losePage, 'lists'],
  ['the sums of old receipts', losePage, 'figures'],
])('a shop file that lost %s is repaired from second copies or its journal', async (_, damage, table) => {
  const key = await trade()
  // Each kind of damage is repaired twice. The first repair can use second copies; the second one
  // has to rebuild a list from the journal.
  for (const message of ['The shop is whole', table.startsWith('list_') ? 'from its journal' : 'The shop is whole']) {
    for (const server of open) server.close()
    damage(table)
    // The photos are lost in each round too, so the check of the photo below shows that a repair
    // also brings them back.
    losePage('photos')
    expect(() => start()).toThrow('is damaged')
    const { server, reported, pull } = start(0, true)
    expect(String(reported)).toContain(message)
    expect(server.shop.photos.get(photoId(Buffer.alloc(30)))).toMatchObject({ type: 'image/png' })
    expect((await pull(key)).sales.map(({ total }) => total)).toEqual([25_000, 25_000])
    for (const server of open) server.close()
    const file = new DatabaseSync(path)
    // Marks the tables as not copied, so the next round can't rely on second copies of a list.
    file.exec('update tallies set copied = 0')
    file.close()
  }
})

test('a shop file with damaged rows and damaged second copies is rebuilt from its journal', async () => {
  const key = await trade()
  for (const server of open) server.close()
  flipDigit('list_sales')
  const file = new DatabaseSync(path)
  // Nine zero bytes take the place of packed second copies and can't be read as such, which leaves
  // only the journal to restore the changed sales from.
  file.exec('insert into packs values (1, zeroblob(9))')
  file.close()
  const { reported, pull } = start(0, true)
  expect(String(reported)).toContain('from its journal')
  expect((await pull(key)).sales.map(({ total }) => total)).toEqual([25_000, 25_000])
})

test('any single page that the disk didn’t write can be repaired without losing sales', async () => {
  const key = await trade()
  // A closed server leaves the whole shop in one file without a log, so `before` and `after` can
  // be compared page by page.
  start().server.close()
  const before = readFileSync(path)
  const { server, send } = start()
  expect(await send(key, ...Array.from({ length: 20 }, () => sale()))).toMatchObject({ status: 200 })
  server.close()
  const after = readFileSync(path)
  // Only pages that the file had before the 20 sales are tried, since later ones have no old
  // content to fall back to.
  const pages = Array.from({ length: before.length / PAGE }, (_, page) => [page * PAGE, page * PAGE + PAGE] as const)
  let noticed = 0
  for (const [from, to] of pages.slice(1)) {
    // `compare` returns 0 for equal pages. Putting those back would change nothing.
    if (!before.subarray(from, to).compare(after.subarray(from, to))) continue
    for (const server of open) server.close()
    // Each round starts from the complete new file with one old page in it, so neither the damage
    // nor the repair of an earlier round remains.
    writeFileSync(path, Buffer.concat([after.subarray(0, from), before.subarray(from, to), after.subarray(to)]))
    try {
      const { server, reported } = start()
      await reportDamage(server.shop)
      noticed += reported.length
      // An old page may go unnoticed only if all sales are there: 2 from `trade` and 20 more.
      if (!reported.length) expect(server.shop.state.sales).toHaveLength(22)
    } catch (error) {
      // A failed expectation from the block above lands here as well, and fails the test because
      // its message is a different one.
      expect(String(error)).toContain('is damaged')
      noticed += 1
    }
    expect((await start(0, true).pull(key)).sales).toHaveLength(22)
  }
  // Guards against a test that passes because hardly any page was changed or noticed.
  expect(noticed).toBeGreaterThan(3)
})

/** Simulates a page that the disk didn't renew: what should be its first part, or its last one, is the other. */
function misleadPage(table: string, part: 'first' | 'last'): void {
  const root = rootOf(table)
  const bytes = readFileSync(path)
  const page = bytes.subarray((root - 1) * PAGE)
  // In an inner page, bytes 8 to 11 hold the number of the last child, and the two bytes at 12
  // hold the offset of the first cell, which begins with the number of the first child. Copying
  // one number over the other makes a part of the table appear twice and another not at all, while
  // each page stays valid. The table must take several pages.
  const [first, last] = [page.readUInt16BE(12), 8]
  if (part === 'last') page.copyWithin(last, first, first + 4)
  else page.copyWithin(first, last, last + 4)
  writeFileSync(path, bytes)
}

test('a journal page that points back to earlier rows is reported, and can be repaired', {
  timeout: 60_000,
}, async () => {
  const key = await trade()
  expect(await start().send(key, ...Array.from({ length: 60 }, () => sale()))).toMatchObject({ status: 200 })
  for (const server of open) server.close()
  misleadPage('journal', 'last')
  // The start succeeds, since the store reads only the last row of the journal and takes the shop
  // from its state. The wrong order is found by the full check in `reportDamage`.
  const { server, reported } = start()
  await reportDamage(server.shop)
  expect(String(reported)).toContain('journal: its rows are out of order')
  const repaired = start(0, true)
  // All before its last part are still there.
  expect(String(repaired.reported)).toMatch(/lacks these lines from now on: [5-7]\d,/)
  // Lines are missing from the journal, but no sale is: 2 + 60 are still in the stored state.
  expect((await repaired.pull(key)).sales).toHaveLength(62)
})

/** Adds second copies until they take several pages. */
function addCopies(): void {
  const file = new DatabaseSync(path)
  // The 3,000 texts of 15 characters take 45,000 bytes, more than five pages of 8,192. The root is
  // then an inner page, as `misleadPage` and `isFirstLeaf` require.
  file.exec(`with recursive numbers (n) as (select 1 union all select n + 1 from numbers where n < 3000)
    insert into copies (name, key, row) select 'state', n, '{"some":"text"}' from numbers`)
  file.close()
}

test('a shop can still sell if a page of second copies is out of order', { timeout: 60_000 }, async () => {
  const key = await trade()
  for (const server of open) server.close()
  addCopies()
  misleadPage('copies', 'first')
  const { server, send } = start()
  server.tidy()
  expect(await send(key, sale())).toMatchObject({ status: 200 })
})

test('no receipt is stored twice while a page of second copies is lost', async () => {
  const key = await trade()
  for (const server of open) server.close()
  addCopies()
  losePage('copies', { isFirstLeaf: true })
  const store = openStore(path)
  const memory = store.read()?.memory
  if (!memory) throw new Error('There is no shop')
  store.setMemorySource(() => memory)
  // Eighty days later both sales are old enough to leave memory, and a minimum of 1 lets so few
  // rows be moved. The lost page has to stop this before any row is moved, since the memory still
  // holds them.
  expect(() => store.unloadOldRows(memory.state, Date.parse(NOON) + 80 * DAY, 1)).toThrow('malformed')
  // Makes the next `flush` write the whole memory again. Had the sales been moved already, they
  // would now be stored a second time.
  store.append({ kind: 'shop', id: 'one' })
  store.flush()
  store.close()
  expect((await start().pull(key)).sales).toHaveLength(2)
})

test.each([
  ['its only page', losePage, /lacks these lines.*: 1,/],
  ['a digit in three of its lines', flipDigit, /lacks these lines.*: \d+, 10, 11,/],
])('repairing a journal that lost %s keeps all sales, and names the lost lines', async (_, damage, lostLines) => {
  const key = await trade()
  for (const server of open) server.close()
  damage('journal')
  const { reported, pull, send } = start(0, true)
  expect(String(reported)).toContain('The shop is whole')
  expect(String(reported)).toMatch(lostLines)
  expect((await pull(key)).sales).toHaveLength(2)
  expect(await send(key, sale())).toMatchObject({ status: 200 })
  // After the repair, the lines that are gone must not be reported as damage again at each start.
  const { server, reported: later } = start()
  await reportDamage(server.shop)
  expect(later).toEqual([])
})

test('a damaged old receipt is reported as a damaged file, and its refund isn’t listed as refused', async () => {
  const key = await trade()
  for (const server of open) server.close()
  flipDigit('list_sales')
  const file = new DatabaseSync(path)
  // Marks both sales as old, so the start doesn't read them and the damage shows only when a
  // report or a refund needs them. Their sum moves to `past` so that the counts still agree;
  // SQLite reads `sum` for this before it is set to 0.
  file.exec(`update lists set old = 2 where name = 'sales';
    update tallies set old = 2, past = sum, sum = 0 where name = 'list_sales'`)
  file.close()
  const { server, ask, send } = start()
  const damaged = { status: 500, code: 'SHOP_FILE_DAMAGED' }
  expect(await ask(key, 'GET', '/api/reports?kind=summary')).toMatchObject(damaged)
  const refund = command('sale.refund', { saleId: 'c1', reason: 'Cold' }, { actor: 'owner' })
  expect(await send(key, refund)).toMatchObject(damaged)
  // The damaged file is to blame, not the refund, so no refusal may be recorded for it.
  expect(server.shop.refusals.size).toBe(0)
})

test('a server with a damaged page of old receipts starts after an update, and prints how to repair it', async () => {
  const key = await trade()
  await start().send(key, ...Array.from({ length: 30 }, () => sale()))
  for (const server of open) server.close()
  let file = new DatabaseSync(path)
  // All 32 sales, 2 from `trade` and 30 more, become old receipts that stay on disk.
  file.exec(`update lists set old = 32 where name = 'sales';
    update tallies set old = 32, past = sum, sum = 0 where name = 'list_sales'`)
  file.close()
  // This run prepares the figures and indexes while the file is still whole. The lines below then
  // make them look like the work of another version.
  const { server: earlier } = start()
  await earlier.shop.readAhead()
  earlier.tidy()
  earlier.close()
  file = new DatabaseSync(path)
  const figures = { ...JSON.parse(file.prepare('select row from figures').get().row), by: 'an earlier version' }
  // The checksum is renewed with the row. Otherwise the figures would be ignored as damaged
  // instead of being read as outdated.
  file.prepare('update figures set row = ?, sum = ?').run(...toStoredText(figures))
  file.exec("update readings set version = 'earlier' where name = 'textsIn'")
  file.close()
  losePage('list_sales', { isFirstLeaf: true })

  const printed = vi.spyOn(console, 'error').mockReturnValue()
  onTestFinished(() => printed.mockRestore())
  // Takes the place of the HTTP server. This shop server isn't in `open`, so the `close` event at
  // the end of the test is what ends it.
  const http = new EventEmitter()
  const server = openServer(path, http, EXTERNAL_SERVICES)
  onTestFinished(() => void http.emit('close'))
  // Polled because the message comes from work that goes on after `openServer` has returned.
  await expect.poll(() => String(printed.mock.calls)).toContain('repair it: npm start')
  const body = JSON.stringify({ commands: [sale()], deviceId: 'till-1' })
  const request = { method: 'POST', url: '/api/commands', headers: { authorization: `Bearer ${key}` }, body }
  expect(await server.handle(request)).toMatchObject({ status: 200 })
})

test('a backup never overwrites a file, and ignores the log of the file that it replaces', async () => {
  const key = await trade()
  const copy = join(folder, 'copy.db')
  backUp(copy, path)
  expect(() => backUp(copy, path)).toThrow('is there already')
  const { send } = start()
  expect(await send(key, sale())).toMatchObject({ status: 200 })
  // After a crash, the log of the replaced file is left beside the copy.
  copyFileSync(`${path}-wal`, `${copy}-wal`)
  path = copy
  // The third sale is only in the log of the replaced file. Three sales here would mean that this
  // log was applied to the copy.
  expect((await start().pull(key)).sales).toHaveLength(2)
})

test('a shop file of a newer version is refused, and left unchanged', async () => {
  const key = await trade()
  const copy = join(folder, 'copy.db')
  backUp(copy, path)
  for (const server of open) server.close()
  const file = new DatabaseSync(path)
  // One above the format of this program, such as 3 when `FILE_FORMAT` is 2, is enough for a
  // refusal.
  file.exec(`pragma application_id = ${readFileFormat(file) + 1}`)
  file.close()
  const before = readFileSync(path)
  expect(() => start()).toThrow('a newer version of this program')
  // Repairing must not get past the version check either, since it would write to a file that this
  // program can't fully read.
  expect(() => start(0, true)).toThrow('a newer version of this program')
  expect(readFileSync(path)).toEqual(before)
  path = copy
  expect((await start().pull(key)).sales).toHaveLength(2)
})

test('a new file is deleted again if it couldn’t be written completely', () => {
  const unfinished = (next: string) => {
    for (const end of ['', '-wal']) writeFileSync(next + end, 'some')
  }
  expect(() => replaceFile(path, unfinished)).toThrow('its disk may be full')
  // Both the unfinished file and its log are gone, and no `shop.db` has appeared.
  expect(readdirSync(folder)).toEqual(['shop.db-open'])
})
