/** Milliseconds until what was drawn is on the glass: the browser puts it there after the page is done with it. */
export const ON_GLASS = 16

/** Does what nobody waits for once the browser has drawn what was made so far; where none draws, in a moment. */
export function onceSeen(work: () => unknown, wait = 0): void {
  const later = () => void setTimeout(work, wait)
  // A window in the background is not drawn before somebody comes back to it.
  if (globalThis.document?.hidden === false) requestAnimationFrame(later)
  else later()
}
