import { sum } from '../../shared/core/money.ts'
import type { KitchenOrder } from '../../shared/tickets/rows.ts'
import { pageWidth } from '../ui/page-width.ts'

/** Slips stand side by side in columns of their own length: a party of sixty dishes pushes no other table down. */

type Viewport = Pick<Window, 'innerWidth' | 'addEventListener'>

/** In pixels, as the style sheets have them: the edges of the page, and the narrowest readable slip. */
const EDGES = 32
const SLIP = 288

export const columnsOn = (width: number): number => Math.max(1, Math.floor((pageWidth(width) - EDGES) / SLIP))

/** Head and buttons are as high as some dishes. */
const FRAME = 5
const DETAIL = 0.6

const heightOf = ({ lines }: KitchenOrder): number =>
  FRAME + sum(lines, (line) => 1 + DETAIL * (line.modifiers.length + Number(Boolean(line.note || line.variantName))))

/** Each goes where there is room first, so that the oldest stay on top. */
export function slipColumns(slips: readonly KitchenOrder[], count: number): KitchenOrder[][] {
  const columns = Array.from({ length: Math.max(1, Math.min(count, slips.length)) }, () => ({
    height: 0,
    slips: [] as KitchenOrder[],
  }))
  for (const slip of slips) {
    const column = columns.reduce((shortest, other) => (other.height < shortest.height ? other : shortest))
    column.height += heightOf(slip)
    column.slips.push(slip)
  }
  return columns.map((column) => column.slips)
}

/** The width is read again only after it changed: asking inside a render would lay out the page that is about to go. */
export function createColumnCount(viewport: Viewport | undefined, changed: () => void): () => number {
  let count = viewport && columnsOn(viewport.innerWidth)
  viewport?.addEventListener('resize', () => {
    const before = count
    count = columnsOn(viewport.innerWidth)
    if (count !== before) changed()
  })
  return () => count ?? 1
}
