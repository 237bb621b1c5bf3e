/*
 * Renders the page a seller starts from: buttons that begin a task, a notice about the shift where
 * one is due, and the stock of the active store. createTradeHome closes over the client and
 * returns renderHome, which reads staff, shift and stock anew at each call, so nothing can go
 * stale between renders. The buttons carry just an action name and an id; their clicks are handled
 * elsewhere. The settings, the count notice and the item picture are exported because the owner's
 * overview shows them too.
 */
import { findById } from '../../../shared/core/validate.ts'
import { pluginConfig } from '../../../shared/plugins/switches.ts'
import { trackedItems } from '../../../shared/plugins/trade/figures.ts'
import { manifest } from '../../../shared/plugins/trade/manifest.ts'
import type { Item } from '../../../shared/schemas/items.ts'
import { stockOf } from '../../../shared/stock/ledger.ts'
import type { Client } from '../../client/client.ts'
import { canCloseShift } from '../../client/money-shift.ts'
import { formatNumber, t } from '../../i18n.ts'
import { type Content, classes, html, joinFacts, type Markup } from '../../ui/html.ts'
import { type IconName, uiIcon } from '../../ui/icons.ts'
import { dataAttr, ghost, listGroup, listRow, textButton } from '../../ui/kit.ts'
import { notice, showMore } from '../../ui/states.ts'

/** The home page of sellers: four large buttons, and the stock. */

type HomeClient = Pick<Client, 'state' | 'page' | 'actor' | 'role' | 'currentShift' | 'mediaSrc'>

interface HomeDeps {
  /** Texts about a colleague's shift that is still open at this till. */
  tillBusy(): { title: string; text: string } | undefined
}

/**
 * Looks up the settings of the active store at each call, so a switch of store or a newly set flag
 * shows at the next render.
 */
export const tradeConfig = ({ state, page }: Pick<Client, 'state' | 'page'>) =>
  pluginConfig(state, manifest, page.activeStore)

export const countNotice = (): Markup => notice(t('plugin.trade.countNeeded'), 'warn')

/** An icon, and the item's photo if it has one. */
export const itemPicture = (client: Pick<Client, 'mediaSrc'>, item: Item | undefined): Content =>
  item && [
    item.imageUrl && html`<img class="row-photo" src="${client.mediaSrc(item.imageUrl)}" alt="" loading="lazy">`,
    uiIcon('catalog'),
  ]

export function createTradeHome(client: HomeClient, { tillBusy }: HomeDeps) {
  function taskButton(action: string, text: string, icon: IconName, hint?: string): Markup {
    const isFirst = action === 'next-sale'
    // Only `navigate` needs an id, namely the page to open; the other actions get an empty one.
    return html`<button type="button" class="${classes('deed', isFirst && 'is-first')}" ${dataAttr(action, action === 'navigate' ? 'sales' : '')}>${uiIcon(icon)}<b>${text}</b>${hint && html`<span>${hint}</span>`}</button>`
  }

  function shiftNotice(): Content {
    // A colleague's open shift comes first: the seller is then offered a switch of staff, not a
    // second shift.
    const busy = tillBusy()
    if (busy) {
      const actions = ghost(t('shift.tillBusySwitch'), 'switch-staff', { icon: 'switch-user', small: true })
      return notice(busy.text, 'warn', { title: busy.title, actions })
    }
    // `false` leaves the place in the template empty.
    if (client.currentShift()) return false
    const actions = ghost(t('shift.openTitle'), 'open-shift', { small: true })
    return notice(t('plugin.trade.needsShift'), 'warn', { actions })
  }

  function stockPanel(): Markup {
    const { state, page } = client
    const { inventoryReady } = tradeConfig(client)
    const items = trackedItems(state)
    // Cuts the rows to the page's limit, while showMore below gets the full length and so can tell
    // how many are left.
    const rows = items.slice(0, page.listLimit).map((item) => {
      const count = html`<b class="amount">${formatNumber(stockOf(item, page.activeStore))}</b>`
      // Until the opening count is confirmed, the ledger's number could mislead, so the row says
      // that the quantity is unknown.
      const trailing = inventoryReady ? count : t('plugin.trade.unknown')
      return listRow({ title: item.name, subtitle: item.unit, leading: itemPicture(client, item), trailing })
    })
    return html`<section class="panel"><header class="panel-head"><h3>${t('plugin.trade.stock')}</h3></header>${
      !inventoryReady && countNotice()
    }${listGroup(rows)}${showMore(items.length, page.listLimit)}</section>`
  }

  return function renderHome(): Markup {
    const { settings, staff } = client.state
    const shift = client.currentShift()
    const subtitle = joinFacts([settings.businessName, findById(staff, client.actor())?.name])
    // The button that closes the shift needs both an open shift and canCloseShift's consent, and
    // carries the id of that shift.
    return html`<main class="main">
      <header class="trade-head"><h2>${t('plugin.trade.home')}</h2><p class="muted">${subtitle}</p></header>${shiftNotice()}
      <div class="deeds">
        ${taskButton('next-sale', t('plugin.trade.sale'), 'cart', t('plugin.trade.saleHint'))}
        ${taskButton('trade-collect', t('plugin.trade.collect'), 'inbox', t('plugin.trade.collectHint'))}
        ${taskButton('cash-move', t('plugin.trade.expense'), 'cashOut', t('plugin.trade.expenseHint'))}
        ${taskButton('navigate', t('plugin.trade.today'), 'list')}
      </div>
      ${stockPanel()}${shift && canCloseShift(client, shift) && html`<p>${textButton(t('shift.closeTitle'), 'close-shift', { id: shift.id })}</p>`}</main>`
  }
}
