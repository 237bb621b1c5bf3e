/** In pixels, as the style sheets have them. */
const SIDEBAR = 240
const RAIL = 84

/** What the menu leaves of a window for the page beside it. */
export const pageWidth = (window: number): number => window - (window > 1100 ? SIDEBAR : window > 699 ? RAIL : 0)
