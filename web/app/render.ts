import { findById } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { openMenu, openOperatorMenu, openPage, withTapRender } from '../client/on-screen.ts'
import type { PageMemory } from '../client/page-memory.ts'
import { t } from '../i18n.ts'
import { navigationKeys, pageEntry, pluginGone, surfaceAllows } from '../shell/pages.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listRow, primary, statusLine } from '../ui/kit.ts'
import type { LiveMarkup, Piece } from '../ui/live.ts'
import { createPageDrawer, whenIdle } from '../ui/page-drawer.ts'
import { empty } from '../ui/states.ts'
import type { Core } from './core.ts'
import type { Screens } from './screens.ts'

/** The one call that draws the whole page again from what is in memory. */

interface RenderParts {
  screens: Pick<Screens, 'draw'>
  /** Draws the frame around a page, and gives what puts one in it; the link leads to the other side, office or till. */
  chrome(link: Piece): (page: Markup) => LiveMarkup
  applyLanguage(): unknown
  /** Nobody may take practice for the real till. */
  markTraining(): void
  /** The sign-in page, also over a workspace whose session the server ended. */
  signIn(): void
  signInBlocked(): boolean
  deviceLock(): void
  /** Ends what is open over the page. */
  closeAll(): void
  /** Notes where lists stand before the page goes, and gives what puts them back. */
  keepScroll(): () => void
  /** The page is drawn: what opens over it by itself may open now. */
  drawn(): void
}

const CONSOLE = '/console?mode=console'
/** The mark of a link that leaves this side. A narrow menu has no room for it. */
const AWAY = html`<span class="title-full"> ↗</span>`
/** What is chosen in each row that a phone scrolls sideways; the till looks after its own. */
const CHOSEN =
  '.subnav-tabs [aria-current], .report-tabs > .active, .main > .tabs > .active, .office :is(.segmented, .chips) > :is(.active, :has([type="radio"]:checked))'

export function createRender(core: Core, parts: RenderParts) {
  const { client, identity, platform, adds } = core
  const { page, host, bridge } = platform
  const draw = createPageDrawer(() => page.getElementById('app') as HTMLElement)

  /** What the page's lists were asked for when they were last drawn. */
  let asked = ''
  /** The frame around the page, as it was last drawn. */
  let frame: { state: State; key: string; around: (page: Markup) => LiveMarkup } | undefined
  /** What a tap changed is drawn, and the rest of the page isn't yet. */
  let unfinished = false

  /** The office's address for a browser, and why it can't be opened now. */
  function dashboard(): { address: string; reason: string } {
    const base = platform.apiUrl().replace(/\/$/, '')
    const address = /^https?:\/\//.test(base) ? `${base}${CONSOLE}` : ''
    if (client.networkDown()) return { address, reason: t('surface.offline') }
    return { address, reason: address ? '' : t('surface.noServer') }
  }

  function browserCard(): Markup {
    const { address, reason } = dashboard()
    const open = html`${t('surface.open')} ↗`
    const link = reason
      ? html`<button type="button" class="primary" data-dashboard-open disabled aria-describedby="dashboard-reason">${open}</button>`
      : html`<a class="primary" data-dashboard-open href="${address}">${open}</a>`
    const row = listRow({ leading: uiIcon('globe'), title: t('surface.title'), subtitle: t('surface.browser') })
    const why = html`<div id="dashboard-reason">${reason && statusLine(reason, 'off')}</div>`
    return html`<main class="main"><section class="panel">${row}${link}${why}</section></main>`
  }

  function noConsolePage(): Markup {
    const row = listRow({
      leading: uiIcon('globe'),
      title: t('surface.consoleEmpty'),
      subtitle: t('surface.consoleEmptyHelp'),
    })
    const link = html`<a class="primary" data-caisse-open href="/">${t('surface.till')} ↗</a>`
    return html`<main class="main"><section class="panel">${row}${link}</section></main>`
  }

  /** What somebody sees who may open no page on this side. */
  function nothingHere(): Markup {
    const name = findById(client.state.staff, identity.actor())?.name || t('common.operator')
    const action = primary(t('lock.switchTitle'), 'switch-staff')
    return html`<main class="main"><section class="panel">${empty(name, t('auth.roleDenied'), { icon: 'lock', action })}</section></main>`
  }

  /** A page as the shop at work wants it: some shops have another one in its place. */
  function drawn(view: string): Markup | undefined {
    const normal = () => parts.screens.draw(view)
    const other = adds.to('page').find(({ key }) => key === view)
    return other ? other.draw(() => normal() ?? nothingHere()) : normal()
  }

  function content(): Markup {
    const { view } = client.page
    if (bridge.native() && !identity.canView(view) && !surfaceAllows(pageEntry(view), 'app')) return browserCard()
    if (host === 'console' && !identity.canView(view)) return noConsolePage()
    return drawn(view) ?? ((identity.canView('pos') && drawn('pos')) || nothingHere())
  }

  /** The app hands an address of elsewhere to the system's browser. */
  function dashboardLink(): Markup {
    const { address, reason } = dashboard()
    const face = html`${uiIcon('globe')}<span>${t('surface.nav')}${AWAY}</span>`
    if (!reason) {
      return html`<a class="nav-button" data-dashboard-open href="${address}" title="${t('surface.browser')}">${face}</a>`
    }
    return html`<button type="button" class="nav-button" data-dashboard-open disabled title="${reason}">${face}</button>`
  }

  /** From the till to the office and back, where this role has pages on the other side. */
  function crossLink(): Markup | false {
    const beyond = navigationKeys().filter((key) => identity.mayOpen(key) && !identity.canView(key))
    if (!beyond.length) return false
    if (bridge.native()) return dashboardLink()
    if (host === 'console') {
      return html`<a class="nav-button" data-caisse-open href="/">${uiIcon('store')}<span>${t('surface.tillNav')}${AWAY}</span></a>`
    }
    return html`<a class="nav-button" data-console-open href="${CONSOLE}">${uiIcon('globe')}<span>${t('surface.nav')}${AWAY}</span></a>`
  }

  /** Whoever was on the page of a plugin that the owner switched off must not wonder where it went. */
  function leavePage(): void {
    const gone = pluginGone(client.state, client.page.view, client.page.activeStore)
    openPage(client.page, identity.fallbackView())
    if (gone) client.toast(t('plugins.offHere', { name: t(`plugin.${gone}.name`) }))
  }

  function mark(): void {
    const { dataset } = page.documentElement
    const marks = [{ view: client.page.view, native: String(bridge.native()) }, ...adds.to('mark').map((add) => add())]
    // Even the same value, written again, has the browser work out styles anew.
    for (const [name, value] of marks.flatMap(Object.entries<string>)) {
      if (dataset[name] !== value) dataset[name] = value
    }
  }

  let revealing = 0

  /** Scrolls each row to its choice, since a row that was drawn again begins at its start. Measured once the page is laid out. */
  function revealChosen(): void {
    revealing = 0
    for (const chosen of page.querySelectorAll(CHOSEN)) {
      const strip = chosen.parentElement as HTMLElement
      const [place, room] = [chosen.getBoundingClientRect(), strip.getBoundingClientRect()]
      if (place.left < room.left || place.right > room.right) strip.scrollLeft += place.left - room.left - 12
    }
  }

  const frameOf = (key: string) => ({ state: client.state, key, around: parts.chrome(crossLink()) })

  /** Whoever rings something up waits for the basket alone. */
  function finishLater(key: string): void {
    unfinished = true
    whenIdle(() => {
      if (!unfinished || frame?.state !== client.envelope?.state) return
      unfinished = false
      frame = frameOf(key)
      draw(key, frame.around(content()))
    })
  }

  const askedFor = ({ category, search }: PageMemory) => `${category}|${search}`
  const keyOf = ({ view, tab }: PageMemory) => `${view}/${tab}`

  /** A tap at the till changed the basket, and nothing else since the page was drawn. */
  function isTap(): boolean {
    const { page, envelope } = client
    if (page.touchedLine === null || !envelope) return false
    return frame?.state === envelope.state && frame.key === keyOf(page) && asked === askedFor(page)
  }

  return function render(): void {
    unfinished = false
    const hurried = isTap()
    if (!hurried) parts.applyLanguage()
    parts.markTraining()
    if (!client.envelope || parts.signInBlocked()) {
      parts.signIn()
      return
    }
    identity.applyBoundStore()
    if (identity.locked()) {
      openMenu(client.page, false)
      openOperatorMenu(client.page, false)
      // Another window may have locked this device: nothing stays open here.
      if (frame) parts.closeAll()
      frame = undefined
      parts.deviceLock()
      return
    }
    const mayStay = bridge.native() ? identity.mayOpen(client.page.view) : identity.canView(client.page.view)
    if (!mayStay) leavePage()
    if (!hurried) mark()
    const restore = parts.keepScroll()
    const { view } = client.page
    const [key, asks] = [keyOf(client.page), askedFor(client.page)]
    const shown = withTapRender(client.page, hurried, content)
    if (frame && hurried) finishLater(key)
    else frame = frameOf(key)
    draw(key, frame.around(shown), asks !== asked)
    asked = asks
    restore()
    if (view !== 'pos' && !revealing) revealing = requestAnimationFrame(revealChosen)
    parts.drawn()
  }
}
