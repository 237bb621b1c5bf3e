/*
 * Builds the layout around a page's content: sidebar, top bar, banners, sub-navigation and the tab
 * bar for phones. createChrome binds the client, the identity and the other sources once; the
 * function it returns reads their current values at each call and gives back a second function
 * that wraps the content. The visible menu families and the connection state are worked out once
 * per call and handed down, so that the parts agree with each other. Nothing here changes state or
 * attaches handlers: buttons only name their action in data attributes.
 */
import { PROFILE_PAGES } from '../../shared/access/device-profile.ts'
import { staffActor } from '../../shared/access/owner-key.ts'
import { visibleTickets } from '../../shared/access/visibility.ts'
import { findById } from '../../shared/core/validate.ts'
import type { RoleBase } from '../../shared/schemas/permissions.ts'
import { isShopManager, pendingApprovals, staffPendingCount } from '../../shared/staff/open-work.ts'
import type { Client } from '../client/client.ts'
import type { Identity } from '../client/identity.ts'
import { pendingCount } from '../device/sync/sync.ts'
import { formatDate, t } from '../i18n.ts'
import { type Content, classes, html, type Markup } from '../ui/html.ts'
import { type IconName, icon, uiIcon } from '../ui/icons.ts'
import { avatar, dataAttr, iconButton } from '../ui/kit.ts'
import { type LiveMarkup, live, type Piece } from '../ui/live.ts'
import { REVIEW_TAB } from './page-list.ts'
import { type NavFamily, navFamilies, pageEntry, tabBars } from './pages.ts'
import { roleName } from './role-name.ts'
import { type SyncState, syncStatusButton, syncStatusLine } from './sync-state.ts'

/** The frame around every page: navigation, connection state and operator. */

const FAMILIES = navFamilies()
/**
 * Built once when the module loads, like the families, so it can't depend on the operator. What
 * the operator may open is filtered at each render.
 */
const TABS = tabBars()

/** Contains only the pages that the operator may open. */
interface SidebarFamily extends NavFamily {
  /**
   * Already translated or customised text, not a translation key as in the page entries.
   */
  label: string
  /**
   * Equal to the label if there is no shorter name. Then only one text is rendered.
   */
  short: string
}

/** Stands in for hidden pieces, so that the others keep their positions. */
const PLACEHOLDER = html`<i hidden></i>`

/**
 * These are functions rather than values, so that each render gets the current state.
 */
interface ChromeDeps {
  /** Print jobs that need attention. */
  prints: { attentionCount(): number; chip(mayOpen: boolean): Content }
  /** Messages from the server. */
  fleet: { notice(): Markup | false }
  /** Warnings above every page. */
  banners(): Content
  /** Shown beside the printers' state. */
  topBar(): Content
  /** Replaces the name of a menu entry. */
  navLabel(id: string): string | undefined
  /** Hides the tab bar, because the till needs a phone's full height. */
  tillShown(): boolean
}

/**
 * Read these through the client at each use. A copy taken in createChrome would go stale as soon
 * as the client gets a new state or envelope.
 */
type ChromeClient = Pick<Client, 'page' | 'envelope' | 'state' | 'networkDown' | 'isServerOnline'>

/**
 * Gives false for other entries, which leaves the attribute out instead of writing a false value.
 */
const currentAttribute = (isCurrent: boolean) => isCurrent && html`aria-current="page"`
/** Style sheets pick the short name where space is limited. */
const responsiveName = (full: string, short: string): Content =>
  short === full
    ? full
    : html`<span class="title-full">${full}</span><span class="title-short" aria-hidden="true">${short}</span>`
/**
 * Zero gives no badge at all. The label is for counts whose meaning the number alone doesn't tell
 * to a screen reader.
 */
const badge = (count: number, label = '') =>
  count > 0 && html`<span class="badge-count" ${label && html`aria-label="${label}"`}>${count}</span>`

export function createChrome(client: ChromeClient, identity: Identity, deps: ChromeDeps) {
  const { prints, fleet, banners, topBar } = deps

  // Reduces the menu to what the operator may open and settles each family's name. Order is kept
  // from the families, which the sidebar needs for its group headings.
  function families(): SidebarFamily[] {
    return FAMILIES.flatMap((family) => {
      const pages = family.pages.filter(({ key }) => identity.canView(key))
      const [first] = pages
      // An empty list makes flatMap drop the family, so later code can rely on at least one page.
      if (!first) return []
      const customLabel = deps.navLabel(family.id)
      if (customLabel) return { ...family, pages, label: customLabel, short: customLabel }
      // With a single page left, the entry is named after that page. If an operator may open one
      // of a family's three pages, the menu shows that page's title, unless the page is marked as
      // naming its family.
      if (pages.length === 1 && !first.namesFamily)
        return { ...family, pages, label: t(first.title), short: t(first.short) }
      return { ...family, pages, label: t(family.title), short: t(family.title) }
    })
  }

  /** The operator's open tasks. */
  const ownTaskCount = (): number =>
    identity.canView('staff-activity') ? staffPendingCount(client.state, identity.actor(), client.page.activeStore) : 0

  // Used in the sidebar and on the activity tab, so both show the same count.
  function taskBadge(): Markup | false {
    const count = ownTaskCount()
    return badge(count, t('nav.tasksBadge', { count }))
  }

  /** The number beside a menu entry. */
  function familyCount(family: string): number {
    // Tickets are counted for this operator's role and the active store. Families other than
    // tickets and print jobs give 0 and thus get no badge.
    const { activeStore } = client.page
    if (family === 'printjobs') return prints.attentionCount()
    if (family !== 'tickets') return 0
    return visibleTickets(client.state, { role: identity.roleId(), actorId: identity.actor() }, activeStore).length
  }

  // The button opens the first page that is left after filtering, which needn't be the family's
  // first. It is marked as current while any of its visible pages is open.
  function familyButton({ id, icon: picture, pages, label, short }: SidebarFamily): Markup {
    const keys = pages.map(({ key }) => key)
    const isCurrent = keys.some((key) => key === client.page.view)
    return html`<button type="button" class="nav-button${isCurrent && ' active'}" ${dataAttr('navigate', keys[0])} data-family="${id}" data-pages="${keys.join(' ')}" ${currentAttribute(isCurrent)}>${icon(picture)}<span>${responsiveName(label, short)}</span>${id === 'team' ? taskBadge() : badge(familyCount(id))}</button>`
  }

  // A member who isn't found, or whose name is empty, is shown with the general word for an
  // operator.
  function operator() {
    const member = findById(client.state.staff, identity.actor())
    return { name: member?.name || t('common.operator'), role: roleName(client.state, identity.roleId()) }
  }

  /** Members who signed in with an account can't be switched by PIN. */
  function sidebarOperator(): Markup {
    const { name, role } = operator()
    // The suffix is the hint that a tap switches the operator, so only the button gets it.
    const nameAndRole = (suffix: Content) => html`${avatar(name)}<span>${name}<small>${role}${suffix}</small></span>`
    if (identity.isAccountSession()) return html`<div class="sidebar-operator">${nameAndRole('')}</div>`
    return html`<button type="button" class="sidebar-operator" data-action="switch-staff">${nameAndRole(` · ${t('shell.change')}`)}</button>`
  }

  /** The store picker for phones, whose top bar has no room for it. */
  function drawerStore(sync: SyncState, storeName: string): Markup {
    const name = html`${uiIcon('store')}${storeName}${sync.demo && html` <span class="tag">${t('shell.demoBadge')}</span>`}`
    // A bound device or fewer than two open stores leaves nothing to choose, so the name is plain
    // text instead of a button.
    return identity.boundStore() || identity.openStores().length < 2
      ? html`<span class="drawer-store">${name}</span>`
      : html`<button type="button" class="drawer-store" data-action="select-store">${name}${uiIcon('expand')}</button>`
  }

  function sidebar(entries: readonly SidebarFamily[], sync: SyncState, storeName: string, link: Piece): LiveMarkup {
    // The group of the previous entry. A heading appears where the group changes: groups a, a, b
    // give headings before the first and third entry. Entries of one group must therefore stand
    // together, or its heading would be repeated.
    let group = ''
    const buttons = entries.map((family) => {
      const label = family.group !== group && html`<div class="nav-label">${t(`nav.group.${family.group}`)}</div>`
      // Updated only after the comparison above, otherwise no heading would ever appear.
      group = family.group
      return [label, familyButton(family)]
    })
    const productName = client.page.view === 'pos' ? 'POINT OF SALE' : 'CONSOLE'
    return live(
      'aside',
      { class: 'sidebar' },
      html`<a class="skip-menu" href="#" data-action="skip-menu">${t('shell.skipMenu')}</a>`,
      html`<div class="brand"><span class="brand-mark">t.</span><span><b>tobrena</b><small>${productName}</small></span></div>`,
      live('nav', { 'aria-label': t('nav.aria') }, buttons, link),
      html`<div class="sidebar-bottom drawer-head">
        ${drawerStore(sync, storeName)}
        ${syncStatusLine(sync)}
        ${sidebarOperator()}
        ${identity.asksPin() && html`<button type="button" class="sidebar-lock" data-action="lock-device" title="${t('shell.lock')}">${uiIcon('lock')}<span>${t('shell.lock')}</span></button>`}
      </div>`,
    )
  }

  // Needs both the manager's position and the permission. The title, the badge and the highlighted
  // tab share this check.
  const canReview = () =>
    isShopManager(client.state, staffActor(client.state, identity.actor())) && identity.can('stock.review')

  /** Shown to the user as a page of its own, although it is a tab of the activity page. */
  const isReviewOpen = () => client.page.view === REVIEW_TAB.opens && client.page.tab === REVIEW_TAB.key && canReview()

  function pageTitle(): Markup {
    // Comes first, because the view is still the activity page and would give that page's title.
    if (isReviewOpen()) return html`<h1>${t('nav.review')}</h1>`
    const page = pageEntry(client.page.view)
    const customLabel = deps.navLabel(client.page.view)
    // A custom label wins over the page's title. A view without a page entry falls back to the
    // app's name.
    const title = customLabel ?? (page?.title ? t(page.title) : 'Tobrena')
    const short = customLabel ?? (page?.short ? t(page.short) : title)
    if (short === title) return html`<h1>${title}</h1>`
    // Both the full and the short name are in the markup, so the label fixes the full one as the
    // heading's name.
    return html`<h1 aria-label="${title}" title="${title}">${responsiveName(title, short)}</h1>`
  }

  function menuItem(picture: IconName, text: string, action: string): Markup {
    return html`<button type="button" role="menuitem" data-action="${action}">${uiIcon(picture)}${text}</button>`
  }

  function operatorPill(): Markup {
    const { name, role } = operator()
    // Drives both the expanded state and the hidden attribute, which have to match for screen
    // readers.
    const open = client.page.operatorMenu
    // Account sessions get their account's settings, and only an owner may add a device by code.
    // Other sessions get the switch by PIN instead.
    const accountItems = identity.isAccountSession()
      ? [
          identity.role() === 'owner' && menuItem('qr', t('enrollCode.add'), 'enroll-code'),
          menuItem('lock', t('consoleLogin.password.menu'), 'own-password'),
          menuItem('approvals', t('security.nav'), 'account-security'),
        ]
      : menuItem('switch-user', t('lock.switchTitle'), 'switch-staff')
    return html`<div class="operator">
      <button type="button" class="operator-pill" data-action="operator-menu" aria-haspopup="menu" aria-expanded="${String(open)}">${avatar(name)}<span class="visually-hidden">${t('shell.operatorMenu', { name })}</span><span class="operator-name" aria-hidden="true">${name}</span>${uiIcon('expand', 'operator-caret')}</button>
      <div class="operator-menu" role="menu" ${!open && html`hidden`}>
        <div class="operator-menu-head" aria-hidden="true">${avatar(name)}<span>${name}<small>${role}</small></span></div>
        ${accountItems}
        ${identity.asksPin() && menuItem('lock', t('shell.lock'), 'lock-device')}
        ${!identity.enrolled() && identity.mayDisconnect() && menuItem('logout', t('consoleLogin.signOut'), 'logout')}
      </div>
      ${identity.asksPin() && iconButton('lock', t('shell.lock'), 'lock-device', { className: 'operator-lock' })}
    </div>`
  }

  function topbar(sync: SyncState, storeName: string): LiveMarkup {
    const name = html`<span class="store-name">${storeName}</span>`
    const store = identity.boundStore()
      ? html`<span class="pill store-pill" title="${t('shell.boundTitle')}" data-bound-store="${client.page.activeStore}">${uiIcon('store')}${name} · ${t('shell.bound')}</span>`
      : html`<button type="button" class="pill store-pill" data-action="select-store" aria-label="${storeName}">${uiIcon('store')}${name}</button>`
    // The time of this render. Nothing here moves it on before the next one.
    const clock = formatDate(Date.now(), { hour: '2-digit', minute: '2-digit' })
    return live(
      'header',
      { class: 'topbar' },
      html`<button type="button" class="mobile-toggle icon-button" data-action="toggle-nav" aria-label="${t('shell.menu')}">${uiIcon('menu')}<span class="toggle-label">${t('shell.menu')}</span></button>`,
      html`<div class="topbar-title">${pageTitle()}${
        sync.offline &&
        html`<div class="offline-bar" role="status" data-offline-bar>${uiIcon('cloud-off')}<span>${t(sync.notKept ? 'shell.offlineNotKept' : 'shell.offlineBanner')}</span><b aria-hidden="true">${t(sync.notKept ? 'shell.offlineNotKeptShort' : 'shell.offlineShort')}</b></div>`
      }</div>`,
      html`<div class="top-actions">
        <span data-hw-chip-slot>${prints.chip(identity.canView('printjobs'))}</span><span data-topbar-more>${topBar()}</span>
        ${sync.demo && html`<span class="pill demo-badge">${t('shell.demoBadge')}</span>`}
        ${store}
        ${syncStatusButton(sync)}
        ${!sync.demo && iconButton('cloud-sync', t('shell.sync'), 'sync', { className: 'sync-button' })}
        <span class="clock">${clock}</span>
        ${operatorPill()}
      </div>`,
    )
  }

  function subnav(entries: readonly SidebarFamily[]): Markup | false {
    const { view } = client.page
    const family = entries.find(({ pages }) => pages.some(({ key }) => key === view))
    // Only visible pages are counted: a family of three pages with one left for this operator gets
    // no tabs.
    if (!family || family.pages.length < 2) return false
    // False while the review is open, so that no tab is highlighted: the review is presented as a
    // page of its own.
    const currentKey = !isReviewOpen() && view
    const tabs = family.pages.map(
      ({ key, title }) =>
        html`<button type="button" class="tab${key === currentKey && ' active'}" ${dataAttr('navigate', key)} ${currentAttribute(key === currentKey)}>${t(title)}${key === 'staff-activity' && taskBadge()}</button>`,
    )
    return html`<nav class="subnav" aria-label="${family.label}" data-subnav="${family.id}"><div class="subnav-tabs tabs">${tabs}</div></nav>`
  }

  /** Staff reports and transfers that wait for approval. */
  function reviewCount(): number {
    // Operators who can't review get 0 before anything is counted, so no badge points them to work
    // they can't open.
    if (!canReview()) return 0
    const { reports, transfers } = pendingApprovals(client.state, client.page.activeStore)
    // Two reports and one transfer give 3.
    return reports.length + transfers.length
  }

  function reviewBadge(): Markup | false {
    const count = reviewCount()
    const label = t('nav.reviewBadge', { count })
    return count > 0 && html`<b class="badge-count" data-review-count="${count}" aria-label="${label}">${count}</b>`
  }

  /** Devices for orders or the kitchen have the same tabs for everybody. */
  function configuredTabs(): readonly string[] | undefined {
    const profile = identity.profile()
    // Waiter devices have a bar of their own. A till's bar depends on the operator's role, and
    // every other profile lists its pages directly.
    if (profile === 'waiter') return TABS.waiter
    return profile === 'till' ? TABS[identity.role() as RoleBase] : PROFILE_PAGES[profile]
  }

  function tabBar(): Markup | false {
    const { view, navOpen } = client.page
    // The caller puts a placeholder where the bar would be.
    if (deps.tillShown()) return false
    const configured = configuredTabs()
    // A role or profile without tabs, or with an empty list, gets the cashier's bar.
    const bar = configured?.length ? configured : TABS.cashier
    // A page without a tab highlights its family's: the floor plan belongs to the saved orders.
    const openedPages = bar.map((key) => pageEntry(key)?.opens ?? key)
    // Searches the unfiltered families, since this only finds related pages. Permission is checked
    // for each tab below.
    const family = FAMILIES.find(({ pages }) => pages.some(({ key }) => key === view))
    // A tab for the page itself wins. Otherwise the first tab of the same family is highlighted:
    // with tabs for a and b, and c open from b's family, that is b. If neither exists, none is.
    const currentTab = openedPages.includes(view)
      ? view
      : openedPages.find((key) => family?.pages.some((page) => page.key === key))
    const entries = bar.flatMap((key) => {
      const entry = pageEntry(key)
      // A tab may stand for another page, as the review does for the activity page. Permission and
      // highlight go by the page that opens, not by the tab's key.
      const opens = entry?.opens ?? key
      const label = entry?.tabLabel ?? entry?.short ?? entry?.title
      if (!label || !identity.canView(opens)) return []
      // The page alone can't tell the review from the rest of the activity page, so its tab needs
      // the second check.
      const isCurrent = opens === currentTab && (key !== REVIEW_TAB.key || isReviewOpen())
      // A separate action for the same reason: the attribute's value names only the page.
      const action = key === REVIEW_TAB.key ? 'tab-review' : 'tab-nav'
      return html`<button type="button" class="tab-button${isCurrent && ' active'}" ${dataAttr(action, opens)} ${currentAttribute(isCurrent)}>${icon(entry?.icon ?? key)}${t(label)}${key === REVIEW_TAB.key && reviewBadge()}</button>`
    })
    return html`<nav class="tab-bar" aria-label="${t('nav.tabBar')}">${entries}<button type="button" class="tab-button" data-action="tab-more" aria-expanded="${String(navOpen)}">${icon('more')}${t('nav.more')}</button></nav>`
  }

  function syncState(): SyncState {
    // The envelope may be missing, which counts as no demo with nothing pending. A demo shows 0
    // pending whatever is in its outbox, and the state counts as running also while the server
    // isn't online.
    const { envelope, page } = client
    return {
      demo: envelope?.demo === true,
      offline: client.networkDown(),
      pending: envelope?.demo ? 0 : pendingCount(envelope?.outbox ?? []),
      running: page.syncRunning || !client.isServerOnline(),
      failed: Boolean(page.lastError),
      notKept: page.notKept,
    }
  }

  /** Pieces keep their positions whatever is shown, so that they can be updated one by one. */
  return function chrome(link?: Piece): (content: Markup) => LiveMarkup {
    const { page, state } = client
    const entries = families()
    const sync = syncState()
    // An unknown active store falls back to the first one, and a shop without stores to a general
    // word.
    const store = findById(state.stores, page.activeStore) ?? state.stores[0]
    const storeName = store?.name ?? t('common.store')
    const classNames = classes('layout', page.navOpen && 'nav-open', sync.offline && 'is-offline')
    const sidebarPieces = [
      html`<div class="mobile-nav-shade" data-action="toggle-nav"></div>`,
      sidebar(entries, sync, storeName, link),
    ]
    // Always four pieces in this order. The banners keep their wrapper even if there are none.
    const headerPieces = [
      topbar(sync, storeName),
      fleet.notice() || PLACEHOLDER,
      html`<div class="banners">${banners()}</div>`,
      subnav(entries) || PLACEHOLDER,
    ]
    const footer = tabBar() || PLACEHOLDER
    // The frame is already worked out here. Calling this again with other content reuses the same
    // pieces, so a changed state needs a new call of chrome.
    return (content) =>
      live(
        'div',
        { class: classNames },
        sidebarPieces,
        live('div', { class: 'workspace' }, headerPieces, content, footer),
      )
  }
}
