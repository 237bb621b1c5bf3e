/** What leaves the page and is still seen for a moment: the page itself is done with it. */

/** For what leaves. */
export const ACCELERATE = 'cubic-bezier(0.3, 0, 0.8, 0.15)'
export const EXIT = 180
export const FADE = 160

export function createLeaving(page: Document, live: () => boolean) {
  /** Out of reach of the page's own look-ups, of the fingers and of whoever has the page read aloud. */
  let ghosts: ShadowRoot | undefined
  const styles = new Map<Element, HTMLLinkElement>()
  const leaving = new Set<Element>()

  function layer(): ShadowRoot {
    if (ghosts) return ghosts
    const host = page.createElement('div')
    host.id = 'motion-layer'
    host.inert = true
    host.ariaHidden = 'true'
    host.style.pointerEvents = 'none'
    page.getElementById('modal-root')?.after(host)
    ghosts = host.attachShadow({ mode: 'closed' })
    return ghosts
  }

  /** Gives what leaves the looks it had; the browser has read these style sheets already. */
  function warm(): void {
    const missing = [...page.head.querySelectorAll('link[rel="stylesheet"], style')].filter((one) => !styles.has(one))
    for (const sheet of missing) {
      const copy = sheet.cloneNode(true) as HTMLLinkElement
      styles.set(sheet, copy)
      layer().append(copy)
    }
  }

  function dropLeaving(): void {
    for (const element of leaving) element.remove()
    leaving.clear()
  }

  /**
   * Takes an element out of the page and lets it go from there; without a movement the caller deletes it. `kind` says what it
   * was, for whoever looks at the page.
   */
  function leave(element: Element, kind: string, move: () => Animation): void {
    const dressed = styles.size > 0 && [...styles.values()].every(({ sheet }) => sheet)
    if (!live() || !element.isConnected || !dressed) return
    const scrolled = [...element.querySelectorAll('.modal-body')].map((body) => ({ body, top: body.scrollTop }))
    const ghost = page.createElement('div')
    ghost.className = 'motion-ghost'
    ghost.dataset.ghost = kind
    ghost.append(element)
    layer().append(ghost)
    for (const { body, top } of scrolled) if (top) body.scrollTop = top
    leaving.add(ghost)
    const over = () => {
      ghost.remove()
      leaving.delete(ghost)
    }
    // What takes its place at once drops it: then nobody waits for the browser to work out how it looks.
    queueMicrotask(() => ghost.isConnected && move().finished.then(over, over))
  }

  /** A notice whose time is up. */
  function fadeAway(element: Element): void {
    if (!live() || !element.isConnected) {
      element.remove()
      return
    }
    const frames = [{}, { opacity: 0, transform: 'translateY(8px)' }]
    const gone = element.animate(frames, { duration: FADE, easing: ACCELERATE, fill: 'forwards' })
    const over = () => element.remove()
    gone.finished.then(over, over)
  }

  return { warm, dropLeaving, leave, fadeAway }
}
