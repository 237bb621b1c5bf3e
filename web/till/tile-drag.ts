import { flipTiles, type TileRects, tileIds, tileRects } from './tile-slides.ts'

/** Tiles are put in order by dragging them. */

const SLOP = 8
/** A finger that rests lifts the tile; one that moves first scrolls the page. */
const LIFT_MS = 260
const BUZZ_MS = 10

interface DragOptions {
  /** Whether tiles can be moved now. */
  on(): boolean
  /** The tiles stand in a new order; `before` tells where they were. */
  dropped(before: TileRects): unknown
}

interface Drag {
  tile: HTMLElement
  pointer: number
  x: number
  y: number
  lifted: boolean
  order: string
  /** The tile passed over last: it is passed again only after the pointer has left it. */
  over: Element | null
  timer?: ReturnType<typeof setTimeout>
}

/** Once for the page: its listeners outlive every redraw. */
export function installDrag(page: Document, { on, dropped }: DragOptions): void {
  let drag: Drag | null = null

  function lift(): void {
    if (!drag) return
    drag.lifted = true
    drag.order = tileIds(page).join()
    drag.tile.classList.add('dragging')
    page.documentElement.dataset.dragging = 'on'
    page.defaultView?.navigator.vibrate?.(BUZZ_MS)
  }

  /** The layout box: a running slide must not make a tile seem elsewhere. */
  function under(clientX: number, clientY: number): HTMLElement | null {
    const grid = drag?.tile.parentElement
    if (!grid) return null
    const box = grid.getBoundingClientRect()
    const [x, y] = [clientX - box.left + grid.offsetLeft, clientY - box.top + grid.offsetTop]
    const tiles = [...grid.querySelectorAll<HTMLElement>(':scope > .item-card[data-id]')]
    const holds = ({ offsetLeft, offsetTop, offsetWidth, offsetHeight }: HTMLElement) =>
      x >= offsetLeft && x < offsetLeft + offsetWidth && y >= offsetTop && y < offsetTop + offsetHeight
    return tiles.find((tile) => tile !== drag?.tile && holds(tile)) ?? null
  }

  /** Keeps the point where it was taken under the pointer, wherever the tile stands in the grid by now. */
  function follow(clientX: number, clientY: number): void {
    if (!drag) return
    const { tile, x, y } = drag
    tile.style.transform = ''
    const { left, top } = tile.getBoundingClientRect()
    tile.style.transform = `translate(${clientX - x - left}px, ${clientY - y - top}px) scale(1.04)`
  }

  page.addEventListener('pointerdown', (event) => {
    const target = event.target as Element
    const tile = target.closest?.<HTMLElement>('.items-grid > .item-card[data-id]')
    if (!tile || event.button !== 0 || target.closest('[data-no-hold]') || !on()) return
    const { left, top } = tile.getBoundingClientRect()
    const grab = { x: event.clientX - left, y: event.clientY - top }
    drag = { tile, pointer: event.pointerId, ...grab, lifted: false, order: '', over: null }
    if (event.pointerType === 'touch') drag.timer = setTimeout(lift, LIFT_MS)
  })

  page.addEventListener('pointermove', ({ pointerId, pointerType, clientX, clientY }) => {
    if (drag?.pointer !== pointerId) return
    const { left, top } = drag.tile.getBoundingClientRect()
    if (!drag.lifted) {
      if (Math.hypot(clientX - left - drag.x, clientY - top - drag.y) < SLOP) return
      clearTimeout(drag.timer)
      if (pointerType === 'touch') {
        drag = null
        return
      }
      lift()
    }
    const target = under(clientX, clientY)
    if (target && target !== drag.over) {
      const before = tileRects(page)
      const earlier = drag.tile.compareDocumentPosition(target) & Node.DOCUMENT_POSITION_PRECEDING
      target.insertAdjacentElement(earlier ? 'beforebegin' : 'afterend', drag.tile)
      flipTiles(page, before, drag.tile)
    }
    drag.over = target
    follow(clientX, clientY)
  })

  function end({ pointerId }: PointerEvent): void {
    if (drag?.pointer !== pointerId) return
    const { tile, lifted, order, timer } = drag
    drag = null
    clearTimeout(timer)
    if (!lifted) return
    const before = tileRects(page)
    tile.classList.remove('dragging')
    tile.style.transform = ''
    // The click that ends the drag still belongs to it.
    setTimeout(() => delete page.documentElement.dataset.dragging)
    if (tileIds(page).join() === order) flipTiles(page, before)
    else dropped(before)
  }
  page.addEventListener('pointerup', end)
  page.addEventListener('pointercancel', end)

  /** By keys, one place at a time. */
  page.addEventListener('keydown', (event) => {
    const step = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 }[event.key]
    const tile = (event.target as Element).closest?.<HTMLElement>('.items-grid > .item-card[data-id]')
    const neighbour = step === -1 ? tile?.previousElementSibling : tile?.nextElementSibling
    if (!step || !tile || !neighbour?.matches('.item-card[data-id]') || !on()) return
    event.preventDefault()
    const before = tileRects(page)
    neighbour.insertAdjacentElement(step === -1 ? 'beforebegin' : 'afterend', tile)
    dropped(before)
    tile.focus()
  })

  const hold = (event: Event) => {
    if (page.documentElement.dataset.dragging && event.cancelable) event.preventDefault()
  }
  page.addEventListener('touchmove', hold, { passive: false })
  page.addEventListener('click', hold, { capture: true })
}
