import type { PluginId } from '../../shared/plugins/index.ts'
import type { State } from '../../shared/state/model.ts'
import type { Markup } from '../ui/html.ts'

/** Places in core screens where a plugin may add one element. */
export const UI_SLOTS = [
  'till.panel',
  'basket.options',
  'item.editorSection',
  'checkout.method',
  'customer.panel',
  'settings.section',
  'report.tab',
] as const
export type UiSlot = (typeof UI_SLOTS)[number]

interface SlotContext {
  state: State
  storeId: string
}
/** Gets the current shop and the subject of the place, such as the item that is being edited. */
export type SlotRenderer = (context: SlotContext & Readonly<Record<string, unknown>>) => Markup | null | undefined
export type Slots = Readonly<Partial<Record<UiSlot, SlotRenderer>>>

/** Stores the additions, and skips those of plugins that are off: see `extensions.ts`. */
interface Places {
  add(place: UiSlot, renderer: SlotRenderer, plugin: PluginId): void
  at(place: UiSlot): SlotRenderer[]
}

export function createSlotRegistry(places: Places, getContext: () => SlotContext) {
  const registered = new Set<string>()

  function register(pluginId: PluginId, slots: Slots): void {
    const added = Object.entries(slots) as Array<[UiSlot, SlotRenderer]>
    for (const [slot] of added) {
      if (!UI_SLOTS.includes(slot)) throw new Error(`Unknown UI slot: ${slot}`)
      if (registered.has(`${pluginId}:${slot}`)) throw new Error(`Slot collision: ${pluginId}:${slot}`)
    }
    for (const [slot, draw] of added) {
      registered.add(`${pluginId}:${slot}`)
      places.add(slot, draw, pluginId)
    }
  }

  function render(slot: UiSlot, details: object = {}): Markup[] {
    return places.at(slot).flatMap((draw) => draw({ ...getContext(), ...details }) ?? [])
  }

  return { register, render }
}

export type SlotRegistry = ReturnType<typeof createSlotRegistry>
