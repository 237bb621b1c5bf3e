import { type Allergy, allergyHits } from '../../catalogue/allergens.ts'
import { fail } from '../../core/errors.ts'
import { clone } from '../../core/json.ts'
import { assertId, findById } from '../../core/validate.ts'
import type { Station } from '../../schemas/stations.ts'
import type { Command } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import type { KitchenOrder, SlipKind, SlipLine } from '../../tickets/rows.ts'
import { expoStations } from './routing.ts'

/** Writes the slips of one command, each under an id of its own that every device gives it. */

export interface SlipContent extends Pick<KitchenOrder, 'ticketName' | 'storeId' | 'note' | 'diningOption'> {
  ticketId: string | null
  lines: SlipLine[]
  snapshot: SlipLine[]
  kind: SlipKind
  previous?: KitchenOrder | null
  allergy?: Allergy | null
}

const MAX_COPIES = 3

export const stationCopies = ({ copies }: Pick<Station, 'copies'>): number =>
  Number.isInteger(copies) && Number(copies) >= 1 && Number(copies) <= MAX_COPIES ? Number(copies) : 1

export function newSlip(
  state: State,
  command: Command,
  station: Station,
  content: SlipContent,
  more: Partial<KitchenOrder> = {},
): KitchenOrder {
  const { previous = null, allergy = null, lines, kind, ...head } = content
  const id = assertId(`${command.id}:${station.id}`, 'command.id', { command: true })
  if (findById(state.kitchenOrders, id)) fail('KITCHEN_ORDER_EXISTS', 'this slip already exists')
  const { at, actor, deviceId } = command
  const marked = lines.map((line) => {
    const hits = allergyHits(findById(state.items, line.itemId) ?? {}, allergy)
    return hits.length ? { ...line, allergens: hits } : line
  })
  const copies = stationCopies(station)
  return {
    id,
    ...head,
    stationId: station.id,
    status: 'new',
    lines: marked,
    actor,
    deviceId,
    createdAt: at,
    updatedAt: at,
    revision: (previous?.revision ?? 0) + 1,
    previousOrderId: previous?.id ?? null,
    metadataOnly: !lines.length,
    statusHistory: [{ status: 'new', at, actor }],
    kind,
    stationName: station.name || station.id,
    sendId: command.id,
    ...(copies > 1 && { copies }),
    ...(station.printMode === 'item' && { printMode: 'item' }),
    ...(allergy && { allergy: clone(allergy) }),
    ...more,
  }
}

/** Each pass hears of everything that one send asks of the stations. */
export function passSlips(state: State, command: Command, slips: readonly KitchenOrder[]): KitchenOrder[] {
  const [first] = slips
  const lines = slips.flatMap((slip) =>
    slip.lines.map((line) => ({
      ...clone(line),
      stationId: slip.stationId,
      stationName: slip.stationName ?? slip.stationId,
    })),
  )
  if (!first || !lines.length) return []
  const { ticketId, ticketName, storeId, note, diningOption, allergy } = first
  const head = { ticketId, ticketName, storeId, note, diningOption }
  return expoStations(state).map((pass) => {
    const slip = newSlip(state, command, pass, { ...head, lines, snapshot: [], kind: 'expo' })
    return { ...slip, ...(allergy && { allergy }) }
  })
}
