import { afterPaint } from '../ui/after-paint.ts'
import type { Motion } from './motion.ts'

/** A tap on content that appeared less than this before can't have been meant for it. */
const MIN_READING_MS = 700
/** Taps closer than this, in pixels, count as the same place. */
const SAME_PLACE_PX = 30
/** Printing again makes a copy, and each opening of the drawer is logged. */
const UNREPEATABLE = /^(\w+-)?(re)?print(-|$)|^open-drawer$/

interface TapTarget {
  control: HTMLElement | null
  /** Identifies the effect of a tap. The text isn't part of it, since a clock's changes every second. */
  signature: string
  /** The number of rows with the same action. */
  rows: number
}

function findTapTarget(target: Element | null): TapTarget {
  // Tapping a table row presses its button.
  const control =
    target?.closest<HTMLElement>('[data-action], button') ??
    target?.closest('tbody tr')?.querySelector<HTMLElement>('[data-action]') ??
    null
  const sheet = target?.closest('.modal')?.getAttribute('aria-label')
  const action = control?.dataset.action
  const rows = action ? control.ownerDocument.querySelectorAll(`[data-action="${action}"]`).length : 0
  // Part of the signature, since a second tap would undo a toggle.
  const state = ['aria-pressed', 'aria-expanded'].map((name) => control?.getAttribute(name))
  return { control, signature: [sheet, ...Object.values(control?.dataset ?? {}), ...state].join(), rows }
}

const isUnrepeatable = ({ control }: TapTarget) =>
  control?.getAttribute('type') === 'submit' || UNREPEATABLE.test(control?.dataset.action ?? '')

/** A removed row moves the next one under the finger, and the next step of a form has the same button. */
const hasChanged = (current: TapTarget, previous: TapTarget): boolean =>
  current.signature !== previous.signature ||
  current.rows < previous.rows ||
  (isUnrepeatable(current) && current.control !== previous.control)

/**
 * Drops taps on content that has just appeared. A sheet opens with its button where the tapped one was, so a nervous
 * second tap on "Charge" must not confirm the payment too. New content accepts taps after a moment, or once the finger
 * has moved; unchanged content always does.
 */
export function ignoreStrayTaps(page: Document, { isMoving }: Pick<Motion, 'isMoving'>): void {
  let lastTap = { x: Number.NaN, y: Number.NaN }
  let lastTarget = findTapTarget(null)
  let changedAt = Number.NEGATIVE_INFINITY
  /** The page has changed but isn't painted yet. */
  let isDrawing = false
  let enterAt = Number.NEGATIVE_INFINITY
  let sheetAtEnter = ''
  /** Click events have no `pointerType` before Safari 18.2 and Firefox 128. */
  let isTouch = false

  const currentTarget = () => findTapTarget(page.elementFromPoint(lastTap.x, lastTap.y))

  function checkTarget(): void {
    isDrawing = isMoving()
    if (isDrawing) afterPaint(checkTarget)
    if (Number.isNaN(lastTap.x)) return
    const target = currentTarget()
    if (!hasChanged(target, lastTarget)) return
    lastTarget = target
    changedAt = performance.now()
  }

  function scheduleCheck(): void {
    if (!isDrawing) afterPaint(checkTarget)
    isDrawing = true
  }

  function isStray({ detail: taps, clientX: x, clientY: y, timeStamp: at }: MouseEvent): boolean {
    // For a mouse, only the second half of a double click is dropped.
    if (!(isTouch || taps > 1) || !(Math.hypot(x - lastTap.x, y - lastTap.y) < SAME_PLACE_PX)) return false
    return at - changedAt < MIN_READING_MS || (isDrawing && hasChanged(currentTarget(), lastTarget))
  }

  if (page.defaultView) {
    new MutationObserver(scheduleCheck).observe(page, { subtree: true, childList: true, attributes: true })
  }

  page.addEventListener(
    'pointerdown',
    ({ pointerType }) => {
      isTouch = pointerType !== 'mouse'
    },
    true,
  )

  // The finger is scrolling.
  page.addEventListener('pointercancel', () => {
    lastTap = { x: Number.NaN, y: Number.NaN }
  })

  // A double click would select a word in the new content.
  page.addEventListener('mousedown', (event) => {
    if (isStray(event)) event.preventDefault()
  })

  // Typing shows that the user has read the page. Redrawing also fires input events, but untrusted ones.
  page.addEventListener('input', ({ isTrusted }) => {
    if (isTrusted) changedAt = enterAt = Number.NEGATIVE_INFINITY
  })

  // Enter also opens the payment, confirms it, and closes the receipt: each sheet must be read first.
  page.addEventListener(
    'keydown',
    (event) => {
      const target = event.target as Element
      if (event.key !== 'Enter' || target.matches('textarea')) return
      const sheet = target.closest('.modal')?.getAttribute('aria-label') ?? ''
      const isUnread = sheet !== sheetAtEnter && event.timeStamp - enterAt < MIN_READING_MS
      if (sheet && (isUnread || event.repeat)) {
        event.preventDefault()
        event.stopImmediatePropagation()
        return
      }
      enterAt = event.timeStamp
      sheetAtEnter = sheet
    },
    true,
  )

  page.addEventListener(
    'click',
    (event) => {
      // Keyboard and scripted clicks have no position.
      if (!event.detail) return
      if (isStray(event)) {
        event.preventDefault()
        event.stopImmediatePropagation()
        return
      }
      lastTap = { x: event.clientX, y: event.clientY }
      lastTarget = findTapTarget(event.target as Element)
      // What opens now was chosen by this tap, not by the last Enter.
      enterAt = Number.NEGATIVE_INFINITY
      changedAt = isUnrepeatable(lastTarget) ? event.timeStamp : Number.NEGATIVE_INFINITY
      // Ticking a box may reveal others by style alone, which no observer reports.
      scheduleCheck()
    },
    true,
  )
}
