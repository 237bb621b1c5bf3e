/*
 * Each function builds one screen from the till's existing hardware, printers and receipts instead
 * of creating its own, so settings and test prints act on the same devices that sales use.
 */
import { createNoSale } from '../../cash/no-sale.ts'
import type { Screen } from '../../client/screen.ts'
import { createPrintsPage } from '../../device/hardware/prints-page.ts'
import { createScannerChoice } from '../../device/hardware/scanner-choice.ts'
import { stationsRow } from '../../plugins/production/settings-row.ts'
import { createStationPrinters } from '../../plugins/production/station-printers.ts'
import { createStations } from '../../plugins/production/stations.ts'
import { createDevicePage } from '../../settings/device-page.ts'
import { createPrinterActions } from '../../settings/printer-actions.ts'
import { createPrinterPanel } from '../../settings/printer-panel.ts'
import { createSettingsForm } from '../../settings/settings-form.ts'
import type { Core } from '../core.ts'
import type { Till } from './till.ts'

/** Wires the pages about this device and its printers. */

export function createPrintJobsScreen({ client, platform }: Core, till: Till) {
  // `till.scan` is spread last, so its members win over any of the same name in `till`.
  const scanner = createScannerChoice(client, { ...till, ...till.scan })
  const { preferences } = platform
  return createPrintsPage(client, { ...till, scanner, preferences, stationSlips: till.production.slipsToCheck })
}

export const createStationScreen = ({ client }: Core, { hardware, printers }: Till) =>
  createStations(client, createStationPrinters(hardware, printers))

/**
 * Page and actions are separate parts of one screen: the page shows the settings and the printer
 * panel, the actions carry out what is pressed there.
 */
export function createDeviceScreen({ client, platform, extensions }: Core, { hardware, receipts, training }: Till) {
  const { bridge, page } = platform
  const printer = createPrinterPanel(client, bridge)
  const device = createDevicePage(client, {
    ...createSettingsForm(client),
    bridge,
    printer,
    stationRows: [() => stationsRow(client)],
    trainingRow: training.navRow,
    // Read at each drawing, so a part such as the customer display can add its panel whenever it
    // registers.
    pluginContent: () => extensions.at('device').map((draw) => draw()),
  })
  const actions = createPrinterActions(client, {
    bridge,
    document: page,
    hardware,
    noSaleOpening: createNoSale(client),
    testPrint: receipts.testPrint,
  })
  // `satisfies` checks the shape but keeps the exact type of the parts for the caller.
  return { parts: [device, { actions }] } satisfies Screen
}
