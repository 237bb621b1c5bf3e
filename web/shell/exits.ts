/** Animates removed elements in a layer of their own, so that the page itself is final at once. */

/** Easing for exits. */
export const ACCELERATE = 'cubic-bezier(0.3, 0, 0.8, 0.15)'
export const EXIT_MS = 180
export const FADE_MS = 160

export function createExits(page: Document, canAnimate: () => boolean) {
  /** Outside the page's selectors, pointer events and screen readers. */
  let exitRoot: ShadowRoot | undefined
  const styles = new Map<Element, HTMLLinkElement>()
  const ghosts = new Set<Element>()

  function exitLayer(): ShadowRoot {
    if (exitRoot) return exitRoot
    const host = page.createElement('div')
    host.id = 'motion-layer'
    host.inert = true
    host.ariaHidden = 'true'
    host.style.pointerEvents = 'none'
    page.getElementById('modal-root')?.after(host)
    exitRoot = host.attachShadow({ mode: 'closed' })
    return exitRoot
  }

  /** Prepares the exit layer: copies the page's style sheets, which the browser has cached. */
  function warm(): void {
    const missing = [...page.head.querySelectorAll('link[rel="stylesheet"], style')].filter(
      (sheet) => !styles.has(sheet),
    )
    for (const sheet of missing) {
      const copy = sheet.cloneNode(true) as HTMLLinkElement
      styles.set(sheet, copy)
      exitLayer().append(copy)
    }
  }

  /** Removes the elements whose exit is still running. */
  function dropLeaving(): void {
    for (const element of ghosts) element.remove()
    ghosts.clear()
  }

  /**
   * Moves an element to the exit layer, where `move` animates it. Does nothing if animations are off: the caller
   * removes it. `kind` is written to `data-ghost`.
   */
  function leave(element: Element, kind: string, move: () => Animation): void {
    const isStyled = styles.size > 0 && [...styles.values()].every(({ sheet }) => sheet)
    if (!canAnimate() || !element.isConnected || !isStyled) return
    const scrollPositions = [...element.querySelectorAll('.modal-body')].map((body) => ({ body, top: body.scrollTop }))
    const ghost = page.createElement('div')
    ghost.className = 'motion-ghost'
    ghost.dataset.ghost = kind
    ghost.append(element)
    exitLayer().append(ghost)
    for (const { body, top } of scrollPositions) if (top) body.scrollTop = top
    ghosts.add(ghost)
    const removeGhost = () => {
      ghost.remove()
      ghosts.delete(ghost)
    }
    // Deferred, since a replacement may drop the ghost right away, which saves a style calculation.
    queueMicrotask(() => ghost.isConnected && move().finished.then(removeGhost, removeGhost))
  }

  /** Removes a notice after its fade. */
  function fadeAway(element: Element): void {
    if (!canAnimate() || !element.isConnected) {
      element.remove()
      return
    }
    const frames = [{}, { opacity: 0, transform: 'translateY(8px)' }]
    const fade = element.animate(frames, { duration: FADE_MS, easing: ACCELERATE, fill: 'forwards' })
    const remove = () => element.remove()
    fade.finished.then(remove, remove)
  }

  return { warm, dropLeaving, leave, fadeAway }
}
