import type { Envelope } from './envelope.ts'
import type { EnvelopeStorage, Stored, Transform } from './storage.ts'

/** A device's store without a device. Like the real one it hands out copies, and keeps what a closed page wrote. */
export function createMemoryStorage(first?: Envelope): Required<EnvelopeStorage> {
  let stored: Stored = first
  const read = () => structuredClone(stored)

  const write = (envelope: Envelope | null) => {
    stored = structuredClone(envelope)
  }

  return {
    load: async () => read() ?? null,
    save: async (envelope) => write(envelope),
    async update(writeId: string | undefined, transform: Transform, { fresh = false } = {}) {
      const latest = !fresh && (stored?.writeId ?? null) === (writeId ?? null)
      const next = latest ? transform() : transform(read())
      write(next)
      return next
    },
    stamp: async () => (stored === undefined ? undefined : (stored?.writeId ?? null)),
  }
}
