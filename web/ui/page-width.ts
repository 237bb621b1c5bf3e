/** In pixels, as in the style sheets. */
const SIDEBAR_WIDTH = 240
const RAIL_WIDTH = 84

/** The width beside the menu. */
export const pageWidth = (windowWidth: number): number =>
  windowWidth - (windowWidth > 1100 ? SIDEBAR_WIDTH : windowWidth > 699 ? RAIL_WIDTH : 0)
