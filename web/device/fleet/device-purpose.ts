import { DEVICE_PROFILES, type DeviceProfile } from '../../../shared/access/device-profile.ts'
import { t } from '../../i18n.ts'
import { field } from '../../ui/fields.ts'
import type { Markup } from '../../ui/html.ts'

/** The field where owners and managers choose what a device is for. */

export const purposeName = (profile: DeviceProfile): string => t(`device.profile.${profile}`)

/** `explainPurpose` updates the help text after a change. */
export const purposeField = (profile: DeviceProfile): Markup =>
  field('profile', t('device.purpose'), profile, 'select', {
    options: DEVICE_PROFILES.map((id) => ({ id, name: purposeName(id) })),
    help: t(`device.profile.${profile}.help`),
    full: true,
  })

/** Shows the help text of the chosen purpose, and returns the purpose. */
export function explainPurpose(select: HTMLInputElement): DeviceProfile {
  const profile = select.value as DeviceProfile
  const help = select.ownerDocument.getElementById('field-profile-help')
  if (help) help.textContent = t(`device.profile.${profile}.help`)
  return profile
}
