import { scrollToLine } from '../client/basket.ts'
import type { PageMemory } from '../client/page-memory.ts'

/** Keeps scroll positions when the till is redrawn, and shows the changed line. */

const PANES = ['.catalog-pane', '.basket-lines'] as const
type Pane = (typeof PANES)[number]
const FLASH_MS = 700

export function createScrollKeeper(page: Document, memory: PageMemory) {
  /** Recorded from scroll events, since measuring during a render forces a layout. */
  const offsets = new Map<Pane, number>()
  let toRestore: Map<Pane, number> | null = null
  let lastKey = ''
  let changedLine: HTMLElement | null = null
  let frame = 0

  page.defaultView?.addEventListener(
    'scroll',
    (event) => {
      const target = event.target as Element
      const pane = PANES.find((selector) => target.matches?.(selector))
      if (pane) offsets.set(pane, target.scrollTop)
    },
    { capture: true, passive: true },
  )

  /**
   * Highlights the changed line. Doesn't wait for the next frame, so that the browser computes styles only once per
   * tap.
   */
  function markLine(index: number): void {
    const line = page.querySelector<HTMLElement>(`.basket-line[data-line="${index}"]`)
    if (!line) return
    line.classList.toggle('touched', true)
    setTimeout(() => line.classList.toggle('touched', false), FLASH_MS)
    changedLine = line
  }

  function showLine(line: HTMLElement): void {
    const list = line.closest<HTMLElement>('.basket-lines')
    if (!list) return
    const [row, box] = [line.getBoundingClientRect(), list.getBoundingClientRect()]
    if (row.top < box.top) list.scrollTop -= box.top - row.top
    else if (row.bottom > box.bottom) list.scrollTop += row.bottom - box.bottom
  }

  function restore(): void {
    frame = 0
    for (const [pane, offset] of toRestore ?? []) {
      const element = page.querySelector(pane)
      if (element) element.scrollTop = offset
      offsets.set(pane, element?.scrollTop ?? 0)
    }
    toRestore = null
    if (changedLine !== null) showLine(changedLine)
    changedLine = null
  }

  /** Runs after the redraw, and restores scroll positions before the first paint. @public */
  function revealLine(): void {
    if (memory.touchedLine !== null) markLine(memory.touchedLine)
    scrollToLine(memory, null)
    if (!frame && (toRestore || changedLine !== null)) frame = requestAnimationFrame(restore)
  }

  /** Remembers the scroll positions before a redraw. Returns the step that restores them after it. */
  function keepScroll(): () => void {
    const key = [memory.view, memory.category, memory.search].join('|')
    if (key !== lastKey) {
      // What was searched or chosen is shown from its first tile on.
      toRestore = offsets.get('.catalog-pane') ? new Map([['.catalog-pane', 0]]) : null
      offsets.clear()
    } else if (!toRestore) {
      const moved = [...offsets].filter(([, offset]) => offset !== 0)
      toRestore = moved.length ? new Map(moved) : null
    }
    lastKey = key
    return revealLine
  }

  return { keepScroll, revealLine }
}
