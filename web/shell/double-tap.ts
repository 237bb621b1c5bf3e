/** Tablets count the taps of a finger to two at most, some to one only: then the clock tells. */
const AGAIN_MS = 300
/** Whoever tapped again because a slow tablet took its time still has to see the change of the sale. */
const DONE_MS = 700
const FINGER = 30
/** A second paper is a copy, which the shop's control counts, and each opening of the drawer is noted. */
const ONCE = /^(\w+-)?(re)?print(-|$)|^open-drawer$/

const actorOf = (target: Element | null) => target?.closest<HTMLElement>('[data-action], button')

/** What a tap does there: its action, else the words on the button. One that moves something on is a step of its own. */
function controlOf(target: Element | null): string {
  const control = actorOf(target)
  const { action, id, status } = control?.dataset ?? {}
  return status ? `${action} ${id} ${status}` : (action ?? control?.textContent ?? '')
}

/**
 * Drops the second half of a double tap where the first has changed the screen under the finger. A sheet opens with
 * its button where the one was that opened it: a nervous tap on "Charge" must not also confirm the payment. Nor does one
 * on the "−" of a last piece also take the dish that moved up into its place.
 */
export function ignoreStrayTaps(page: Document, { standsAside }: { standsAside(): boolean }): void {
  let first = { x: 0, y: 0, control: '', rows: 0 }
  let last = Number.NEGATIVE_INFINITY

  /** How many rows offer what a tap does there. */
  function rowsLike(target: Element | null): number {
    const action = actorOf(target)?.dataset.action
    return action ? page.querySelectorAll(`[data-action="${action}"]`).length : 0
  }

  function isAgain({ detail: taps, pointerType, clientX: x, clientY: y, timeStamp: at }: PointerEvent): boolean {
    const isQuick = pointerType === 'touch' && at - last < (standsAside() ? DONE_MS : AGAIN_MS)
    last = at
    return (taps > 1 || (taps === 1 && isQuick)) && Math.hypot(x - first.x, y - first.y) < FINGER
  }

  // A mouse's second press would mark a word of what the first one opened.
  page.addEventListener('mousedown', (event) => {
    if (event.detail > 1 && first.control) event.preventDefault()
  })

  // Whoever has typed something since means the next tap.
  page.addEventListener('input', () => {
    first.control = ''
  })

  page.addEventListener(
    'click',
    (event) => {
      const target = event.target as Element
      if (!isAgain(event as PointerEvent)) {
        const { clientX: x, clientY: y, detail } = event
        if (detail) first = { x, y, control: controlOf(target), rows: rowsLike(target) }
        return
      }
      if (!first.control) return
      const under = page.elementFromPoint(first.x, first.y)
      // A form's own button has no action: again, it would send the next step, which nobody has read.
      const mayRepeat = actorOf(under)?.dataset.action && !ONCE.test(first.control)
      if (mayRepeat && controlOf(under) === first.control && rowsLike(under) >= first.rows) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )
}
