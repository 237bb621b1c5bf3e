import type { CashMovement, Shift } from '../../shared/cash/rows.ts'
import type { Client } from '../client/client.ts'
import { canCloseShift } from '../client/money-shift.ts'
import { formatDate, t } from '../i18n.ts'
import { listEnd } from '../shell/list-end.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { ghost, listGroup, listRow, primary } from '../ui/kit.ts'
import { staffName } from '../ui/staff-name.ts'
import { empty, notice, tag } from '../ui/states.ts'
import { type ListColumn, table } from '../ui/tables.ts'
import { isShiftClosed, openingTime } from './shift-facts.ts'

/** The page of the shifts: the one at work, those before it, and the cash that went in and out. */

export type ShiftPageClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'currentShift' | 'money' | 'can' | 'actor' | 'role'
>

const ID_TAIL = 8

type CashRow = CashMovement & { createdAt?: string }

export function createShiftPage(client: ShiftPageClient, shiftFacts: (shift: Shift) => Markup[]) {
  /** Whoever takes over a till has its cash to answer for, though a colleague's shift is open at another one. */
  const opensHere = ({ deviceId }: Shift): boolean =>
    Boolean(deviceId) && deviceId !== client.envelope?.deviceId && client.can('shift.manage')

  function current(shift: Shift): Markup {
    const name = staffName(client.state, shift.staffId)
    const date = openingTime(shift)
    const hidden = client.state.settings.showExpectedAtClose !== true
    const startingCash = listRow({
      title: t('zreport.startingCash'),
      trailing: html`<span class="amount">${client.money(shift.startingCash)}</span>`,
    })
    return html`<section class="panel shift-now">
      <header class="shift-head"><h2>${t('shifts.openStatus')} · ${name}</h2><span class="muted">${date}</span></header>
      ${listGroup([startingCash, shiftFacts(shift)], 'shift-facts')}
      ${hidden && notice(t('shifts.openNotice', { date, name }))}
      <div class="shift-actions">${opensHere(shift) && ghost(t('shifts.open'), 'open-shift')}${client.can('cash.move') && ghost(t('shifts.cashMove'), 'cash-move', { icon: 'cash' })}${canCloseShift(client, shift) && primary(t('shifts.close'), 'close-shift', shift.id)}</div>
    </section>`
  }

  const none = (): Markup =>
    html`<section class="panel shift-gate">${uiIcon('shifts', 'gate-icon')}<p>${t('shifts.none')}</p>${primary(t('shifts.open'), 'open-shift')}</section>`

  function historyRow(shift: Shift): Markup {
    const time = openingTime(shift)
    const closed = isShiftClosed(shift)
    return listRow({
      leading: uiIcon('shifts'),
      title: time,
      subtitle: `${staffName(client.state, shift.staffId)} · #${shift.id.slice(-ID_TAIL)}`,
      trailing: closed ? tag(t('shifts.closed')) : tag(t('shifts.openStatus'), 'green'),
      action: 'shift-detail',
      id: shift.id,
    })
  }

  function history(): Markup {
    const { shifts } = client.state
    const { activeStore, listLimit } = client.page
    const rows = shifts.filter((shift) => shift.storeId === activeStore).reverse()
    const shown = rows.slice(0, listLimit)
    const list = shown.length ? listGroup(shown.map(historyRow)) : empty(t('list.emptyDefault'), '', { icon: 'shifts' })
    return html`<section class="panel"><h2>${t('shifts.session')}</h2>${list}${listEnd(client.state, 'shifts', rows.length, shown.length)}</section>`
  }

  function movements(): Markup {
    const rows = [...client.state.cashMovements].reverse()
    const shown = rows.slice(0, client.page.listLimit)
    const columns: readonly ListColumn<CashRow>[] = [
      { label: t('common.date'), card: 'title', cell: ({ at, createdAt }) => formatDate(at || createdAt) },
      {
        label: t('common.type'),
        cell: ({ type }) => (type === 'in' ? tag(t('shifts.in'), 'green') : tag(t('shifts.out'), 'orange')),
      },
      { label: t('common.amount'), card: 'amount', cell: ({ amount }) => client.money(amount) },
      // Most is chosen from the shop's list of reasons, and nothing is typed.
      {
        label: t('common.note'),
        cell: ({ reason, note, actor }) =>
          [...new Set([reason, note]), staffName(client.state, actor)].filter(Boolean).join(' · '),
      },
    ]
    return html`<section class="panel cash-moves"><h2>${t('shifts.cashMoves')}</h2>${table(columns, shown)}${listEnd(client.state, 'cashMovements', rows.length, shown.length)}</section>`
  }

  return function renderShifts(): Markup {
    const shift = client.currentShift()
    return html`<main class="main">${shift ? current(shift) : none()}<div class="columns even">${history()}${movements()}</div></main>`
  }
}
