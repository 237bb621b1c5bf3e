/*
 * Answers the HTTP routes that start, poll, cancel and reconcile payments. Handlers that start,
 * cancel or resolve first have a made-up command judged by `assertAllowed`, so the same rights
 * apply as for real commands. State sits in three helpers built on one `shop`: attempts, entries
 * to reconcile and refused money. The plain attempt routes and the `/api/p/psp` routes work on the
 * same attempts; the latter also check the plugin's settings and add the QR content to each
 * answer.
 */
import { omitEmpty } from '../../shared/core/json.ts'
import { findById } from '../../shared/core/validate.ts'
import type { PaymentIntent } from '../../shared/payments/rows.ts'
import { isPspMethod } from '../../shared/plugins/psp/engine.ts'
import { manifest } from '../../shared/plugins/psp/manifest.ts'
import { pluginConfig } from '../../shared/plugins/switches.ts'
import { pluginActive } from '../../shared/schemas/hooks.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import type { TableNews } from '../../shared/wire/table-money.ts'
import { type Call, callingDeviceId, type Routes, refuse, trimmedText } from '../call.ts'
import type { StoredAttempt } from '../long-lists.ts'
import type { Shop } from '../shop.ts'
import { inStores, readableStoreIds } from '../views.ts'
import { createAttempts } from './attempts.ts'
import { assertAllowed } from './judge.ts'
import { createReconciliation } from './reconciling.ts'
import { createRefusedMoney } from './reconciling-refusals.ts'

/** Routes for payments at a provider, and for money to reconcile. */

const PAYMENT_CALLERS = ['owner', 'device', 'staff'] as const
const SECOND = 1_000
const MAX_NOTE = 300
/**
 * Typed as plain strings so that `includes` accepts whatever text the caller sent.
 */
const RESOLUTIONS: readonly string[] = ['allocated', 'refunded', 'written_off', 'dismissed']

export function paymentRoutes(shop: Shop): Routes {
  const attempts = createAttempts(shop)
  const reconciliation = createReconciliation(shop)
  const refusedMoney = createRefusedMoney(shop)

  /** Checks the caller as if they had sent a command of this `type`. Returns the acting member's id. */
  function authorize(call: Call, type: string, data: Call['body'] = {}): string {
    const { principal, body } = call
    // The first text that isn't empty wins: the staff member named in the body, then the one on
    // the principal, then `owner`.
    const actor = trimmedText(body.staffId) || principal.staffId || 'owner'
    const deviceId = callingDeviceId(principal, trimmedText(body.deviceId))
    const at = new Date(shop.now()).toISOString()
    const grant = trimmedText(body.grant)
    // This command is only judged here, not recorded, so a fixed id will do. An empty `grant` is
    // left out altogether.
    const command = { id: 'payment', type, data, actor, deviceId, at, ...(grant && { grant }) }
    // The result isn't used, so a denial has to throw to keep the handler from going on.
    assertAllowed(shop, command, principal)
    return actor
  }

  /** Refunds need a right of their own, since the money leaves at once. */
  const authorizeStart = (call: Call) =>
    authorize(call, call.body.kind === 'refund' ? 'payment.refund' : 'payment.start', call.body)

  function startAttempt(call: Call) {
    // Must come before `start`. The whole body goes along as command data, so the judge sees what
    // is about to be started.
    authorizeStart(call)
    return { attempt: attempts.start(call.body) }
  }

  /** Checks the caller's rights in the shop that started the payment. Returns the payment's id. */
  function authorizeCancel(call: Call): string {
    // The shop is read from the stored attempt and not from the request, so a caller can't choose
    // the shop whose rights count. An attempt without a shop belongs to `MAIN_STORE`.
    const { storeId = MAIN_STORE } = attempts.requireAttempt(call.param('id'))
    authorize(call, 'payment.cancel', { storeId })
    return call.param('id')
  }

  // The inner call runs first, so a denial throws before anything is cancelled.
  const cancelAttempt = (call: Call) => ({ attempt: attempts.cancel(authorizeCancel(call)) })

  /** Returns a test for rows of shops whose figures the caller may see. */
  const inReadableStores = ({ principal }: Call) => inStores(shop.state, readableStoreIds(shop, principal))

  /** Payments to reconcile. Accounts see those of their own shops. Tills also get their refusals that others settled. */
  function listExceptions(call: Call) {
    const deviceId = callingDeviceId(call.principal, call.query.get('deviceId') ?? '')
    const settled = refusedMoney.settledFor(deviceId)
    // With no settled refusals the length is 0, and spreading 0 adds nothing: the answer then has
    // no `settled` key.
    return {
      exceptions: [...reconciliation.openEntries(), ...refusedMoney.openEntries(deviceId)].filter(
        inReadableStores(call),
      ),
      ...(settled.length && { settled }),
    }
  }

  /** Payments for open tables: those in progress at a provider, and those that have just come. */
  const listTablePayments = (call: Call): TableNews => ({
    tables: reconciliation.tablePayments().filter(inReadableStores(call)),
  })

  function resolveException(call: Call) {
    const id = call.param('id')
    const { storeId = MAIN_STORE } =
      findById([...reconciliation.openEntries(), ...refusedMoney.openEntries()], id) ?? {}
    // An id that neither list holds is judged for `MAIN_STORE`, and then goes on to the resolvers
    // below.
    const by = authorize(call, 'payment.resolve', { storeId })
    const [resolution, note] = [trimmedText(call.body.resolution), trimmedText(call.body.note)]
    if (!RESOLUTIONS.includes(resolution)) refuse(400, 'INVALID_ENUM', 'Choose what became of the money')
    // The length is taken after trimming: 300 characters pass, 301 are refused.
    if (!note || note.length > MAX_NOTE) refuse(400, 'INVALID_STRING', 'A note of up to 300 characters says why')
    // Refused money gets the first try. Only if it answers with a falsy value does the same id go
    // to reconciliation, so one request isn't settled in both.
    if (!refusedMoney.resolve(id, resolution, by, note)) reconciliation.resolve(id, resolution, by, note)
    return { ok: true }
  }

  // ---------- QR codes ----------

  const pspConfig = (storeId: string) => pluginConfig(shop.state, manifest, storeId)

  function describeIntent({ id, providerRef }: StoredAttempt, baseUrl: string): PaymentIntent {
    // The provider may not know the id. Both fields are then undefined and `omitEmpty` drops them.
    const { expiresAt, issuer } = attempts.provider.find(id) ?? {}
    return {
      qrContent: attempts.provider.codeOf(id, baseUrl),
      ...omitEmpty({ expiresAt: expiresAt && new Date(expiresAt).toISOString(), issuer, providerRef }),
    }
  }
  const intentAnswer = (attempt: StoredAttempt, { baseUrl }: Call) => ({
    attempt,
    intent: describeIntent(attempt, baseUrl),
  })

  function startIntent(call: Call) {
    const { body } = call
    const storeId = trimmedText(body.storeId) || MAIN_STORE
    // The plugin is switched per shop, so this asks about the shop in the body. It comes before
    // the check of rights: without the plugin everybody gets the same 404.
    if (!pluginActive(shop.state, manifest.id, storeId)) refuse(404, 'NOT_FOUND', 'Not found')
    if (!isPspMethod(findById(shop.state.paymentMethods, body.methodId) ?? {})) {
      refuse(409, 'PSP_METHOD_NOT_PSP', 'This payment method is not settled by a payment provider')
    }
    authorizeStart(call)
    return intentAnswer(attempts.start(body, pspConfig(storeId).expiryMinutes), call)
  }

  function pollIntent(call: Call) {
    const id = call.param('id')
    // Polling follows the settings of the shop that started the payment, whoever asks.
    const { pollAfterSeconds } = pspConfig(attempts.requireAttempt(id).storeId ?? MAIN_STORE)
    // The setting is in seconds and `poll` takes milliseconds: 5 becomes 5,000.
    return intentAnswer(attempts.poll(id, pollAfterSeconds * SECOND), call)
  }

  const cancelIntent = (call: Call) => intentAnswer(attempts.cancel(authorizeCancel(call)), call)

  function pspExceptions() {
    // An entry may have no attempt. Its method is then looked up as undefined, and `{}` stands in
    // for a method that isn't found.
    const isPsp = ({ attempt }: { attempt?: { methodId: string } }) =>
      isPspMethod(findById(shop.state.paymentMethods, attempt?.methodId) ?? {})
    // The provider doesn't report payments by printed codes.
    return { exceptions: reconciliation.openEntries().filter(isPsp), statics: [] }
  }

  // The reconcile route is for owners only, as its list isn't narrowed to readable shops.
  return {
    'POST /api/payments/attempts': [PAYMENT_CALLERS, startAttempt],
    'GET /api/payments/attempts/:id': [PAYMENT_CALLERS, ({ param }) => ({ attempt: attempts.poll(param('id')) })],
    'POST /api/payments/attempts/:id/cancel': [PAYMENT_CALLERS, cancelAttempt],
    'GET /api/payments/exceptions': [PAYMENT_CALLERS, listExceptions],
    'GET /api/payments/tables': [PAYMENT_CALLERS, listTablePayments],
    'POST /api/payments/exceptions/:id/resolve': [PAYMENT_CALLERS, resolveException],
    'POST /api/p/psp/intents': [PAYMENT_CALLERS, startIntent],
    'GET /api/p/psp/intents/:id': [PAYMENT_CALLERS, pollIntent],
    'DELETE /api/p/psp/intents/:id': [PAYMENT_CALLERS, cancelIntent],
    'GET /api/p/psp/reconcile': [['owner'], pspExceptions],
  }
}
