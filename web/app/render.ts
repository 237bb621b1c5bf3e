import { findById } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { openPage, setMenuOpen, setOperatorMenuOpen, withTapRender } from '../client/on-screen.ts'
import type { PageMemory } from '../client/page-memory.ts'
import { t } from '../i18n.ts'
import { disabledPlugin, navigationKeys, pageEntry, surfaceAllows } from '../shell/pages.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listRow, primary, statusLine } from '../ui/kit.ts'
import type { LiveMarkup, Piece } from '../ui/live.ts'
import { createPageDrawer, whenIdle } from '../ui/page-drawer.ts'
import { empty } from '../ui/states.ts'
import type { Core } from './core.ts'
import type { Screens } from './screens.ts'

/** Redraws the whole page from memory. */

interface RenderParts {
  screens: Pick<Screens, 'draw'>
  /** Returns a function that puts a page into the frame. `link` leads to the office or back to the till. */
  chrome(link: Piece): (page: Markup) => LiveMarkup
  applyLanguage(): unknown
  /** Marks training mode clearly. */
  markTraining(): void
  /** Shows the sign-in page, even over a workspace whose session has ended. */
  renderSignIn(): void
  isSessionEnded(): boolean
  renderDeviceLock(): void
  /** Closes all sheets. */
  closeAll(): void
  /** Call before the redraw. Returns a function that restores scroll positions. */
  keepScroll(): () => void
  /** Called after each redraw. */
  drawn(): void
}

const CONSOLE = '/console?mode=console'
/** Marks links between till and office. Hidden in a narrow menu. */
const EXTERNAL_MARK = html`<span class="title-full"> ↗</span>`
/** The selected item of each row that scrolls sideways on a phone. The till has its own code for this. */
const CHOSEN_ITEMS =
  '.subnav-tabs [aria-current], .report-tabs > .active, .main > .tabs > .active, .office :is(.segmented, .chips) > :is(.active, :has([type="radio"]:checked))'

export function createRender(core: Core, parts: RenderParts) {
  const { client, identity, platform, extensions } = core
  const { page, host, bridge } = platform
  const draw = createPageDrawer(() => page.getElementById('app') as HTMLElement)

  /** Category and search text of the last drawing. */
  let lastFilter = ''
  /** The last drawn frame. */
  let frame: { state: State; key: string; around: (page: Markup) => LiveMarkup } | undefined
  /** Only the tapped part was redrawn; the rest follows. */
  let isPartial = false

  /** The address of the office, and the reason if it can't be opened. */
  function officeAccess(): { address: string; reason: string } {
    const base = platform.apiUrl().replace(/\/$/, '')
    const address = /^https?:\/\//.test(base) ? `${base}${CONSOLE}` : ''
    if (client.networkDown()) return { address, reason: t('surface.offline') }
    return { address, reason: address ? '' : t('surface.noServer') }
  }

  /** In the app, replaces pages that open only in a browser. */
  function browserCard(): Markup {
    const { address, reason } = officeAccess()
    const open = html`${t('surface.open')} ↗`
    const link = reason
      ? html`<button type="button" class="primary" data-dashboard-open disabled aria-describedby="dashboard-reason">${open}</button>`
      : html`<a class="primary" data-dashboard-open href="${address}">${open}</a>`
    const row = listRow({ leading: uiIcon('globe'), title: t('surface.title'), subtitle: t('surface.browser') })
    const why = html`<div id="dashboard-reason">${reason && statusLine(reason, 'off')}</div>`
    return html`<main class="main"><section class="panel">${row}${link}${why}</section></main>`
  }

  /** For members who may open no page of the office. */
  function noConsolePage(): Markup {
    const row = listRow({
      leading: uiIcon('globe'),
      title: t('surface.consoleEmpty'),
      subtitle: t('surface.consoleEmptyHelp'),
    })
    const link = html`<a class="primary" data-caisse-open href="/">${t('surface.till')} ↗</a>`
    return html`<main class="main"><section class="panel">${row}${link}</section></main>`
  }

  /** For members who may open no page here. */
  function noAccessPage(): Markup {
    const name = findById(client.state.staff, identity.actor())?.name || t('common.operator')
    const action = primary(t('lock.switchTitle'), 'switch-staff')
    return html`<main class="main"><section class="panel">${empty(name, t('auth.roleDenied'), { icon: 'lock', action })}</section></main>`
  }

  /** Draws a page, or what replaces it in this shop. */
  function drawView(view: string): Markup | undefined {
    const normal = () => parts.screens.draw(view)
    const replacement = extensions.at('page').find(({ key }) => key === view)
    return replacement ? replacement.draw(() => normal() ?? noAccessPage()) : normal()
  }

  function content(): Markup {
    const { view } = client.page
    if (bridge.native() && !identity.canView(view) && !surfaceAllows(pageEntry(view), 'app')) return browserCard()
    if (host === 'console' && !identity.canView(view)) return noConsolePage()
    return drawView(view) ?? ((identity.canView('pos') && drawView('pos')) || noAccessPage())
  }

  /** The app opens external addresses in the system's browser. */
  function dashboardLink(): Markup {
    const { address, reason } = officeAccess()
    const label = html`${uiIcon('globe')}<span>${t('surface.nav')}${EXTERNAL_MARK}</span>`
    if (!reason) {
      return html`<a class="nav-button" data-dashboard-open href="${address}" title="${t('surface.browser')}">${label}</a>`
    }
    return html`<button type="button" class="nav-button" data-dashboard-open disabled title="${reason}">${label}</button>`
  }

  /** Links till and office if the role has pages on the other side. */
  function crossLink(): Markup | false {
    const otherPages = navigationKeys().filter((key) => identity.mayOpen(key) && !identity.canView(key))
    if (!otherPages.length) return false
    if (bridge.native()) return dashboardLink()
    if (host === 'console') {
      return html`<a class="nav-button" data-caisse-open href="/">${uiIcon('store')}<span>${t('surface.tillNav')}${EXTERNAL_MARK}</span></a>`
    }
    return html`<a class="nav-button" data-console-open href="${CONSOLE}">${uiIcon('globe')}<span>${t('surface.nav')}${EXTERNAL_MARK}</span></a>`
  }

  /** Opens another page. If the plugin of this one was switched off, says so. */
  function leavePage(): void {
    const plugin = disabledPlugin(client.state, client.page.view, client.page.activeStore)
    openPage(client.page, identity.fallbackView())
    if (plugin) client.toast(t('plugins.offHere', { name: t(`plugin.${plugin}.name`) }))
  }

  function markRoot(): void {
    const { dataset } = page.documentElement
    const marks = [
      { view: client.page.view, native: String(bridge.native()) },
      ...extensions.at('mark').map((add) => add()),
    ]
    // Writing even an unchanged value makes the browser recompute styles.
    for (const [name, value] of marks.flatMap(Object.entries<string>)) {
      if (dataset[name] !== value) dataset[name] = value
    }
  }

  let revealFrame = 0

  /** Redrawn rows start unscrolled. Measured in the next frame, after the layout. */
  function revealChosen(): void {
    revealFrame = 0
    for (const item of page.querySelectorAll(CHOSEN_ITEMS)) {
      const strip = item.parentElement as HTMLElement
      const [itemBox, stripBox] = [item.getBoundingClientRect(), strip.getBoundingClientRect()]
      if (itemBox.left < stripBox.left || itemBox.right > stripBox.right)
        strip.scrollLeft += itemBox.left - stripBox.left - 12
    }
  }

  const createFrame = (key: string) => ({ state: client.state, key, around: parts.chrome(crossLink()) })

  /** Redraws the rest of the page when idle, since a cashier only waits for the basket. */
  function finishWhenIdle(key: string): void {
    isPartial = true
    whenIdle(() => {
      if (!isPartial || frame?.state !== client.envelope?.state) return
      isPartial = false
      frame = createFrame(key)
      draw(key, frame.around(content()))
    })
  }

  const filterKey = ({ category, search }: PageMemory) => `${category}|${search}`
  const pageKey = ({ view, tab }: PageMemory) => `${view}/${tab}`

  /** True if only the basket has changed since the last drawing. */
  function hasOnlyBasketChanged(): boolean {
    const { page, envelope } = client
    if (page.touchedLine === null || !envelope) return false
    return frame?.state === envelope.state && frame.key === pageKey(page) && lastFilter === filterKey(page)
  }

  return function render(): void {
    isPartial = false
    const isTapRender = hasOnlyBasketChanged()
    if (!isTapRender) parts.applyLanguage()
    parts.markTraining()
    if (!client.envelope || parts.isSessionEnded()) {
      parts.renderSignIn()
      return
    }
    identity.applyBoundStore()
    if (identity.locked()) {
      setMenuOpen(client.page, false)
      setOperatorMenuOpen(client.page, false)
      // Another window may have locked the device: close everything here.
      if (frame) parts.closeAll()
      frame = undefined
      parts.renderDeviceLock()
      return
    }
    const mayStay = bridge.native() ? identity.mayOpen(client.page.view) : identity.canView(client.page.view)
    if (!mayStay) leavePage()
    if (!isTapRender) markRoot()
    const restore = parts.keepScroll()
    const { view } = client.page
    const [key, filter] = [pageKey(client.page), filterKey(client.page)]
    const pageContent = withTapRender(client.page, isTapRender, content)
    if (frame && isTapRender) finishWhenIdle(key)
    else frame = createFrame(key)
    draw(key, frame.around(pageContent), filter !== lastFilter)
    lastFilter = filter
    restore()
    if (view !== 'pos' && !revealFrame) revealFrame = requestAnimationFrame(revealChosen)
    parts.drawn()
  }
}
