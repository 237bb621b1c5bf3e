import type { Item } from '../schemas/items.ts'

const isOff = ({ active }: { active?: boolean | undefined }) => active === false
const switchedOn = <Row extends object>(row: Row) => ({ ...row, active: true })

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
