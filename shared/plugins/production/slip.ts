/*
 * Builds slips and returns them; storing them is left to the caller. Station slips mark the lines
 * that conflict with the guests' allergy, and pass slips are then assembled from those finished
 * station slips, so the station slips have to be created first.
 */
import { type Allergy, allergyHits } from '../../catalogue/allergens.ts'
import { clone } from '../../core/json.ts'
import { findById } from '../../core/validate.ts'
import type { Station } from '../../schemas/stations.ts'
import type { Command } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import type { KitchenOrder, SlipKind } from '../../tickets/rows.ts'
import { newSlip, type SlipContent } from '../../tickets/slips.ts'
import { expoStations } from './routing.ts'

/** Creates the slips of one command. Their ids are derived from the command's, so that all devices agree on them. */

interface StationContent extends Omit<SlipContent, 'stationId' | 'previous'> {
  kind: SlipKind
  previous?: KitchenOrder | null
  allergy?: Allergy | null
}

const MAX_COPIES = 3

/**
 * Anything but a whole number from 1 to 3 counts as one copy: 2 stays 2, while 4, 2.5 or an absent
 * value gives 1.
 */
export const stationCopies = ({ copies }: Pick<Station, 'copies'>): number =>
  Number.isInteger(copies) && Number(copies) >= 1 && Number(copies) <= MAX_COPIES ? Number(copies) : 1

export function createStationSlip(
  state: State,
  command: Command,
  station: Station,
  { previous = null, allergy = null, kind, ...content }: StationContent,
  overrides: Partial<KitchenOrder> = {},
): KitchenOrder {
  const lines = content.lines.map((line) => {
    // An item that can't be found is checked as an empty object, so its line stays on the slip.
    const hits = allergyHits(findById(state.items, line.itemId) ?? {}, allergy)
    return hits.length ? { ...line, allergens: hits } : line
  })
  const copies = stationCopies(station)
  // `overrides` comes last and wins over all fields before it, including an allergy set to null.
  return {
    ...newSlip(state, command, `${command.id}:${station.id}`, { ...content, lines, previous, stationId: station.id }),
    kind,
    stationName: station.name || station.id,
    sendId: command.id,
    ...(copies > 1 && { copies }),
    ...(station.printMode === 'item' && { printMode: 'item' }),
    ...(allergy && { allergy: clone(allergy) }),
    ...overrides,
  }
}

/** Creates one slip for each pass, with the dishes of all stations. */
export function createPassSlips(state: State, command: Command, slips: readonly KitchenOrder[]): KitchenOrder[] {
  const [first] = slips
  // Lines are cloned, so the pass slips don't share them with the station slips.
  const lines = slips.flatMap((slip) =>
    slip.lines.map((line) => ({
      ...clone(line),
      stationId: slip.stationId,
      stationName: slip.stationName ?? slip.stationId,
    })),
  )
  if (!first || !lines.length) return []
  // Taken from the first slip alone, so all slips passed in must belong to the same ticket or
  // sale.
  const { ticketId, ticketName, storeId, note, diningOption, allergy } = first
  const header = { ticketId, ticketName, storeId, note, diningOption }
  return expoStations(state).map((pass) => {
    // The allergy is added afterwards instead of being passed in, because the lines already carry
    // their `allergens` from the station slips.
    const slip = createStationSlip(state, command, pass, { ...header, lines, snapshot: [], kind: 'expo' })
    return { ...slip, ...(allergy && { allergy }) }
  })
}
