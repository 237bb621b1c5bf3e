import { scrollToLine } from '../client/basket.ts'
import type { PageMemory } from '../client/page-memory.ts'

/** The till keeps its place when a tap redraws it, and shows the line that the tap changed. */

const PANES = ['.catalog-pane', '.basket-lines'] as const
type Pane = (typeof PANES)[number]
const FLASH = 700

export function createScrollKeeper(page: Document, memory: PageMemory) {
  /** Taken from scroll events: measuring inside a render would lay out the page that is about to go. */
  const seen = new Map<Pane, number>()
  let toRestore: Map<Pane, number> | null = null
  let lastKey = ''
  let touched: HTMLElement | null = null
  let frame = 0

  page.defaultView?.addEventListener(
    'scroll',
    (event) => {
      const target = event.target as Element
      const pane = PANES.find((selector) => target.matches?.(selector))
      if (pane) seen.set(pane, target.scrollTop)
    },
    { capture: true, passive: true },
  )

  /** At once, so that the browser works out its looks with all else that the tap changed. */
  function markLine(index: number): void {
    const line = page.querySelector<HTMLElement>(`.basket-line[data-line="${index}"]`)
    if (!line) return
    line.classList.toggle('touched', true)
    setTimeout(() => line.classList.toggle('touched', false), FLASH)
    touched = line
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
      seen.set(pane, element?.scrollTop ?? 0)
    }
    toRestore = null
    if (touched !== null) showLine(touched)
    touched = null
  }

  /** Runs after the new page is in place: before its first paint, the lists are back where they were. @public */
  function revealLine(): void {
    if (memory.touchedLine !== null) markLine(memory.touchedLine)
    scrollToLine(memory, null)
    if (!frame && (toRestore || touched !== null)) frame = requestAnimationFrame(restore)
  }

  /** Runs before the page is replaced, and gives the step to run after. */
  function keepScroll(): () => void {
    const key = [memory.view, memory.category, memory.search].join('|')
    if (key !== lastKey) {
      toRestore = null
      seen.clear()
    } else if (!toRestore) {
      const moved = [...seen].filter(([, offset]) => offset !== 0)
      toRestore = moved.length ? new Map(moved) : null
    }
    lastKey = key
    return revealLine
  }

  return { keepScroll, revealLine }
}
