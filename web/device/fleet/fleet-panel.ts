/*
 * Builds the fleet section of the settings from one server answer, which is read through a cache.
 * `panel` checks role and connection, and passes the cached answer through `body` to `figures`,
 * which draws the counters, incidents and devices. Tapping a device row leads through the action
 * table to a sheet that posts the new purpose. After that, the cached answer is forgotten, so that
 * the old purpose isn't read from it again.
 */
import type { DeviceProfile } from '../../../shared/access/device-profile.ts'
import { findById } from '../../../shared/core/validate.ts'
import { DASHBOARD_BASES } from '../../../shared/schemas/role-rights.ts'
import type { ActionTable, Client, OpensSheets } from '../../client/client.ts'
import { finishSheet } from '../../client/finish-sheet.ts'
import { formatDate, t, tIf } from '../../i18n.ts'
import { fieldGroup } from '../../ui/fields.ts'
import { formText } from '../../ui/forms.ts'
import { type Content, html, joinFacts, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { listGroup, listRow, statusLine, type Tone } from '../../ui/kit.ts'
import { notice, skeleton } from '../../ui/states.ts'
import { createSyncCache, type ServerAnswer } from '../sync-cache.ts'
import { compareVersions } from '../version.ts'
import { explainPurpose, purposeField, purposeName } from './device-purpose.ts'

/**
 * Shows owners and managers their devices. A revoked one tells what it still holds: refused commands, and prints to
 * check.
 */

interface FleetDevice {
  id: string
  name?: string
  storeId?: string
  active?: boolean
  profile?: DeviceProfile
  lastSeenAt?: string | null
  report?: { apkVersion?: string | null; model?: string | null; capabilities?: { transports?: object } } | null
  stale?: boolean
  toRecover?: boolean
  pending?: { quarantined?: number; printToCheck?: number }
}

interface Incident {
  kind: string
  code?: string
  state?: string
  deviceId?: string
  deviceName?: string
  source?: string
  label?: string
  at?: string | number
  action: string
}

/**
 * Each part may be absent, and `figures` then falls back to zeros and empty lists.
 */
interface FleetView {
  devices?: FleetDevice[]
  incidents?: { counters?: { print?: number; payment?: number; rejected?: number }; rows?: Incident[] }
  totals?: { devices?: number }
}

/**
 * Both the request path and the cache key: `load` and `forget` have to use the same string.
 */
const FLEET = '/api/fleet'
const CAPABILITIES = ['tcp', 'usb', 'bluetooth', 'system'] as const
/**
 * Only a real true or false gets a sign. A transport that the device didn't report finds no entry,
 * and its row shows "?".
 */
const SIGNS = new Map<unknown, string>([
  [true, '✓'],
  [false, '✗'],
])

type PanelClient = Pick<Client, 'state' | 'envelope' | 'request' | 'errorText' | 'role' | OpensSheets>

interface FleetPanelDeps {
  online(): boolean
  /** The newest app version on the server. */
  latestVersion: (() => string | null) | null
}

export function createFleetPanel(client: PanelClient, deps: FleetPanelDeps) {
  const { ask, forget } = createSyncCache(client)
  const load = () => ask<FleetView>(FLEET)

  function flags({ active, stale, toRecover, report, pending = {} }: FleetDevice): Markup[] {
    const { quarantined = 0, printToCheck = 0 } = pending
    const latest = deps.latestVersion?.()
    const version = report?.apkVersion
    // Needs both versions. If the server's newest version or the device's own is unknown, or the
    // device is inactive, nothing is said about an update.
    const isBehind = active && latest && version && compareVersions(version, latest) < 0
    // The texts are functions, so only rows that are shown get translated. The order here is the
    // order on screen. An inactive device with 2 refused commands and 1 print to check shows these
    // counts only in the `toRecover` row, because the two rows after it require an active device.
    const rows: ReadonlyArray<[shown: unknown, text: () => string, tone: Tone]> = [
      [isBehind, () => t('fleet.behind', { version: latest }), 'warn'],
      [!active, () => t('fleet.revoked'), 'off'],
      [stale, () => t('fleet.stale'), 'warn'],
      [toRecover, () => t('fleet.toRecover', { quarantined, prints: printToCheck }), 'error'],
      [active && quarantined, () => t('fleet.quarantined', { count: quarantined }), 'warn'],
      [active && printToCheck, () => t('fleet.printCheck', { count: printToCheck }), 'warn'],
    ]
    return rows.filter(([shown]) => shown).map(([, text, tone]) => statusLine(text(), tone))
  }

  function deviceRow(device: FleetDevice): Markup {
    const { id, name, storeId, active, report, lastSeenAt, profile = 'till' } = device
    const { apkVersion, model } = report ?? {}
    const app = apkVersion ? t('fleet.version', { version: apkVersion }) : t('fleet.versionUnknown')
    const versionText = report ? `${app} · ${model || t('fleet.modelUnknown')}` : t('fleet.noReport')
    const lastSeen = lastSeenAt ? t('fleet.seen', { time: formatDate(lastSeenAt) }) : t('fleet.neverSeen')
    const transports = new Map(Object.entries(report?.capabilities?.transports ?? {}))
    const capabilities = CAPABILITIES.map((key) => `${t(`fleet.cap.${key}`)} ${SIGNS.get(transports.get(key)) ?? '?'}`)
    const { stores } = client.state
    const shop = stores.length > 1 && findById(stores, storeId)?.name
    // Without an action the row can't be tapped, so the purpose of a revoked device, or of any
    // device at a third-party server, can't be changed from here.
    return listRow({
      ...(active && !client.state.thirdParty && { action: 'device-purpose', id }),
      leading: uiIcon('device'),
      title: name || report?.model || t('settings.audit.device'),
      subtitle: html`<b>${purposeName(profile)}</b>${shop && ` · ${shop}`} · ${versionText} · ${lastSeen}${report && html`<br>${t('fleet.capsTitle')}${t('common.colon')}${capabilities.join(' · ')}`}${flags(device)}`,
      trailing: active && statusLine(t('fleet.active')),
      className: 'fleet-device',
      attrs: { 'data-device': id },
    })
  }

  function incidentRow({ kind, code, state, deviceName, source, label, at, action }: Incident): Markup {
    // The first text found wins: three translations of the code, then the code itself, then the
    // state. An untranslated code is therefore shown raw, even if the state has a translation.
    const cause =
      tIf(`fleet.code.${code}`) ??
      tIf(`hw.cause.${code}`) ??
      tIf(`payStatus.code.${code}`) ??
      (code || tIf(`fleet.code.${state}`) || state || '')
    const details = [deviceName || '—', t('fleet.source', { source: source || '—' }), label, at && formatDate(at)]
    return listRow({
      leading: uiIcon('alert'),
      title: `${tIf(`fleet.kind.${kind}`) ?? kind} · ${cause}`,
      subtitle: `${joinFacts(details)} — ${tIf(`fleet.action.${action}`) ?? action}`,
    })
  }

  function figures({ devices = [], incidents = {}, totals = {} }: FleetView): Content {
    const { print = 0, payment = 0, rejected = 0 } = incidents.counters ?? {}
    const rows = incidents.rows ?? []
    return [
      html`<div class="fleet-counters">${statusLine(t('fleet.counter.print', { count: print }), print ? 'error' : 'ok')}${statusLine(
        t('fleet.counter.payment', { count: payment }),
        payment ? 'error' : 'ok',
      )}${statusLine(t('fleet.counter.rejected', { count: rejected }), rejected ? 'warn' : 'ok')}</div>`,
      html`<h3>${t('fleet.incidentsTitle')}</h3>`,
      rows.length ? listGroup(rows.map(incidentRow)) : html`<p class="muted">${t('fleet.incidentsNone')}</p>`,
      html`<h3>${t('fleet.devicesTitle', { count: totals.devices ?? devices.length })}</h3>`,
      devices.length ? listGroup(devices.map(deviceRow)) : html`<p class="muted">${t('fleet.devicesNone')}</p>`,
    ]
  }

  function body({ value, error }: ServerAnswer<FleetView>): Content {
    // An error doesn't hide an earlier answer: the notice stands above the old figures. It stands
    // alone if there is no answer yet, and the loading text appears only with neither.
    const failed = error && notice(t('fleet.failed', { error }), 'error')
    if (value) return [failed, figures(value)]
    if (failed) return failed
    return html`<p class="muted" role="status">${t('fleet.loading')}</p>${skeleton('rows', 2)}`
  }

  /** Requires the shop's key or an account. A PIN at a till isn't enough. */
  function hasOfficeRole(roles: readonly string[] = ['owner']): boolean {
    // Before there is an envelope, the principal is undefined and the answer is no. The role alone
    // isn't enough: a principal of kind "device" is refused even if the role fits.
    const { demo, principal } = client.envelope ?? {}
    return !demo && roles.includes(client.role()) && principal !== undefined && principal.kind !== 'device'
  }

  async function savePurpose(form: HTMLFormElement, { id, name = id }: FleetDevice): Promise<void> {
    const profile = formText(form, 'profile') as DeviceProfile
    // If the server refuses, the error leaves this function here, so the cached list stays and the
    // sheet isn't finished.
    await client.request('POST', '/api/devices/profile', { deviceId: id, profile })
    forget(FLEET)
    finishSheet(client, t('device.profile.saved', { device: name, name: purposeName(profile) }))
  }

  function editPurpose(id: string | undefined): void {
    // Looks the device up in the cached answer. Without an answer, or with an id that isn't in it,
    // no sheet opens. The row found now is the one that is saved, even if the list changes while
    // the sheet is open.
    const device = load().value?.devices?.find((row) => row.id === id)
    if (!device) return
    // Has to be the same default as in `deviceRow`, or the sheet would preselect another purpose
    // than the row shows.
    const chosen = device.profile ?? 'till'
    client.showModal(device.name || t('device.purpose'), purposeField(chosen), (form) => savePurpose(form, device), {
      kind: 'sheet',
      name: 'device-purpose',
      change: [{ on: '[name="profile"]', run: explainPurpose }],
    })
  }

  const enrollRow = (): Markup | false =>
    hasOfficeRole() &&
    listRow({
      leading: uiIcon('qr'),
      title: t('enrollCode.add'),
      subtitle: t('enrollCode.addHelp'),
      action: 'enroll-code',
    })

  function panel(): Markup | false {
    // Checked before `load`, so that a device without the right or the connection doesn't ask the
    // server. Roles are wider here than for `enrollRow`, which is left out for those who aren't
    // owners.
    if (!hasOfficeRole(DASHBOARD_BASES) || !deps.online()) return false
    const content = body(load())
    return fieldGroup(t('fleet.title'), [listGroup(enrollRow()), content], {
      help: t('fleet.help'),
      className: 'fleet',
    })
  }

  /** The name that the owner gave the device. Undefined until the server has answered. */
  function deviceName(id: string): string | undefined {
    if (!hasOfficeRole() || !deps.online()) return undefined
    return load().value?.devices?.find((device) => device.id === id)?.name
  }

  // The key has to match the action that `deviceRow` gives its rows.
  const actions: ActionTable = { 'device-purpose': ({ dataset }) => editPurpose(dataset.id) }
  return { panel, enrollRow, deviceName, actions }
}
