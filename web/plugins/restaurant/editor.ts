/*
 * Shows the zones of the active store with their tables, and the sheets that add or change them.
 * Rows carry an action name and an id, the action table leads a tap to its handler, and the
 * handler opens a form over the current state. Submitting a form sends one command, or one for
 * each new table, and then opens the list again. Nothing is kept here between sheets: lists are
 * read from the client's state at each call, so they include what a command or a colleague just
 * changed.
 */
import { findById, isActive } from '../../../shared/core/validate.ts'
import { editedMembers } from '../../../shared/schemas/changes.ts'
import type { Table, Zone } from '../../../shared/schemas/floor.ts'
import { ticketSeries } from '../../../shared/tickets/ticket-names.ts'
import type { ActionTable, Client } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import { FieldError } from '../../shell/form-check.ts'
import { field, fieldGroup, textField } from '../../ui/fields.ts'
import { formText, formValues } from '../../ui/forms.ts'
import { html, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { listGroup, listRow } from '../../ui/kit.ts'
import { notice } from '../../ui/states.ts'
import { canEditFloor } from './tables.ts'

/** Sheets for setting up the floor: its zones, and the tables of each. */

export type EditorClient = Pick<Client, 'state' | 'page' | 'command' | 'showModal' | 'render' | 'toast' | 'uid' | 'can'>

const MAX_CAPACITY = 99
const DEFAULT_CAPACITY = 4

export function createTableEditor(client: EditorClient) {
  const storeId = () => client.page.activeStore
  // Rows of other stores are left out, so the handlers below don't find their ids either. A state
  // that has no zones or tables yet gives an empty list.
  const filterByStore = <Row extends Zone>(rows: readonly Row[] | undefined): Row[] =>
    (rows ?? []).filter((row) => row.storeId === storeId())
  const zones = () => filterByStore(client.state.restaurantZones)
  const tables = () => filterByStore(client.state.restaurantTables)

  const inactiveSuffix = (row: Zone): string => (row.active === false ? ` · ${t('plugin.restaurant.inactive')}` : '')
  // A capacity of 0 reads the same as none: both mean that the number of seats isn't known.
  const capacityText = ({ capacity }: Table): string =>
    capacity ? t('plugin.restaurant.capacity', { capacity }) : t('plugin.restaurant.noCapacity')

  function zoneGroup(zone: Zone): Markup {
    // Inactive tables stay in the list, marked by a suffix, because their form is where they are
    // switched on again.
    const rows = tables()
      .filter((table) => table.zoneId === zone.id)
      .map((table) =>
        listRow({
          title: table.name,
          subtitle: `${capacityText(table)}${inactiveSuffix(table)}`,
          action: 'floor-table-edit',
          id: table.id,
        }),
      )
    const edit = listRow({
      leading: uiIcon('edit'),
      title: t('plugin.restaurant.zoneEdit'),
      subtitle: zone.name,
      action: 'floor-zone-edit',
      id: zone.id,
    })
    const add = listRow({
      leading: uiIcon('plus'),
      title: t('plugin.restaurant.addTables'),
      subtitle: t('plugin.restaurant.addTablesHelp'),
      action: 'floor-tables-add',
      id: zone.id,
    })
    return fieldGroup(`${zone.name}${inactiveSuffix(zone)}`, listGroup([edit, rows, add]))
  }

  function showEditor(): void {
    if (!canEditFloor(client)) throw new Error(t('auth.roleDenied'))
    const groups = zones().map(zoneGroup)
    const add = listRow({ leading: uiIcon('plus'), title: t('plugin.restaurant.addZone'), action: 'floor-zone-edit' })
    const body = html`${groups.length ? groups : notice(t('plugin.restaurant.empty'))}${listGroup(add)}`
    client.showModal(t('plugin.restaurant.tables'), body, null, { footer: false, name: 'floor-settings' })
  }

  // Follows each save. The list replaces the form, and the page is drawn again to show the change
  // as well.
  function reopenEditor(): void {
    showEditor()
    client.render()
  }

  function editZone({ dataset }: HTMLElement): void {
    // The row that adds a zone carries no id, so no zone is found and the form serves for a new
    // one.
    const zone = findById(zones(), dataset.id)
    // Chosen when the sheet opens, not on submit: if the command fails and the form is sent again,
    // it still saves the same zone rather than a second one.
    const id = zone?.id ?? client.uid()
    const nameOptions = { required: true, placeholder: t('plugin.restaurant.zonePlaceholder') }
    const body = html`${textField('name', t('common.name'), zone?.name, 60, nameOptions)}${field('sortOrder', t('plugin.restaurant.order'), zone?.sortOrder ?? 0, 'number', { min: 0, step: 1 })}${
      zone && field('active', t('common.active'), zone.active !== false, 'checkbox')
    }`
    const save = async (form: HTMLFormElement) => {
      const { name, sortOrder, active } = formValues(form)
      const trimmed = String(name).trim()
      // Checked after trimming, since a name of spaces alone would pass as filled in.
      if (!trimmed) throw new FieldError('name', t('plugin.restaurant.nameRequired'))
      // An order left empty becomes 0. The form of a new zone has no checkbox, so `active` is left
      // out there instead of being saved as false.
      const data = { name: trimmed, sortOrder: Number(sortOrder) || 0, ...(zone && { active: active === true }) }
      await client.command('restaurant.zone.save', { id, storeId: storeId(), ...editedMembers(zone, data) })
      reopenEditor()
    }
    const title = t(zone ? 'plugin.restaurant.zoneEdit' : 'plugin.restaurant.addZone')
    client.showModal(title, body, save, { name: 'floor-zone' })
  }

  const capacityField = (value: number): Markup =>
    field('capacity', t('plugin.restaurant.capacityLabel'), value, 'number', { min: 0, max: MAX_CAPACITY, step: 1 })

  function editTable({ dataset }: HTMLElement): void {
    const table = findById(tables(), dataset.id)
    // Unlike a zone, a table isn't created here without a known id: new ones come from the sheet
    // that adds a series.
    if (!table) throw new Error(t('error.TABLE_UNKNOWN'))
    const body = html`${textField('name', t('common.name'), table.name, 40, { required: true })}${capacityField(table.capacity ?? 0)}${field(
      'zoneId',
      t('plugin.restaurant.zone'),
      table.zoneId,
      'select',
      {
        options: zones(),
      },
    )}${field('active', t('common.active'), table.active !== false, 'checkbox')}`
    const save = async (form: HTMLFormElement) => {
      const { name, capacity, active } = formValues(form)
      // The form is compared with the table as it was when the sheet opened, so that fields nobody
      // touched here don't overwrite a colleague's change. If T1 became Terrace meanwhile and only
      // the capacity was edited to 6, the name stays Terrace.
      await client.command('restaurant.table.save', {
        id: table.id,
        storeId: table.storeId,
        ...editedMembers(table, {
          zoneId: formText(form, 'zoneId'),
          name: String(name).trim(),
          capacity: Number(capacity) || 0,
          active: active === true,
        }),
      })
      reopenEditor()
    }
    client.showModal(t('plugin.restaurant.tableEdit'), body, save, { name: 'floor-table' })
  }

  function openAddTables({ dataset }: HTMLElement): void {
    const zone = findById(zones(), dataset.id)
    if (!zone) throw new Error(t('error.ZONE_UNKNOWN'))
    const numberOptions = { min: 0, step: 1 }
    const prefix = textField('prefix', t('plugin.restaurant.prefix'), t('plugin.restaurant.prefixDefault'), 30)
    const body = html`${prefix}${field('from', t('store.ticketFrom'), 1, 'number', numberOptions)}${field('to', t('store.ticketTo'), 1, 'number', numberOptions)}${capacityField(DEFAULT_CAPACITY)}`

    const add = async (form: HTMLFormElement): Promise<void> => {
      const { prefix, from, to, capacity } = formValues(form)
      // Gives no series for a range it doesn't accept, such as 3 to 2. The error is then shown at
      // the end of the range.
      const series = ticketSeries(String(prefix), Number(from), Number(to))
      if (!series) throw new FieldError('to', t('store.ticketRange'))
      // Names are compared across the store, not just this zone, and without regard to case.
      // Inactive tables don't hold on to their names. The list is read on submit, so it knows
      // tables that arrived while the sheet was open.
      const usedNames = new Set(
        tables()
          .filter(isActive)
          .map((table) => table.name.trim().toLowerCase()),
      )
      const names = series.filter((name) => !usedNames.has(name.toLowerCase()))
      const tableData = { storeId: storeId(), zoneId: zone.id, capacity: Number(capacity) || 0 }
      // Counted once before the loop, because each saved table would raise the count. New tables
      // go after those of the zone: with three there, the next ones get 3, 4 and 5. Inactive
      // tables count too.
      const firstOrder = tables().filter((table) => table.zoneId === dataset.id).length
      // Saves one table after another. If a command fails, the earlier tables remain, and sending
      // the form again skips their names as taken.
      for (const [index, name] of names.entries()) {
        await client.command('restaurant.table.save', {
          id: client.uid(),
          ...tableData,
          name,
          sortOrder: firstOrder + index,
        })
      }
      reopenEditor()
      // Counts the tables that were added, not the length of the range: 1 to 5 with three names
      // taken reports 2.
      client.toast(t('plugin.restaurant.tablesAdded', { count: names.length }))
    }
    client.showModal(t('plugin.restaurant.addTablesTitle', { zone: zone.name }), body, add, {
      submit: t('common.add'),
      name: 'floor-tables-add',
    })
  }

  const actions: ActionTable = {
    'floor-settings': showEditor,
    'floor-zone-edit': editZone,
    'floor-table-edit': editTable,
    'floor-tables-add': openAddTables,
  }
  return { actions }
}
