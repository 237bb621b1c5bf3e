import { onceSeen } from '../ui/after-drawing.ts'
import type { Motion } from './motion.ts'

/** Nobody reads in less what has come up under their finger: they tap again because nothing seemed to happen. */
const UNREAD_MS = 700
/** A finger that came down this far away, in pixels, was moved there. */
const FINGER = 30
/** A second paper is a copy, which the shop's control counts, and each opening of the drawer is noted. */
const ONCE = /^(\w+-)?(re)?print(-|$)|^open-drawer$/

/** What a tap meets in one place. */
interface Met {
  control: HTMLElement | null
  /** What it does. Its words may change each second, as a clock's do. */
  does: string
  /** How many rows offer the same. */
  rows: number
}

function met(target: Element | null): Met {
  // A tap on a row of a table is one on its button.
  const control =
    target?.closest<HTMLElement>('[data-action], button') ??
    target?.closest('tbody tr')?.querySelector<HTMLElement>('[data-action]') ??
    null
  const sheet = target?.closest('.modal')?.getAttribute('aria-label')
  const action = control?.dataset.action
  const rows = action ? control.ownerDocument.querySelectorAll(`[data-action="${action}"]`).length : 0
  // What is switched on now would be switched off.
  const state = ['aria-pressed', 'aria-expanded'].map((name) => control?.getAttribute(name))
  return { control, does: [sheet, ...Object.values(control?.dataset ?? {}), ...state].join(), rows }
}

const isOnce = ({ control }: Met) =>
  control?.getAttribute('type') === 'submit' || ONCE.test(control?.dataset.action ?? '')

/** Another row may have moved up into the place of the last one, and the next step of a form has the same button. */
const isOther = (now: Met, before: Met): boolean =>
  now.does !== before.does || now.rows < before.rows || (isOnce(now) && now.control !== before.control)

/**
 * Drops taps on what nobody can have read yet. A sheet opens with its button where the one was that opened it: a nervous
 * second tap on "Charge" must not also confirm the payment. What has come up under a resting finger counts once it has
 * stood for a moment, or once the finger has moved; what stays in its place counts each time.
 */
export function ignoreStrayTaps(page: Document, { isMoving }: Pick<Motion, 'isMoving'>): void {
  /** Where the last tap was, what is there now, and since when. */
  let finger = { x: Number.NaN, y: Number.NaN }
  let there = met(null)
  let since = Number.NEGATIVE_INFINITY
  /** Something has changed that isn't on the glass yet. */
  let isDrawing = false
  /** Before Safari 18.2 and Firefox 128 a click itself doesn't tell. */
  let isFinger = false

  const underFinger = () => met(page.elementFromPoint(finger.x, finger.y))

  function look(): void {
    isDrawing = isMoving()
    if (isDrawing) onceSeen(look)
    if (Number.isNaN(finger.x)) return
    const now = underFinger()
    if (!isOther(now, there)) return
    there = now
    since = performance.now()
  }

  function lookSoon(): void {
    if (!isDrawing) onceSeen(look)
    isDrawing = true
  }

  function isUnread({ detail: taps, clientX: x, clientY: y, timeStamp: at }: MouseEvent): boolean {
    // Whoever uses a mouse sees what is under it: there only the second half of a double click is dropped.
    if (!(isFinger || taps > 1) || !(Math.hypot(x - finger.x, y - finger.y) < FINGER)) return false
    return at - since < UNREAD_MS || (isDrawing && isOther(underFinger(), there))
  }

  if (page.defaultView) {
    new MutationObserver(lookSoon).observe(page, { subtree: true, childList: true, attributes: true })
  }

  page.addEventListener(
    'pointerdown',
    ({ pointerType }) => {
      isFinger = pointerType !== 'mouse'
    },
    true,
  )

  // It scrolls.
  page.addEventListener('pointercancel', () => {
    finger = { x: Number.NaN, y: Number.NaN }
  })

  // A mouse's second press would mark a word of what the first one opened.
  page.addEventListener('mousedown', (event) => {
    if (isUnread(event)) event.preventDefault()
  })

  // Whoever has typed something since means the next tap. A page that is drawn anew types it again by itself.
  page.addEventListener('input', ({ isTrusted }) => {
    if (isTrusted) since = Number.NEGATIVE_INFINITY
  })

  page.addEventListener(
    'click',
    (event) => {
      // Keys and the program itself press without a place.
      if (!event.detail) return
      if (isUnread(event)) {
        event.preventDefault()
        event.stopImmediatePropagation()
        return
      }
      finger = { x: event.clientX, y: event.clientY }
      there = met(event.target as Element)
      since = isOnce(there) ? event.timeStamp : Number.NEGATIVE_INFINITY
      // A box that is ticked may unfold others by its style alone.
      lookSoon()
    },
    true,
  )
}
