import type { PluginId } from '../../shared/plugins/index.ts'
import { pluginActive } from '../../shared/state/hooks.ts'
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

export interface SlotContext {
  state: State
  storeId: string
}
/** Besides the shop at work it is told what the place is about, such as the item that is edited. */
export type SlotRenderer = (context: SlotContext & Readonly<Record<string, unknown>>) => Markup | null | undefined
export type Slots = Readonly<Partial<Record<UiSlot, SlotRenderer>>>

/** Whether a plugin is on in the shop at work is asked at every drawing. */
export function createSlotRegistry(getContext: () => SlotContext) {
  const entries = new Map<UiSlot, Map<PluginId, SlotRenderer>>(UI_SLOTS.map((slot) => [slot, new Map()]))

  function register(pluginId: PluginId, slots: Slots): void {
    const added = Object.entries(slots) as Array<[UiSlot, SlotRenderer]>
    for (const [slot] of added) {
      if (!entries.has(slot)) throw new Error(`Unknown UI slot: ${slot}`)
      if (entries.get(slot)?.has(pluginId)) throw new Error(`Slot collision: ${pluginId}:${slot}`)
    }
    for (const [slot, draw] of added) entries.get(slot)?.set(pluginId, draw)
  }

  function render(slot: UiSlot, more: object = {}): Markup[] {
    const renderers = [...(entries.get(slot) ?? [])]
    if (!renderers.length) return []
    const context = { ...getContext(), ...more }
    return renderers
      .filter(([pluginId]) => pluginActive(context.state, pluginId, context.storeId))
      .flatMap(([, draw]) => draw(context) ?? [])
  }

  return { register, render }
}

export type SlotRegistry = ReturnType<typeof createSlotRegistry>
