/** Tells whoever listens to a list that its rows are others now. */
export const tellChanged = (list: Element): void => void list.dispatchEvent(new Event('change', { bubbles: true }))
