import { DEVICE_PROFILES, type DeviceProfile } from '../../../shared/access/device-profile.ts'
import type { Client } from '../../app/client.ts'
import { t } from '../../i18n.ts'
import { field } from '../../ui/fields.ts'
import { html, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'

/** What a device is for: the owner or a manager says it, and the device becomes it. */

export const purposeName = (profile: DeviceProfile): string => t(`device.profile.${profile}`)

/** Its `change` says what the choice means. */
export const purposeField = (profile: DeviceProfile): Markup =>
  field('profile', t('device.purpose'), profile, 'select', {
    options: DEVICE_PROFILES.map((id) => ({ id, name: purposeName(id) })),
    help: t(`device.profile.${profile}.help`),
    full: true,
  })

export function explainPurpose(select: HTMLInputElement): DeviceProfile {
  const profile = select.value as DeviceProfile
  const help = select.ownerDocument.getElementById('field-profile-help')
  if (help) help.textContent = t(`device.profile.${profile}.help`)
  return profile
}

export interface DevicePurposeDeps {
  /** Nobody would lose what they are doing. */
  isIdle(): boolean
}

/** A payment that ends draws no page. */
const SOON_MS = 1_000

type PurposeClient = Pick<Client, 'envelope' | 'request' | 'sync' | 'toast'>

/** On the device itself: it goes on as before until nothing is under way. */
export function createDevicePurpose(client: PurposeClient, { isIdle }: DevicePurposeDeps) {
  let asking = false
  let waiting: ReturnType<typeof setTimeout> | undefined
  const next = () => client.envelope?.principal?.nextProfile

  async function takeUp(): Promise<void> {
    const profile = next()
    if (!profile || asking) return
    if (client.envelope?.outbox.length || !isIdle()) {
      clearTimeout(waiting)
      waiting = setTimeout(takeUp, SOON_MS)
      return
    }
    asking = true
    try {
      await client.request('POST', '/api/devices/profile/ready')
      await client.sync(false)
      client.toast(t('device.profile.now', { name: purposeName(profile) }))
    } catch {
      // Without the server it stays what it is; the next page asks again.
    } finally {
      asking = false
    }
  }

  function soon(): Markup | false {
    const profile = next()
    if (!profile || isIdle()) return false
    const words = t('device.profile.soon', { name: purposeName(profile) })
    return html`<div class="banner" role="status">${uiIcon('device')}<span>${words}</span></div>`
  }

  return { takeUp, soon }
}
