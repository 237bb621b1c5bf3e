import { searchCustomers } from '../../../shared/customers/search.ts'
import { MAIN_STORE } from '../../../shared/state/shops.ts'
import { nameOfStore } from '../../../shared/state/store-name.ts'
import { visibleSession } from '../../checkout/open-payment.ts'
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
import { broughtOnce } from '../late-part.ts'
import type { Subject } from './subject.ts'
import type { Till } from './till.ts'

const MOST_CUSTOMERS = 40

/** Payments that a provider confirms, from the payment sheet to what is left of them. */
function provided({ client, platform, adds, identity, sheets }: Core, { payment: sheet, inHand, payOut }: Till) {
  const { page: document, bridge, online, preferences } = platform
  const { page, request, money } = client
  const store = createAttemptStore(preferences)
  const nameOfMethod = (methodId: string) => methodName(client.state, { methodId })
  const storeName = () => client.state.settings.businessName || nameOfStore(client.state, page.activeStore)
  const auth = () => {
    const { staffId, grant } = page.currentGrant ?? {}
    return { ...(grant && { staffId, grant }), deviceId: client.envelope?.deviceId }
  }
  const status = createPaymentStatus({
    request,
    store,
    auth,
    leftPath: () => leftMoneyPath(client.envelope),
    onChange: () => client.render(),
    onNews: (rows) => left.announce(rows.filter(({ storeId = MAIN_STORE }) => storeId === page.activeStore)),
    onRefusals({ settled = [] }) {
      const [actor, at] = [client.actor(), client.now()]
      if (!settled.length) return
      void client.persist(({ rejected = [], ...latest }) => ({
        ...latest,
        rejected: settled.reduce((rows, { id, how }) => resolveMoney(rows, id, how, actor, at), rejected),
      }))
    },
  })
  const terminal = createAttemptSheet({ status, document, money, methodName: nameOfMethod, storeName })
  const left = createLeftOver(client, {
    status,
    document,
    methodName: nameOfMethod,
    payOut,
    locked: identity.locked,
  })

  const shown = () => {
    for (const watcher of adds.to('paymentWatcher')) watcher.update()
  }
  const own: Omit<PspDeps, 'chime' | 'speak'> = {
    store,
    auth,
    document,
    online: () => online() && !client.networkDown(),
    storeName,
    onChange: shown,
    now: Date.now,
  }
  const psp = broughtOnce(async () => {
    const [{ createPspCheckout }, voice] = await Promise.all([
      import('../../plugins/psp/qris.ts'),
      import('../../plugins/psp/voice.ts'),
    ])
    voice.openByTap(document)
    const speak = (text: string, language: string) => voice.speak(text, language, bridge)
    const checkout = createPspCheckout(client, { ...own, chime: voice.chime, speak })
    adds.add('customerSees', checkout.display)
    return checkout
  })

  const tables = createTableMoney(client, {
    session: () => visibleSession(document, client, sheet),
    paint: sheet.paint,
    own: () => inHand.openPayments().map(({ attempt }) => attempt.id),
    keepShare: sheet.keepShare,
  })
  adds.add('payment', tables.extra)
  adds.add('paymentWatcher', { update: tables.update, paid() {} })

  const row = createProviderRow(client, {
    sheet,
    status,
    inHand,
    terminal,
    psp: {
      warm: () => void psp().catch(() => undefined),
      pay: async (...asked) => (await psp()).pay(...asked),
    },
    knows: tables.announcedIds,
    payOut,
    isBusy: () => page.busy || identity.locked() || sheets.modalOpen(),
  })
  adds.add('payment', row.extra)
  const reconcile = createPspReconcile(client, left.openList)
  adds.add('settingsRow', () => pspRow(client, status.exceptions()))
  adds.add('topBar', left.chip)
  adds.add('openMoney', (shiftId) => openMoneyOf(shiftId, inHand.openPayments(), status.allExceptions()))
  const takesMoney = () => identity.profile() === 'till'
  const recover = () => void (takesMoney() && row.recover().catch(console.error))
  let wasIdle = true
  adds.add('session', {
    holdsMoney: () => inHand.paymentsForOrder(page.basket).some(isSeenAttempt),
    afterSync() {
      recover()
      inHand.afterSync()
      if (takesMoney()) void tables.refresh()
    },
    // Whoever has just signed in sees money that is there already, before they take it once more.
    shown({ idle }) {
      // Money may be left of orders that ended while this till was off.
      if (wasIdle && !idle) setTimeout(() => void inHand.start())
      if (wasIdle && !idle && online()) setTimeout(recover)
      wasIdle = idle
    },
  })
  return [left, reconcile, row.extra, tables.extra]
}

export const payments: Subject = {
  atOnce(core, till) {
    const { client, adds } = core
    const { page: document } = core.platform
    const { takePhoto } = till.photos
    const proofs = createReceiptProof(client, {
      document,
      takePhoto,
      findCustomers: (query) => searchCustomers(client.state.customers, query, { limit: MOST_CUSTOMERS }).rows,
    })
    const proof = createRowProof(client, { sheet: till.payment, takePhoto, view: proofs.view })
    const tips = createTipRow(client, till.payment)
    for (const extra of [proof, ...tips]) adds.add('payment', extra)
    const later = createTipLater(client, { document, backToReceipt: till.receipts.backToReceipt })
    adds.add('receipt', later.button)
    adds.add('receipt', proofs.section)
    adds.add('customerPast', (id) => customerPaymentsSection(client, id))
    adds.add('session', { afterSync: proofs.afterSync })
    return [proof, proofs, ...tips, later, ...provided(core, till)]
  },
  whenAsked: (core, { older }) => [
    whenOpened(['payment-review'], async () => {
      const { createPaymentReview } = await import('../../payments/review-page.ts')
      return createPaymentReview(core.client, { document: core.platform.page, older })
    }),
  ],
}
