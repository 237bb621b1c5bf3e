/*
 * Builds the markup of the shifts page: the running shift, or an offer to open one, above two
 * lists with the active store's shifts and the cash movements. createShiftPage binds the client
 * once and returns a render function. Each call reads the state, the page settings and the current
 * shift anew, so nothing is kept between renders. Buttons carry an action name and sometimes a
 * shift id, and no handler is attached here. Both lists are reversed, cut to the same page limit
 * and closed by listEnd, which gets the full and the visible count.
 */
import type { CashMovement, Shift } from '../../shared/cash/rows.ts'
import type { Client } from '../client/client.ts'
import { canCloseShift } from '../client/money-shift.ts'
import { formatDate, t } from '../i18n.ts'
import { listEnd } from '../shell/list-end.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { ghost, listGroup, listRow, primary } from '../ui/kit.ts'
import { reasonLabel } from '../ui/reason-name.ts'
import { staffName } from '../ui/staff-name.ts'
import { empty, notice, tag } from '../ui/states.ts'
import { type ListColumn, table } from '../ui/tables.ts'
import { isShiftClosed, openingTimeText } from './shift-facts.ts'

/** The page of shifts: the current one, earlier ones, and cash that was put in or taken out. */

export type ShiftPageClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'currentShift' | 'money' | 'can' | 'actor' | 'role'
>

/**
 * Counted from the end of the id, so an id with fewer characters, such as s-budi, is shown whole.
 */
const ID_TAIL_LENGTH = 8

/**
 * Adds the optional time that the date column falls back to when a movement has no `at`.
 */
type CashRow = CashMovement & { createdAt?: string }

interface ShiftPageDeps {
  shiftFacts(shift: Shift): Markup[]
}

export function createShiftPage(client: ShiftPageClient, { shiftFacts }: ShiftPageDeps) {
  /** The current shift may be on another till: whoever takes over this one answers for its cash. */
  const canOpenHere = ({ deviceId }: Shift): boolean =>
    Boolean(deviceId) && deviceId !== client.envelope?.deviceId && client.can('shift.manage')

  // The open button appears beside a running shift only if that shift belongs to a different till
  // and the member may manage shifts. A shift without a deviceId doesn't offer it.
  function currentShiftPanel(shift: Shift): Markup {
    const name = staffName(client.state, shift.staffId)
    const date = openingTimeText(shift)
    // Only an explicit true reveals the expected cash, so a shop that has not set this gets the
    // notice too.
    const isExpectedHidden = client.state.settings.showExpectedAtClose !== true
    const startingCash = listRow({
      title: t('zreport.startingCash'),
      trailing: html`<span class="amount">${client.money(shift.startingCash)}</span>`,
    })
    return html`<section class="panel shift-now">
      <header class="shift-head"><h2>${t('shifts.openStatus')} · ${name}</h2><span class="muted">${date}</span></header>
      ${listGroup([startingCash, shiftFacts(shift)], 'shift-facts')}
      ${isExpectedHidden && notice(t('shifts.openNotice', { date, name }))}
      <div class="shift-actions">${canOpenHere(shift) && ghost(t('shifts.open'), 'open-shift')}${client.can('cash.move') && ghost(t('shifts.cashMove'), 'cash-move', { icon: 'cash' })}${canCloseShift(client, shift) && primary(t('shifts.close'), 'close-shift', shift.id)}</div>
    </section>`
  }

  const noShiftPanel = (): Markup =>
    html`<section class="panel shift-gate">${uiIcon('shifts', 'gate-icon')}<p>${t('shifts.none')}</p>${primary(t('shifts.open'), 'open-shift')}</section>`

  function historyRow(shift: Shift): Markup {
    const time = openingTimeText(shift)
    const isClosed = isShiftClosed(shift)
    return listRow({
      leading: uiIcon('shifts'),
      title: time,
      subtitle: `${staffName(client.state, shift.staffId)} · #${shift.id.slice(-ID_TAIL_LENGTH)}`,
      trailing: isClosed ? tag(t('shifts.closed')) : tag(t('shifts.openStatus'), 'green'),
      action: 'shift-detail',
      id: shift.id,
    })
  }

  function historyPanel(): Markup {
    const { shifts } = client.state
    const { activeStore, listLimit } = client.page
    // filter returns a new array, so reversing it leaves the order in the client's state alone.
    const rows = shifts.filter((shift) => shift.storeId === activeStore).reverse()
    const visibleShifts = rows.slice(0, listLimit)
    const list = visibleShifts.length
      ? listGroup(visibleShifts.map(historyRow))
      : empty(t('list.emptyDefault'), '', { icon: 'shifts' })
    return html`<section class="panel"><h2>${t('shifts.session')}</h2>${list}${listEnd(client.state, 'shifts', rows.length, visibleShifts.length)}</section>`
  }

  function movementsPanel(): Markup {
    // reverse works in place, so the list is copied first; otherwise each render would flip the
    // shared state.
    const rows = [...client.state.cashMovements].reverse()
    const visibleRows = rows.slice(0, client.page.listLimit)
    const columns: readonly ListColumn<CashRow>[] = [
      { label: t('common.date'), card: 'title', cell: ({ at, createdAt }) => formatDate(at || createdAt) },
      {
        label: t('common.type'),
        // Whatever isn't 'in' is shown as cash taken out.
        cell: ({ type }) => (type === 'in' ? tag(t('shifts.in'), 'green') : tag(t('shifts.out'), 'orange')),
      },
      { label: t('common.amount'), card: 'amount', cell: ({ amount }) => client.money(amount) },
      // Most cash moves have a reason from the shop's list, and no note.
      {
        label: t('common.note'),
        // The Set drops a note that equals the reason, and the filter drops empty parts: reason
        // Ice, note Ice and member Ana give "Ice · Ana". The name stays outside the Set, so it is
        // kept even if it equals the note.
        cell: ({ reasonId, reason, note, actor }) =>
          [...new Set([reasonLabel(client.state, reasonId, reason), note]), staffName(client.state, actor)]
            .filter(Boolean)
            .join(' · '),
      },
    ]
    return html`<section class="panel cash-moves"><h2>${t('shifts.cashMoves')}</h2>${table(columns, visibleRows)}${listEnd(client.state, 'cashMovements', rows.length, visibleRows.length)}</section>`
  }

  return function renderShifts(): Markup {
    const shift = client.currentShift()
    return html`<main class="main">${shift ? currentShiftPanel(shift) : noShiftPanel()}<div class="columns even">${historyPanel()}${movementsPanel()}</div></main>`
  }
}
