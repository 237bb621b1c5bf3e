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

/** "This device": its printer, and what else hangs on it. */

interface DevicePageDeps extends SettingsForm {
  bridge: Pick<Bridge, 'native' | 'bridgeCall'>
  printer: SettingsPage
  /** Rows of other screens about what prints here; each decides whether it shows. */
  stationRows: readonly (() => Content)[]
  /** Practising on this till, for whoever may start it. */
  trainingRow(): Content
  more(): Content
}

export function createDevicePage(client: Pick<Client, 'state' | 'role' | 'canView'>, deps: DevicePageDeps) {
  const { bridge, printer } = deps

  /** The app prints by itself too, and has to know where. */
  function tellApp(): void {
    if (bridge.native())
      bridge.bridgeCall('configure', JSON.stringify({ printer: printerConfig(client.state.settings) }))
  }

  function stations(): Markup | false {
    const prints =
      client.canView('printjobs') &&
      listRow({ leading: uiIcon('printjobs'), title: t('nav.printjobs'), action: 'navigate', id: 'printjobs' })
    const rows = [...deps.stationRows.map((row) => row()), prints].filter(Boolean)
    return rows.length > 0 && fieldGroup(t('device.group.stations'), listGroup(rows))
  }

  function training(): Markup | false {
    const row = deps.trainingRow()
    return Boolean(row) && listGroup(row)
  }

  function renderDevice(): Markup {
    const save = client.role() === 'owner' && html`<button type="submit" class="primary">${t('common.save')}</button>`
    return html`<main class="main"><form id="printer-form" data-settings-form="printers" novalidate>
      ${save && appBar({ title: printer.title(), actions: save })}
      <div class="settings-body">${printer.body()}${stations()}${training()}${deps.more()}</div>
    </form></main>`
  }

  return {
    pages: { device: renderDevice },
    forms: {
      async 'printer-form'(form) {
        await deps.save(form)
        tellApp()
      },
    },
    change: [
      {
        in: 'page:device',
        on: '[data-settings-apply]',
        async run(field) {
          await deps.applySetting(field)
          tellApp()
        },
      },
    ],
  } satisfies Screen
}
