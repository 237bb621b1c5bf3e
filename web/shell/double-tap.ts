/** What a tap does there: its action, else the words on the button. One that moves something on is a step of its own. */
function controlOf(target: Element | null): string {
  const control = target?.closest<HTMLElement>('[data-action], button')
  const { action, id, status } = control?.dataset ?? {}
  return status ? `${action} ${id} ${status}` : (action ?? control?.textContent ?? '')
}

/**
 * Drops the second half of a double tap where the first has changed the screen under the finger. A sheet opens with
 * its button where the one was that opened it: a nervous tap on "Charge" must not also confirm the payment.
 */
export function ignoreStrayTaps(page: Document): void {
  let first = { x: 0, y: 0, control: '' }
  page.addEventListener(
    'click',
    (event) => {
      const { detail: taps, clientX: x, clientY: y } = event
      if (taps === 1) first = { x, y, control: controlOf(event.target as Element) }
      if (taps < 2 || !first.control) return
      if (controlOf(page.elementFromPoint(first.x, first.y)) === first.control) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )
}
