import { omitEmpty } from '../../shared/core/json.ts'
import { findById } from '../../shared/core/validate.ts'
import type { PaymentIntent } from '../../shared/payments/rows.ts'
import { isPspMethod } from '../../shared/plugins/psp/engine.ts'
import { manifest } from '../../shared/plugins/psp/manifest.ts'
import { pluginConfig } from '../../shared/plugins/switches.ts'
import { pluginActive } from '../../shared/schemas/hooks.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import type { TableNews } from '../../shared/wire/table-money.ts'
import { type Call, type Routes, refuse, textOf } from '../call.ts'
import type { Shop } from '../shop.ts'
import { ofShops, readShops } from '../views.ts'
import { createAttempts, type KeptAttempt } from './attempts.ts'
import { assertAllowed } from './judge.ts'
import { createReconciling } from './reconciling.ts'
import { createReconcilingRefusals } from './reconciling-refusals.ts'

/** Payments at a provider: what tills ask for, and what is left to reconcile. */

const TILLS = ['owner', 'device', 'staff'] as const
const SECOND = 1_000
const MAX_NOTE = 300
const RESOLUTIONS: readonly string[] = ['allocated', 'refunded', 'written_off', 'dismissed']

export function paymentRoutes(shop: Shop): Routes {
  const journal = createAttempts(shop)
  const reconciling = createReconciling(shop)
  const refused = createReconcilingRefusals(shop)

  /** Whoever takes money may ask for it, by the same rules as for a sale. */
  function admit(call: Call, type: string, data: Call['body'] = {}): string {
    const { principal, body } = call
    const actor = textOf(body.staffId) || principal.staffId || 'owner'
    const deviceId = textOf(principal.deviceId ?? body.deviceId)
    const at = new Date(shop.now()).toISOString()
    const grant = textOf(body.grant)
    const command = { id: 'payment', type, data, actor, deviceId, at, ...(grant && { grant }) }
    assertAllowed(shop, command, principal)
    return actor
  }

  /** A refund leaves at once: whoever may take money may not send it back yet. */
  const admitStart = (call: Call) =>
    admit(call, call.body.kind === 'refund' ? 'payment.refund' : 'payment.start', call.body)

  function start(call: Call) {
    admitStart(call)
    return { attempt: journal.start(call.body) }
  }

  /** Called off in the shop that asked for it. */
  function admitCancel(call: Call): string {
    const { storeId = MAIN_STORE } = journal.find(call.param('id'))
    admit(call, 'payment.cancel', { storeId })
    return call.param('id')
  }

  const cancel = (call: Call) => ({ attempt: journal.cancel(admitCancel(call)) })

  const ownShops = ({ principal }: Call) => ofShops(shop.state, readShops(shop, principal))

  /** An account settles what concerns the shops whose books it reads. */
  function exceptions(call: Call) {
    const deviceId = call.principal.deviceId ?? call.query.get('deviceId') ?? undefined
    const settled = refused.settledFor(deviceId)
    return {
      exceptions: [...reconciling.waiting(), ...refused.waiting(deviceId)].filter(ownShops(call)),
      ...(settled.length && { settled }),
    }
  }

  /** What providers are asked for tables, or have just taken. */
  const tables = (call: Call): TableNews => ({ tables: reconciling.atTables().filter(ownShops(call)) })

  function resolve(call: Call) {
    const id = call.param('id')
    const { storeId = MAIN_STORE } = findById([...reconciling.waiting(), ...refused.waiting()], id) ?? {}
    const by = admit(call, 'payment.resolve', { storeId })
    const [resolution, note] = [textOf(call.body.resolution), textOf(call.body.note)]
    if (!RESOLUTIONS.includes(resolution)) refuse(400, 'INVALID_ENUM', 'Choose what became of the money')
    if (!note || note.length > MAX_NOTE) refuse(400, 'INVALID_STRING', 'A note of up to 300 characters says why')
    if (!refused.resolve(id, resolution, by, note)) reconciling.resolve(id, resolution, by, note)
    return { ok: true }
  }

  // ---------- codes that customers scan ----------

  const configOf = (storeId: string) => pluginConfig(shop.state, manifest, storeId)

  function intent({ id, providerRef }: KeptAttempt, home: string): PaymentIntent {
    const { expiresAt, issuer } = journal.provider.find(id) ?? {}
    return {
      qrContent: journal.provider.codeOf(id, home),
      ...omitEmpty({ expiresAt: expiresAt && new Date(expiresAt).toISOString(), issuer, providerRef }),
    }
  }
  const told = (attempt: KeptAttempt, { home }: Call) => ({ attempt, intent: intent(attempt, home) })

  function startIntent(call: Call) {
    const { body } = call
    const storeId = textOf(body.storeId) || MAIN_STORE
    if (!pluginActive(shop.state, manifest.id, storeId)) refuse(404, 'NOT_FOUND', 'Not found')
    if (!isPspMethod(findById(shop.state.paymentMethods, body.methodId) ?? {})) {
      refuse(409, 'PSP_METHOD_NOT_PSP', 'This payment method is not settled by a payment provider')
    }
    admitStart(call)
    return told(journal.start(body, configOf(storeId).expiryMinutes), call)
  }

  function pollIntent(call: Call) {
    const id = call.param('id')
    const { pollAfterSeconds } = configOf(journal.find(id).storeId ?? MAIN_STORE)
    return told(journal.consult(id, pollAfterSeconds * SECOND), call)
  }

  const endIntent = (call: Call) => told(journal.cancel(admitCancel(call)), call)

  function reconcile() {
    const isPsp = ({ attempt }: { attempt?: { methodId: string } }) =>
      isPspMethod(findById(shop.state.paymentMethods, attempt?.methodId) ?? {})
    // This provider sees no printed codes.
    return { exceptions: reconciling.waiting().filter(isPsp), statics: [] }
  }

  return {
    'POST /api/payments/attempts': [TILLS, start],
    'GET /api/payments/attempts/:id': [TILLS, ({ param }) => ({ attempt: journal.consult(param('id')) })],
    'POST /api/payments/attempts/:id/cancel': [TILLS, cancel],
    'GET /api/payments/exceptions': [TILLS, exceptions],
    'GET /api/payments/tables': [TILLS, tables],
    'POST /api/payments/exceptions/:id/resolve': [TILLS, resolve],
    'POST /api/p/psp/intents': [TILLS, startIntent],
    'GET /api/p/psp/intents/:id': [TILLS, pollIntent],
    'DELETE /api/p/psp/intents/:id': [TILLS, endIntent],
    'GET /api/p/psp/reconcile': [['owner'], reconcile],
  }
}
