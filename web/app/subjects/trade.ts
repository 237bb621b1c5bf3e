import { pluginActive } from '../../../shared/schemas/hooks.ts'
import { type Screen, whenOpened } from '../../client/screen.ts'
import { t } from '../../i18n.ts'
import { countNotice, createTradeHome, tradeConfig } from '../../plugins/trade/home.ts'
import { createTradeUI } from '../../plugins/trade/ways.ts'
import { html } from '../../ui/html.ts'
import { ghost } from '../../ui/kit.ts'
import { skeleton } from '../../ui/states.ts'
import type { Core } from '../core.ts'
import { broughtOnce } from '../late-part.ts'
import type { Subject } from './subject.ts'
import type { Till } from './till.ts'

async function loadOffice({ client, identity, platform, motion }: Core, { older, photos, receipts }: Till) {
  const [{ createTradeOverview }, { createCollect }, { createOpeningSheets }, { createServedReports }] =
    await Promise.all([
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

/** What the owner reads and everybody collects with comes when it is first asked for. */
function lateOffice(core: Core, till: Till) {
  let office: Office | undefined
  let failed = false
  const load = broughtOnce(async () => {
    try {
      office = await loadOffice(core, till)
      return office
    } catch (error) {
      failed = true
      throw error
    }
  })
  return { load, now: () => office, failed: () => failed }
}

const offices = new WeakMap<Core, ReturnType<typeof lateOffice>>()
function officeOf(core: Core, till: Till) {
  const known = offices.get(core) ?? lateOffice(core, till)
  offices.set(core, known)
  return known
}

export const trade: Subject = {
  atOnce(core, till) {
    const { client, adds } = core
    const office = officeOf(core, till)
    const ways = createTradeUI(client)
    const home = createTradeHome(client, till.shifts)
    /** The till stands where the home of the staff was. */
    let selling = false

    adds.add('hides', ways.hides, 'trade')
    adds.add('navLabel', ways.navLabel, 'trade')
    adds.add('everywhere', ways.everywhere, 'trade')
    adds.add('reports', ways, 'trade')
    adds.add('mark', () => {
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
    adds.add(
      'page',
      {
        key: 'pos',
        covers: () => !selling,
        cover: goHome,
        open() {
          selling = true
        },
        draw: (till) => (selling ? till() : home()),
      },
      'trade',
    )
    adds.add(
      'page',
      {
        key: 'dashboard',
        covers: () => true,
        cover: () => undefined,
        draw(normal) {
          const { load, now, failed } = office
          const loaded = now()
          if (loaded) return loaded.renderOverview()
          // Without the network the usual page says what is missing, and asks for it again.
          if (failed()) return normal()
          load().then(client.render, client.render)
          return html`<main class="main"><section class="panel">${skeleton('rows')}</section></main>`
        },
      },
      'trade',
    )
    adds.add(
      'banner',
      () =>
        core.tillShown() &&
        html`<div class="trade-way">${ghost(t('plugin.trade.back'), 'trade-home', { icon: 'back', small: true })}${
          !tradeConfig(client).inventoryReady && countNotice()
        }</div>`,
      'trade',
    )

    const actions = { 'trade-home': goHome, 'trade-sale': () => client.navigate('pos') }
    return [{ plugin: 'trade', actions }] satisfies Screen[]
  },
  whenAsked: (core, till) => [whenOpened([], async () => (await officeOf(core, till).load()).screen)],
}
