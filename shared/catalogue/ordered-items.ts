import type { MenuPick } from '../sale/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'

const isOff = ({ active }: { active?: boolean | undefined }) => active === false
export const switchedOn = <Row extends object>(row: Row) => ({ ...row, active: true })

/** An item for guests who ordered it: they pay it, whatever of it was switched off since. */
export function asOrdered(item: Item): Item {
  if (!item.availability && !isOff(item) && !item.variants?.some(isOff) && !item.units?.some(isOff)) return item
  const { availability: _elsewhere, ...sold } = item
  return {
    ...switchedOn(sold),
    ...(item.variants && { variants: item.variants.map(switchedOn) }),
    ...(item.units && { units: item.units.map(switchedOn) }),
  }
}

/** Whether guests of an open ticket have an item, or one variant of it, also as their choice in a set menu. */
export function isOrdered({ tickets }: State, itemId: string, variantId?: string): boolean {
  const isIt = (dish: Pick<MenuPick, 'itemId' | 'variantId'>) =>
    dish.itemId === itemId && (variantId === undefined || dish.variantId === variantId)
  return tickets.some(({ lines }) => lines.some((line) => isIt(line) || line.choices?.some(isIt)))
}
