/*
 * Maps page names to loaders that import the modules of a page on demand and build its screen from
 * the core and the till. A loader that needs several modules imports them in parallel, so the page
 * waits for the slowest one and not for the sum. The screens receive pieces the till already has,
 * such as its older sales, sale table and printer queue, and so share state with it. A loader
 * returns one part or a list of `parts`. The entries with an empty list name no page.
 */
import { type Screen, whenOpened } from '../../client/screen.ts'
import { createDispatch, printBrowser } from '../../documents/printing.ts'
import type { Core } from '../core.ts'
import type { Subject } from './subject.ts'
import type { Till } from './till.ts'

async function loadReports({ client, identity, platform, slots, extensions }: Core, till: Till) {
  const [served, reports, digest, overview] = await Promise.all([
    import('../../reports/served-reports.ts'),
    import('../../reports/reports.ts'),
    import('../../reports/digest-panel.ts'),
    import('../../reports/overview.ts'),
  ])
  const { page } = platform
  const storeAllowed = identity.figuresAllowed
  // The dashboard and the reports page get the same served reports through these deps, so both
  // read from one instance.
  const deps = { document: page, reports: served.createServedReports(client, till.older) }
  const figures = reports.createReportsUI(client, {
    ...deps,
    storeAllowed,
    // Rendered at each call and not once during loading, so the tab can follow what the slot holds
    // later.
    pluginContent: () => slots.render('report.tab'),
    // Takes the first extension registered for reports, and gives undefined if there is none.
    extension: () => extensions.at('reports')[0],
    digest: digest.createDigestPanel(client, { document: page, openExternal: till.openExternal, storeAllowed }),
  })
  const home = overview.createDashboardUI(client, { ...deps, saleTable: till.sales.saleTable })
  return { parts: [home, figures] } satisfies Screen
}

async function loadCatalogue({ client, identity, platform, slots }: Core, till: Till) {
  const [{ createCatalogue }, { createItemStations }, { createLabelsUI }, staff, { pluginFields }] = await Promise.all([
    import('../../catalogue/catalogue.ts'),
    import('../../plugins/production/item-stations.ts'),
    import('../../stock/labels.ts'),
    import('../../access/staff-access.ts'),
    import('../../catalogue/plugin-fields.ts'),
  ])
  const { accessRows } = staff.createStaffAccess(client)
  const { boundStore } = identity
  const { cameraScan } = till.scan
  // Splits the result in two: `labels` is handed to the catalogue, and whatever else
  // createLabelsUI returns becomes a screen part of its own beside it. Platform is spread last, so
  // it wins if the till has a member of the same name.
  const { labels, ...printing } = createLabelsUI(client, { ...till, ...platform })
  const deps = {
    ...till.pos,
    ...till.photos,
    itemParts: [createItemStations(client), pluginFields((item) => slots.render('item.editorSection', { item }))],
    accessRows,
    boundStore,
    cameraScan,
    labels,
  }
  return { parts: [createCatalogue(client, deps), printing] } satisfies Screen
}

/** Also used by the till. */
export async function loadItemPanel({ client, platform }: Core) {
  const [{ createItemPanel }, { createStockElsewhere }] = await Promise.all([
    import('../../stock/item-panel.ts'),
    import('../../stock/stock-elsewhere.ts'),
  ])
  return createItemPanel(client, createStockElsewhere(client, platform.page))
}

async function loadFloor({ client }: Core, { tickets, bills, ticketTotal, kitchenNews }: Till) {
  const { createFloorUI } = await import('../../plugins/restaurant/floor.ts')
  return createFloorUI(client, { ...tickets, ...kitchenNews, ...bills, ticketTotal })
}

async function loadReplenish({ client, platform }: Core, { hardware: queue }: Till) {
  const [{ createReplenish }, { createStockElsewhere }] = await Promise.all([
    import('../../stock/replenish.ts'),
    import('../../stock/stock-elsewhere.ts'),
  ])
  const { page, bridge } = platform
  const restocking = createReplenish(client, {
    document: page,
    // The width is known only when an order is printed, so each call builds its own dispatch whose
    // browser printing is bound to that width. The hardware serves as the print queue here.
    print: (order, width) =>
      createDispatch(client, { bridge, queue, printBrowser: (markup) => printBrowser(page, markup, width) })({
        kind: 'order',
        ...order,
      }),
  })
  // Stock in other stores is a part of its own on this page, whereas loadItemPanel passes it into
  // the panel.
  return { parts: [restocking, createStockElsewhere(client, platform.page)] } satisfies Screen
}

/** Office pages, whose code is loaded when they are first opened. */
export const office: Subject = (core, till) => [
  whenOpened(['settings'], async () => (await import('./settings.ts')).createSettingsScreen(core, till)),
  whenOpened(['dashboard', 'reports'], () => loadReports(core, till)),
  whenOpened(['device'], async () => (await import('./devices.ts')).createDeviceScreen(core, till)),
  whenOpened([], async () => (await import('./devices.ts')).createStationScreen(core, till)),
  whenOpened(['availability'], async () =>
    (await import('../../till/availability-page.ts')).createAvailabilityPage(core.client, till.availability),
  ),
  whenOpened(['printjobs'], async () => (await import('./devices.ts')).createPrintJobsScreen(core, till)),
  whenOpened(['catalog'], () => loadCatalogue(core, till)),
  whenOpened([], async () =>
    (await import('../../setup/menu-import.ts')).createMenuImportUI(core.client, { document: core.platform.page }),
  ),
  whenOpened(['inventory', 'documents'], async () => {
    // The item panel is awaited together with the page code, since createStockPages needs the
    // finished panel as an argument.
    const [{ createStockPages }, panel] = await Promise.all([import('./stock.ts'), loadItemPanel(core)])
    return createStockPages(core, till, panel)
  }),
  whenOpened(['floor'], () => loadFloor(core, till)),
  whenOpened(['replenish'], () => loadReplenish(core, till)),
]
