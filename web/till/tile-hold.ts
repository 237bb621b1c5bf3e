/** Holding an item's tile at the till opens what there is to know and to set about it, and rings nothing up. */

export const HOLD_MS = 500
/** Pixels that a resting finger may move. */
export const HOLD_SLOP = 10

const TILE = '[data-action="add-item"][data-id]'
/** Controls on a tile answer for themselves. */
const OWN = '[data-no-hold]'

/** Once for the page: its listeners outlive every redraw. */
export function installTileHold(page: Document, onHold: (itemId: string) => unknown): void {
  let press: { x: number; y: number; timer: ReturnType<typeof setTimeout> } | undefined
  /** The release of a long press is a click too. */
  let swallow = false

  function tileAt({ target }: Event): HTMLElement | null {
    const element = target as Element
    return (!element.closest?.(OWN) && element.closest?.<HTMLElement>(TILE)) || null
  }

  function end(): void {
    clearTimeout(press?.timer)
    press = undefined
  }

  function open(tile: HTMLElement): void {
    end()
    swallow = true
    onHold(tile.dataset.id ?? '')
  }

  page.addEventListener('pointerdown', (event) => {
    end()
    swallow = false
    const tile = tileAt(event)
    if (!tile || event.button !== 0) return
    press = { x: event.clientX, y: event.clientY, timer: setTimeout(() => open(tile), HOLD_MS) }
  })
  page.addEventListener('pointermove', ({ clientX, clientY }) => {
    if (press && Math.hypot(clientX - press.x, clientY - press.y) > HOLD_SLOP) end()
  })
  for (const type of ['pointerup', 'pointercancel'] as const) page.addEventListener(type, end)

  page.addEventListener('contextmenu', (event) => {
    const tile = tileAt(event)
    if (!tile) return
    event.preventDefault()
    // On a phone it comes while the finger is still down, a little before the hold is over.
    if (!swallow) open(tile)
  })
  page.addEventListener(
    'click',
    (event) => {
      if (!swallow) return
      swallow = false
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )
}
