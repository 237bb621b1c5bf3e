import { roleBase, staffRole } from '../../shared/access/roles.ts'
import { ticketsWith } from '../../shared/catalogue/as-ordered.ts'
import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import type { Client } from '../app/client.ts'
import { refusalError } from '../app/error-text.ts'
import type { RejectedRow } from '../device/envelope.ts'
import { APPROVAL_CODES, canSignAgain, RESIGN_CODES } from '../device/sign-again.ts'
import { changesOf, linesOf } from '../device/table-work.ts'
import { formatDate, formatNumber, t, tIf } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost, primary } from '../ui/kit.ts'
import { methodName } from '../ui/method-name.ts'
import { tag } from '../ui/states.ts'
import { moneyBox } from './money-box.ts'

/** One thing that the server refused: what it was about, why, and the way on. */

type RowClient = Pick<Client, 'state' | 'money' | 'errorText'>

/** What another till changed at the table meanwhile. */
const TABLE_CODES: readonly string[] = [
  'TICKET_REVISION_CONFLICT',
  'TICKET_CLOSED',
  'TICKET_HAS_PAYMENTS',
  'TICKET_TOTAL_BELOW_PAID',
  'UNKNOWN_TICKET',
]

/** A dish that was taken off the menu while its guests ordered it. */
const OFF_CODES: readonly string[] = ['ITEM_INACTIVE', 'MENU_CHOICE_UNAVAILABLE', 'COMPONENT_UNAVAILABLE']

/** Somebody else gave back the same meanwhile. */
const TWICE_CODES: readonly string[] = ['REFUND_EXCEEDS_SOLD', 'VOID_NOT_ALLOWED']

const DRAWER_CODES: readonly string[] = ['SHIFT_CLOSED', 'UNKNOWN_SHIFT']

const ORDERS: readonly string[] = ['ticket.save', 'ticket.lines.add']

export const commandLabel = (type: string): string => tIf(`syncStatus.type.${type}`) ?? type

export const time = (instant: string | null | undefined) => (instant ? formatDate(instant) : '—')

/** Signed by somebody who is no longer on the team. */
const hasLeft = (state: State, row: RejectedRow): boolean =>
  RESIGN_CODES.includes(row.code) && !canSignAgain(state, row)

/** A cashier's drawer was counted meanwhile, and they have no other. */
function hasNoDrawer(state: State, { code, command: { type, actor, data } }: RejectedRow): boolean {
  if (!DRAWER_CODES.includes(code) || type.startsWith('shift.')) return false
  const shop = String(data.storeId ?? MAIN_STORE)
  const role = staffRole(state, findById(state.staff, actor), shop)
  const isTheirs = (shift: State['shifts'][number]) =>
    shift.status === 'open' && shift.storeId === shop && shift.staffId === actor
  return roleBase(state, role) === 'cashier' && !state.shifts.some(isTheirs)
}

/** Its author can't send it again: a manager books it. */
export const isForManager = (state: State, row: RejectedRow): boolean => hasLeft(state, row) || hasNoDrawer(state, row)

function dishNames({ items }: State, lines: readonly BasketLine[]): string {
  const nameOf = ({ itemId, variantId, quantity }: BasketLine) => {
    const item = findById(items, itemId)
    const variant = findById(item?.variants, variantId)?.name
    return `${formatNumber(quantity)} × ${item?.name ?? itemId}${variant ? ` (${variant})` : ''}`
  }
  return lines
    .filter(({ itemId }) => itemId)
    .map(nameOf)
    .join(', ')
}

/** The open tables that hold these dishes by now. */
function tablesWith(state: State, { data }: ClientCommand, dishes: readonly BasketLine[]): string {
  const holding = ticketsWith(state, data.ticketId ?? data.id).filter(({ lines }) =>
    lines.some(({ itemId }) => dishes.some((dish) => dish.itemId === itemId)),
  )
  return [...new Set(holding.map(({ name }) => name || t('common.openTicket')))].join(', ')
}

export function createRefusedRow(client: RowClient) {
  /** What somebody can do about a table that others have changed. */
  function wayOn({ code, command, sale }: RejectedRow): string | null {
    const { state } = client
    const { type, data } = command
    if (type === 'sale.refund' && TWICE_CODES.includes(code)) return t('syncStatus.givenTwice')
    if (code === 'TABLE_OCCUPIED') return t('syncStatus.twoBills')
    if (OFF_CODES.includes(code) && ORDERS.includes(type)) return t('syncStatus.switchedOff')
    if (!TABLE_CODES.includes(code)) return null
    if (sale) {
      const tables = tablesWith(state, command, linesOf(data))
      return tables ? t('syncStatus.collectAt', { tables }) : t('syncStatus.collectNowhere')
    }
    const { added, takenOff } = changesOf(command)
    if (ORDERS.includes(type) && code === 'TICKET_CLOSED' && added.length) return t('syncStatus.nextOrder')
    const tables = tablesWith(state, command, takenOff)
    return tables ? t('syncStatus.changeAt', { tables }) : null
  }

  function dishes({ type, data }: ClientCommand): string[] {
    const { state } = client
    if (!type.startsWith('ticket.')) return [dishNames(state, linesOf(data))]
    const { added, takenOff } = changesOf({ type, data } as ClientCommand)
    const [more, less] = [dishNames(state, added), dishNames(state, takenOff)]
    return [more && t('syncStatus.ordered', { dishes: more }), less && t('syncStatus.takenOff', { dishes: less })]
  }

  return function rejectedRow(row: RejectedRow): Markup {
    const { id, code, status, message, command, sale, kept, at } = row
    const { state } = client
    const { name, number } = command.data
    const units = sum(linesOf(command.data), ({ quantity }) => Number(quantity) || 0)
    const table = findById(state.tickets, command.data.ticketId ?? command.data.id)?.name ?? name
    const facts = [
      number !== undefined && `#${number}`,
      table,
      sale && units !== 0 && t('common.items', { count: formatNumber(units) }),
      sale && client.money(sale.total),
    ].filter(Boolean)
    const author = findById(state.staff, command.actor)
    const trail = [time(command.at ?? at), author?.name ?? command.actor, code].filter(Boolean).join(' · ')
    const nameOf = (methodId: string) => methodName(state, { methodId })
    const who = { name: author?.name ?? command.actor }
    const left =
      (hasLeft(state, row) && t('syncStatus.hasLeft', who)) ||
      (hasNoDrawer(state, row) && t('syncStatus.hasNoDrawer', who))
    const reason = left || (wayOn(row) ?? client.errorText(refusalError(message, { code, status, detail: message })))
    const help = () => {
      if (canSignAgain(state, row)) return primary(t('syncStatus.resign'), 'sync-resign', id)
      // A manager may say no: then it is kept, as any other.
      const approve = APPROVAL_CODES.includes(code) && primary(t('approval.approve'), 'sync-approve', id)
      return html`${approve}${!kept && ghost(t('syncStatus.keep'), 'sync-keep', { id })}`
    }
    const again = left
      ? primary(t('syncStatus.takeOver'), 'sync-retry', id)
      : ghost(t('syncStatus.retry'), 'sync-retry', { id })
    return html`<article class="refusal" data-rejected="${id}" data-code="${code}">
      <div class="refusal-head"><p><b>${commandLabel(command.type)}</b>${facts.map((fact) => ` · ${fact}`)} ${kept && tag(t('syncStatus.kept'), 'orange')}</p><p class="muted">${trail}</p></div>
      ${dishes(command).map((text) => text && html`<p class="refusal-dishes">${text}</p>`)}
      ${reason && html`<p>${reason}</p>`}
      ${moneyBox(row, { money: client.money, methodName: nameOf, time })}
      <div class="refusal-actions">${help()}${again}</div>
    </article>`
  }
}
