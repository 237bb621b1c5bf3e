/** What somebody else is asked for, over all that is open: until they answer, nothing beneath does. */

const OVER_ALL = '#toasts'

/** Holds everything beside the layer back; gives the way to let it go on. */
export function coverAll(layer: HTMLElement): () => void {
  const all = [...(layer.parentElement?.children ?? [])] as HTMLElement[]
  const beneath = all.filter((one) => one !== layer && !one.matches(OVER_ALL) && !one.inert)
  for (const one of beneath) one.inert = true
  return () => {
    for (const one of beneath) one.inert = false
  }
}

/** Keys, scanners and the button of the device reach the page also where it can't have the focus. */
export const isCovered = (page: Document): boolean => page.getElementById('modal-root')?.inert === true
