import type { Hardware } from '../../device/hardware/hardware.ts'
import type { Printers } from '../../device/hardware/printers.ts'
import { t } from '../../i18n.ts'
import type { Choice } from '../../ui/fields.ts'

const DEFAULT_PROFILE = 'default'

/** Assigns this device's own printers to stations. */
export function createStationPrinters(
  { available, profileFor, bind }: Pick<Hardware, 'available' | 'profileFor' | 'bind'>,
  { profiles }: Pick<Printers, 'profiles'>,
) {
  const choices = (): Choice[] => [
    { id: DEFAULT_PROFILE, name: t('plugin.production.stations.profileDefault') },
    ...profiles()
      .filter(({ id }) => id !== DEFAULT_PROFILE)
      .map(({ id, name }) => ({ id, name: name || id })),
  ]

  /** The name of a station's printer on this device; empty if the device has no printers of its own. */
  function nameFor(stationId: string): string {
    if (!available()) return ''
    const profileId = profileFor(stationId)
    const profile = profiles().find(({ id }) => id === profileId)
    return profileId === DEFAULT_PROFILE ? t('plugin.production.stations.profileDefault') : profile?.name || profileId
  }

  return { available, profileFor, bind, choices, nameFor }
}

export type StationPrinters = ReturnType<typeof createStationPrinters>
