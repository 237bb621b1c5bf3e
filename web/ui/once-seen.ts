/** Does what nobody waits for once the browser has shown what was drawn so far. */
export const onceSeen = (work: () => unknown): void => void requestAnimationFrame(() => setTimeout(work))
