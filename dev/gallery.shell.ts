/*
 * Draws the frame around a sample page: sidebar, top bar, optional sub-navigation and the bottom
 * tab bar. The page title given to `shell` does double duty, as the heading and as the key by
 * which `sidebar` and `tabBar` find the active entry. Layout classes arrive as one string, from
 * which the offline look is also derived. Shop, operator, clock and counts are fixed texts.
 */
import { type Content, html, type Markup } from '../web/ui/html.ts'
import { type IconName, icon, uiIcon } from '../web/ui/icons.ts'
import { avatar, iconButton, statusLine } from '../web/ui/kit.ts'

/**
 * Entries of a group must stay next to one another, since `sidebar` writes a heading wherever the
 * group changes. The labels are also what a page title is matched against.
 */
const FAMILIES: readonly [group: string, label: string, picture: IconName, count?: number][] = [
  ['Operations', 'Till', 'pos'],
  ['Operations', 'Kitchen', 'kitchen'],
  ['Operations', 'Open tickets', 'tickets', 4],
  ['Operations', 'Sales', 'sales'],
  ['Operations', 'Shifts', 'shifts'],
  ['Operations', 'Stock', 'stock'],
  ['My work', 'My activity', 'team', 2],
  ['My work', 'Timesheet', 'timeclock'],
  ['Management', 'Overview', 'dashboard'],
  ['Management', 'Reports', 'reports'],
  ['Management', 'Catalogue', 'catalog'],
  ['Management', 'Customers', 'customers'],
  ['Management', 'Settings', 'settings'],
]

/**
 * Tests for `undefined` rather than for a falsy value, so a count of 0 would still get a badge,
 * while an entry without a count gets none.
 */
const badge = (count: number | undefined) => count !== undefined && html`<span class="badge-count">${count}</span>`

function sidebar(current: string): Markup {
  const entries = FAMILIES.map(([group, label, picture, count], at) => {
    const on = label === current
    // Compares with the entry before. At index 0 there is none, so the optional chaining gives
    // `undefined` and the first heading is written; `Kitchen` follows `Till` in the same group and
    // gets no heading.
    const heading = group !== FAMILIES[at - 1]?.[0] && html`<div class="nav-label">${group}</div>`
    return html`${heading}<button type="button" class="nav-button${on && ' active'}" ${on && html`aria-current="page"`}>${icon(picture)}<span>${label}</span>${badge(count)}</button>`
  })
  return html`<aside class="sidebar">
    <div class="brand"><span class="brand-mark">t.</span><span><b>tobrena</b><small>${current === 'Till' ? 'POINT OF SALE' : 'CONSOLE'}</small></span></div>
    <nav aria-label="Pages">${entries}</nav>
    <div class="sidebar-bottom drawer-head">
      <span class="drawer-store">${uiIcon('store')}Warung Senja</span>
      ${statusLine('Online · everything saved', 'ok', 'online-offline')}
      <button type="button" class="sidebar-operator">${avatar('Sari')}<span>Sari<small>Cashier · Change</small></span></button>
      <button type="button" class="sidebar-lock" aria-label="Lock the till">${uiIcon('lock')}Lock the till</button>
    </div>
  </aside>`
}

/**
 * A shorter selection than the sidebar's. A title that isn't listed here, such as `Customers`,
 * leaves the tab bar without an active entry.
 */
const TABS: readonly [label: string, picture: IconName, count?: number][] = [
  ['Overview', 'dashboard'],
  ['Reports', 'reports'],
  ['Sales', 'sales'],
  ['To approve', 'review', 3],
  ['More', 'more'],
]

/**
 * Matches by label like the sidebar, but marks the active tab by class only. `shell` leaves the
 * bar out on the `Till` page.
 */
function tabBar(current: string): Markup {
  const entries = TABS.map(
    ([label, picture, count]) =>
      html`<button type="button" class="tab-button${label === current && ' active'}">${icon(picture)}${label}${badge(count)}</button>`,
  )
  return html`<nav class="tab-bar" aria-label="Main pages">${entries}</nav>`
}

/**
 * Built once, as it holds no changing data; `shell` inserts it under the top bar when the state
 * says offline.
 */
const offlineBar = html`<div class="offline-bar" role="status">${uiIcon('cloud-off')}Offline: you can go on selling. Everything is sent once the network is back.</div>`

/** The frame around a page. `state` takes the layout's own classes, such as `nav-open` or `is-offline`. */
export function shell(
  title: string,
  content: Content,
  { state = '', subnav }: { state?: string; subnav?: Content } = {},
): Markup {
  // A text search in the class string, so `nav-open is-offline` counts as offline too. The result
  // picks the sync button and decides on the offline bar, which keeps those two in step with the
  // class on the layout.
  const offline = state.includes('is-offline')
  const sync = offline
    ? html`<button type="button" class="sync-status icon-button is-off offline-pill" title="Offline, 3 pending">${uiIcon('cloud-off')}<span class="sync-label">Offline · 3 pending</span><span class="sync-count" aria-hidden="true">3</span></button>`
    : html`<button type="button" class="sync-status icon-button is-ok" title="Synced">${uiIcon('cloud-done')}<span class="sync-label">Synced</span></button>`
  // The exact title `Till` switches several things together: the brand's small text in the
  // sidebar, the extra lock button beside the operator, and the missing tab bar. Renaming that
  // page means changing these comparisons as well as the label in `FAMILIES`.
  return html`<div class="layout ${state}">
    <div class="mobile-nav-shade" data-action="toggle-nav"></div>
    ${sidebar(title)}
    <div class="workspace">
      <header class="topbar">
        <button type="button" class="mobile-toggle icon-button" aria-label="Menu">${uiIcon('menu')}</button>
        <h1>${title}</h1>
        <div class="top-actions">
          <span class="pill store-pill">${uiIcon('store')}Warung Senja</span>
          ${sync}
          <span class="clock">14:32</span>
          <div class="operator"><button type="button" class="operator-pill" aria-label="Sari">${avatar('Sari')}<span class="operator-name">Sari</span>${uiIcon('expand', 'operator-caret')}</button>${title === 'Till' && iconButton('lock', 'Lock the till', 'lock-device', { className: 'operator-lock' })}</div>
        </div>
      </header>
      ${offline && offlineBar}
      ${subnav}
      ${content}
      ${title !== 'Till' && tabBar(title)}
    </div>
  </div>`
}
