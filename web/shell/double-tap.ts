import { onceSeen } from '../ui/after-drawing.ts'

/** Tablets count the taps of a finger to two at most, some to one only: then the clock tells. */
const AGAIN_MS = 300
/** Nobody reads what comes up under their finger in less: they tap again because nothing seemed to happen. */
const UNREAD_MS = 700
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

/** Rows have the same buttons: another one may have moved up. */
const whatIs = (target: Element | null) => `${controlOf(target)} ${actorOf(target)?.dataset.id}`

/**
 * Drops a tap where the one before has changed the screen under the finger, and nobody has read that yet. A sheet opens with
 * its button where the one was that opened it: a nervous tap on "Charge" must not also confirm the payment. Nor does one
 * on the "−" of a last piece also take the dish that moved up into its place.
 */
export function ignoreStrayTaps(page: Document): void {
  let first = { x: 0, y: 0, control: '', rows: 0 }
  let last = Number.NEGATIVE_INFINITY
  /** What stands in its place now, and since when it can be read: a slow tablet shows it late. */
  let there = { what: '', since: 0 }
  let isDrawing = false
  /** Before Safari 18.2 a click itself doesn't tell. */
  let isFinger = false

  function look(): void {
    isDrawing = false
    const what = whatIs(page.elementFromPoint(first.x, first.y))
    if (what !== there.what) there = { what, since: performance.now() }
  }

  /** How many rows offer what a tap does there. */
  function rowsLike(target: Element | null): number {
    const action = actorOf(target)?.dataset.action
    return action ? page.querySelectorAll(`[data-action="${action}"]`).length : 0
  }

  function isAgain({ detail: taps, clientX: x, clientY: y, timeStamp: at }: PointerEvent): boolean {
    const isQuick = isFinger && (isDrawing || at - last < AGAIN_MS || at - there.since < UNREAD_MS)
    last = at
    return (taps > 1 || (taps === 1 && isQuick)) && Math.hypot(x - first.x, y - first.y) < FINGER
  }

  if (page.defaultView) {
    const changes = new MutationObserver(() => {
      isDrawing = true
      onceSeen(look)
    })
    changes.observe(page, { childList: true, subtree: true, attributeFilter: ['class', 'hidden', 'open'] })
  }

  page.addEventListener(
    'pointerdown',
    ({ pointerType }) => {
      isFinger = pointerType === 'touch'
    },
    true,
  )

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
        if (detail) {
          first = { x, y, control: controlOf(target), rows: rowsLike(target) }
          there = { what: whatIs(target), since: event.timeStamp }
        }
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
