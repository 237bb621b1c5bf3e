import { createFleet } from '../../device/fleet/fleet.ts'
import { createHardware, type HardwareDeps } from '../../device/hardware/hardware.ts'
import { createPrintRows } from '../../device/hardware/print-rows.ts'
import { createPrinters } from '../../device/hardware/printers.ts'
import { createAppUpdate } from '../../device/updates/app-update.ts'
import { buildInfo } from '../../device/updates/build-info.ts'
import { printBrowser } from '../../documents/printing.ts'
import type { Core } from '../core.ts'

interface EquipmentDeps extends Pick<HardwareDeps, 'scanned'> {
  /** Kitchen slips that wait to be printed here. */
  slipsToPrint(): readonly unknown[]
}

/** Wires printers, scanner, drawer and version, and the reports on them. */
export function createEquipment({ client, platform }: Core, { slipsToPrint, scanned }: EquipmentDeps) {
  const { page, bridge, preferences } = platform
  const hardware = createHardware(client, { bridge, page, preferences, onChange: () => redrawPrints(), scanned })
  const printers = createPrinters(client, hardware, bridge.offers)
  const prints = createPrintRows(hardware, () => (client.envelope ? slipsToPrint().length : 0))
  let checkCount = 0
  /**
   * Redraws only if the number of prints to check changes, or on the page of prints, since each print passes through
   * several states.
   */
  function redrawPrints(): void {
    const previousCount = checkCount
    checkCount = prints.attentionCount()
    if (client.envelope && (checkCount !== previousCount || client.page.view === 'printjobs')) client.render()
  }
  const now = () => Date.parse(client.now())
  const fleet = createFleet(client, {
    bridge,
    userAgent: page.defaultView?.navigator.userAgent ?? '',
    hardware,
    printers,
    prints,
    now,
  })
  const appUpdate = createAppUpdate(client, {
    win: page.defaultView,
    page,
    storage: preferences,
    now,
    loadBuild: buildInfo,
  })
  const paper = {
    bridge,
    queue: hardware,
    printBrowser: (markup: string) => printBrowser(page, markup, client.state.settings.paperWidth),
  }
  return { hardware, printers, prints, fleet, appUpdate, paper }
}
