/*
 * Wires money that arrives through providers, together with proofs, tips and payments left without
 * a sale. One status service, backed by a store on the device, is shared by the terminal sheet,
 * the provider row and the list of left-over money, so they agree on each attempt. Its callbacks
 * send news to that list and settle refused sales in the saved envelope. Signing in and each sync
 * start a recovery of payments on tills. The provider checkout and the review page are imported
 * only when needed.
 */
import { searchCustomers } from '../../../shared/customers/search.ts'
import type { AttemptStart } from '../../../shared/payments/rows.ts'
import { MAIN_STORE } from '../../../shared/state/shops.ts'
import { nameOfStore } from '../../../shared/state/store-name.ts'
import { toPlainAttempt } from '../../../shared/wire/own-words.ts'
import { visibleSession } from '../../checkout/visible-session.ts'
import { whenOpened } from '../../client/screen.ts'
import { leftMoneyPath } from '../../device/refused/left-money.ts'
import { resolveMoney } from '../../device/refused/refused-money.ts'
import { createAttemptStore } from '../../device/store/attempt-store.ts'
import { createPaymentStatus } from '../../payments/attempt-service.ts'
import { createAttemptSheet } from '../../payments/attempt-sheet.ts'
import { createLeftOver } from '../../payments/left-over.ts'
import { isSeenAttempt } from '../../payments/money-place.ts'
import { openMoneyOf } from '../../payments/open-money.ts'
import { customerPaymentsSection } from '../../payments/payment-rows.ts'
import { createProviderRow } from '../../payments/provider-row.ts'
import { createReceiptProof } from '../../payments/receipt-proof.ts'
import { createRowProof } from '../../payments/row-proof.ts'
import { createTableMoney } from '../../payments/table-money.ts'
import { createTipLater } from '../../payments/tip-later.ts'
import { createTipRow } from '../../payments/tip-row.ts'
import type { PspDeps } from '../../plugins/psp/qris.ts'
import { createPspReconcile } from '../../plugins/psp/reconcile.ts'
import { pspRow } from '../../plugins/psp/settings-row.ts'
import { methodName } from '../../ui/method-name.ts'
import type { Core } from '../core.ts'
import { loadOnce } from '../load-once.ts'
import type { Subject } from './subject.ts'
import type { Till } from './till.ts'

/**
 * Upper limit on the customers offered when one is searched for a proof of payment.
 */
const MAX_CUSTOMERS = 40

/** Wires payments through providers, from the payment sheet to payments without a sale. */
function createProviderPayments(
  { client, platform, extensions, identity, sheets }: Core,
  { payment: sheet, inHand, payOut }: Till,
) {
  const { page: document, bridge, online, preferences } = platform
  const { page, request, money } = client
  const store = createAttemptStore(preferences)
  const nameOfMethod = (methodId: string) => methodName(client.state, { methodId })
  // The business name comes first, and an empty one falls back to the name of the active store.
  const storeName = () => client.state.settings.businessName || nameOfStore(client.state, page.activeStore)
  // Read anew for each request, because the grant changes with the person signed in. Without a
  // grant only the device id is sent, and staffId is left out even if it is known.
  const auth = () => {
    const { staffId, grant } = page.currentGrant ?? {}
    return { ...(grant && { staffId, grant }), deviceId: client.envelope?.deviceId }
  }
  // For an envelope marked thirdParty the body is converted by toPlainAttempt before it leaves the
  // device. Other devices send it unchanged.
  const toServer = (body: AttemptStart) =>
    client.envelope?.state.thirdParty ? toPlainAttempt(client.state, body) : body
  const status = createPaymentStatus({
    request,
    store,
    auth,
    toServer,
    exceptionsPath: () => leftMoneyPath(client.envelope),
    onChange: () => client.render(),
    // Announces only rows of the active store, and a row without a storeId counts as the main
    // store. `leftOver` is declared further down, so this callback must not run while
    // createPaymentStatus is still being called.
    onNews: (rows) => leftOver.announce(rows.filter(({ storeId = MAIN_STORE }) => storeId === page.activeStore)),
    onRefusals({ settled = [] }) {
      // Actor and time are read once, before the save, so that all rows settled together carry the
      // same values.
      const [actor, at] = [client.actor(), client.now()]
      // Stops here when nothing was settled, which avoids a needless save.
      if (!settled.length) return
      // Works on the latest envelope handed in by persist, not on an older copy. The reduce passes
      // the list through resolveMoney once per settled id, so two ids mean two passes, the second
      // on the result of the first. A missing `rejected` counts as an empty list.
      void client.persist(({ rejected = [], ...latest }) => ({
        ...latest,
        rejected: settled.reduce((rows, { id, how }) => resolveMoney(rows, id, how, actor, at), rejected),
      }))
    },
  })
  const terminal = createAttemptSheet({ status, document, money, methodName: nameOfMethod, storeName })
  const leftOver = createLeftOver(client, {
    status,
    document,
    methodName: nameOfMethod,
    payOut,
    locked: identity.locked,
  })

  const notifyWatchers = () => {
    for (const watcher of extensions.at('paymentWatcher')) watcher.update()
  }
  const pspDeps: Omit<PspDeps, 'chime' | 'speak'> = {
    store,
    auth,
    toServer,
    document,
    // Both must hold: the platform says it is online, and the client has not found the network
    // down.
    online: () => online() && !client.networkDown(),
    storeName,
    onChange: notifyWatchers,
    now: Date.now,
  }
  // The code and the voice are loaded once, and later calls share that result. The customer
  // display is registered inside, so it isn't there before the first load.
  const psp = loadOnce(async () => {
    const [{ createPspCheckout }, voice] = await Promise.all([
      import('../../plugins/psp/qris.ts'),
      import('../../plugins/psp/voice.ts'),
    ])
    // Browsers hold back sound until the user touches the page, so this has to be set up before
    // the first chime.
    voice.unlockAudioOnTap(document)
    const speak = (text: string, language: string) => voice.speak(text, language, bridge)
    const checkout = createPspCheckout(client, { ...pspDeps, chime: voice.chime, speak })
    extensions.add('customerSees', checkout.display)
    return checkout
  })

  const tables = createTableMoney(client, {
    session: () => visibleSession(document, client, sheet),
    paint: sheet.paint,
    // Names the payments this device already holds, so that the table money can tell its own from
    // those of others.
    ownIds: () => inHand.openPayments().map(({ attempt }) => attempt.id),
    bookShare: sheet.bookShare,
  })
  extensions.add('payment', tables.extra)
  extensions.add('paymentWatcher', { update: tables.update, paid() {} })

  const row = createProviderRow(client, {
    sheet,
    status,
    inHand,
    terminal,
    psp: {
      // Loads the code ahead of time. A failure is ignored here, since `pay` awaits the same
      // loader and passes on its error.
      warm: () => void psp().catch(() => undefined),
      pay: async (...args) => (await psp()).pay(...args),
    },
    announcedIds: tables.announcedIds,
    payOut,
    // Counts as busy during a command, while the till is locked, or with any sheet open.
    isBusy: () => page.busy || identity.locked() || sheets.modalOpen(),
  })
  extensions.add('payment', row.extra)
  const reconcile = createPspReconcile(client, leftOver.openList)
  extensions.add('settingsRow', () => pspRow(client, status.exceptions()))
  extensions.add('topBar', leftOver.chip)
  extensions.add('openMoney', (shiftId) => openMoneyOf(shiftId, inHand.openPayments(), status.allExceptions()))
  const takesMoney = () => identity.profile() === 'till'
  const recover = () => void (takesMoney() && row.recoverPayments().catch(console.error))
  let wasIdle = true
  extensions.add('session', {
    // True once a payment for the current basket has been seen, so an attempt nobody has paid
    // doesn't count.
    holdsMoney: () => inHand.paymentsForOrder(page.basket).some(isSeenAttempt),
    afterSync() {
      // Only tills recover payments or refresh table money, but inHand.afterSync runs on every
      // profile.
      recover()
      inHand.afterSync()
      if (takesMoney()) void tables.refresh()
    },
    // After signing in, show money that was already received, so that it isn't taken twice.
    afterRender({ idle }) {
      // Orders may have ended while this till was off, and left money behind.
      if (wasIdle && !idle) setTimeout(() => void inHand.takeOverPayments())
      // Acts only on the change from idle to not idle: renders with idle true, false, false start
      // it once, at the second. As wasIdle begins as true, a first render that isn't idle starts
      // it too. The timeout lets the current render finish first, and recovery also needs a
      // connection.
      if (wasIdle && !idle && online()) setTimeout(recover)
      wasIdle = idle
    },
  })
  return [leftOver, reconcile, row.extra, tables.extra]
}

export const payments: Subject = (core, till) => {
  const { client, extensions } = core
  const { page: document } = core.platform
  const { takePhoto } = till.photos
  const proofs = createReceiptProof(client, {
    document,
    takePhoto,
    findCustomers: (query) => searchCustomers(client.state.customers, query, { limit: MAX_CUSTOMERS }).rows,
    backToReceipt: till.receipts.reopenReceipt,
  })
  const proof = createRowProof(client, {
    sheet: till.payment,
    updateNotes: till.inHand.updateNotes,
    takePhoto,
    showPhoto: proofs.showPhoto,
  })
  const tips = createTipRow(client, till.payment)
  // The proof is registered before the tip rows, which sets their order among the payment
  // extensions.
  for (const extra of [proof, ...tips]) extensions.add('payment', extra)
  const tipLater = createTipLater(client, { document, backToReceipt: till.receipts.reopenReceipt })
  extensions.add('receipt', tipLater.button)
  extensions.add('receipt', proofs.section)
  extensions.add('customerPast', (id) => customerPaymentsSection(client, id))
  extensions.add('session', { afterSync: proofs.afterSync })
  return [
    proof,
    proofs,
    ...tips,
    tipLater,
    ...createProviderPayments(core, till),
    whenOpened(['payment-review'], async () => {
      const { createPaymentReview } = await import('../../payments/review-page.ts')
      return createPaymentReview(client, { document, older: till.older })
    }),
  ]
}
