import { activeStations } from '../../../shared/plugins/production/routing.ts'
import { productionActive } from '../../../shared/plugins/production/settings.ts'
import { runsShop } from '../../../shared/schemas/role-rights.ts'
import type { State } from '../../../shared/state/model.ts'
import type { Client } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import type { Content } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { listRow } from '../../ui/kit.ts'

/** True if the plugin is on in any active store. */
export const anywhere = (state: State): boolean =>
  state.stores.some(({ id, active }) => active !== false && productionActive(state, id))

/** The row that opens the stations, in the settings and on the device page. */
export function stationsRow(client: Pick<Client, 'state' | 'role'>): Content {
  if (!runsShop(client.role()) || !anywhere(client.state)) return false
  return listRow({
    leading: uiIcon('kitchen'),
    title: t('plugin.production.stations.title'),
    subtitle: t('plugin.production.stations.sub', { count: activeStations(client.state).length }),
    action: 'production-stations',
  })
}
