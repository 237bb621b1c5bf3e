/*
 * Lists the stations in a sheet, where a tap on a row opens the editor of that station and the
 * owner can also choose the default one. Opening the sheet and opening the editor each check the
 * role at the time of the tap, and answer a role without the right with an error toast. The row
 * for a new station uses the same action as the others but carries no id, which is how the editor
 * tells the two apart. The form behind the editor receives `openStations` as one of its
 * dependencies.
 */
import { findById } from '../../../shared/core/validate.ts'
import { ownRoute } from '../../../shared/plugins/production/routes.ts'
import { defaultStation, prepStations } from '../../../shared/plugins/production/routing.ts'
import { runsShop } from '../../../shared/schemas/role-rights.ts'
import { type Station, stationList } from '../../../shared/schemas/stations.ts'
import type { ActionTable } from '../../client/client.ts'
import { finishSheet } from '../../client/finish-sheet.ts'
import type { Screen } from '../../client/screen.ts'
import { t } from '../../i18n.ts'
import { stationName } from '../../kitchen/slip-words.ts'
import { field } from '../../ui/fields.ts'
import { formValues } from '../../ui/forms.ts'
import { html, joinFacts, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { listGroup, listRow } from '../../ui/kit.ts'
import { notice, tag } from '../../ui/states.ts'
import { createStationForm, type StationClient, stationAddress } from './station-form.ts'
import type { StationPrinters } from './station-printers.ts'

/** The list of stations, and the choice of the default one, for all items without a route. */

export function createStations(client: StationClient, printers: StationPrinters) {
  function stationRow(station: Station): Markup {
    const { id, active } = station
    const { state } = client
    // Counts only categories whose own route names this station. With the routes [a], [a, b] and
    // none, station a shows 2 and b shows 1.
    const count = state.categories.filter((category) => ownRoute(category)?.includes(id)).length
    const categories = t('plugin.production.stations.categoryCount', { count })
    // A station without the `active` field counts as switched on; only an explicit false switches
    // it off.
    const isOff = active === false
    return listRow({
      title: stationName(state, id),
      subtitle: joinFacts([categories, stationAddress(station) || printers.nameFor(id)]),
      trailing: tag(
        t(isOff ? 'plugin.production.stations.inactive' : 'plugin.production.stations.active'),
        isOff ? undefined : 'green',
      ),
      action: 'production-station',
      id,
    })
  }

  function openStations(): void {
    if (!runsShop(client.role())) {
      client.toast(t('auth.roleDenied'), { error: true })
      return
    }
    const { state } = client
    const isOwner = client.role() === 'owner'
    // Kept from the opening of the sheet, because `save` compares the submitted choice with it.
    const shownDefault = defaultStation(state)
    const addRow = listRow({
      leading: uiIcon('plus'),
      title: t('plugin.production.stations.add'),
      action: 'production-station',
      chevron: false,
    })
    const defaultField =
      isOwner &&
      field('defaultStationId', t('plugin.production.stations.default'), shownDefault, 'select', {
        // A pass prepares nothing.
        options: prepStations(state).map(({ id }) => ({ id, name: stationName(state, id) })),
        help: t('plugin.production.stations.defaultHelp'),
        full: true,
      })
    const body = html`<p class="muted">${t('plugin.production.stations.notice')}</p>
      ${listGroup([...stationList(state).map(stationRow), addRow])}
      ${!printers.available() && notice(t('plugin.production.stations.printerBrowser'))}${defaultField}`

    // Sends a command only if the choice differs from the default that was shown; otherwise the
    // sheet just finishes. If the command rejects, `finishSheet` isn't reached, so nothing is
    // reported as saved.
    async function save(form: HTMLFormElement): Promise<void> {
      const { defaultStationId } = formValues(form)
      // While the default station is switched off, another one takes its place, which nobody has chosen.
      if (defaultStationId && defaultStationId !== shownDefault) {
        await client.command('plugins.configure', { id: 'production', config: { defaultStationId } })
      }
      finishSheet(client, t('plugin.production.stations.saved'))
    }
    // Others than the owner get no field, no save handler and no footer, so for them the sheet has
    // nothing to submit.
    client.showModal(t('plugin.production.stations.title'), body, isOwner ? save : null, {
      kind: 'sheet',
      name: 'production-stations',
      autofocus: '.list-row',
      ...(!isOwner && { footer: false }),
    })
  }

  // The spread copies only own properties, so `printers` has to be a plain object, not an instance
  // with methods on its prototype.
  const { editStation, deleteStation } = createStationForm(client, { ...printers, openStations })

  // Checks the role again, since this action is dispatched by itself and doesn't pass through
  // `openStations`.
  function openEditor(id: string | undefined): void {
    if (runsShop(client.role())) editStation(findById(stationList(client.state), id))
    else client.toast(t('auth.roleDenied'), { error: true })
  }

  // The keys must match the `action` names given to the rows above, or a tap finds no handler.
  const actions: ActionTable = {
    'production-stations': openStations,
    'production-station': ({ dataset }) => openEditor(dataset.id),
    'production-station-delete': ({ dataset }) => deleteStation(dataset.id ?? ''),
  }
  return { actions } satisfies Screen
}
