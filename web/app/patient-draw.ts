/** Between two letters of whoever types; a pause that is longer ends a word. */
const PAUSE = 250
const PATIENCE = 1_000

/**
 * Draws what others did once nobody types, so that no letter waits for it. What is typed often draws the page by itself:
 * `drawn` then tells that the news are there.
 */
export function createPatientDraw(page: Document, draw: () => void) {
  let typed = -PAUSE
  let waiting: ReturnType<typeof setTimeout> | undefined
  const typing = () => {
    typed = performance.now()
  }
  page.defaultView?.addEventListener('keydown', typing, true)

  const drawn = () => clearTimeout(waiting)

  function drawNews(since = performance.now()): void {
    drawn()
    const now = performance.now()
    if (now - typed >= PAUSE || now - since >= PATIENCE) draw()
    else waiting = setTimeout(drawNews, PAUSE - (now - typed), since)
  }

  return { drawn, drawNews }
}
