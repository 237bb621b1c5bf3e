import type { DeviceProfile } from '../../shared/access/device-profile.ts'
import { findById } from '../../shared/core/validate.ts'
import { enrollUrl, groupedCode } from '../../shared/wire/enroll-code.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { watchPresses } from '../client/watch-presses.ts'
import { isOwnServer } from '../device/envelope.ts'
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

const THIS_COMPUTER = /^http:\/\/(localhost|127\.0\.0\.1|\[::1\])(:|$)/

/** A code that makes one more device a till of this shop: held up to its camera, or typed in. */
export function createEnrollScreen(
  client: Pick<Client, 'state' | 'envelope' | 'page' | 'request' | 'showModal'>,
  /** Where this device reaches the shop server. */
  serverUrl: () => string,
) {
  /** @public */
  async function enrollCodeScreen(): Promise<void> {
    const goneOn = watchPresses(client.page)
    const made = await askCode(client.page.activeStore)
    if (!goneOn()) show(made, 'till')
  }

  const askCode = (storeId: string, more: object = {}) =>
    client.request('POST', '/api/devices/enroll-code', { storeId, ...more }) as Promise<SetupCode>

  function show({ code, expiresAt, server }: SetupCode, profile: DeviceProfile): void {
    const storeId = client.page.activeStore
    let known = profile
    /** The code stays as it is, unless a device has used it meanwhile. */
    async function choose(select: HTMLInputElement): Promise<void> {
      const chosen = explainPurpose(select)
      try {
        const made = await askCode(storeId, { code, profile: chosen })
        if (select.isConnected && made.code !== code) show(made, chosen)
        known = chosen
      } catch (error) {
        select.value = known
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
    const staysHere = THIS_COMPUTER.test(base) && notice(t('enrollCode.onlyHere'), 'warn')
    const body = html`<div class="enroll-screen stack" data-enroll-code="${code}">
      ${store && html`<p class="enroll-store">${uiIcon('store')}${store}</p>`}
      ${isOwnServer(client.envelope) && purposeField(profile)}${qrSvg(enrollUrl(base, code), { label: t('enrollCode.qrLabel'), className: 'enroll-qr-image' })}
      <p class="enroll-typed">${groupedCode(code)}</p>
      <p class="muted">${t('enrollCode.hint')}</p>
      ${staysHere}${facts}
    </div>`
    client.showModal(t('enrollCode.title'), body, null, {
      footer: false,
      name: 'enroll-screen',
      change: [{ on: '[name="profile"]', run: choose }],
    })
  }

  const actions: ActionTable = { 'enroll-code': enrollCodeScreen }
  return { enrollCodeScreen, actions }
}
