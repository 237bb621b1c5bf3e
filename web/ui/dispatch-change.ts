/** Reports that the rows of a list changed. */
export const dispatchChange = (list: Element): void => void list.dispatchEvent(new Event('change', { bubbles: true }))
