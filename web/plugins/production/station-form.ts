/*
 * Builds the form in which a station is created or changed, and the dialog that deletes one.
 * Opening the form takes a snapshot of the station and of the categories routed to it, and saving
 * compares the submitted values with that snapshot, so that mostly differences are sent. A save
 * writes the station first, then the routes of the categories, then this device's printer choice,
 * and finally shows the list of stations again. The network address belongs to the shared station,
 * while the printer profile is bound through `deps`.
 */
import { fail } from '../../../shared/core/errors.ts'
import type { PlainObject } from '../../../shared/core/validate.ts'
import { ownRoute } from '../../../shared/plugins/production/routes.ts'
import { stationKind } from '../../../shared/plugins/production/routing.ts'
import { stationCopies } from '../../../shared/plugins/production/slip.ts'
import type { Station, StationPrinter } from '../../../shared/schemas/stations.ts'
import type { Client, OpensSheets } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import { stationName } from '../../kitchen/slip-words.ts'
import { saveEntity } from '../../shell/entities.ts'
import { FieldError } from '../../shell/form-check.ts'
import { field, fieldGroup, textField, tickChips } from '../../ui/fields.ts'
import { checkedValues, type FormValues, formValues } from '../../ui/forms.ts'
import { html, type Markup } from '../../ui/html.ts'
import { textButton } from '../../ui/kit.ts'
import { notice } from '../../ui/states.ts'
import type { StationPrinters } from './station-printers.ts'

/** The form of a station: its categories, and how its slips are printed. */

export type StationClient = Pick<Client, 'state' | 'command' | 'role' | 'roleId' | 'uid' | OpensSheets>

const DEFAULT_PORT = 9100
const ADDRESS_PATTERN = /^([A-Za-z0-9.-]+)(?::(\d{1,5}))?$/

const networkPrinter = (station: Station | undefined): StationPrinter | null =>
  station?.printer?.type === 'tcp' ? station.printer : null

/** Empty if the station has no network printer. */
export function stationAddress(station: Station | undefined): string {
  const { host = '', port = DEFAULT_PORT } = networkPrinter(station) ?? {}
  return port === DEFAULT_PORT ? host : `${host}:${port}`
}

/**
 * Blank input returns null, which means no network printer. Other text that doesn't fit the
 * pattern throws, which stops the save.
 */
function readAddress(value: unknown): StationPrinter | null {
  const address = String(value ?? '').trim()
  if (!address) return null
  const [, host, port = DEFAULT_PORT] =
    ADDRESS_PATTERN.exec(address) ?? fail('STATION_PRINTER_INVALID', 'not a network address')
  return { type: 'tcp', host: host ?? '', port: Number(port) }
}

/**
 * Compares the order of keys too, so `readAddress` has to build `type`, `host` and `port` in the
 * order in which they are stored. Two nulls are equal, so a station that stays without a printer
 * counts as unchanged.
 */
const isEqual = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

/** Returns only changed fields, so that the station keeps values that the form doesn't show. */
function printingChanges(values: FormValues, stored: Station | undefined): PlainObject {
  const printer = readAddress(values.network)
  const copies = Number(values.copies)
  const printMode = values.itemMode ? 'item' : 'ticket'
  const kind = values.expo ? 'expo' : 'prep'
  // Each value is compared with what the form showed, defaults included: a station without a print
  // mode counts as `ticket`, so leaving the box unticked sends nothing. Clearing an address sends
  // `printer: null` explicitly, together with the target `till`, since a field left out would keep
  // the old printer.
  return {
    ...(!isEqual(printer, networkPrinter(stored)) && { printer, target: printer ? 'printer' : 'till' }),
    ...(copies !== stationCopies(stored ?? {}) && { copies }),
    ...(printMode !== (stored?.printMode ?? 'ticket') && { printMode }),
    ...(kind !== stationKind(stored ?? {}) && { kind }),
  }
}

interface StationFormDeps extends StationPrinters {
  openStations(): void
}

export function createStationForm(client: StationClient, deps: StationFormDeps) {
  function categoryChips(stationId: string): Markup {
    const options = client.state.categories
    const label = t('plugin.production.stations.categories')
    // A category without a route of its own has no ticked chip, even if its dishes reach this
    // station by default.
    const ticked = options.filter((category) => ownRoute(category)?.includes(stationId)).map(({ id }) => id)
    const content = options.length
      ? tickChips({ label, name: 'category', options, ticked })
      : html`<p class="muted">${t('plugin.production.stations.noCategories')}</p>`
    return fieldGroup(label, content, { help: t('plugin.production.stations.categoriesHelp') })
  }

  function printerFields(stationId: string, station: Station | undefined): Markup {
    const text = (key: 'printer' | 'printerHelp' | 'network' | 'networkHelp' | 'copies' | 'itemMode') =>
      t(`plugin.production.stations.${key}`)
    // Without printers of its own, the device gets a notice in place of the `profile` field.
    // `save` then finds no text for `profile` and leaves the binding alone.
    const profileField = deps.available()
      ? field('profile', text('printer'), deps.profileFor(stationId), 'select', {
          options: deps.choices(),
          help: text('printerHelp'),
          full: true,
        })
      : notice(t('plugin.production.stations.printerBrowser'))
    const network = field('network', text('network'), stationAddress(station), 'text', {
      help: text('networkHelp'),
      full: true,
      attrs: { autocomplete: 'off', autocapitalize: 'off', spellcheck: 'false' },
    })
    const copies = field('copies', text('copies'), stationCopies(station ?? {}), 'select', { options: [1, 2, 3] })
    const itemMode = field('itemMode', text('itemMode'), station?.printMode === 'item', 'checkbox')
    return html`${profileField}${network}${copies}${itemMode}`
  }

  /** Changes only categories whose chips were tapped, and keeps their other stations. */
  async function routeCategories(
    stationId: string,
    previous: readonly string[],
    selected: readonly string[],
  ): Promise<void> {
    for (const category of client.state.categories) {
      const { id } = category
      // Compares the chips as they were on opening with those submitted, not with the current
      // routes. A chip that nobody touched therefore never overwrites a route that was changed
      // meanwhile.
      if (previous.includes(id) === selected.includes(id)) continue
      // The route is read when saving, so it includes stations added since the form was opened.
      // Removing this station before appending it avoids duplicates, also if a save is repeated:
      // `st1` plus `bar` gives `st1, bar` each time.
      const otherStations = (ownRoute(category) ?? []).filter((station) => station !== stationId)
      const stationIds = selected.includes(id) ? [...otherStations, stationId] : otherStations
      // An empty route is sent as null rather than as an empty list, so that the category has no
      // route of its own again and uses the default station.
      const ext = { production: stationIds.length ? { stationIds } : null }
      await client.command('entity.upsert', { id, ext }, { entity: 'categories' })
    }
  }

  function editStation(station?: Station): void {
    // The id stays the same if a new station is saved again after a refusal.
    const id = station?.id ?? client.uid()
    const title = station && stationName(client.state, id)
    // Kept for `routeCategories`, which needs to know which chips were ticked before the user
    // changed them.
    const routed = client.state.categories.flatMap((category) => (ownRoute(category)?.includes(id) ? category.id : []))
    // Only an explicit `false` means switched off, so stations without the field, and new ones,
    // start ticked.
    const active = field(
      'active',
      t('plugin.production.stations.active'),
      station ? station.active !== false : true,
      'checkbox',
    )
    const name = textField('name', t('plugin.production.stations.name'), title, 80, { required: true })
    const expo = field('expo', t('plugin.production.stations.expo'), station?.kind === 'expo', 'checkbox', {
      full: true,
    })
    const remove =
      station &&
      textButton(t('plugin.production.stations.delete'), 'production-station-delete', {
        id,
        danger: true,
        icon: 'trash',
      })

    async function save(form: HTMLFormElement): Promise<void> {
      const values = formValues(form)
      const typedName = String(values.name).trim()
      if (!typedName) throw new FieldError('name', t('plugin.production.stations.nameRequired'))
      // The names of seeded stations are shown translated, and stored only if somebody changes them.
      const storedName = station && typedName === title ? station.name : typedName
      // `printingChanges` throws on an invalid address here, before any command is sent, so
      // nothing is saved by halves.
      const row = { id, name: storedName, active: values.active === true, ...printingChanges(values, station) }
      // Has to come before the routes, so that no category points to a station that doesn't exist
      // yet. If this is refused, routes and printer binding stay as they were.
      await saveEntity(client, 'stations', station, row)
      await routeCategories(id, routed, checkedValues(form, 'category'))
      if (typeof values.profile === 'string') deps.bind(id, values.profile)
      client.render()
      deps.openStations()
      client.toast(t('plugin.production.stations.saved'))
    }
    const body = html`${name}${active}${categoryChips(id)}${printerFields(id, station)}${expo}${remove}`
    client.showModal(t(`plugin.production.stations.${station ? 'editTitle' : 'newTitle'}`), body, save, {
      name: 'production-station',
    })
  }

  /** Asks before it deletes the station. */
  function deleteStation(id: string): void {
    async function confirm(): Promise<void> {
      await client.command('entity.delete', { id }, { entity: 'stations' })
      // Reached only if the deletion went through; after a refusal, this device keeps its printer
      // for the station.
      deps.bind(id, '')
      client.render()
      deps.openStations()
      client.toast(t('plugin.production.stations.deleted'))
    }
    const submit = t('plugin.production.stations.delete')
    client.showModal(submit, html`<p><b>${stationName(client.state, id)}</b></p>`, confirm, {
      kind: 'dialog',
      danger: true,
      submit,
      name: 'production-station-delete',
    })
  }

  return { editStation, deleteStation }
}
