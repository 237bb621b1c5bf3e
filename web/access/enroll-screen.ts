/*
 * Gets a setup code from the shop server and shows it in a sheet, as a QR code and as text to
 * type. The action requests a code and passes the answer to the function that draws the sheet.
 * Changing the purpose in that sheet sends the shown code back with the new choice, and the sheet
 * is drawn again only if the answer has another code.
 */
import type { DeviceProfile } from '../../shared/access/device-profile.ts'
import { findById } from '../../shared/core/validate.ts'
import { enrollUrl, groupedCode } from '../../shared/wire/enroll-code.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { watchPresses } from '../client/watch-presses.ts'
import { explainPurpose, purposeField } from '../device/fleet/device-purpose.ts'
import { formatDate, t } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { qrSvg } from '../ui/qr.ts'
import { notice } from '../ui/states.ts'

interface SetupCode {
  code: string
  expiresAt: string
  server?: string
}

const LOCAL_URL = /^http:\/\/(localhost|127\.0\.0\.1|\[::1\])(:|$)/

/** Shows a code that makes another device a till of this shop, by scanning or typing it. */
export function createEnrollScreen(
  client: Pick<Client, 'state' | 'page' | 'request' | 'showModal'>,
  /** The shop server's address, as this device reaches it. */
  serverUrl: () => string,
) {
  /** Requests a setup code for a till of the active store, and opens the sheet that shows it. @public */
  async function enrollCodeScreen(): Promise<void> {
    // Starts watching before the request, so that a late answer doesn't open a sheet over
    // something the user has since turned to.
    const hasMovedOn = watchPresses(client.page)
    const setupCode = await requestCode(client.page.activeStore)
    if (!hasMovedOn()) showCode(setupCode, 'till')
  }

  const requestCode = (storeId: string, options: object = {}) =>
    client.request('POST', '/api/devices/enroll-code', { storeId, ...options }) as Promise<SetupCode>

  function showCode({ code, expiresAt, server }: SetupCode, profile: DeviceProfile): void {
    // Fixed when the sheet is drawn, so a later change of purpose still asks for the same store,
    // even if the active one has changed.
    const storeId = client.page.activeStore
    // The last purpose that the server accepted, to return to if a request fails.
    let savedProfile = profile
    /** Keeps the code, unless a device has used it in the meantime. */
    async function changeProfile(select: HTMLInputElement): Promise<void> {
      const newProfile = explainPurpose(select)
      try {
        const setupCode = await requestCode(storeId, { code, profile: newProfile })
        // If the sheet was closed while the request ran, its select is no longer in the page, and
        // drawing would bring the sheet back. With an unchanged code, the QR code on screen still
        // holds.
        if (select.isConnected && setupCode.code !== code) showCode(setupCode, newProfile)
        savedProfile = newProfile
      } catch (error) {
        // Puts the select and its explanation back to the accepted purpose, then passes the error
        // on.
        select.value = savedProfile
        explainPurpose(select)
        throw error
      }
    }
    const base = (server || serverUrl()).replace(/\/+$/, '')
    const store = findById(client.state.stores, storeId)?.name
    const facts = listGroup([
      listRow({
        leading: uiIcon('clock'),
        title: t('enrollCode.expires', { time: formatDate(expiresAt) }),
        subtitle: t('enrollCode.once'),
      }),
      listRow({ leading: uiIcon('link'), title: t('enrollCode.server'), subtitle: base || '—' }),
    ])
    // A loopback address leads another device to itself, so a code with such a link works only on
    // this one.
    const localOnlyWarning = LOCAL_URL.test(base) && notice(t('enrollCode.onlyHere'), 'warn')
    const body = html`<div class="enroll-screen stack" data-enroll-code="${code}">
      ${store && html`<p class="enroll-store">${uiIcon('store')}${store}</p>`}
      ${!client.state.thirdParty && purposeField(profile)}${qrSvg(enrollUrl(base, code), { label: t('enrollCode.qrLabel'), className: 'enroll-qr-image' })}
      <p class="enroll-typed">${groupedCode(code)}</p>
      <p class="muted">${t('enrollCode.hint')}</p>
      ${localOnlyWarning}${facts}
    </div>`
    client.showModal(t('enrollCode.title'), body, null, {
      footer: false,
      name: 'enroll-screen',
      change: [{ on: '[name="profile"]', run: changeProfile }],
    })
  }

  const actions: ActionTable = { 'enroll-code': enrollCodeScreen }
  return { enrollCodeScreen, actions }
}
