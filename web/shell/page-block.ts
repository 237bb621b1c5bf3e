/** Blocks the page while another person, such as a manager, answers a question. */

const ALWAYS_ACTIVE = '#toasts'

/** Returns a function that ends the block. */
export function blockAllBut(layer: HTMLElement): () => void {
  const siblings = [...(layer.parentElement?.children ?? [])] as HTMLElement[]
  const blocked = siblings.filter((element) => element !== layer && !element.matches(ALWAYS_ACTIVE) && !element.inert)
  for (const element of blocked) element.inert = true
  return () => {
    for (const element of blocked) element.inert = false
  }
}

/** Checked for key presses, scans and the back button, which `inert` doesn't stop. */
export const isPageBlocked = (page: Document): boolean => page.getElementById('modal-root')?.inert === true
