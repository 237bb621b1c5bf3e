/*
 * Keeps the latest report of each device in memory and turns current trouble into incidents for
 * the office. Reports are cut down when they arrive, so that readers get a known shape. Prints
 * come from these stored reports, while waiting payments are worked out anew from the shop at
 * every call; both get similar fields, including an `action`.
 */
import { findById, isPlainObject, type PlainObject } from '../../shared/core/validate.ts'
import type { Shop } from '../shop.ts'
import { inStores } from '../views.ts'
import { createReconciliation } from './reconciling.ts'

/** The last reports of tills, and open incidents: doubtful prints, and money without a sale. */

const MAX_PRINTS = 20
const shortText = (value: unknown): string => (typeof value === 'string' ? value.slice(0, 120) : '')

/** Reads only what the owner's page shows. A malformed report must not break the page. */
function parseReport({ apkVersion, model, capabilities, hardware }: PlainObject) {
  const transports =
    isPlainObject(capabilities) && isPlainObject(capabilities.transports) ? capabilities.transports : {}
  // Drops entries that aren't plain true or false: `{ usb: true, lan: 'yes' }` keeps only `usb`.
  const stated = Object.entries(transports).filter(([, can]) => typeof can === 'boolean')
  const attention = isPlainObject(hardware) && Array.isArray(hardware.attention) ? hardware.attention : []
  const prints = attention.filter(isPlainObject).slice(0, MAX_PRINTS)
  return {
    apkVersion: shortText(apkVersion) || null,
    model: shortText(model) || null,
    capabilities: { transports: Object.fromEntries(stated) },
    prints: prints.map(({ requestId, state, code, label, at }) => ({
      source: shortText(requestId),
      state: shortText(state),
      code: shortText(code) || shortText(state),
      label: shortText(label),
      at: typeof at === 'number' ? at : shortText(at),
    })),
  }
}

export function createIncidents(shop: Shop) {
  // A new report replaces the device's earlier one as a whole, so a print that it no longer lists
  // is no longer an incident. After a restart, the map is empty until devices report again.
  const reports = new Map<string, { at: number; report: ReturnType<typeof parseReport> }>()

  function receiveReport(deviceId: string, body: PlainObject): void {
    reports.set(deviceId, { at: shop.now(), report: parseReport(body) })
  }

  const doubtfulPrints = (deviceId: string) => reports.get(deviceId)?.report.prints ?? []

  /** The incidents of one shop. Null for all. */
  function openIncidents(storeId: string | null = null) {
    const devices = [...shop.devices.values()].filter((device) => storeId === null || device.storeId === storeId)
    const print = devices.flatMap(({ id, name }) =>
      doubtfulPrints(id).map((row) => ({
        kind: 'print',
        deviceId: id,
        deviceName: name,
        action: 'print.review',
        ...row,
      })),
    )
    const waiting = createReconciliation(shop).openEntries()
    // Null must reach `inStores` as it is, since a list around it would ask for a shop with the id
    // null.
    const payment = waiting.filter(inStores(shop.state, storeId === null ? null : [storeId])).map((row) => ({
      kind: 'payment',
      code: row.code,
      source: row.detail?.reference ?? row.attemptId,
      at: row.at,
      label: findById(shop.state.paymentMethods, row.attempt?.methodId)?.name ?? '',
      action: 'payment.resolve',
    }))
    return { print, payment }
  }

  return { receiveReport, doubtfulPrints, openIncidents, lastReport: (deviceId: string) => reports.get(deviceId) }
}

export type Incidents = ReturnType<typeof createIncidents>
