/*
 * Draws the settings screen: a navigation of grouped rows and, beside it, one page.
 * `renderSettings` settles which page is current from `client.page.tab`, `groupSection` builds
 * each group from its pages and extra rows, and `pageDetail` puts a bar around the page's own
 * body. Both sides ask `findPage` whether a page is available, so the list and the detail agree.
 * Saving comes in through `deps` and is only tied to its form and switches here.
 */
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { getLanguage, LANGUAGE_NAMES, t } from '../i18n.ts'
import { languageSelect } from '../ui/fields.ts'
import { type Content, classes, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { appBar, dataAttr, listGroup, listRow } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import type { SettingsForm } from './settings-form.ts'
import {
  SETTINGS_GROUPS,
  type SettingsGroup,
  type SettingsKey,
  type SettingsPage,
  type SettingsPages,
} from './settings-page.ts'

/** The owner's settings: a list of pages, with the chosen one beside it. */

interface SettingsDeps extends SettingsForm {
  pages: SettingsPages
  /** Rows of other screens, below the pages of their group. Each may be empty. */
  deviceRows: readonly (() => Content)[]
  accountRows: readonly (() => Content)[]
  mayDisconnect(): boolean
  /** Plugins may add content below each page. */
  pluginContent(): Content
}

/** The page that wide screens show if none is chosen. */
const DEFAULT_PAGE: SettingsKey = 'general'

export function createSettings(client: Pick<Client, 'envelope' | 'page' | 'hidden'>, deps: SettingsDeps) {
  // Null for an unknown key, a hidden page or an entry that is null itself. The key may come from
  // `client.page.tab`, so `Object.hasOwn` keeps a text such as 'toString' from finding an
  // inherited member.
  const findPage = (key: string): SettingsPage | null =>
    Object.hasOwn(deps.pages, key) && !client.hidden('settings', key) ? deps.pages[key as SettingsKey] : null

  function pageRow(key: SettingsKey, current: string): Content {
    const page = findPage(key)
    if (!page) return false
    const isCurrent = key === current
    return listRow({
      leading: uiIcon(page.icon),
      title: page.title(),
      subtitle: page.summary?.(),
      action: 'tab',
      id: key,
      ...(isCurrent && { className: 'active', attrs: { 'aria-current': 'page' } }),
    })
  }

  /** A tap anywhere on the row opens the list of languages. */
  function languageRow(): Markup {
    const row = listRow({
      leading: uiIcon('language'),
      title: t('settings.deviceLanguage'),
      subtitle: LANGUAGE_NAMES[getLanguage()],
      trailing: uiIcon('expand'),
    })
    const help = t('settings.deviceLanguageHelp')
    // The label encloses both the row and the select, which is what links a tap on the row to the
    // select.
    return html`<label class="language-row" title="${help}">${row}${languageSelect({ 'data-language-select': true, 'aria-label': t('settings.deviceLanguage') })}</label>`
  }

  const signOutRow = (): Markup =>
    listRow({
      leading: uiIcon('logout'),
      title: t(client.envelope?.demo ? 'settings.sync.quitDemo' : 'settings.sync.logout'),
      action: 'logout',
      className: 'danger',
      chevron: false,
    })

  function extraRows(group: SettingsGroup): readonly Content[] {
    // Groups are told apart by their title key, so a key renamed in `SETTINGS_GROUPS` must be
    // renamed here too. The first group has no title, hence the `in` check.
    const title = 'title' in group && group.title
    if (title === 'office.group.device') return [languageRow(), ...deps.deviceRows.map((row) => row())]
    return title === 'office.group.account'
      ? [...deps.accountRows.map((row) => row()), deps.mayDisconnect() && signOutRow()]
      : []
  }

  function groupSection(group: SettingsGroup, current: string): Markup | false {
    // Unavailable pages and empty extra rows are falsy. They must go before the length check, or a
    // group without any usable row would keep its heading.
    const rows = [...group.pages.map((key) => pageRow(key, current)), ...extraRows(group)].filter(Boolean)
    if (!rows.length) return false
    return html`<section>${'title' in group && html`<h2>${t(group.title)}</h2>`}${listGroup(rows)}</section>`
  }

  function pageDetail(key: string, page: SettingsPage): Markup {
    // On a form page the Save button takes the place of the page's own `action`, which is then not
    // called.
    const save = page.form && html`<button type="submit" class="primary">${t('common.save')}</button>`
    const bar = appBar({
      title: page.title(),
      leading: html`<button type="button" class="icon-button app-bar-leading" ${dataAttr('tab')} aria-label="${t('nav.settings')}">${uiIcon('back')}</button>`,
      actions: save || page.action?.(),
    })
    const attrs = { class: 'settings-detail', 'data-page': `settings/${key}`, 'aria-label': page.title() }
    // The id must equal the key in `forms` below, which ties the form to `deps.save`. `novalidate`
    // turns off the browser's own checks on submit.
    const form = page.form && { id: 'settings-form', 'data-settings-form': key, novalidate: true }
    return live(
      page.form ? 'form' : 'section',
      // Pages without fields can be focused, so that keys scroll them.
      { ...attrs, ...(form || { tabindex: 0 }) },
      bar,
      html`<div class="settings-body">${page.body()}${deps.pluginContent()}</div>`,
    )
  }

  function renderSettings(): Markup {
    const { tab } = client.page
    // If `tab` names no available page, the default page is drawn with 'is-home'. Choosing
    // 'general' itself draws the same page with 'has-detail'.
    const current = findPage(tab) ? tab : DEFAULT_PAGE
    // The default page may be unavailable as well. This is then null, and the detail is left out.
    const page = findPage(current)
    const state = current === tab ? 'has-detail' : 'is-home'
    const groups = SETTINGS_GROUPS.map((group) => groupSection(group, current))
    return live(
      'main',
      { class: classes('main', 'settings-layout', state) },
      live('nav', { class: 'settings-nav', 'aria-label': t('nav.settings') }, groups),
      page && pageDetail(current, page),
    )
  }

  return {
    pages: { settings: renderSettings },
    forms: { 'settings-form': deps.save },
    change: [{ in: 'page:settings', on: '[data-settings-apply]', run: deps.applySetting }],
  } satisfies Screen
}
