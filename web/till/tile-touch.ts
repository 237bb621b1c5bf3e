import { editableField } from '../device/hardware/scan-listener.ts'

const TILE = '[data-action="add-item"]'

/**
 * Keeps touched tiles from taking the focus: it would force another layout before the tap counts, and the next Enter,
 * even from a scanner, would add the item again. A focused field still loses the focus, which closes the screen
 * keyboard.
 */
export function installTileTouch(page: Document): void {
  let isTouch = false
  page.addEventListener('pointerdown', ({ pointerType }) => {
    isTouch = pointerType === 'touch'
  })
  page.addEventListener('mousedown', (event) => {
    const focused = page.activeElement as HTMLElement | null
    if (!isTouch || !(event.target as Element).closest?.(TILE) || editableField(focused)) return
    event.preventDefault()
    if (focused !== page.body) focused?.blur()
  })
}
