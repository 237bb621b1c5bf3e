import { restaurantOn } from '../../../shared/plugins/restaurant/floor.ts'
import type { Client } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import type { Content } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { listRow } from '../../ui/kit.ts'
import { laysOutFloor } from './tables.ts'

/** The settings' way to the tables, where the shop has them. */
export function tablesRow(client: Pick<Client, 'state' | 'page' | 'can'>): Content {
  if (!laysOutFloor(client) || !restaurantOn(client.state, client.page.activeStore)) return false
  return listRow({
    leading: uiIcon('edit'),
    title: t('plugin.restaurant.tables'),
    subtitle: t('plugin.restaurant.tablesSub'),
    action: 'floor-settings',
  })
}
