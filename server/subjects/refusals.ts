import { omitEmpty } from '../../shared/core/json.ts'
import { sum } from '../../shared/core/money.ts'
import { rowsWith } from '../../shared/core/row-index.ts'
import { assertEnum, findById, isPlainObject } from '../../shared/core/validate.ts'
import { tableNamed } from '../../shared/plugins/restaurant/floor.ts'
import { calculateSale, computeBasket } from '../../shared/sale/basket.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import { pricingState } from '../../shared/state/snapshot.ts'
import { paymentSlips, similarSlip } from '../../shared/tickets/same-slip.ts'
import { linesOf } from '../../shared/tickets/table-work.ts'
import { customerNameIn } from '../../shared/value/about-line.ts'
import { withOrderAsSold } from '../../shared/value/engagements.ts'
import { findEngagement } from '../../shared/value/orders.ts'
import type { Refusal } from '../../shared/wire/exchange.ts'
import {
  cameBy,
  cashShare,
  listedElsewhere,
  outsideFacts,
  partFacts,
  refundFacts,
} from '../../shared/wire/money-facts.ts'
import { leavesNoTrace } from '../../shared/wire/passing.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { type Call, type Routes, refuse, textOf, WORKED_ON } from '../call.ts'
import type { LoggedRefusal } from '../records.ts'
import type { Shop } from '../shop.ts'
import { createReconcilingRefusals } from './reconciling-refusals.ts'

/** What the shop refused, with the money that it had taken: the owner has to explain what is missing. */

function orNull<T>(read: () => T): T | null {
  try {
    return read()
  } catch {
    return null
  }
}

/** A sale without the customer and the order that the shop refused before it: its goods are then priced like any others. */
function withKnown(state: State, data: ClientCommand['data']): ClientCommand['data'] {
  const { customerId, engagementId, ...sale } = data
  const known = { ...sale, ...(findById(state.customers, customerId) && { customerId }) }
  if (findEngagement(state, engagementId)) return { ...known, engagementId }
  return { ...known, lines: linesOf(data).map(({ engagementLineId: _ordered, ...line }) => line) }
}

/** How much money a refused command had taken or given back, and how much of that in cash; null where nobody can tell. */
function refusedSum(shop: Shop, command: ClientCommand): { amount: number | null; cash: number | null } {
  const { type, data, at } = command
  const part = orNull(() => partFacts(shop.state, command))
  if (part) return { amount: part.amount, cash: part.cash }
  const other = orNull(() => refundFacts(shop.state, command) ?? outsideFacts(shop.state, command))
  if (other) return { amount: other.total, cash: other.cash }
  if (type !== 'sale.complete') return { amount: null, cash: null }
  const known = () => withOrderAsSold(pricingState(shop.state, shop.catalogueOf(command)?.snapshot), data)
  const sold = withKnown(shop.state, data)
  return {
    amount: orNull(
      () => computeBasket(known(), sold, { at }).total - sum(listedElsewhere(command), (row) => row.amount),
    ),
    cash: orNull(() => cashShare(calculateSale(known(), sold, { at }))),
  }
}

/** What other tills have to know of money that a refused command had taken; nothing where it took none, or gave back more. */
function takenWith({ state }: Shop, command: ClientCommand, cash: number | null): Pick<LoggedRefusal, 'money'> {
  const { data, actor: staffId } = command
  const came = orNull(() => cameBy(state, command)) ?? []
  // As much cash may have left the drawer.
  if (sum(came, ({ amount }) => amount) + Number(cash) <= 0) return {}
  const ticketId = textOf(data.ticketId)
  // The table may be closed by now: the last slip for the kitchen has its name.
  const slip = rowsWith(state.kitchenOrders, 'ticketId', ticketId).at(-1)
  const known = {
    shiftId: textOf((isPlainObject(data.deposit) ? data.deposit : data).shiftId),
    staffId,
    ticketId,
    table: tableNamed(state, { ticketId }) ?? slip?.ticketName ?? customerNameIn(state, data) ?? undefined,
    reference: textOf(paymentSlips(command).find(({ reference }) => reference)?.reference),
    like: similarSlip(state, command) ?? undefined,
  }
  return { money: { came, ...omitEmpty(known) } }
}

/** No till sends longer words: with a stolen key, somebody could fill the shop's file. */
const LONGEST = 200
const inShort = (row: LoggedRefusal): LoggedRefusal =>
  JSON.parse(JSON.stringify(row, (_name, value) => (typeof value === 'string' ? value.slice(0, LONGEST) : value)))

function keepRefusal(shop: Shop, command: ClientCommand, principal: Principal, refusal: Refusal): void {
  const { code = '', message = '', status } = refusal
  // The till that signed in, not the one that the command names: nobody makes another till explain missing money.
  const deviceId = principal.deviceId ?? textOf(command.deviceId)
  const money = refusedSum(shop, command)
  const row = inShort({
    commandId: command.id,
    type: command.type,
    code,
    message,
    status: status ?? null,
    deviceId,
    deviceName: shop.devices.get(deviceId)?.name ?? '',
    actor: textOf(command.actor),
    number: textOf(command.data.number),
    ...money,
    ...takenWith(shop, command, money.cash),
    at: textOf(command.at),
    rejectedAt: new Date(shop.now()).toISOString(),
    accepted: false,
    storeId: textOf(command.data.storeId) || shop.devices.get(deviceId)?.storeId || MAIN_STORE,
  })
  const before = shop.refusals.get(row.commandId)
  // The first refusal tells what money was taken. A later command with the same id must not hide that.
  if (before && (before.deviceId !== row.deviceId || before.amount !== row.amount)) return
  shop.keep({ kind: 'refused', row })
}

export function createRefusals(shop: Shop) {
  /** Refused since the server started, and not worth a row: other tills of the room needn't wait for these. */
  const lapsed = new Set<string>()

  function note(command: ClientCommand, principal: Principal, refusal: Refusal): void {
    if (leavesNoTrace(command, refusal.code)) lapsed.add(command.id)
    else keepRefusal(shop, command, principal, refusal)
  }

  /** Whether a command was refused, and not taken since. */
  const has = (id: string): boolean => (shop.refusals.has(id) || lapsed.has(id)) && !shop.accepted.has(id)

  return { note, has }
}

export type Refusals = ReturnType<typeof createRefusals>

export function refusalRoutes(shop: Shop): Routes {
  /** Each till settles what it took itself. */
  function settled({ param, body, principal }: Call) {
    const row = shop.refusals.get(param('id'))
    const isOwn = row && (principal.kind === 'owner' || principal.deviceId === row.deviceId)
    if (!isOwn) return refuse(404, 'NOT_FOUND', 'This till was refused no such thing')
    const how = assertEnum(body.how, ['returned', 'repaid'], 'how')
    const { settledAt = new Date(shop.now()).toISOString() } = row
    shop.keep({ kind: 'refused', row: { ...row, settled: how, settledAt } })
    return { ok: true }
  }

  function list({ query }: Call) {
    const storeId = query.get('storeId')
    const rows = createReconcilingRefusals(shop)
      .all()
      .filter((row) => !storeId || row.storeId === storeId)
    return { rows: rows.reverse().map((row) => ({ ...row, accepted: shop.accepted.has(row.commandId) })) }
  }

  return {
    'GET /api/rejections': [['owner'], list],
    'POST /api/rejections/:id/settled': [['owner', 'staff', ...WORKED_ON], settled],
  }
}
