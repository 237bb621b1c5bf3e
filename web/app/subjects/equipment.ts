import { createFleet } from '../../device/fleet/fleet.ts'
import { createHardware, type HardwareDeps } from '../../device/hardware/hardware.ts'
import { createPrintRows } from '../../device/hardware/print-rows.ts'
import { createPrinters } from '../../device/hardware/printers.ts'
import { createAppUpdate } from '../../device/updates/app-update.ts'
import { buildInfo } from '../../device/updates/build-info.ts'
import { printBrowser } from '../../documents/dispatch.ts'
import type { Core } from '../core.ts'

interface EquipmentDeps extends Pick<HardwareDeps, 'scanned'> {
  /** Papers of the kitchen that wait to be printed here. */
  slipsHere(): readonly unknown[]
}

/** What a till has beside its screens: printers, scanner and drawer, the version it runs, and what its owner reads of them. */
export function createEquipment({ client, platform }: Core, { slipsHere, scanned }: EquipmentDeps) {
  const { page, bridge, preferences } = platform
  const hardware = createHardware(client, { bridge, page, preferences, onChange: () => showPrints(), scanned })
  const printers = createPrinters(client, hardware, bridge.offers)
  const prints = createPrintRows(hardware, () => (client.envelope ? slipsHere().length : 0))
  let toCheck = 0
  /** A print goes through several states while somebody sells: only what is to be seen of it draws the page again. */
  function showPrints(): void {
    const before = toCheck
    toCheck = prints.attentionCount()
    if (client.envelope && (toCheck !== before || client.page.view === 'printjobs')) client.render()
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
