import type { ClientCommand } from '../shared/state/command.ts'
import type { Envelope } from '../web/device/envelope.ts'
import { createStorage } from '../web/device/store/storage.ts'
import { UNSEEN } from '../web/device/sync/fake-window.ts'
import { createSync } from '../web/device/sync/sync.ts'

/** A window of a till, without its screens. */

const storage = createStorage()
/**
 * Loading comes before the global is set, so whoever waits for `till` finds the stored envelope in
 * memory.
 */
let envelope: Envelope | null = await storage.load()

const engine = createSync({
  ...UNSEEN,
  storage,
  getEnvelope: () => envelope,
  setEnvelope: (next) => {
    envelope = next
  },
  request: async () => ({}),
  // Notes just the command's id, so the audit can be compared with the outbox, sale by sale.
  apply: (state, { id }) => ({ ...state, audit: [...state.audit, { id }] }) as typeof state,
  buildSnapshot: () => ({}),
})

/** Sells at once, without waiting for the sale before to be stored. */
const sell = (name: string, count: number) =>
  Promise.all(
    Array.from({ length: count }, (_, index) => {
      const sale = { id: `${name}${index}`, type: 'sale.complete', data: {} } as ClientCommand
      return engine.enqueue(sale, { receiptPrefix: 'A' })
    }),
  )

const till = { engine, storage, sell, getEnvelope: () => envelope }
export type StoredTill = typeof till
Object.assign(globalThis, { till })
