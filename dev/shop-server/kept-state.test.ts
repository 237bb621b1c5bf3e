/*
 * Checks that a shop started from its kept state equals one made from the journal alone, also
 * after files were damaged, cut short or copied at different moments. `trade` fills a journal,
 * keeps the state, and then sends two commands that only the journal has. `start` opens the same
 * files again, and its variant with nothing kept is the measure for the other. The helpers follow
 * `path`, which `backup` turns to a copied folder in the middle of a test.
 */
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createState } from '../../shared/engine/state.ts'
import type { State } from '../../shared/state/model.ts'
import { command, item, NOON } from '../../shared/testing/shop.ts'
import { fileJournal } from './journal.ts'
import { keptState } from './kept-state.ts'
import { photoFolder } from './media.ts'
import { createShopServer } from './server.ts'
import { checkJournal } from './shop.ts'
import { coffee } from './testing.ts'

const DAY = 86_400_000
/**
 * Forty base64 characters of six bits make 240 bits, the 30 zero bytes that the tests expect back.
 */
const PHOTO = `data:image/png;base64,${'A'.repeat(40)}`

let folder = ''
let path = ''
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kept-'))
  path = join(folder, 'shop.jsonl')
})
afterEach(() => rmSync(folder, { recursive: true }))

/** A shop server on the file, with its owner; `version` null keeps nothing beside the journal. */
function start(version: string | null, days = 0, leaveOutDamaged = false) {
  const said: unknown[] = []
  // The clock stands still, `days` after NOON, so two servers started with the same number agree
  // on the age of each row.
  const now = () => Date.parse(NOON) + days * DAY
  const options = {
    journal: fileJournal(path),
    mail: () => undefined,
    report: (text: unknown) => void said.push(text),
    now,
    leaveOutDamaged,
  }
  // With null the server gets no `kept` at all. Any other version is compared with the one in the
  // index: `two` after `one` keeps the rows but has the figures added up anew.
  const server = createShopServer({ ...options, ...(version && { kept: keptState(path, version) }) })
  const { shop } = server
  const ask = async (key: string, method: string, url: string, body?: object) => {
    const headers = { authorization: `Bearer ${key}` }
    const { status, content } = await server.handle({
      method,
      url,
      headers,
      ...(body && { body: JSON.stringify(body) }),
    })
    return { status, ...JSON.parse(String(content)) }
  }
  // An empty list means that the server took every command.
  const send = async (key: string, ...commands: object[]) =>
    (await ask(key, 'POST', '/api/commands', { commands, deviceId: 'till-1' })).rejected
  const pull = async (key: string): Promise<State> => (await ask(key, 'GET', '/api/bootstrap')).state
  return { shop, said, send, pull, newKey: server.newOwnerKey }
}

/**
 * Counts from NOON, not from the clock given to `start`: `after(-60)` stays the same moment
 * however late a server starts.
 */
const after = (days: number) => new Date(Date.parse(NOON) + days * DAY).toISOString()
const sale = (days: number, more: object = {}) => coffee({ actor: 'owner', at: after(days), ...more })

/** Budi still owes a phone whose number is known, and a coffee. */
function onTab() {
  const upsert = (entity: string, data: object) => command('entity.upsert', { ...data }, { entity })
  const payments = [{ methodId: 'tab', amount: 25_000 }]
  const phone = { itemId: 'phone', variantId: null, serials: ['a1'] }
  const document = (data: object) => command('document.save', { ...data }, { at: after(-60) })
  const sold = { id: 'phone', customerId: 'budi', lines: [{ itemId: 'phone', quantity: 1 }], payments }
  // The order matters, as commands name what earlier ones made: the sale needs the customer, the
  // tab and the phone, and the serial link needs the sale.
  return [
    upsert('customers', { id: 'budi', name: 'Budi', creditLimit: 1_000_000 }),
    upsert('paymentMethods', { id: 'tab', name: 'Tab', type: 'account', active: true }),
    upsert('items', item('phone', 25_000, { trackStock: true })),
    document({ type: 'purchase_receipt', status: 'received', lines: [{ ...phone, quantity: 1 }] }),
    sale(-60, { data: sold }),
    document({ type: 'serial_link', saleId: 'phone', lines: [phone] }),
    coffee({ actor: 'owner', at: after(-20) }, { customerId: 'budi', payments }),
  ]
}

/**
 * Leaves four sales: the phone and the coffee on the tab, one more before the state is kept, and
 * one after it. The coffee costs 25,000 for all of them and 30,000 from the last command on. The
 * key also opens servers started later on the same files.
 */
async function trade() {
  const { shop, send, newKey } = start('one')
  const key = newKey()
  const goods = command('entity.upsert', item('coffee', 25_000, { image: PHOTO } as object), { entity: 'items' })
  const free = command('settings.update', { requireShift: false })
  const ana = command('entity.upsert', { id: 'ana', name: 'Ana', role: 'owner' }, { entity: 'staff' })
  const day = command('shift.open', { id: 'day', staffId: 'ana', startingCash: 50_000 })
  const ice = command('cash.move', { shiftId: 'day', type: 'out', amount: 5_000, note: 'Ice', photos: [PHOTO] })
  expect(await send(key, free, goods, ana, day, ice, ...onTab(), sale(0))).toEqual([])
  shop.keepState()
  // The server is killed before it keeps these.
  expect(
    await send(key, sale(0), command('entity.upsert', { id: 'coffee', price: 30_000 }, { entity: 'items' })),
  ).toEqual([])
  return key
}

test.each([0, 15])(
  'a start from the kept state makes the same shop as one from the journal (%i days later)',
  async (days) => {
    const key = await trade()
    // Two servers may have one journal open as long as only one appends, so `whole` is only read
    // from here on.
    const [quick, whole] = [start('one', days), start(null, days)]
    expect(await quick.pull(key)).toEqual(await whole.pull(key))
    // Going through JSON reads the lists that a kept state loads only when asked, and makes plain
    // arrays of them.
    expect(JSON.parse(JSON.stringify(quick.shop.state))).toEqual(whole.shop.state)
    for (const part of ['catalogVersion', 'changes', 'secrets'] as const) {
      expect(quick.shop[part]).toEqual(whole.shop[part])
    }
    // The state holds only a reference to the photo; the id stands behind its colon.
    const [, photo = ''] = quick.shop.state.cashMovements[0]?.photos?.[0]?.split(':') ?? []
    expect(quick.shop.photos.get(photo)).toEqual({ type: 'image/png', bytes: Buffer.alloc(30) })
    // The last catalogue has the coffee at 30,000, the one before at 25,000. A till that still
    // shows the older one must be charged by it.
    const version = quick.shop.catalogues.rows.at(-2)?.version
    expect(await quick.send(key, sale(0, { catalogVersion: `shop:${version}` }))).toEqual([])
    expect(quick.shop.state.sales.at(-1)).toMatchObject({ total: 25_000 })

    // Nothing came since: tills get what they held then, also when some of it is too old by now.
    quick.shop.keepState()
    const [again, later] = [start('one', days + 20), start(null, days + 20)]
    expect(await again.pull(key)).toEqual(await later.pull(key))
  },
)

test('a server that runs for weeks keeps what its tills no longer hold', async () => {
  const key = await trade()
  const { shop, send } = start('one')
  shop.keepState()
  // Moves the clock of a running shop, so that rows grow old between two keepings. The second
  // keeping writes only what differs from the first.
  Object.assign(shop, { now: () => Date.parse(NOON) + 15 * DAY })
  expect(await send(key, command('settings.update', { loyaltyRate: 1 }))).toEqual([])
  shop.keepState()
  expect(await start('one', 15).pull(key)).toEqual(await start(null, 15).pull(key))
})

test('a shop goes on with what it held after a change of the program, and with less only where somebody says so', async () => {
  const key = await trade()
  const whole = readFileSync(path, 'utf8')
  const read = (version: string, leaveOutDamaged = false) => start(version, 0, leaveOutDamaged).shop.state.sales.length
  expect([read('one'), read('two')]).toEqual([4, 4])
  // Half a line in the middle is nothing that the start still needs.
  writeFileSync(path, whole.replace('"sale.complete"', '"sale.\0omplete"'))
  // Only the first match was changed, the phone's sale, which lies before the mark. One character
  // took the place of another, so the mark's count of bytes still fits.
  expect(read('two')).toBe(4)
  expect(() => start(null)).toThrow(/Line \d+ of .+ is of no use/)

  // Five lines remain, the first six without the fifth, which is far fewer than the mark counts.
  writeFileSync(path, `${whole.split('\n').slice(0, 6).toSpliced(4, 1).join('\n')}\n`)
  expect(() => read('one')).toThrow(/shop\.jsonl has lost lines: .+ npm start -- --leave-out-damaged/)
  expect(read('one', true)).toBeLessThan(4)
  // The choice holds from then on: this start needs no leave.
  expect((await start('one').pull(key)).sales.length).toBeLessThan(4)
})

/** The files of the shop in a folder of their own; those of its state may be of a later moment than its journal. */
function backup(journal: string): void {
  // The names are read before `copy` exists, so the folder isn't copied into itself. The lock
  // belongs to the server of the original.
  for (const name of readdirSync(folder))
    if (!name.endsWith('.lock')) cpSync(join(folder, name), join(folder, 'copy', name), { recursive: true })
  writeFileSync(join(folder, 'copy', 'shop.jsonl'), journal)
  // Each later `start` in the test opens the copy.
  path = join(folder, 'copy', 'shop.jsonl')
}

test('a backup whose journal was copied a moment before its state has all of the shop', async () => {
  const key = await trade()
  const before = readFileSync(path, 'utf8')
  const { send, shop } = start('one')
  const cheaper = command('entity.upsert', { id: 'coffee', price: 25_000 }, { entity: 'items' })
  expect(await send(key, cheaper, sale(0), sale(0))).toEqual([])
  shop.keepState()
  backup(before)
  const copy = start('one')
  expect(copy.said).toEqual([expect.stringContaining('the shop has all of it')])
  // The start without a kept state finds six sales too, so the first one put the two missing sales
  // back into the journal.
  expect([copy.shop.state.sales.length, start(null).shop.state.sales.length]).toEqual([6, 6])
})

// The first case stays valid JSON with another amount, the second can't be parsed, and the third
// loses the ninth line.
test.each([
  ['another digit', (text: string) => text.replace('"amount":5000', '"amount":6000')],
  ['half a line', (text: string) => text.replace('"sale.complete"', '"sale.\0omplete"')],
  ['no line', (text: string) => text.split('\n').toSpliced(8, 1).join('\n')],
])('damage is named that no start would meet before the state is lost: %s', async (_name, damage) => {
  await trade()
  const running = start('one')
  // Moves the mark to the end of the journal, so that all of the damage lies before it, where a
  // start doesn't read.
  running.shop.keepState()
  writeFileSync(path, damage(readFileSync(path, 'utf8')))
  // Both must notice: the server that ran while the damage was done, and one started afterwards.
  for (const { shop, said } of [running, start('one')]) {
    await checkJournal(shop)
    expect(shop.state.sales).toHaveLength(4)
    expect(said.at(-1)).toMatch(/^Damaged lines of .+shop\.jsonl: \d/)
  }
})

test('a photo that was half written when the server was killed is none', () => {
  // The name begins like that of a finished photo, but what ends in `.next` must not count as one.
  writeFileSync(join(folder, 'one.png.next'), 'half')
  expect(photoFolder(folder).has('one')).toBe(false)
})

test('a state that the disk has no room for leaves it to the journal', () => {
  const failed = vi.spyOn(console, 'error').mockReturnValue()
  const memory = { state: createState(), rows: [], catalogues: [], changes: 0, lastCommand: '' }
  const mark = { bytes: 0, line: 0, after: '' }
  const kept = keptState(path, 'one')
  kept.write(memory, mark)
  const { size } = statSync(`${path}.state`)
  // Raises in the middle of writing, when `past` is turned into text.
  const full = () => {
    throw new Error('ENOSPC')
  }
  kept.write({ ...memory, lastCommand: 'x'.repeat(9_000), past: { toJSON: full } }, mark)
  // What the failed attempt added is cut off again, back to the end of the last piece that the
  // index names.
  expect(statSync(`${path}.state`).size).toBe(size)
  expect(failed).toHaveBeenCalledOnce()
  failed.mockRestore()
})

test('a damaged copy of the state is put away, and the journal makes the shop without losing a line', async () => {
  const key = await trade()
  const damage = (kept: string, text = '"type":"SALE"') => {
    // The text keeps its length, so the places in the index still fit. The damage shows only when
    // a piece is parsed.
    writeFileSync(kept, readFileSync(kept, 'utf8').replaceAll(text, text.replace(':', '\0')))
  }
  damage(`${path}.state`)
  const { shop, said } = start('one', 0, true)
  expect(said).toEqual([expect.stringContaining('shop.jsonl.state is damaged. Nothing is lost: the shop is made')])
  expect(shop.state.sales).toHaveLength(4)

  // Where no line came since, it is met later: by a sale, which waits until the journal has made the shop anew.
  shop.keepState()
  // The state made anew went to the other of its two file names, since `.state` was the last in
  // use.
  damage(`${path}.state-2`, '"id":"budi"')
  const running = start('one')
  // Naming the customer makes the server read the damaged list. The payment is 30,000, the price
  // since `trade`.
  const sold = coffee({ actor: 'owner' }, { customerId: 'budi', payments: [{ methodId: 'cash', amount: 30_000 }] })
  expect(await running.send(key, sold)).toEqual([])
  expect(String(running.said)).toContain('is damaged. Nothing is lost')
  expect(start('one').shop.state.sales).toHaveLength(5)
})

test('a photo that its folder has lost, or holds damaged, is found in the journal', async () => {
  await trade()
  const id = start('one').shop.state.cashMovements[0]?.photos?.[0]?.split(':')[1] ?? ''
  const file = join(`${path}.photos`, `${id}.png`)
  writeFileSync(file, 'half')
  // The order of these two starts matters: the first meets the damaged file and has no photo to
  // give, and the next one has it again from the journal.
  expect(start('one').shop.photos.get(id)).toBeUndefined()
  expect(start('one').shop.photos.get(id)).toEqual({ type: 'image/png', bytes: Buffer.alloc(30) })
})
