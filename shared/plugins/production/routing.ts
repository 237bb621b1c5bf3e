import { findById, isActive, roundQuantity } from '../../core/validate.ts'
import type { BasketLine } from '../../sale/rows.ts'
import { pluginActive } from '../../schemas/hooks.ts'
import type { Item } from '../../schemas/items.ts'
import { type Station, stationList } from '../../schemas/stations.ts'
import type { State } from '../../state/model.ts'
import { storeIdOf } from '../../state/shops.ts'
import type { SlipLine, Ticket } from '../../tickets/rows.ts'
import { tableOf } from '../../tickets/seats.ts'
import { freezeTicketLines } from '../../tickets/slips.ts'
import { ownRoute } from './routes.ts'
import { productionSetting } from './settings.ts'

/** Finds the stations that prepare each dish. If they are switched off, the default station takes over. */

export const orderedStations = (state: State): Station[] =>
  [...stationList(state)].sort((a, b) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0))

export const activeStations = (state: State): Station[] => orderedStations(state).filter(isActive)

export const stationKind = ({ kind }: Pick<Station, 'kind'>): 'prep' | 'expo' => (kind === 'expo' ? 'expo' : 'prep')

export const prepStations = (state: State) => activeStations(state).filter((row) => stationKind(row) === 'prep')
/** A pass prepares nothing: it gets a list of what all others prepare. */
export const expoStations = (state: State) => activeStations(state).filter((row) => stationKind(row) === 'expo')

/** Id of the station that the shop chose or, if that is switched off, of the first one. */
export function defaultStation(state: State): string | null {
  const prep = prepStations(state)
  return (findById(prep, productionSetting(state, 'defaultStationId')) ?? prep[0])?.id ?? null
}

/** Falls back to the default station if none of the route is active. An empty route is a choice: served directly. */
export function resolveRoute(state: State, route: readonly string[] | null): string[] {
  if (route?.length === 0) return []
  const prep = prepStations(state)
  const activeIds = (route ?? []).filter((id) => findById(prep, id))
  const fallback = defaultStation(state)
  return activeIds.length ? activeIds : fallback ? [fallback] : []
}

/** The stations that make an item. `from` tells where its route is set. */
export function routeOf(state: State, itemId: string) {
  const item = findById(state.items, itemId)
  const itemRoute = ownRoute(item)
  const route = itemRoute ?? ownRoute(findById(state.categories, item?.categoryId))
  return { stationIds: resolveRoute(state, route), from: itemRoute ? 'item' : route ? 'category' : 'default' } as const
}

/**
 * Id of the zone in which a ticket's guests sit. Null if they have no table, or if the plugin for restaurants is off.
 */
export function ticketZone(state: State, ticket: Pick<Ticket, 'ext' | 'storeId'> | null | undefined): string | null {
  if (!ticket || !pluginActive(state, 'restaurant', storeIdOf(ticket))) return null
  return findById(state.restaurantTables, tableOf(ticket))?.zoneId ?? null
}

/** Replaces stations by those of the zone: the terrace may have a bar of its own. */
export function applyZone(state: State, stationIds: readonly string[], zoneId: string | null): string[] {
  if (!zoneId) return [...stationIds]
  const prep = prepStations(state)
  const findReplacement = (id: string) =>
    prep.find((station) => station.replaces === id && station.zoneIds?.includes(zoneId))
  return [...new Set(stationIds.map((id) => findReplacement(id)?.id ?? id))]
}

/** Chosen options whose group has stations of its own. */
export function optionRoutes(state: State, item: Item | undefined, modifierIds: readonly string[]) {
  const prep = prepStations(state)
  return (item?.modifierGroupIds ?? []).flatMap((id) => {
    const group = findById(state.modifierGroups, id)
    const stationIds = (group?.stationIds ?? []).filter((station) => findById(prep, station))
    const optionIds = (group?.options ?? []).map((option) => option.id).filter((option) => modifierIds.includes(option))
    return group && stationIds.length && optionIds.length ? { group, stationIds, optionIds } : []
  })
}

export interface RoutedPart {
  part: SlipLine
  /** Empty if served directly. */
  stations: string[]
  lineIndex: number
  /** The same dishes are already counted in another part, which other stations make. */
  isCountedElsewhere?: true
}

type OrderedLine = Pick<BasketLine, 'itemId' | 'quantity'> & Partial<BasketLine>

const withStationIds = (dish: SlipLine, stationIds: string[]): SlipLine =>
  stationIds.length > 1 ? { ...dish, stationIds } : dish

/** Splits lines into dishes with their stations. Options that another station prepares are separate parts. */
export function linesParts(state: State, lines: readonly OrderedLine[], zoneId: string | null): RoutedPart[] {
  return lines.flatMap((line, lineIndex) =>
    freezeTicketLines(state, [line], { min: 0 }).flatMap((dish) => {
      const stations = applyZone(state, routeOf(state, dish.itemId).stationIds, zoneId)
      const part = withStationIds(dish, stations)
      const item = findById(state.items, part.itemId)
      const options = optionRoutes(state, item, part.modifierIds).flatMap((route): RoutedPart[] => {
        const optionStations = applyZone(state, route.stationIds, zoneId).filter((id) => !stations.includes(id))
        if (!optionStations.length) return []
        const chosenOptions = part.modifiers.filter(({ id }) => route.optionIds.includes(id))
        const option: SlipLine = {
          ...withStationIds(dish, optionStations),
          key: `${part.key}#${route.group.id}`,
          optionOf: part.key,
          modifierIds: chosenOptions.map(({ id }) => id),
          modifiers: chosenOptions,
        }
        return [{ part: option, stations: optionStations, lineIndex }]
      })
      return [{ part, stations, lineIndex }, ...options]
    }),
  )
}

/** Merges equal dishes into one slip line each, sorted by key. Leaves out quantities of 0 or less. */
export function grouped(rows: ReadonlyArray<readonly [part: SlipLine, quantity: number]>): SlipLine[] {
  const byKey = new Map<string, SlipLine>()
  for (const [part, quantity] of rows) {
    if (!(quantity > 0)) continue
    const line = byKey.get(part.key)
    if (line) line.quantity = roundQuantity(line.quantity + quantity)
    else byKey.set(part.key, { ...part, quantity: roundQuantity(quantity) })
  }
  return [...byKey.values()].sort((a, b) => (a.key < b.key ? -1 : 1))
}
