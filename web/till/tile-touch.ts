import { editableField } from '../device/hardware/scan-listener.ts'

const TILE = '[data-action="add-item"]'

/**
 * A finger on a tile leaves no focus on it: giving it would lay out the page once more before the tap counts, and the next
 * Enter, of a scanner too, would ring the item up again. A field is still left, and the keyboard on the glass goes.
 */
export function installTileTouch(page: Document): void {
  let isFinger = false
  page.addEventListener('pointerdown', ({ pointerType }) => {
    isFinger = pointerType === 'touch'
  })
  page.addEventListener('mousedown', (event) => {
    const focused = page.activeElement as HTMLElement | null
    if (!isFinger || !(event.target as Element).closest?.(TILE) || editableField(focused)) return
    event.preventDefault()
    if (focused !== page.body) focused?.blur()
  })
}
