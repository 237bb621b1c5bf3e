/*
 * Runs the export, the import and the file check of backups against a fake page, client and
 * storage. The device helper wires these fakes to createBackup and returns its functions with the
 * client, the last saved file and a way to accept the restore sheet. Tests start from an envelope,
 * export or import, then read the saved text or the client's current envelope. A restore takes two
 * steps in order: importBackup opens the sheet, and confirm submits it.
 */
import { expect, test } from 'vitest'
import { command, shop } from '../../shared/testing/shop.ts'
import type { Client, SubmitHandler } from '../client/client.ts'
import type { Envelope, RejectedRow } from '../device/envelope.ts'
import type { NextEnvelope } from '../device/store/writes.ts'
import { createBackup, MAX_BACKUP_BYTES, readBackup } from './backup.ts'

const workspace = (more: Partial<Envelope> = {}): Envelope => ({
  version: 1,
  state: shop(),
  outbox: [],
  deviceId: 'till',
  ...more,
})

/** A device whose user picks this file. Records what was saved last. */
function device(envelope: Envelope, file: Partial<File> = {}) {
  const saved = { name: '', text: async () => '' }
  const document = {
    // One element serves as file input and as download link, whatever tag is asked for.
    createElement: () => ({
      files: [file],
      addEventListener(event: string, listen: () => void) {
        // Clicking the input then reports the picked file at once. The listener has to be added
        // before the click, or the click does nothing.
        if (event === 'change') this.click = listen
      },
      click() {},
      remove() {},
      set download(name: string) {
        saved.name = name
      },
      set href(url: string) {
        saved.text = async () => (await fetch(url)).text()
      },
    }),
    body: { append() {} },
  } as unknown as Document
  let submit: SubmitHandler | null = null
  const client = {
    envelope,
    // Takes an envelope or a function of the current one, and the result becomes current.
    async persist(next: NextEnvelope) {
      client.envelope = (typeof next === 'function' ? next(client.envelope) : next) as Envelope
    },
    // Keeps the handler without running it, so that a test decides when the user confirms.
    showModal(_title: string, _body: unknown, handler: SubmitHandler) {
      submit = handler
    },
    toast() {},
    closeModal() {},
    render() {},
    now: () => '2026-03-02T17:00:00.000Z',
  }
  // The first two rows parse, so their secrets go by key. The last breaks off inside its grant and
  // stays text: the pattern must cope with escaped quotes and a missing closing quote, which
  // leaves "{,,".
  const storage = {
    repair: async () => undefined,
    salvage: async () => ({
      'outbox.0': '[{"type":"sale.complete","grant":"signed"}]',
      'hwIntents.0': '[{"payload":"signed"}]',
      rest: '{"pinHash":"signed","payload":"{\\"text\\":\\"signed\\"}","grant":"signed',
    }),
  }
  const backup = createBackup(client as unknown as Client, { document, storage, resetBasket() {} })
  return { ...backup, client, saved, confirm: () => submit?.({} as HTMLFormElement) }
}

test('a backup of a device that no longer opens has its unsent sales, but no secrets', async () => {
  const till = device(workspace())
  // Without an envelope, the export falls back to the salvaged rows.
  Object.assign(till.client, { envelope: null })
  await till.exportBackup()
  const text = await till.saved.text()
  expect(text).toContain('"sale.complete"')
  expect(text).not.toContain('signed')
})

test('a backup contains no grants, no PINs and no card codes', async () => {
  // Each secret has the value "signed", so one check finds a leak at any depth, also inside the
  // refused command.
  const sale = { ...command('sale.complete'), grant: 'signed', approval: { staffId: 'mia', grant: 'signed' } }
  const refused = { id: 'r', code: 'X', command: sale } as unknown as RejectedRow
  const outbox = [sale] as unknown as Envelope['outbox']
  const state = shop({ staff: [{ id: 'ana', name: 'Ana', role: 'cashier', pinHash: 'signed', pinSalt: 'signed' }] })
  const hwIntents = [{ payload: '{"text":"signed"}' }] as Envelope['hwIntents'] & object
  const grants = { ana: { encrypted: 'signed' } }
  const till = device(workspace({ state, outbox, rejected: [refused], grants, hwIntents }))
  await till.exportBackup()
  const text = await till.saved.text()
  expect(text).toContain('"sale.complete"')
  expect(text).not.toContain('signed')
})

const fileOf = (content: object): Partial<File> => ({ size: 1, text: async () => JSON.stringify(content) })

test('a backup marks the refused commands in it as exported, and has the shop’s date in its name', async () => {
  const row = (id: string) => ({ id, code: 'X', command: command('shift.open') }) as RejectedRow
  const till = device(workspace({ rejected: [row('held')] }))
  await till.exportBackup()
  expect(till.client.envelope.rejected?.map(({ exported }) => exported)).toEqual([true])
  // The fixed clock says 17:00 UTC, but the name has the next day, so the day is taken in a zone
  // at least seven hours ahead.
  expect(till.saved.name).toBe('tobrena-backup-2026-03-03.json')
})

test('exporting a backup empties the queue for a server that now belongs to another shop', async () => {
  const till = device(workspace({ outbox: [command('shift.open')], elsewhere: true }))
  await till.exportBackup()
  const { outbox, rejected } = till.client.envelope
  expect([outbox, rejected]).toMatchObject([[], [{ code: 'OTHER_SHOP', exported: true }]])
  // The file is written from the envelope as it was before the queue was emptied.
  expect(JSON.parse(await till.saved.text()).outbox).toHaveLength(1)
})

const { items, sales, stores, settings } = shop()
test.each([
  ['invalid JSON', '{', 'not a valid JSON'],
  ['items that aren’t a list', { state: { items: {}, sales, stores, settings }, outbox: [] }, 'structure is invalid'],
  ['a command without data', { state: shop(), outbox: [{ id: 'a', type: 'b' }] }, 'structure is invalid'],
])('a backup with %s is refused', (_name, content, refused) => {
  // Text goes in unchanged, because stringifying the lone brace would make it valid JSON.
  const text = typeof content === 'string' ? content : JSON.stringify(content)
  expect(() => readBackup(text)).toThrow(refused)
})

test('a backup that is saved during training contains the real shop instead', () => {
  const real = workspace({ principal: { kind: 'device', deviceId: 'till', storeId: 'main' } })
  const practice = workspace({ demo: true, training: { sessionId: 'x', storeId: 'main' }, trainingOf: real })
  expect(readBackup(JSON.stringify(practice))).toEqual(readBackup(JSON.stringify(real)))
})

test('a backup can be restored only in the demo, and missing lists become empty', async () => {
  const bare = { state: { items, sales, stores, settings }, outbox: [], deviceId: 'other' }
  await expect(device(workspace(), fileOf(bare)).importBackup()).rejects.toThrow('must be restored on the server')
  await expect(device(workspace(), fileOf({ ...bare, demo: true })).importBackup()).rejects.toThrow('demo backup')
  // One byte over the limit of 31,457,280. The size is checked before the file is read.
  const large = { ...fileOf(bare), size: MAX_BACKUP_BYTES + 1 }
  await expect(device(workspace({ demo: true }), large).importBackup()).rejects.toThrow('larger than 30 MB')

  const demo = device(workspace({ demo: true }), fileOf(bare))
  await demo.importBackup()
  await demo.confirm()
  // The file names another device and has no demo flag, yet the restored workspace keeps both from
  // the device.
  expect(demo.client.envelope).toMatchObject({ demo: true, deviceId: 'till', state: { items, staff: [], shifts: [] } })
})
