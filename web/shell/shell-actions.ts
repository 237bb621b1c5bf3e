import type { ActionTable, Client } from '../client/client.ts'
import { openPage, openTab, raiseListLimit, searchFor, setMenuOpen, setOperatorMenuOpen } from '../client/on-screen.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { afterPaint, PAINT_DELAY_MS } from '../ui/after-paint.ts'
import { focusMain, focusWorkField } from '../ui/page-focus.ts'
import { PAGE_SIZE } from '../ui/states.ts'
import type { Motion } from './motion.ts'
import { createUnsavedGuard } from './unsaved-guard.ts'

/** Handles navigation and the buttons of the frame. */

type ShellClient = Pick<Client, 'page' | 'render' | 'showModal' | 'closeModal' | 'canView' | 'sync'>

/** Synced when opened, because colleagues change open orders all the time. */
const SHARED_PAGES: readonly string[] = ['tickets', 'floor']

interface ShellDeps {
  document: Document
  leaveModal(): void
  /** False for order phones and kitchen screens, which have few pages. */
  isTill(): boolean
  motion: Pick<Motion, 'pageIn' | 'pushIn' | 'tabIn' | 'navIn' | 'navOut'>
}

export function createShellActions(client: ShellClient, { document, motion, leaveModal, isTill }: ShellDeps) {
  const { page } = client
  const guardSettings = createUnsavedGuard(client, document)

  /** Rendering keeps what was typed, also if the page or tab is opened again without its search. */
  function updateSearchField(): void {
    const field = document.querySelector<HTMLInputElement>('main [data-page-search] input')
    if (field) field.value = page.search
  }

  function navigate(view: string, tab = ''): void {
    if (!client.canView(view)) throw new Error(t(isTill() ? 'action.roleDenied' : 'error.DEVICE_PROFILE_FORBIDDEN'))
    const previous = { ...page }
    openPage(page, view, tab)
    updateSearchField()
    client.render()
    // Show the local data first.
    if (SHARED_PAGES.includes(view)) afterPaint(() => client.sync(false), PAINT_DELAY_MS)
    if (previous.navOpen) motion.navOut()
    if (page.view !== previous.view) motion.pageIn()
  }

  const goTo =
    (tab = '') =>
    ({ dataset }: HTMLElement): void => {
      const proceed = () => navigate(dataset.id ?? '', tab)
      if (!guardSettings(proceed)) proceed()
    }

  function toggleNav(open = !page.navOpen): void {
    const wasOpen = page.navOpen
    setMenuOpen(page, open)
    client.render()
    if (open !== wasOpen) motion[open ? 'navIn' : 'navOut']()
  }

  function toggleOperatorMenu(button: HTMLElement): void {
    setOperatorMenuOpen(page, !page.operatorMenu)
    const menu = button.parentElement?.querySelector<HTMLElement>('.operator-menu')
    if (menu) menu.hidden = !page.operatorMenu
    button.setAttribute('aria-expanded', String(page.operatorMenu))
  }

  /** Closes the sheet of the last sale. */
  function newSale(): void {
    client.closeModal()
    focusWorkField(document)
  }

  function togglePageButtons(button: HTMLElement): void {
    const open = button.closest('.with-more')?.classList.toggle('more-open') ?? false
    button.setAttribute('aria-expanded', String(open))
  }

  /**
   * Returns a function that animates the change of tab after the redraw: along a row of tabs, or between a list and its
   * detail page.
   */
  function tabMotion(button: HTMLElement): () => void {
    const tabs = [...(button.closest('.tabs')?.querySelectorAll('[data-action="tab"]') ?? [])]
    if (!tabs.length) return () => motion.pushIn(button.dataset.id ? 1 : -1)
    const currentIndex = tabs.findIndex((tab) => tab.classList.contains('active'))
    return () => motion.tabIn(Math.sign(tabs.indexOf(button) - currentIndex))
  }

  function chooseTab(button: HTMLElement): void {
    const tab = button.dataset.id ?? ''
    // Users with access to the settings find payment methods there.
    if (page.view === 'catalog' && tab === 'paymentMethods' && client.canView('settings')) {
      navigate('settings', tab)
      return
    }
    const proceed = () => {
      const animate = tab !== page.tab && tabMotion(button)
      openTab(page, tab)
      updateSearchField()
      client.render()
      if (animate) animate()
    }
    if (tab === page.tab || !guardSettings(proceed)) proceed()
  }

  function search({ value }: HTMLInputElement): void {
    if (value === page.search) return
    searchFor(page, value)
    client.render()
  }

  /** A sale that is being saved can't be left: the items rung up behind it would go with its basket. */
  function leaveSheet(): void {
    if (!page.busy) leaveModal()
  }

  const actions: ActionTable = {
    navigate: goTo(),
    'tab-nav': goTo(),
    'tab-review': goTo('review'),
    'skip-menu': () => focusMain(document),
    'toggle-nav': () => toggleNav(),
    'tab-more': () => toggleNav(true),
    'operator-menu': toggleOperatorMenu,
    'page-more': togglePageButtons,
    tab: chooseTab,
    'close-modal': leaveSheet,
    'back-stay': (button) => button.closest('.back-confirm')?.remove(),
    'new-sale': newSale,
    reload: () => document.defaultView?.location.reload(),
    'show-more': () => {
      raiseListLimit(page, page.listLimit + PAGE_SIZE)
      client.render()
    },
  }
  return { navigate, actions, input: [{ in: 'anywhere', on: '[data-page-search]', run: search }] } satisfies Screen &
    Record<string, unknown>
}
