/** Where the keys go on when what they were on has left the page. */

/** By a finger: a keyboard would cover what there is to tap. */
export const isTouched = (page: Document): boolean => page.defaultView?.matchMedia('(pointer: coarse)').matches === true

/** To what the page is there for, past the menu and the bar. */
export function focusPage(page: Document): void {
  const main = page.querySelector<HTMLElement>('.main')
  if (!main) return
  main.tabIndex = -1
  main.focus({ preventScroll: true })
}

/** At the till: to the cash that opens it, or to the search. */
export function startAtWork(page: Document): void {
  if (isTouched(page)) return
  const field = page.querySelector<HTMLElement>('#shift-open-form input:not([type="hidden"]), .till #search')
  if (field) field.focus()
  else focusPage(page)
}
