/*
 * Draws a refused command as an article: what it was, why it was refused, what money is involved
 * and which buttons can follow. The reason and the retry button depend on the same question,
 * whether the author can still send the command; if not, a manager is offered to take it over.
 * Otherwise the advice for the code comes first, and the general error text is the fallback.
 * Nothing is sent or stored here, as the buttons only carry an action name and an id. The smaller
 * helpers for labels, subjects and manager checks are exported for other views.
 */
import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { findTableName } from '../../shared/plugins/restaurant/floor.ts'
import { rowsOf } from '../../shared/schemas/fields.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import { findDuplicateReceipt } from '../../shared/tickets/paid-anyway.ts'
import { lineChanges, linesOf } from '../../shared/tickets/table-work.ts'
import { customerNameIn } from '../../shared/value/describe-move.ts'
import type { Client } from '../client/client.ts'
import { refusalError } from '../client/error-text.ts'
import { typedValues } from '../client/refusal-words.ts'
import { findDrawerShift, isCashier } from '../device/drawers.ts'
import type { Conflict, RejectedRow } from '../device/envelope.ts'
import { APPROVAL_CODES, canSignAgain, RESIGN_CODES } from '../device/refused/sign-again.ts'
import { restOfRefusal, totalOf } from '../device/refused/similar-slip.ts'
import { createWaitReasons, type WaitReason } from '../device/wait-reasons.ts'
import { formatDate, formatNumber, signedMoney, t, tIf } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost, listRow, primary, statusLine } from '../ui/kit.ts'
import { methodName } from '../ui/method-name.ts'
import { staffName } from '../ui/staff-name.ts'
import { tag } from '../ui/states.ts'
import { moneyBox } from './money-box.ts'
import { createRefusalAdvice, dishesText, ownRefundNote } from './refused-advice.ts'

/** Shows a refused command with its reason and the next steps. */

type AtTill = Pick<Client, 'state' | 'envelope'>
type RowClient = AtTill & Pick<Client, 'money' | 'errorText' | 'now'>

/**
 * These codes alone don't mean that the author has no drawer. `hasNoDrawer` also checks that no
 * other shift of theirs could take the command.
 */
const DRAWER_CODES: readonly string[] = ['SHIFT_CLOSED', 'UNKNOWN_SHIFT']

/** The author lacked a permission, as when a waiter removed the last dish of a table. */
const DENIED_CODES: readonly string[] = ['STAFF_PERMISSION_DENIED', 'FORBIDDEN']

/**
 * Falls back to the raw type, so that a command without a translation still has a heading.
 */
export const commandLabel = (type: string): string => tIf(`syncStatus.type.${type}`) ?? type

/**
 * An empty string gives the dash too, just like null and undefined.
 */
export const timeText = (instant: string | null | undefined) => (instant ? formatDate(instant) : '—')

/** The name of a row in the shop's setup, such as an item. */
const setupRowName = (state: State, { entity, data }: ClientCommand): string | undefined =>
  typeof entity === 'string'
    ? findById(rowsOf<{ id: string; name?: string }>({ ...state }, entity), data.id)?.name
    : undefined

/** The table, order, account or item that a refusal is about. The row has the name of a table that is closed by now. */
export const refusalSubject = (state: State, { command, table }: RejectedRow): string | null =>
  setupRowName(state, command) ?? findTableName(state, command.data) ?? table ?? customerNameIn(state, command.data)

/** Empty for a missing PIN, which has its own button. */
export const waitText = (wait: WaitReason | null): string =>
  wait && wait !== 'pin' ? t(`syncStatus.waits.${wait}`) : ''

/** Conflicts from the last sync. */
export const conflictRows = ({ errorText }: Pick<Client, 'errorText'>, conflicts: readonly Conflict[]): Markup[] =>
  conflicts.map(({ error, code, detail }) =>
    listRow({ title: statusLine(errorText(refusalError(error, { code, detail })), 'error') }),
  )

/** The author has left the team. */
const hasLeft = (state: State, row: RejectedRow): boolean =>
  RESIGN_CODES.includes(row.code) && !canSignAgain(state, row)

/**
 * The cashier's drawer has been counted, and they have no other. False if others have paid for the dishes, since then
 * the sale must not be booked.
 */
function hasNoDrawer({ state, envelope }: AtTill, { code, command }: RejectedRow): boolean {
  // Commands on a shift itself, such as `shift.close`, don't count as lacking a drawer.
  const isShift = command.type.startsWith('shift.')
  // Without an envelope there are no shifts to look up, so the answer is false instead of a guess.
  if (!envelope || !DRAWER_CODES.includes(code) || isShift || findDuplicateReceipt(state, command)) return false
  // A command that names no store is checked against the main one.
  const shop = String(command.data.storeId ?? MAIN_STORE)
  return isCashier(state, command.actor, shop) && !findDrawerShift(envelope, shop, command)
}

/** True if the author can't send it again, so that a manager has to. */
export const isForManager = (client: AtTill, row: RejectedRow): boolean =>
  DENIED_CODES.includes(row.code) || hasLeft(client.state, row) || hasNoDrawer(client, row)

/**
 * Binds the client once, and returns the function that draws a row. That function reads
 * `client.state` at each call, so a redraw follows the current state.
 */
export function createRefusedRow(client: RowClient) {
  const adviceOn = createRefusalAdvice(client)

  // Returns the lines that say what the command contained. A line may be empty, and the template
  // below skips it.
  function dishTexts({ type, data }: ClientCommand): string[] {
    const { state } = client
    // A change of the setup has typed fields instead of dishes.
    if (type === 'entity.upsert') return typedValues(data)
    // Outside of tickets, the dishes are followed by the note. A missing note becomes an empty
    // string and so isn't drawn as "undefined".
    if (!type.startsWith('ticket.')) return [dishesText(state, linesOf(data)), String(data.note ?? '')]
    // A ticket command can both add and remove dishes, so each side gets its own line, and a side
    // without dishes gets none.
    const { added, removed } = lineChanges({ type, data } as ClientCommand)
    const [addedDishes, removedDishes] = [dishesText(state, added), dishesText(state, removed)]
    return [
      addedDishes && t('syncStatus.ordered', { dishes: addedDishes }),
      removedDishes && t('syncStatus.takenOff', { dishes: removedDishes }),
    ]
  }

  return function rejectedRow(row: RejectedRow): Markup {
    const { id, code, status, message, command, sale, kept, at } = row
    const { state } = client
    const { number } = command.data
    // A missing or non-numeric quantity counts as 0, since a single NaN would spoil the sum:
    // quantities of 2, undefined and '1' give 3.
    const units = sum(linesOf(command.data), ({ quantity }) => Number(quantity) || 0)
    const table = refusalSubject(state, row)
    // `filter(Boolean)` drops the facts that don't apply. The number is compared with undefined,
    // so that 0 would still show as #0, and units are compared with 0, so that negative quantities
    // still show. A total of -25,000 goes through `signedMoney`, and one of 0 or more through
    // `client.money`.
    const facts = [
      number !== undefined && `#${number}`,
      table,
      sale && units !== 0 && t('common.items', { count: formatNumber(units) }),
      sale && (sale.total < 0 ? signedMoney(sale.total, client.money) : client.money(sale.total)),
    ].filter(Boolean)
    const name = staffName(state, command.actor)
    // Prefers the time in the command itself, and uses that of the row only if the command has
    // none.
    const details = [timeText(command.at ?? at), name, code].filter(Boolean).join(' · ')
    const findMethodName = (methodId: string) => methodName(state, { methodId })
    const placeholders = { name }
    // The first match wins if several apply. These are the three checks of `isForManager`, so
    // change both together: this text decides which button is drawn, but the sender calls
    // `isForManager` to decide whether a manager takes over.
    const takeOverReason =
      (hasLeft(state, row) && t('syncStatus.hasLeft', placeholders)) ||
      (hasNoDrawer(client, row) && t('syncStatus.hasNoDrawer', placeholders)) ||
      (DENIED_CODES.includes(code) && t('syncStatus.notAllowed', placeholders))
    const advice = adviceOn(state, row)
    const refunded = ownRefundNote(client, row)
    // Without an envelope this is null, and nothing is drawn.
    const waitingFor = client.envelope && waitText(createWaitReasons(client.envelope, client.now())(row))
    const refusalReason = advice?.text ?? client.errorText(refusalError(message, { code, status }))
    // The reason for a takeover replaces any other. If the refund note is about something past,
    // the refusal reason is left out and the note stands alone.
    const reason = takeOverReason || (!refunded?.isPast && refusalReason)
    // Offers one way forward: open the receipt, sign again, or approve. Keeping is offered next to
    // the first and last of these, unless the row is already kept.
    const mainActions = () => {
      // If the advice points to a receipt, the template also leaves out the retry button, so this
      // row offers no way to send the command again.
      if (advice?.receipt) {
        return html`${primary(t('syncStatus.openReceipt'), 'receipt', advice.receipt)}${!kept && ghost(t('syncStatus.keep'), 'sync-keep', { id })}`
      }
      // Signing again comes before approval, and without a button to keep the row.
      if (canSignAgain(state, row)) return primary(t('syncStatus.resign'), 'sync-resign', id)
      // A manager may decline. Then the row can still be kept.
      const approve = APPROVAL_CODES.includes(code) && primary(t('approval.approve'), 'sync-approve', id)
      return html`${approve}${!kept && ghost(t('syncStatus.keep'), 'sync-keep', { id })}`
    }
    // Both variants trigger `sync-retry`, and the sender works out what that means for the row.
    // Only the wording and the weight of the button differ here.
    const retryButton = takeOverReason
      ? primary(t('syncStatus.takeOver'), 'sync-retry', id)
      : ghost(t(code === 'DELIVERY_RECEIVED' ? 'syncStatus.anotherVan' : 'syncStatus.retry'), 'sync-retry', { id })
    return html`<article class="refusal stack" data-rejected="${id}" data-code="${code}">
      <div class="refusal-head"><p><b>${commandLabel(command.type)}</b>${facts.map((fact) => ` · ${fact}`)} ${kept && tag(t('syncStatus.kept'), 'orange')}</p><p class="muted">${details}</p></div>
      ${dishTexts(command).map((text) => text && html`<p>${text}</p>`)}
      ${reason && html`<p>${reason}</p>`}
      ${refunded && html`<p>${refunded.text}</p>`}
      ${waitingFor && html`<p>${waitingFor}</p>`}
      ${moneyBox(row, { money: client.money, methodName: findMethodName, time: timeText, rest: totalOf(restOfRefusal(state, row)) })}
      <div class="ways wrap">${mainActions()}${!advice?.receipt && retryButton}</div>
    </article>`
  }
}
