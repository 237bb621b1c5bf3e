/** On a phone, a line of the open ticket is removed by a swipe to the left. */

/** Pixels before a finger counts as going anywhere. */
const SLOP = 10
const SLIDE_OUT = 160
/** A swipe ends in a click, which would open the line it removed. */
const CLICK_AFTER = 450

interface LineSwipeOptions {
  /** The lines that can be swiped. */
  lines?: string
  /** Gives what removes the line that a finger is put on: its place may be another one once the finger lets go. */
  grab(index: number): () => void
  /** Share of the line's width from which letting go removes it. */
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

/** Once for the page: its listeners outlive every redraw. */
export function installLineSwipe(
  page: Document,
  { lines = '.basket.expanded .basket-line', grab, threshold = 0.35 }: LineSwipeOptions,
): void {
  let swipe: Swipe | null = null
  let endedAt = Number.NEGATIVE_INFINITY

  /** Else the browser takes a quick swipe for a fling, and swallows the tap on "Undo" that follows. */
  const holdStill = (event: Event) => {
    if (swipe?.started && event.cancelable) event.preventDefault()
  }

  page.addEventListener('pointerdown', (event) => {
    const line = (event.target as Element).closest?.<HTMLElement>(lines)
    if (!line || (event.pointerType === 'mouse' && event.button !== 0)) return
    const remove = grab(Number(line.dataset.line))
    swipe = { line, remove, pointer: event.pointerId, x: event.clientX, y: event.clientY, offset: 0, started: false }
    line.addEventListener('touchmove', holdStill, { passive: false })
  })

  page.addEventListener('pointermove', (event) => {
    if (swipe?.pointer !== event.pointerId) return
    const [across, down] = [event.clientX - swipe.x, Math.abs(event.clientY - swipe.y)]
    if (!swipe.started) {
      if (down > SLOP && down > Math.abs(across)) swipe = null
      if (!swipe || across >= -SLOP || -across <= down) return
      swipe.started = true
      swipe.line.classList.add('swiping')
      swipe.line.setPointerCapture(swipe.pointer)
    }
    swipe.offset = Math.min(0, across)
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
        // The next line may be drawn in this very element.
        line.classList.remove('removed')
        line.style.transform = ''
        remove()
      }, SLIDE_OUT)
    } else {
      line.style.transform = ''
    }
  }
  page.addEventListener('pointerup', end)
  page.addEventListener('pointercancel', end)

  page.addEventListener(
    'click',
    (event) => {
      if (event.timeStamp - endedAt > CLICK_AFTER || !(event.target as Element).closest?.(lines)) return
      event.preventDefault()
      event.stopPropagation()
    },
    true,
  )
}
