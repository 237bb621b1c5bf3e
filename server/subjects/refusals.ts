import { omitEmpty } from '../../shared/core/json.ts'
import { sum } from '../../shared/core/money.ts'
import { assertEnum, findById, isPlainObject, objectsIn } from '../../shared/core/validate.ts'
import { calculateSale, computeBasket } from '../../shared/sale/basket.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import { pricingState } from '../../shared/state/snapshot.ts'
import { nameOfTable } from '../../shared/tickets/paid-anyway.ts'
import { paymentSlips, similarSlip } from '../../shared/tickets/same-slip.ts'
import { customerNameIn } from '../../shared/value/describe-move.ts'
import { withOrderAsSold } from '../../shared/value/engagements.ts'
import { findEngagement } from '../../shared/value/orders.ts'
import type { Refusal } from '../../shared/wire/exchange.ts'
import {
  cashlessAmounts,
  cashShare,
  otherMoneyFacts,
  partFacts,
  providerPayments,
  refundFacts,
} from '../../shared/wire/money-facts.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { leavesNoTrace } from '../../shared/wire/transient-commands.ts'
import {
  type Call,
  callingDeviceId,
  isCallingDevice,
  type Routes,
  refuse,
  STAFF_DEVICES,
  trimmedText,
} from '../call.ts'
import type { LoggedRefusal } from '../records.ts'
import type { Shop } from '../shop.ts'
import { createRefusedMoney } from './reconciling-refusals.ts'

/** Logs refused commands with the money that they took, since the owner has to explain the difference. */

function valueOrNull<T>(read: () => T): T | null {
  try {
    return read()
  } catch {
    return null
  }
}

/**
 * Drops a customer and an order that the shop doesn't know, since they may have been refused too. The sale is then
 * priced without them.
 */
function withoutUnknown(state: State, data: ClientCommand['data']): ClientCommand['data'] {
  const { customerId, engagementId, ...rest } = data
  const sale = { ...rest, ...(findById(state.customers, customerId) && { customerId }) }
  if (findEngagement(state, engagementId)) return { ...sale, engagementId }
  return { ...sale, lines: objectsIn(data.lines).map(({ engagementLineId: _ordered, ...line }) => line) }
}

/** The money of a refused command, in total and in cash. Null if it can't be determined. */
function refusedAmounts(shop: Shop, command: ClientCommand): { amount: number | null; cash: number | null } {
  const { type, data, at } = command
  const share = valueOrNull(() => partFacts(shop.state, command))
  if (share) return { amount: share.amount, cash: share.cash }
  const other = valueOrNull(() => refundFacts(shop.state, command) ?? otherMoneyFacts(shop.state, command))
  if (other) return { amount: other.total, cash: other.cash }
  if (type !== 'sale.complete') return { amount: null, cash: null }
  const priceState = () => withOrderAsSold(pricingState(shop.state, shop.catalogueOf(command)?.snapshot), data)
  const sale = withoutUnknown(shop.state, data)
  return {
    amount: valueOrNull(
      () => computeBasket(priceState(), sale, { at }).total - sum(providerPayments(command), (row) => row.amount),
    ),
    cash: valueOrNull(() => cashShare(calculateSale(priceState(), sale, { at }))),
  }
}

/** Details that let other tills return the money. Empty if no money was taken. */
function refusedMoney({ state }: Shop, command: ClientCommand, cash: number | null): Pick<LoggedRefusal, 'money'> {
  const { data, actor: staffId } = command
  const came = valueOrNull(() => cashlessAmounts(state, command)) ?? []
  // The same amount may have left as cash.
  if (sum(came, ({ amount }) => amount) + Number(cash) <= 0) return {}
  const ticketId = trimmedText(data.ticketId)
  const about = {
    shiftId: trimmedText((isPlainObject(data.deposit) ? data.deposit : data).shiftId),
    staffId,
    ticketId,
    table: nameOfTable(state, ticketId, command.at) || customerNameIn(state, data) || undefined,
    reference: trimmedText(paymentSlips(command).find(({ reference }) => reference)?.reference),
    like: similarSlip(state, command) ?? undefined,
  }
  return { money: { came, ...omitEmpty(about) } }
}

/** Tills never send longer texts. The limit stops a stolen key from filling the disk. */
const MAX_TEXT_LENGTH = 200
const truncated = (row: LoggedRefusal): LoggedRefusal =>
  JSON.parse(
    JSON.stringify(row, (_name, value) => (typeof value === 'string' ? value.slice(0, MAX_TEXT_LENGTH) : value)),
  )

function saveRefusal(shop: Shop, command: ClientCommand, principal: Principal, refusal: Refusal): void {
  const { code = '', message = '', status } = refusal
  const deviceId = callingDeviceId(principal, trimmedText(command.deviceId))
  const money = refusedAmounts(shop, command)
  const row = truncated({
    commandId: command.id,
    type: command.type,
    code,
    message,
    status: status ?? null,
    deviceId,
    deviceName: shop.devices.get(deviceId)?.name ?? '',
    actor: trimmedText(command.actor),
    number: trimmedText(command.data.number),
    ...money,
    ...refusedMoney(shop, command, money.cash),
    at: trimmedText(command.at),
    rejectedAt: new Date(shop.now()).toISOString(),
    accepted: false,
    storeId: trimmedText(command.data.storeId) || shop.devices.get(deviceId)?.storeId || MAIN_STORE,
  })
  const previous = shop.refusals.get(row.commandId)
  // The first refusal has the right amount. A later command with the same id must not hide it.
  if (previous && (previous.deviceId !== row.deviceId || previous.amount !== row.amount)) return
  shop.record({ kind: 'refused', row })
}

/** Tills ask about commands of the last hours. */
const MAX_UNLOGGED = 10_000

export function createRefusals(shop: Shop) {
  /** The latest refused commands that need no log entry. Other tills may ask about them until the next restart. */
  const unlogged = new Set<string>()

  function log(command: ClientCommand, principal: Principal, refusal: Refusal): void {
    if (!leavesNoTrace(command, refusal.code)) saveRefusal(shop, command, principal, refusal)
    else if (command.id.length <= MAX_TEXT_LENGTH) unlogged.add(command.id)
    if (unlogged.size > MAX_UNLOGGED) unlogged.delete(unlogged.keys().next().value ?? '')
  }

  /** True if a command was refused and not accepted later. */
  const has = (id: string): boolean => (shop.refusals.has(id) || unlogged.has(id)) && !shop.accepted.has(id)

  return { log, has }
}

export type Refusals = ReturnType<typeof createRefusals>

export function refusalRoutes(shop: Shop): Routes {
  /** Tills may only settle their own refusals. */
  function settleRefusal({ param, body, principal }: Call) {
    const row = shop.refusals.get(param('id'))
    if (!row || !isCallingDevice(principal, row.deviceId)) {
      return refuse(404, 'NOT_FOUND', 'This till was refused no such thing')
    }
    const outcome = assertEnum(body.how, ['returned', 'repaid'], 'how')
    const { settledAt = new Date(shop.now()).toISOString() } = row
    shop.record({ kind: 'refused', row: { ...row, settled: outcome, settledAt } })
    return { ok: true }
  }

  function listRefusals({ query }: Call) {
    const storeId = query.get('storeId')
    const rows = createRefusedMoney(shop)
      .all()
      .filter((row) => !storeId || row.storeId === storeId)
    return { rows: rows.reverse().map((row) => ({ ...row, accepted: shop.accepted.has(row.commandId) })) }
  }

  return {
    'GET /api/rejections': [['owner'], listRefusals],
    'POST /api/rejections/:id/settled': [['owner', 'staff', ...STAFF_DEVICES], settleRefusal],
  }
}
