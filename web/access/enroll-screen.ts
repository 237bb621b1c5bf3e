import { findById } from '../../shared/core/validate.ts'
import { enrollUrl, groupedCode } from '../../shared/wire/enroll-code.ts'
import type { ActionTable, Client } from '../app/client.ts'
import { watchPresses } from '../app/watch-presses.ts'
import { formatDate, t } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { qrSvg } from '../ui/qr.ts'
import { notice } from '../ui/states.ts'

const THIS_COMPUTER = /^http:\/\/(localhost|127\.0\.0\.1|\[::1\])(:|$)/

/** A code that makes one more device a till of this shop: held up to its camera, or typed in. */
export function createEnrollScreen(
  client: Pick<Client, 'state' | 'page' | 'request' | 'showModal'>,
  /** Where this device reaches the shop server. */
  serverUrl: () => string,
) {
  async function enrollCodeScreen(): Promise<void> {
    const storeId = client.page.activeStore
    const goneOn = watchPresses(client.page)
    const answer = await client.request('POST', '/api/devices/enroll-code', { storeId })
    if (goneOn()) return
    const { code, expiresAt, server } = answer as { code: string; expiresAt: string; server?: string }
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
    const body = html`<div class="enroll-screen" data-enroll-code="${code}">
      ${store && html`<p class="enroll-store">${uiIcon('store')}${store}</p>`}
      ${qrSvg(enrollUrl(base, code), { label: t('enrollCode.qrLabel'), className: 'enroll-qr-image' })}
      <p class="enroll-typed">${groupedCode(code)}</p>
      <p class="muted">${t('enrollCode.hint')}</p>
      ${staysHere}${facts}
    </div>`
    client.showModal(t('enrollCode.title'), body, null, { footer: false, name: 'enroll-screen' })
  }

  const actions: ActionTable = { 'enroll-code': enrollCodeScreen }
  return { enrollCodeScreen, actions }
}
