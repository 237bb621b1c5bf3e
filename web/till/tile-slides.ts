/** Animates tiles that change places. */

const TILES = '.items-grid > .item-card[data-id]'
const EASING = 'cubic-bezier(.22, 1, .36, 1)'

export type TileRects = ReadonlyMap<string, DOMRect>

const tilesOf = (document: Document) => [...document.querySelectorAll<HTMLElement>(TILES)]

export const tileIds = (document: Document): string[] => tilesOf(document).map((tile) => tile.dataset.id ?? '')

export const tileRects = (document: Document): TileRects =>
  new Map(tilesOf(document).map((tile) => [tile.dataset.id ?? '', tile.getBoundingClientRect()]))

/** Animates the tiles from their earlier to their current positions. */
export function flipTiles(document: Document, earlierRects: TileRects, except?: Element): void {
  // Without animations the tiles are simply in their new places, since the render has already put
  // them there.
  if (document.defaultView?.matchMedia('(prefers-reduced-motion: reduce)').matches) return
  for (const tile of tilesOf(document)) {
    if (tile === except) continue
    const from = earlierRects.get(tile.dataset.id ?? '')
    const to = tile.getBoundingClientRect()
    // A tile that wasn't there before has nowhere to slide from, so it fades in.
    if (!from) {
      tile.animate([{ opacity: 0, transform: 'scale(0.92)' }, {}], { duration: 200, easing: EASING })
      continue
    }
    // Moving from left 100 to left 220 gives x = -120: the tile starts 120 pixels to the left, at
    // its old place, and slides to its own style, for which the empty keyframe stands.
    const [x, y] = [from.left - to.left, from.top - to.top]
    if (Math.abs(x) < 1 && Math.abs(y) < 1) continue
    tile.animate([{ transform: `translate(${x}px, ${y}px)` }, {}], { duration: 240, easing: EASING })
  }
}
