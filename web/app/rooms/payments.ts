/*
 * Wires the payment parts of the till: a proof row, and a row for payments that a provider
 * confirms. One attempt store and one status built on it are shared by the sheet, the row and the
 * left-over part, so they work on the same attempts. The QRIS checkout and the voice are imported
 * only when `pay` is first called. After a sync, the row is asked to recover.
 */
import { findById } from '../../../shared/core/validate.ts'
import { createRowProof } from '../../checkout/row-proof.ts'
import { createAttemptStore } from '../../device/attempt-store.ts'
import { createPaymentStatus } from '../../payments/attempt-service.ts'
import { createAttemptSheet } from '../../payments/attempt-sheet.ts'
import { createLeftOver } from '../../payments/left-over.ts'
import { createProviderRow } from '../../payments/provider-row.ts'
import type { PspDeps } from '../../plugins/psp/qris.ts'
import type { Core } from '../core.ts'
import type { Room } from '../room.ts'
import type { Till } from '../till.ts'

/** Payments that a provider confirms, from the payment sheet to what is left of them. */
function provided({ client, platform, adds, identity, sheets }: Core, { payment: sheet }: Till) {
  const { page: document, bridge, online, preferences } = platform
  const { page, request, money } = client
  const store = createAttemptStore(preferences)
  const methodName = (id: string) => findById(client.state.paymentMethods, id)?.name ?? id
  // `||` rather than `??`, so that an empty business name also falls back to the name of the
  // active store.
  const storeName = () =>
    client.state.settings.businessName || (findById(client.state.stores, page.activeStore)?.name ?? '')
  const auth = () => {
    const { staffId, grant } = page.currentGrant ?? {}
    return { ...(grant && { staffId, grant }), deviceId: client.envelope?.deviceId }
  }
  const status = createPaymentStatus({ request, store, auth, onChange: () => client.render() })
  const terminal = createAttemptSheet({ status, document, money, methodName, storeName })
  const left = createLeftOver(client, { status, document, methodName })

  // Looks up the watchers on each call, so one that is added after this setup is updated too.
  const shown = () => {
    for (const watcher of adds.to('paymentWatcher')) watcher.update()
  }
  // `chime` and `speak` are left out because they come from the voice module, which `load` imports
  // later.
  const own: Omit<PspDeps, 'chime' | 'speak'> = {
    ...{ store, auth, document, online, storeName },
    onChange: shown,
    now: Date.now,
  }
  async function load() {
    const [{ createPspCheckout }, voice] = await Promise.all([
      import('../../plugins/psp/qris.ts'),
      import('../../plugins/psp/voice.ts'),
    ])
    const speak = (text: string, language: string) => voice.speak(text, language, bridge)
    return createPspCheckout(client, { ...own, chime: voice.chime, speak })
  }
  let psp: ReturnType<typeof load> | undefined

  const row = createProviderRow(client, {
    ...{ sheet, status, store, terminal },
    psp: {
      async pay(...asked) {
        // The promise itself is kept, so a second call during the import waits for the same
        // checkout instead of creating another.
        psp ??= load()
        await (await psp).pay(...asked)
      },
    },
    isBusy: () => page.busy || identity.locked() || sheets.modalOpen(),
  })
  adds.add('payment', row.extra)
  adds.add('topBar', left.chip)
  adds.add('session', { synced: () => void row.recover().catch(console.error) })
  return [left]
}

export const payments: Room = {
  atOnce(core, till) {
    const { client, adds } = core
    const proof = createRowProof(client, till.payment, till.photos.takePhoto)
    adds.add('payment', proof)
    return [proof, ...provided(core, till)]
  },
}
