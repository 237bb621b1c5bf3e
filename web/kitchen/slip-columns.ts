import { sum } from '../../shared/core/money.ts'
import type { KitchenOrder } from '../../shared/tickets/rows.ts'
import { pageWidth } from '../ui/page-width.ts'

/** Arranges slips in independent columns, so that a party of sixty dishes pushes no other table down. */

type Viewport = Pick<Window, 'innerWidth' | 'addEventListener'>

/** Pixels, as in the style sheets: the page's margins, and the narrowest readable slip. */
const PAGE_EDGES = 32
const MIN_SLIP_WIDTH = 288

export const countColumns = (width: number): number =>
  Math.max(1, Math.floor((pageWidth(width) - PAGE_EDGES) / MIN_SLIP_WIDTH))

/** Height of head and buttons, and of a detail line, in dishes. */
const FRAME_HEIGHT = 5
const DETAIL_HEIGHT = 0.6

const slipHeight = ({ lines }: KitchenOrder): number =>
  FRAME_HEIGHT +
  sum(lines, (line) => 1 + DETAIL_HEIGHT * (line.modifiers.length + Number(Boolean(line.note || line.variantName))))

/** Puts each slip into the shortest column, so that the oldest stay on top. */
export function slipColumns(slips: readonly KitchenOrder[], count: number): KitchenOrder[][] {
  const columns = Array.from({ length: Math.max(1, Math.min(count, slips.length)) }, () => ({
    height: 0,
    slips: [] as KitchenOrder[],
  }))
  for (const slip of slips) {
    const column = columns.reduce((shortest, candidate) => (candidate.height < shortest.height ? candidate : shortest))
    column.height += slipHeight(slip)
    column.slips.push(slip)
  }
  return columns.map((column) => column.slips)
}

/** Reads the width only when it changes: reading it during a render would force a layout of the old page. */
export function createColumnCount(viewport: Viewport | undefined, onChange: () => void): () => number {
  let count = viewport && countColumns(viewport.innerWidth)
  viewport?.addEventListener('resize', () => {
    const previous = count
    count = countColumns(viewport.innerWidth)
    if (count !== previous) onChange()
  })
  return () => count ?? 1
}
