import type { Hardware } from '../../device/hardware/hardware.ts'
import type { Printers } from '../../device/hardware/printers.ts'
import { t } from '../../i18n.ts'
import type { Choice } from '../../ui/fields.ts'

const MAIN = 'default'

/** Which of this device's printers a station's slips come out of. */
export function createStationPrinters(
  { available, profileFor, bind }: Pick<Hardware, 'available' | 'profileFor' | 'bind'>,
  { profiles }: Pick<Printers, 'profiles'>,
) {
  const choices = (): Choice[] => [
    { id: MAIN, name: t('plugin.production.stations.profileDefault') },
    ...profiles()
      .filter(({ id }) => id !== MAIN)
      .map(({ id, name }) => ({ id, name: name || id })),
  ]

  /** The printer's name in the list of stations; none where this device has no printers of its own. */
  function nameFor(stationId: string): string {
    if (!available()) return ''
    const bound = profileFor(stationId)
    const profile = profiles().find(({ id }) => id === bound)
    return bound === MAIN ? t('plugin.production.stations.profileDefault') : profile?.name || bound
  }

  return { available, profileFor, bind, choices, nameFor }
}

export type StationPrinters = ReturnType<typeof createStationPrinters>
