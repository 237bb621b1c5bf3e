import { isPlainObject } from '../../../shared/core/validate.ts'
import type { Client } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import { html, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { appFacts, type Bridge } from '../hardware/bridge.ts'
import { compareVersions } from '../version.ts'
import { buildReport, type ReportDeps } from './fleet-report.ts'

/** Sends the till's report and reads the server's notices, at most every ten minutes. */

export const REPORT_EVERY_MS = 600_000

interface FleetDeps extends ReportDeps {
  bridge: Pick<Bridge, 'native' | 'offers' | 'bridgeCall'>
}

type FleetClient = Pick<Client, 'envelope' | 'request' | 'render'>

export function createFleet(client: FleetClient, deps: FleetDeps) {
  const { bridge, now } = deps
  let reportedAt = 0
  let askedAt = Number.NEGATIVE_INFINITY
  let asking = false
  let minVersion = ''

  /** Sends this till's report if the last one is ten minutes old, or with `force`. */
  async function report({ force = false } = {}): Promise<unknown> {
    if (!force && now() - reportedAt < REPORT_EVERY_MS) return null
    reportedAt = now()
    try {
      return await client.request('POST', '/api/fleet/report', buildReport(deps))
    } catch {
      // The next sync tries again.
      reportedAt = 0
      return null
    }
  }

  function afterSync(): void {
    const { demo, principal } = client.envelope ?? {}
    if (!demo && principal?.kind === 'device') void report()
  }

  async function readNotices(): Promise<void> {
    try {
      const answer = await client.request('GET', '/api/notices')
      const required = isPlainObject(answer) && isPlainObject(answer.client) ? answer.client.minVersion : ''
      const next = typeof required === 'string' ? required : ''
      if (next === minVersion) return
      minVersion = next
      client.render()
    } catch {
      // The last notice stays valid.
    } finally {
      asking = false
    }
  }

  /**
   * Warns about an outdated app, without blocking sales. Also asks the server every ten minutes which version it
   * requires.
   */
  function notice(): Markup | false {
    if (!client.envelope || client.envelope.demo) return false
    if (!asking && now() - askedAt > REPORT_EVERY_MS) {
      asking = true
      askedAt = now()
      setTimeout(readNotices)
    }
    if (!minVersion || !bridge.native()) return false
    const version = `${appFacts(bridge, 'appInfo').versionName || ''}`
    if (compareVersions(version || '0', minVersion) >= 0) return false
    const words = t('client.tooOldBanner', { version: version || '—', min: minVersion })
    return html`<div class="banner is-error" role="status" data-notice="CLIENT_TOO_OLD">${uiIcon('alert')}<span>${words}</span></div>`
  }

  return { report, afterSync, notice }
}
