/** About one frame: the browser shows a drawing only after the script that made it has ended. */
export const PAINT_DELAY_MS = 16

/** Runs work once the browser has drawn the page. */
export function afterPaint(work: () => unknown, delayMs = 0): void {
  const schedule = () => void setTimeout(work, delayMs)
  // A window in the background isn't drawn.
  if (globalThis.document?.hidden === false) requestAnimationFrame(schedule)
  else schedule()
}
