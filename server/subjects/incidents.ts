import { findById, isPlainObject, type PlainObject } from '../../shared/core/validate.ts'
import type { Shop } from '../shop.ts'
import { ofShops } from '../views.ts'
import { createReconciling } from './reconciling.ts'

/** What tills last said of themselves, and what somebody still has to look at: prints in doubt, and money without a sale. */

const MOST_ATTENTION = 20
const word = (value: unknown): string => (typeof value === 'string' ? value.slice(0, 120) : '')

/** What the owner's page shows of a till's report, whatever the till sent: one that is broken breaks no page. */
function reportOf({ apkVersion, model, capabilities, hardware }: PlainObject) {
  const transports =
    isPlainObject(capabilities) && isPlainObject(capabilities.transports) ? capabilities.transports : {}
  const stated = Object.entries(transports).filter(([, can]) => typeof can === 'boolean')
  const attention = isPlainObject(hardware) && Array.isArray(hardware.attention) ? hardware.attention : []
  const prints = attention.filter(isPlainObject).slice(0, MOST_ATTENTION)
  return {
    apkVersion: word(apkVersion) || null,
    model: word(model) || null,
    capabilities: { transports: Object.fromEntries(stated) },
    prints: prints.map(({ requestId, state, code, label, at }) => ({
      source: word(requestId),
      state: word(state),
      code: word(code) || word(state),
      label: word(label),
      at: typeof at === 'number' ? at : word(at),
    })),
  }
}

export function createIncidents(shop: Shop) {
  const reports = new Map<string, { at: number; report: ReturnType<typeof reportOf> }>()

  function heard(deviceId: string, body: PlainObject): void {
    reports.set(deviceId, { at: shop.now(), report: reportOf(body) })
  }

  /** What a till last said needs a look on it. */
  const doubtful = (deviceId: string) => reports.get(deviceId)?.report.prints ?? []

  /** Those of one shop, or of all. */
  function open(storeId: string | null = null) {
    const devices = [...shop.devices.values()].filter((device) => storeId === null || device.storeId === storeId)
    const print = devices.flatMap(({ id, name }) =>
      doubtful(id).map((row) => ({ kind: 'print', deviceId: id, deviceName: name, action: 'print.review', ...row })),
    )
    const waiting = createReconciling(shop).waiting()
    const payment = waiting.filter(ofShops(shop.state, storeId === null ? null : [storeId])).map((row) => ({
      kind: 'payment',
      code: row.code,
      source: row.detail?.reference ?? row.attemptId,
      at: row.at,
      label: findById(shop.state.paymentMethods, row.attempt?.methodId)?.name ?? '',
      action: 'payment.resolve',
    }))
    return { print, payment }
  }

  return { heard, doubtful, open, last: (deviceId: string) => reports.get(deviceId) }
}

export type Incidents = ReturnType<typeof createIncidents>
