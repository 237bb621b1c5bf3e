import { optionLabels } from '../../shared/catalogue/modifiers.ts'
import { SEEDED_TYPE_LABELS } from '../../shared/catalogue/order-type-label.ts'
import type { OrderType } from '../../shared/schemas/order-types.ts'
import { DEFAULT_STATIONS, stationList } from '../../shared/schemas/stations.ts'
import type { State } from '../../shared/state/model.ts'
import type { KitchenOrder, SlipLine } from '../../shared/tickets/rows.ts'
import { formatNumber, type TextKey, t, tIf } from '../i18n.ts'
import { joinFacts } from '../ui/html.ts'
import { reasonLabel } from '../ui/reason-name.ts'

/** Texts of slips, the same on the screen and on paper. */

type FindOrderType = (slip: KitchenOrder) => OrderType | null

let findOrderType: FindOrderType = () => null

/** Sets the function that finds the order type of a slip. Only the till knows it, while the slip's ticket is open. */
export function bindKitchenOrderTypes(resolve: unknown): void {
  findOrderType = typeof resolve === 'function' ? (resolve as FindOrderType) : () => null
}

/** Seeded stations are named in the device's language until the shop renames them. */
const hasSeededName = (id: string, name: string | undefined): boolean =>
  DEFAULT_STATIONS.some((station) => station.id === id && (!name || station.name === name))

const defaultStationName = (id: string): string => t(id === 'bar' ? 'common.bar' : 'common.kitchen')

export function stationName(state: State, id: string): string {
  const name = stationList(state).find((station) => station.id === id)?.name
  return hasSeededName(id, name) ? defaultStationName(id) : name || id
}

/** The station's name as stored on a slip, or on a line that the pass receives. */
export const stationLabel = ({
  stationId = 'kitchen',
  stationName: name,
}: Pick<SlipLine, 'stationId' | 'stationName'>) =>
  name && !hasSeededName(stationId, name) ? name : defaultStationName(stationId)

export const ticketTitle = (name: string | undefined): string => name || t('common.openTicket')

function diningLabel(option: string | undefined): string {
  const seededKey = SEEDED_TYPE_LABELS[option as keyof typeof SEEDED_TYPE_LABELS]
  return seededKey ? t(seededKey) : option || t('common.takeaway')
}

/** Empty for a message, which has no dining option: its guests may well eat here. */
export const orderTypeLabel = (slip: KitchenOrder): string =>
  findOrderType(slip)?.name || (slip.kind === 'message' ? '' : diningLabel(slip.diningOption))

/**
 * The banner of a slip's order type, in capitals, or an empty text. Delivery platforms always have one, since their
 * riders ask by the platform's name.
 */
export function typeBanner(slip: KitchenOrder): string {
  const type = findOrderType(slip)
  if (!type || (type.kind !== 'platform' && !type.slipBanner)) return ''
  return (type.slipBanner || type.name || type.key || '').toUpperCase()
}

/** Names the reason in the language of this device, instead of the one that sent the slip. */
function cancelledText(state: State, cancel: KitchenOrder, text: TextKey = 'kitchen.slip.cancelled'): string {
  const name = reasonLabel(state, cancel.reasonId, cancel.reason)
  return joinFacts([t(text), name && t('kitchen.slip.reason', { reason: name })])
}

/** Says that dishes on a card were cancelled, and why. "Partly" if others are still to be made. */
export const cancellationText = (state: State, cancel: KitchenOrder, { lines }: KitchenOrder): string =>
  cancelledText(
    state,
    cancel,
    lines.some(({ quantity }) => quantity > 0) ? 'kitchen.slip.partlyCancelled' : 'kitchen.slip.cancelled',
  )

/**
 * Says if a slip is a message, for the pass, cancelled or moved. Names the previous table on any slip after a move,
 * since the move itself may send none.
 */
export function slipBanner(state: State, slip: KitchenOrder): string {
  const { kind, previousTicketName, ticketName } = slip
  if (kind === 'message') return t('kitchen.slip.message')
  if (kind === 'expo') return t('kitchen.slip.expo')
  const moved = kind === 'move' || (previousTicketName !== undefined && previousTicketName !== ticketName)
  return joinFacts([
    kind === 'cancel' && cancelledText(state, slip),
    moved && t('kitchen.slip.moved', { from: ticketTitle(previousTicketName), to: ticketTitle(ticketName) }),
  ])
}

export const allergenName = (id: string): string => tIf(`allergen.${id}`) ?? id
const allergenNames = (ids: readonly string[] | undefined): string => (ids ?? []).map(allergenName).join(', ')

export function allergyText({ allergy }: Pick<KitchenOrder, 'allergy'>): string {
  if (!allergy) return ''
  return [t('kitchen.slip.allergy'), allergenNames(allergy.allergens), allergy.note].filter(Boolean).join(' · ')
}

export const allergenMark = ({ allergens }: SlipLine): string =>
  allergens?.length ? t('kitchen.print.allergen', { allergens: allergenNames(allergens) }) : ''

/** "Table 9", or "1 × Table 9" if only some of the dishes are there. */
export function elsewhereText({ quantity, elsewhere }: SlipLine): string {
  if (!elsewhere) return ''
  const place = ticketTitle(elsewhere.ticketName)
  return elsewhere.quantity < quantity ? `${formatNumber(elsewhere.quantity)} × ${place}` : place
}

/** "2 × Satay, 1 × Iced tea · Large". */
export const dishNames = (lines: readonly SlipLine[]): string =>
  lines
    .map((line) => `${quantityText(line)} × ${line.name}${line.variantName ? ` · ${line.variantName}` : ''}`)
    .join(', ')

export const lineOptions = ({ modifiers }: SlipLine): string[] => optionLabels(modifiers ?? [])

export const quantityText = ({ quantity }: SlipLine): string => formatNumber(Math.abs(quantity))

const STATUS_KEYS: Record<KitchenOrder['status'], TextKey> = {
  new: 'kitchen.status.new',
  preparing: 'kitchen.status.preparing',
  ready: 'kitchen.status.ready',
  served: 'kitchen.status.served',
  cancelled: 'common.cancelled',
}

export const slipStatusText = ({ status }: KitchenOrder): string => t(STATUS_KEYS[status])
