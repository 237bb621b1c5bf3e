/*
 * Draws the device's page as a single form and keeps the native app's printer settings in step
 * with it. Printer fields, station rows, training and plugin content share that form. A change
 * arrives either through the whole form or through one field that applies at once; both handlers
 * wait for the store to finish before they pass the settings on.
 */
import { printerConfig } from '../../shared/documents/paper.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import type { Bridge } from '../device/hardware/bridge.ts'
import { t } from '../i18n.ts'
import { fieldGroup } from '../ui/fields.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { appBar, listGroup, listRow } from '../ui/kit.ts'
import type { SettingsForm } from './settings-form.ts'
import type { SettingsPage } from './settings-page.ts'

/** The page "This device": its printer, connected hardware and training. */

interface DevicePageDeps extends SettingsForm {
  bridge: Pick<Bridge, 'native' | 'bridgeCall'>
  printer: SettingsPage
  /** Rows of other screens about printing. Each may be empty. */
  stationRows: readonly (() => Content)[]
  /** Opens the sheet that starts training. Empty for staff who may not start it. */
  trainingRow(): Content
  pluginContent(): Content
}

export function createDevicePage(client: Pick<Client, 'state' | 'role' | 'canView'>, deps: DevicePageDeps) {
  const { bridge, printer } = deps

  /** Sends the printer settings to the native app, which also prints by itself. */
  function configureApp(): void {
    // Takes the settings from client.state at the time of the call, so it must run after a save.
    // Without the native app it does nothing.
    if (bridge.native())
      bridge.bridgeCall('configure', JSON.stringify({ printer: printerConfig(client.state.settings) }))
  }

  function stationGroup(): Markup | false {
    const printJobsRow =
      client.canView('printjobs') &&
      listRow({ leading: uiIcon('printjobs'), title: t('nav.printjobs'), action: 'navigate', id: 'printjobs' })
    // Drops empty rows of other screens and a refused print jobs row, so that the length below
    // counts real rows and no empty group is drawn.
    const rows = [...deps.stationRows.map((row) => row()), printJobsRow].filter(Boolean)
    return rows.length > 0 && fieldGroup(t('device.group.stations'), listGroup(rows))
  }

  function trainingGroup(): Markup | false {
    const row = deps.trainingRow()
    return Boolean(row) && listGroup(row)
  }

  function renderDevice(): Markup {
    // For other roles this is false, which also leaves out the app bar that would hold the button.
    const save = client.role() === 'owner' && html`<button type="submit" class="primary">${t('common.save')}</button>`
    return html`<main class="main"><form id="printer-form" data-settings-form="printers" novalidate>
      ${save && appBar({ title: printer.title(), actions: save })}
      <div class="settings-body">${printer.body()}${stationGroup()}${trainingGroup()}${deps.pluginContent()}</div>
    </form></main>`
  }

  return {
    pages: { device: renderDevice },
    forms: {
      async 'printer-form'(form) {
        // If the save fails, the next line isn't reached, and the app isn't sent settings that
        // were never stored.
        await deps.save(form)
        configureApp()
      },
    },
    change: [
      {
        in: 'page:device',
        on: '[data-settings-apply]',
        async run(field) {
          await deps.applySetting(field)
          configureApp()
        },
      },
    ],
  } satisfies Screen
}
