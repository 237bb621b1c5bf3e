import { isTrainingState } from '../../../shared/training/sandbox.ts'
import type { ShownBill } from '../../checkout/display-feed.ts'
import { visibleSession } from '../../checkout/open-payment.ts'
import type { DisplayLink } from '../../device/display/link.ts'
import { LINK_KEY } from '../../device/display/snapshot.ts'
import type { PrintedBill } from '../../documents/bills.ts'
import { t } from '../../i18n.ts'
import type { Content } from '../../ui/html.ts'
import { skeleton } from '../../ui/states.ts'
import type { Core } from '../core.ts'
import { broughtOnce } from '../late-part.ts'
import type { Subject } from './subject.ts'
import type { Till } from './till.ts'

/** The screen that faces the customer. A till without one loads nothing of it. */

/** The address of a display that pairs with this code, which no server sees before it is claimed. */
function displayUrl({ platform }: Core, code: string, server = platform.apiUrl()): string {
  const folder = new URL(`${server.replace(/\/+$/, '')}/`, platform.page.baseURI)
  return new URL(`?mode=display#code=${encodeURIComponent(code)}`, folder).href
}

async function openLink(core: Core, { basket, payment }: Till, billShown: () => ShownBill | null) {
  const [{ createDisplayFeed }, { createDisplayLink }, { readPicture, smallPicture }] = await Promise.all([
    import('../../checkout/display-feed.ts'),
    import('../../device/display/link.ts'),
    import('../../device/display/pictures.ts'),
  ])
  const { client, platform, adds } = core
  const { page, preferences: store } = platform
  const { request, render, showError } = client

  const { displaySnapshot } = createDisplayFeed(client, {
    basket,
    billShown,
    readPicture,
    smallPicture,
    payment: () => visibleSession(page, client, payment),
    paidInfo: () => link.paidInfo(),
    update: () => link.update(),
  })
  const link: DisplayLink = createDisplayLink({
    request,
    store,
    page,
    render,
    showError,
    snapshot: () => adds.to('customerSees').reduce((shown, change) => change(shown), displaySnapshot()),
    tillId: () => client.envelope?.deviceId ?? '',
    storeId: () => client.page.activeStore,
    enabled: () =>
      core.identity.profile() === 'till' &&
      client.envelope !== null &&
      !client.envelope.demo &&
      !isTrainingState(client.state),
    sells: platform.host === 'app',
    displayUrl: (code, server) => displayUrl(core, code, server),
  })
  link.update()
  return link
}

function follow(core: Core, till: Till): void {
  const { client, adds, platform } = core
  let billShown: ShownBill | null = null
  let link: DisplayLink | undefined
  const open = broughtOnce(async () => {
    link = await openLink(core, till, () => billShown)
  })

  /** The device may have been paired long before this start. */
  function shown(): void {
    const isPaired = platform.host === 'app' && platform.preferences?.getItem(LINK_KEY)
    if (link) link.update()
    else if (isPaired && client.envelope) open().catch(console.error)
  }

  function showBillOnDisplay(bill: PrintedBill): void {
    billShown = { ...bill, at: Date.parse(client.now()) }
    link?.update()
  }

  function panel(): Content {
    if (link) return link.panel()
    open().then(client.render, client.showError)
    return skeleton()
  }

  adds.add('session', { shown })
  // The office may pair it in another window.
  platform.page.defaultView?.addEventListener('storage', ({ key }) => key === LINK_KEY && shown())
  adds.add('paymentWatcher', { update: () => link?.update(), paid: (sale) => link?.paid(sale) })
  adds.add('bill', showBillOnDisplay)
  adds.add('device', () => !client.hidden('device', 'display') && panel())
  adds.add('settingsPages', { display: { icon: 'display', title: () => t('settings.tab.display'), body: panel } })
}

export const display: Subject = {
  atOnce(core, till) {
    follow(core, till)
    return []
  },
}
