/** Does what nobody waits for once the browser has shown what was drawn so far; where none draws, in a moment. */
export function onceSeen(work: () => unknown): void {
  const later = () => void setTimeout(work)
  // A window in the background is not drawn before somebody comes back to it.
  if ('requestAnimationFrame' in globalThis && !globalThis.document?.hidden) requestAnimationFrame(later)
  else later()
}
