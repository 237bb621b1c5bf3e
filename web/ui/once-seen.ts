/** Does what nobody waits for once the browser has shown what was drawn so far; where none draws, in a moment. */
export function onceSeen(work: () => unknown): void {
  const later = () => void setTimeout(work)
  if ('requestAnimationFrame' in globalThis) requestAnimationFrame(later)
  else later()
}
