/** A longer pause between keys means that typing has stopped. */
const TYPING_PAUSE_MS = 250
const MAX_DELAY_MS = 1_000

/**
 * Delays redraws for changes by others until the user stops typing. Call `cancelDraw` if the page was redrawn for
 * another reason.
 */
export function createDrawQueue(page: Document, draw: () => void) {
  let lastKeyAt = -TYPING_PAUSE_MS
  let timer: ReturnType<typeof setTimeout> | undefined
  const noteKey = () => {
    lastKeyAt = performance.now()
  }
  page.defaultView?.addEventListener('keydown', noteKey, true)

  const cancelDraw = () => clearTimeout(timer)

  function drawAfterTyping(requestedAt = performance.now()): void {
    cancelDraw()
    const now = performance.now()
    if (now - lastKeyAt >= TYPING_PAUSE_MS || now - requestedAt >= MAX_DELAY_MS) draw()
    else timer = setTimeout(drawAfterTyping, TYPING_PAUSE_MS - (now - lastKeyAt), requestedAt)
  }

  return { cancelDraw, drawAfterTyping }
}
