/** Sets the focus after the focused element was removed. */

/** True if focusing a field opens the screen keyboard. */
export const hasTouchInput = (page: Document): boolean =>
  page.defaultView?.matchMedia('(pointer: coarse)').matches === true

/** Skips the menu and the top bar. */
export function focusMain(page: Document): void {
  const main = page.querySelector<HTMLElement>('.main')
  if (!main) return
  main.tabIndex = -1
  main.focus({ preventScroll: true })
}

/** Focuses the field for opening cash, or the search. */
export function focusWorkField(page: Document): void {
  if (hasTouchInput(page)) return
  const field = page.querySelector<HTMLElement>('#shift-open-form input:not([type="hidden"]), .till #search')
  if (field) field.focus()
  else focusMain(page)
}
