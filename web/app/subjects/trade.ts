/*
 * Puts a home page in place of the till page and an overview in place of the dashboard for the
 * trade plugin. The flag `selling` decides between home and till; drawing reads it, and the page's
 * `hide` and the `trade-home` button change it. The overview, collecting and opening sheets load
 * on first need through one shared loader, whose result the dashboard draws synchronously. Until
 * then it shows a skeleton.
 */
import { pluginActive } from '../../../shared/schemas/hooks.ts'
import { type Screen, whenOpened } from '../../client/screen.ts'
import { t } from '../../i18n.ts'
import { countNotice, createTradeHome, tradeConfig } from '../../plugins/trade/home.ts'
import { createTradeUI } from '../../plugins/trade/trade-ui.ts'
import { html } from '../../ui/html.ts'
import { ghost } from '../../ui/kit.ts'
import { skeleton } from '../../ui/states.ts'
import type { Core } from '../core.ts'
import { loadOnce } from '../load-once.ts'
import type { Subject } from './subject.ts'
import type { Till } from './till.ts'

async function loadOffice({ client, identity, platform, motion }: Core, { older, photos, receipts }: Till) {
  const [
    { createTradeOverview },
    { createDebtSheets: createCollect },
    { createOpeningSheets },
    { createServedReports },
  ] = await Promise.all([
    import('../../plugins/trade/overview.ts'),
    import('../../plugins/trade/collect.ts'),
    import('../../plugins/trade/opening.ts'),
    import('../../reports/served-reports.ts'),
  ])
  const { page: document, bridge } = platform
  const overview = createTradeOverview(client, {
    identity,
    reports: createServedReports(client, older),
    savesFiles: !bridge.native(),
    enter: motion.enter,
  })
  const collect = createCollect(client, { document, takePhoto: photos.takePhoto, showReceipt: receipts.showReceipt })
  const screen = {
    plugin: 'trade',
    parts: [overview, collect, createOpeningSheets(client, { document })],
  } satisfies Screen
  return { screen, renderOverview: overview.renderOverview }
}

type Office = Awaited<ReturnType<typeof loadOffice>>

/** The overview and collecting are loaded on demand. */
function createOfficeLoader(core: Core, till: Till) {
  // Kept beside the promise, because drawing is synchronous and can't wait for it.
  let office: Office | undefined
  let failed = false
  const load = loadOnce(async () => {
    try {
      office = await loadOffice(core, till)
      return office
    } catch (error) {
      // Recorded for the dashboard, then thrown on so that whoever awaits `load` learns of it too.
      failed = true
      throw error
    }
  })
  return { load, current: () => office, failed: () => failed }
}

export const trade: Subject = (core, till) => {
  const { client, extensions } = core
  const office = createOfficeLoader(core, till)
  const tradeUI = createTradeUI(client)
  const home = createTradeHome(client, till.shifts)
  /** True while the till is shown instead of the home page. */
  let selling = false

  extensions.add('hides', tradeUI.hides, 'trade')
  extensions.add('navLabel', tradeUI.navLabel, 'trade')
  extensions.add('everywhere', tradeUI.showsAllSurfaces, 'trade')
  extensions.add('reports', tradeUI, 'trade')
  extensions.add('mark', () => {
    const { activeStore } = client.page
    const ready = tradeConfig(client).inventoryReady
    return {
      tradeMode: String(pluginActive(client.state, 'trade', activeStore)),
      tradeInventory: ready ? 'ready' : 'pending',
    }
  })
  const goHome = () => {
    selling = false
    client.render()
  }
  extensions.add(
    'page',
    {
      key: 'pos',
      isShown: () => !selling,
      show: goHome,
      // Sets just the flag and leaves drawing to the caller, unlike `goHome`, which renders at
      // once.
      hide() {
        selling = true
      },
      // Here `till` is the function that draws the usual page; it hides the subject's `till`
      // parameter.
      draw: (till) => (selling ? till() : home()),
    },
    'trade',
  )
  extensions.add(
    'page',
    {
      key: 'dashboard',
      isShown: () => true,
      show: () => undefined,
      draw(normal) {
        const { load, current, failed } = office
        const loaded = current()
        // A loaded office is checked before `failed`, so a later success replaces the error page
        // even though the flag stays set.
        if (loaded) return loaded.renderOverview()
        // The usual page explains the error and offers to retry.
        if (failed()) return normal()
        // Both outcomes draw again: success then finds the office, and failure finds `failed()`
        // true. The second handler also keeps the rejection from going unhandled.
        load().then(client.render, client.render)
        return html`<main class="main"><section class="panel">${skeleton('rows')}</section></main>`
      },
    },
    'trade',
  )
  extensions.add(
    'banner',
    () =>
      core.tillShown() &&
      html`<div class="trade-way">${ghost(t('plugin.trade.back'), 'trade-home', { icon: 'back', small: true })}${
        !tradeConfig(client).inventoryReady && countNotice()
      }</div>`,
    'trade',
  )

  // No page is named for the office, because the dashboard above starts its loading; both use the
  // same `office.load`.
  return [
    { plugin: 'trade', actions: { 'trade-home': goHome } },
    whenOpened([], async () => (await office.load()).screen),
  ]
}
