/*
 * Keeps a paired customer display up to date with the basket, the payment and the last bill. The
 * subject only registers extensions; the feed and the link behind them are imported when a pairing
 * is found or the settings panel is opened. From then on, draws, payments and bills all end in
 * `link.update()` or `link.paid()`, and the link asks for a fresh snapshot through the functions
 * it was given.
 */
import { isTrainingState } from '../../../shared/training/sandbox.ts'
import type { ShownBill } from '../../checkout/display-feed.ts'
import { visibleSession } from '../../checkout/visible-session.ts'
import type { DisplayLink } from '../../device/display/link.ts'
import { LINK_KEY } from '../../device/display/snapshot.ts'
import type { PrintedBill } from '../../documents/bills.ts'
import { t } from '../../i18n.ts'
import type { Content } from '../../ui/html.ts'
import { skeleton } from '../../ui/states.ts'
import type { Core } from '../core.ts'
import { loadOnce } from '../load-once.ts'
import type { Subject } from './subject.ts'
import type { Till } from './till.ts'

/** Connects the customer display. Its code is loaded only if one is paired. */

/** The code is in the fragment, which isn't sent to the server. */
function displayUrl({ platform }: Core, code: string, server = platform.apiUrl()): string {
  // Trailing slashes become exactly one, so `/pos` and `/pos//` both lead to `/pos/?mode=display`.
  // A relative server address is resolved against the page.
  const folder = new URL(`${server.replace(/\/+$/, '')}/`, platform.page.baseURI)
  return new URL(`?mode=display#code=${encodeURIComponent(code)}`, folder).href
}

async function loadDisplayLink(core: Core, { basket, payment }: Till, billShown: () => ShownBill | null) {
  const [{ createDisplayFeed }, { createDisplayLink }, { readPicture, smallPicture }] = await Promise.all([
    import('../../checkout/display-feed.ts'),
    import('../../device/display/link.ts'),
    import('../../device/display/pictures.ts'),
  ])
  const { client, platform, extensions } = core
  const { page, preferences: store } = platform
  const { request, render, showError } = client

  // Feed and link need each other. The feed reaches `link` only through functions, which may not
  // be called before the constant below is set, or they would throw.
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
    // Each extension receives the snapshot as the one before it left it, so their order matters.
    snapshot: () => extensions.at('customerSees').reduce((snapshot, change) => change(snapshot), displaySnapshot()),
    tillId: () => client.envelope?.deviceId ?? '',
    storeId: () => client.page.activeStore,
    // Demo and training sales stay off the display, and so does a device that isn't a till or has
    // no workspace yet.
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

export const display: Subject = (core, till) => {
  const { client, extensions, platform } = core
  let shownBill: ShownBill | null = null
  let link: DisplayLink | undefined
  const loadLink = loadOnce(async () => {
    link = await loadDisplayLink(core, till, () => shownBill)
  })

  /** Sends changes to the display. Also connects one that was paired earlier. */
  function updateLink(): void {
    // The stored key is what remains of an earlier pairing, and it is checked only in the app.
    const isPaired = platform.host === 'app' && platform.preferences?.getItem(LINK_KEY)
    if (link) link.update()
    else if (isPaired && client.envelope) loadLink().catch(console.error)
  }

  function showBillOnDisplay(bill: PrintedBill): void {
    // Kept even while no link exists, so that a link loaded later can still read the bill.
    shownBill = { ...bill, at: Date.parse(client.now()) }
    link?.update()
  }

  function panel(): Content {
    if (link) return link.panel()
    // Shows a placeholder now and draws again once the code is there; by then `link` is set and
    // the real panel is returned.
    loadLink().then(client.render, client.showError)
    return skeleton()
  }

  // The shop calls this after each of its draws, so a change on the page reaches the display
  // without a call of its own.
  extensions.add('session', { afterRender: updateLink })
  // The display may be paired in another window.
  platform.page.defaultView?.addEventListener('storage', ({ key }) => key === LINK_KEY && updateLink())
  extensions.add('paymentWatcher', { update: () => link?.update(), paid: (sale) => link?.paid(sale) })
  extensions.add('bill', showBillOnDisplay)
  extensions.add('device', () => !client.hidden('device', 'display') && panel())
  extensions.add('settingsPages', { display: { icon: 'display', title: () => t('settings.tab.display'), body: panel } })
  return []
}
