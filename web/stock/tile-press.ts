/** Holding an item's tile at the till shows its stock, and rings nothing up. */

const HOLD_MS = 600
/** A finger is never quite still. */
const SLACK = 10
const TILE = '[data-action="add-item"][data-id]'

export interface TilePressDeps {
  /** Whether the till is what the screen shows. */
  atTill(): boolean
  showItem(itemId: string): void
}

export function installTilePress(page: Document, { atTill, showItem }: TilePressDeps): void {
  let press: { x: number; y: number; timer: ReturnType<typeof setTimeout> } | undefined
  /** The release of a long press is a click too. */
  let swallow = false

  const tileAt = ({ target }: Event) => (atTill() && (target as Element).closest?.<HTMLElement>(TILE)) || null

  function end(): void {
    clearTimeout(press?.timer)
    press = undefined
  }

  function open(tile: HTMLElement): void {
    end()
    swallow = true
    showItem(tile.dataset.id ?? '')
  }

  page.addEventListener('pointerdown', (event) => {
    end()
    swallow = false
    const tile = tileAt(event)
    if (!tile || event.button !== 0) return
    press = { x: event.clientX, y: event.clientY, timer: setTimeout(() => open(tile), HOLD_MS) }
  })
  page.addEventListener('pointermove', ({ clientX, clientY }) => {
    if (press && Math.hypot(clientX - press.x, clientY - press.y) > SLACK) end()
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
      if (!swallow || !tileAt(event)) return
      swallow = false
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )
}
