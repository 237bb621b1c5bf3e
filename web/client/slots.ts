import type { PluginId } from '../../shared/plugins/index.ts'
import type { State } from '../../shared/state/model.ts'
import type { Markup } from '../ui/html.ts'

/** Places in the screens of the core where a plugin may add something of its own, each one element. */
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
/** Besides the shop at work it is told what the place is about, such as the item that is edited. */
export type SlotRenderer = (context: SlotContext & Readonly<Record<string, unknown>>) => Markup | null | undefined
export type Slots = Readonly<Partial<Record<UiSlot, SlotRenderer>>>

/** Where what a plugin adds is kept, and left out while it is off: see `adds.ts`. */
interface Places {
  add(place: UiSlot, one: SlotRenderer, plugin: PluginId): void
  to(place: UiSlot): SlotRenderer[]
}

export function createSlotRegistry(places: Places, getContext: () => SlotContext) {
  const taken = new Set<string>()

  function register(pluginId: PluginId, slots: Slots): void {
    const added = Object.entries(slots) as Array<[UiSlot, SlotRenderer]>
    for (const [slot] of added) {
      if (!UI_SLOTS.includes(slot)) throw new Error(`Unknown UI slot: ${slot}`)
      if (taken.has(`${pluginId}:${slot}`)) throw new Error(`Slot collision: ${pluginId}:${slot}`)
    }
    for (const [slot, draw] of added) {
      taken.add(`${pluginId}:${slot}`)
      places.add(slot, draw, pluginId)
    }
  }

  function render(slot: UiSlot, more: object = {}): Markup[] {
    return places.to(slot).flatMap((draw) => draw({ ...getContext(), ...more }) ?? [])
  }

  return { register, render }
}

export type SlotRegistry = ReturnType<typeof createSlotRegistry>
