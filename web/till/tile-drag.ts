import { flipTiles, type TileRects, tileIds, tileRects } from './tile-slides.ts'

/** Reorders tiles by dragging. */

const SLOP_PX = 8
/** Resting a finger this long lifts the tile. Moving earlier scrolls. */
const LIFT_MS = 260
const BUZZ_MS = 10

interface DragOptions {
  /** True while tiles can be moved. */
  canDrag(): boolean
  /** Called after a change of order, with the positions before it. */
  onDrop(earlierRects: TileRects): unknown
}

interface Drag {
  tile: HTMLElement
  pointer: number
  x: number
  y: number
  lifted: boolean
  order: string
  /** The last tile swapped with. The pointer has to leave it before it is swapped again. */
  over: Element | null
  timer?: ReturnType<typeof setTimeout>
}

/** Call once: the listeners are on the document. */
export function installDrag(page: Document, { canDrag, onDrop }: DragOptions): void {
  let drag: Drag | null = null

  function lift(): void {
    if (!drag) return
    drag.lifted = true
    drag.order = tileIds(page).join()
    drag.tile.classList.add('dragging')
    page.documentElement.dataset.dragging = 'on'
    page.defaultView?.navigator.vibrate?.(BUZZ_MS)
  }

  /** Uses layout positions, which ignore running animations. */
  function tileUnder(clientX: number, clientY: number): HTMLElement | null {
    const grid = drag?.tile.parentElement
    if (!grid) return null
    const box = grid.getBoundingClientRect()
    const [x, y] = [clientX - box.left + grid.offsetLeft, clientY - box.top + grid.offsetTop]
    const tiles = [...grid.querySelectorAll<HTMLElement>(':scope > .item-card[data-id]')]
    const contains = ({ offsetLeft, offsetTop, offsetWidth, offsetHeight }: HTMLElement) =>
      x >= offsetLeft && x < offsetLeft + offsetWidth && y >= offsetTop && y < offsetTop + offsetHeight
    return tiles.find((tile) => tile !== drag?.tile && contains(tile)) ?? null
  }

  /** Keeps the grabbed point under the pointer, even if the tile's place in the grid has changed. */
  function moveTile(clientX: number, clientY: number): void {
    if (!drag) return
    const { tile, x, y } = drag
    tile.style.transform = ''
    const { left, top } = tile.getBoundingClientRect()
    tile.style.transform = `translate(${clientX - x - left}px, ${clientY - y - top}px) scale(1.04)`
  }

  page.addEventListener('pointerdown', (event) => {
    const target = event.target as Element
    const tile = target.closest?.<HTMLElement>('.items-grid > .item-card[data-id]')
    if (!tile || event.button !== 0 || target.closest('[data-no-hold]') || !canDrag()) return
    const { left, top } = tile.getBoundingClientRect()
    const grabPoint = { x: event.clientX - left, y: event.clientY - top }
    drag = { tile, pointer: event.pointerId, ...grabPoint, lifted: false, order: '', over: null }
    if (event.pointerType === 'touch') drag.timer = setTimeout(lift, LIFT_MS)
  })

  page.addEventListener('pointermove', ({ pointerId, pointerType, clientX, clientY }) => {
    if (drag?.pointer !== pointerId) return
    const { left, top } = drag.tile.getBoundingClientRect()
    if (!drag.lifted) {
      if (Math.hypot(clientX - left - drag.x, clientY - top - drag.y) < SLOP_PX) return
      clearTimeout(drag.timer)
      if (pointerType === 'touch') {
        drag = null
        return
      }
      lift()
    }
    const target = tileUnder(clientX, clientY)
    if (target && target !== drag.over) {
      const before = tileRects(page)
      const earlier = drag.tile.compareDocumentPosition(target) & Node.DOCUMENT_POSITION_PRECEDING
      target.insertAdjacentElement(earlier ? 'beforebegin' : 'afterend', drag.tile)
      flipTiles(page, before, drag.tile)
    }
    drag.over = target
    moveTile(clientX, clientY)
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
    // Wait for the click that ends the drag.
    setTimeout(() => delete page.documentElement.dataset.dragging)
    if (tileIds(page).join() === order) flipTiles(page, before)
    else onDrop(before)
  }
  page.addEventListener('pointerup', end)
  page.addEventListener('pointercancel', end)

  /** Arrow keys move a tile by one place. */
  page.addEventListener('keydown', (event) => {
    const step = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 }[event.key]
    const tile = (event.target as Element).closest?.<HTMLElement>('.items-grid > .item-card[data-id]')
    const neighbour = step === -1 ? tile?.previousElementSibling : tile?.nextElementSibling
    if (!step || !tile || !neighbour?.matches('.item-card[data-id]') || !canDrag()) return
    event.preventDefault()
    const before = tileRects(page)
    neighbour.insertAdjacentElement(step === -1 ? 'beforebegin' : 'afterend', tile)
    onDrop(before)
    tile.focus()
  })

  const preventWhileDragging = (event: Event) => {
    if (page.documentElement.dataset.dragging && event.cancelable) event.preventDefault()
  }
  page.addEventListener('touchmove', preventWhileDragging, { passive: false })
  page.addEventListener('click', preventWhileDragging, { capture: true })
}
