/** Holding a tile opens the item's details instead of adding it. */

export const HOLD_MS = 500
/** In pixels: a resting finger still moves a little. */
export const HOLD_SLOP = 10

const TILE = '[data-action="add-item"][data-id]'
/** Controls on a tile have their own actions. */
const OWN_CONTROLS = '[data-no-hold]'

/** Call once: the listeners are on the document. */
export function installTileHold(page: Document, onHold: (itemId: string) => unknown): void {
  let press: { x: number; y: number; timer: ReturnType<typeof setTimeout> } | undefined
  /** Releasing a long press also fires a click. */
  let skipsClick = false

  function tileAt({ target }: Event): HTMLElement | null {
    const element = target as Element
    return (!element.closest?.(OWN_CONTROLS) && element.closest?.<HTMLElement>(TILE)) || null
  }

  function end(): void {
    clearTimeout(press?.timer)
    press = undefined
  }

  function open(tile: HTMLElement): void {
    end()
    skipsClick = true
    onHold(tile.dataset.id ?? '')
  }

  page.addEventListener('pointerdown', (event) => {
    end()
    skipsClick = false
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
    // Phones fire this while the finger is still down, shortly before the hold ends.
    if (!skipsClick) open(tile)
  })
  page.addEventListener(
    'click',
    (event) => {
      if (!skipsClick) return
      skipsClick = false
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )
}
