/*
 * Supplies one settings row, or `false` where there is nothing to show.
 */
import { restaurantOn } from '../../../shared/plugins/restaurant/floor.ts'
import type { Client } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import type { Content } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { listRow } from '../../ui/kit.ts'
import { canEditFloor } from './tables.ts'

/** Links the settings to the tables if the store has the plugin on. */
export function tablesRow(client: Pick<Client, 'state' | 'page' | 'can'>): Content {
  // The right to edit is that of the whole floor editor, but the plugin is looked up for the
  // active store, so the row can differ between stores.
  if (!canEditFloor(client) || !restaurantOn(client.state, client.page.activeStore)) return false
  return listRow({
    leading: uiIcon('edit'),
    title: t('plugin.restaurant.tables'),
    subtitle: t('plugin.restaurant.tablesSub'),
    action: 'floor-settings',
  })
}
