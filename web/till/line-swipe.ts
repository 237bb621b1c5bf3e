/** Removes a basket line by swiping it to the left. */

/** Smaller movements don't start a swipe. */
const SLOP_PX = 10
const SLIDE_OUT_MS = 160
/** A swipe ends with a click, which would open the line. */
const CLICK_DELAY_MS = 450

interface LineSwipeOptions {
  /** The selector of the lines. */
  lines?: string
  /** Returns a function that removes this line, whose index may change during the swipe. */
  grab(index: number): () => void
  /** The share of the line's width that removes it. */
  threshold?: number
}

interface Swipe {
  line: HTMLElement
  remove: () => void
  pointer: number
  x: number
  y: number
  offset: number
  started: boolean
}

/** Call once: the listeners are on the document. */
export function installLineSwipe(
  page: Document,
  { lines = '.basket.expanded .basket-line', grab, threshold = 0.35 }: LineSwipeOptions,
): void {
  let swipe: Swipe | null = null
  let endedAt = Number.NEGATIVE_INFINITY

  /** Otherwise the browser treats a quick swipe as a fling, and ignores the next tap on "Undo". */
  const preventScroll = (event: Event) => {
    if (swipe?.started && event.cancelable) event.preventDefault()
  }

  page.addEventListener('pointerdown', (event) => {
    const line = (event.target as Element).closest?.<HTMLElement>(lines)
    if (!line || (event.pointerType === 'mouse' && event.button !== 0)) return
    const remove = grab(Number(line.dataset.line))
    swipe = { line, remove, pointer: event.pointerId, x: event.clientX, y: event.clientY, offset: 0, started: false }
    line.addEventListener('touchmove', preventScroll, { passive: false })
  })

  page.addEventListener('pointermove', (event) => {
    if (swipe?.pointer !== event.pointerId) return
    const [dx, distanceY] = [event.clientX - swipe.x, Math.abs(event.clientY - swipe.y)]
    if (!swipe.started) {
      if (distanceY > SLOP_PX && distanceY > Math.abs(dx)) swipe = null
      if (!swipe || dx >= -SLOP_PX || -dx <= distanceY) return
      swipe.started = true
      swipe.line.classList.add('swiping')
      swipe.line.setPointerCapture(swipe.pointer)
    }
    swipe.offset = Math.min(0, dx)
    swipe.line.style.transform = `translateX(${swipe.offset}px)`
  })

  function end(event: PointerEvent): void {
    if (swipe?.pointer !== event.pointerId) return
    const { line, remove, offset, started } = swipe
    swipe = null
    if (!started) return
    endedAt = event.timeStamp
    line.classList.remove('swiping')
    if (event.type === 'pointerup' && -offset >= line.offsetWidth * threshold) {
      line.classList.add('removed')
      line.style.transform = 'translateX(-100%)'
      setTimeout(() => {
        // The next line may reuse this element.
        line.classList.remove('removed')
        line.style.transform = ''
        remove()
      }, SLIDE_OUT_MS)
    } else {
      line.style.transform = ''
    }
  }
  page.addEventListener('pointerup', end)
  page.addEventListener('pointercancel', end)

  page.addEventListener(
    'click',
    (event) => {
      if (event.timeStamp - endedAt > CLICK_DELAY_MS || !(event.target as Element).closest?.(lines)) return
      event.preventDefault()
      event.stopPropagation()
    },
    true,
  )
}
