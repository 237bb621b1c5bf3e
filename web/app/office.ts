/*
 * Describes the office's pages as a table of rows and builds each screen when its row is loaded.
 * The imports at the top are types only, so the code of a page arrives through the `import()`
 * calls in its loader. A loader passes on the client and platform from `core` and the services the
 * till already has, such as its offers, tickets or print queue, so office and till work on the
 * same objects. Where a screen has several sources, their actions are merged into one.
 */
import type { Item } from '../../shared/schemas/items.ts'
import type { Core } from './core.ts'
import type { LazyScreen, Screen } from './screen.ts'
import type { Till } from './till.ts'

/**
 * Dashboard and reports form one screen because both read their figures through the same
 * `deps.reports`. The four modules load side by side, and if one fails, the whole screen fails to
 * load.
 */
async function reports({ client, identity, platform, slots }: Core, till: Till): Promise<Screen> {
  const [served, reports, digest, overview] = await Promise.all([
    import('../reports/served-reports.ts'),
    import('../reports/reports.ts'),
    import('../reports/digest-panel.ts'),
    import('../reports/overview.ts'),
  ])
  const { page, bridge } = platform
  const { storeAllowed } = identity
  const deps = { document: page, reports: served.createServedReports(client, till.older) }
  const figures = reports.createReportsUI(client, {
    ...deps,
    storeAllowed,
    // Passed as a function, so the slot is rendered when the reports ask for it and not once at
    // loading.
    more: () => slots.render('report.tab'),
    reasonLabel: till.reasons.reasonLabel,
    digest: digest.createDigestPanel(client, { document: page, bridge, storeAllowed }),
  })
  const home = overview.createDashboardUI(client, { ...deps, saleTable: till.sales.saleTable })
  // If both define the same key, the entry of `figures` wins.
  return { pages: { ...home.pages, ...figures.pages }, actions: { ...home.actions, ...figures.actions } }
}

async function catalogue({ client, identity, platform, slots }: Core, till: Till): Promise<Screen> {
  const [{ createCatalogue }, { createItemStations }, { createLabelsUI }, staff] = await Promise.all([
    import('../catalogue/catalogue.ts'),
    import('../plugins/production/item-stations.ts'),
    import('../stock/labels.ts'),
    import('../access/staff-access.ts'),
  ])
  const { accessRows } = staff.createStaffAccess(client)
  const { boundStore } = identity
  const { cameraScan } = till.scan
  // `labels` goes to the catalogue as a dependency. The rest holds the label sheet's own handlers,
  // which have to be merged into the screen below, or its buttons and fields would do nothing
  // there.
  const { labels, ...printing } = createLabelsUI(client, { ...platform, ...till })
  const deps = {
    ...till.pos,
    ...till.photos,
    itemParts: [
      createItemStations(client),
      { itemSection: (item?: Item) => slots.render('item.editorSection', { item }), applyItem: () => undefined },
    ],
    accessRows,
    boundStore,
    cameraScan,
    offers: till.offers,
    labels,
  }
  const screen = createCatalogue(client, deps)
  return {
    ...screen,
    actions: { ...screen.actions, ...printing.actions },
    change: [...screen.change, ...printing.change],
    input: [...screen.input, ...printing.input],
  }
}

/** One item's stock, which the till shows too. */
export async function itemPanel({ client, platform }: Core) {
  // Modules are loaded once, but each call builds a new panel, so callers don't share one.
  const [{ createItemPanel }, { createStockElsewhere }] = await Promise.all([
    import('../stock/item-panel.ts'),
    import('../stock/stock-elsewhere.ts'),
  ])
  return createItemPanel(client, createStockElsewhere(client, platform.page))
}

/**
 * The floor gets the till's own ticket functions, spread into one object with the totals and
 * offers.
 */
async function floor({ client }: Core, { tickets, ticketTotal, offers }: Till): Promise<Screen> {
  const { createFloorUI } = await import('../plugins/restaurant/floor.ts')
  return createFloorUI(client, { ...tickets, ticketTotal, offers })
}

async function replenish({ client, platform }: Core, { hardware: queue }: Till): Promise<Screen> {
  const [{ createReplenish }, { createStockElsewhere }, { createDispatch, printBrowser }] = await Promise.all([
    import('../stock/replenish.ts'),
    import('../stock/stock-elsewhere.ts'),
    import('../documents/dispatch.ts'),
  ])
  const { page, bridge } = platform
  const restocking = createReplenish(client, {
    document: page,
    // The paper width is known only when an order is printed, so each print builds its own
    // dispatch with that width bound into the browser's printing.
    print: (order, width) =>
      createDispatch(client, { bridge, queue, printBrowser: (markup) => printBrowser(page, markup, width) })({
        kind: 'order',
        ...order,
      }),
  })
  // Only the actions are taken from here. They are merged last and so win over actions of the same
  // name in `restocking`.
  const { actions } = createStockElsewhere(client, platform.page)
  return { ...restocking, actions: { ...restocking.actions, ...actions } }
}

/**
 * The pages of the office. Each brings its code when it is first opened, so that a till starts without them:
 * `{ pages: ['catalog'], load: async () => (await import('../catalogue/catalogue.ts')).createCatalogue(core.client) }`
 */
export function officeScreens(core: Core, till: Till): readonly LazyScreen[] {
  // A row names the pages it draws and also actions whose buttons appear elsewhere, so that such a
  // button can bring the code before the page was ever opened. An action used on other pages has
  // to be listed here.
  return [
    {
      pages: ['settings'],
      actions: ['account-security'],
      load: async () => (await import('./settings.ts')).createSettingsScreen(core, till),
    },
    {
      pages: ['dashboard', 'reports'],
      // The list of receipts has its button too.
      actions: ['export-sales'],
      load: () => reports(core, till),
    },
    {
      pages: ['device'],
      // The settings have the same printers.
      actions: ['test-print', 'discover-printers', 'choose-printer', 'open-drawer'],
      // Three rows import `devices.ts`. The module is evaluated once, so whichever row loads first
      // brings the code for the other two.
      load: async () => (await import('./devices.ts')).thisDevice(core, till),
    },
    {
      pages: [],
      actions: ['production-stations', 'production-station', 'production-station-delete'],
      // This row has no page, so its three actions are the only way to it.
      load: async () => (await import('./devices.ts')).stations(core, till),
    },
    {
      pages: ['availability'],
      // The page works on the till's own `availability` object and doesn't create a second one.
      load: async () =>
        (await import('../till/availability-page.ts')).createAvailabilityPage(core.client, till.availability),
    },
    { pages: ['printjobs'], load: async () => (await import('./devices.ts')).printJobs(core, till) },
    {
      pages: ['catalog'],
      // Lists of other pages open the same forms.
      actions: [
        'new-entity',
        'edit-entity',
        'seed-payment-presets',
        'charges-preset',
        'labels-document',
        'labels-staff-document',
      ],
      load: () => catalogue(core, till),
    },
    {
      pages: ['inventory', 'documents'],
      // A delivery of an order has its freight too; counts and transfers begin on pages of their own.
      actions: ['stock-charge', 'stock-transfer', 'new-document'],
      load: async () => {
        // Both loads start together, but `stockRoom` takes the finished panel as an argument, so
        // it can run only after both are done.
        const [{ stockRoom }, panel] = await Promise.all([import('./stock-room.ts'), itemPanel(core)])
        return stockRoom(core, till, panel)
      },
    },
    { pages: ['floor'], actions: ['floor-settings'], plugin: 'restaurant', load: () => floor(core, till) },
    // A till asks another store for an item.
    { pages: ['replenish'], actions: ['rp-ask-transfer', 'rp-open'], load: () => replenish(core, till) },
  ]
}
