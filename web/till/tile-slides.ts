/** Animates tiles that change places. */

const TILES = '.items-grid > .item-card[data-id]'
const EASING = 'cubic-bezier(.22, 1, .36, 1)'

export type TileRects = ReadonlyMap<string, DOMRect>

const tilesOf = (page: Document) => [...page.querySelectorAll<HTMLElement>(TILES)]

export const tileIds = (page: Document): string[] => tilesOf(page).map((tile) => tile.dataset.id ?? '')

export const tileRects = (page: Document): TileRects =>
  new Map(tilesOf(page).map((tile) => [tile.dataset.id ?? '', tile.getBoundingClientRect()]))

/** Animates the tiles from their earlier to their current positions. */
export function flipTiles(page: Document, before: TileRects, except?: Element): void {
  if (page.defaultView?.matchMedia('(prefers-reduced-motion: reduce)').matches) return
  for (const tile of tilesOf(page)) {
    if (tile === except) continue
    const from = before.get(tile.dataset.id ?? '')
    const to = tile.getBoundingClientRect()
    if (!from) {
      tile.animate([{ opacity: 0, transform: 'scale(0.92)' }, {}], { duration: 200, easing: EASING })
      continue
    }
    const [x, y] = [from.left - to.left, from.top - to.top]
    if (Math.abs(x) < 1 && Math.abs(y) < 1) continue
    tile.animate([{ transform: `translate(${x}px, ${y}px)` }, {}], { duration: 240, easing: EASING })
  }
}
