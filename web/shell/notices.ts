import type { NoticeOptions } from '../client/client.ts'
import { classes, dotted, fill, html } from '../ui/html.ts'
import type { Motion } from './motion.ts'

/** Short notices where the title stands: three at most, each for as long as it takes to read it. */

const MOST = 3
const ERROR_TIME = 10_000
const ACTION_TIME = 6_000
const PLAIN_TIME = 4_200

/** Where the title stands, in what lies on top first. */
const TITLES = [
  '#modal-root .app-bar-title',
  '#modal-root .modal-head h2',
  '.basket.expanded .basket-title',
  '.app-bar-title',
  '.topbar-title',
]
/** A title further below the notices belongs to a sheet that leaves the head of the screen free. */
const HEAD = 34
/** Nobody reads a column of single words: then the notice covers what stands beside, and a tap still goes through. */
const NARROW = 120
const READABLE = 200
/** What is said in two lines fits in the title's place; a letter is about this wide. */
const LETTER = 7
const SIDES = 24
const GAP = 12

interface Place {
  left: number
  width: number
  /** The title that the notice covers, and says itself. */
  over?: string
  /** The width from `left` to the end of the head. */
  head: number
}

/** Beside what the title says, where that leaves a line to read. */
function besideText(page: Document, title: Element, { left, right, width }: DOMRect): Place {
  const heading = title.querySelector('h1, h2') ?? title
  const words = page.createRange()
  words.selectNodeContents(heading)
  const start = words.getBoundingClientRect().right + GAP
  const end = (title.parentElement ?? title).getBoundingClientRect().right - GAP
  if (right - start >= READABLE) return { left: start, width: right - start, head: end - start }
  return {
    left,
    width: width < NARROW ? READABLE : width,
    head: end - left,
    over: (heading.querySelector('.title-short') ?? heading).textContent.trim(),
  }
}

/** Where the title stands. A cut-out of the device, or the mark of a training session, may be above it. */
function titlePlace(page: Document, host: HTMLElement): Place | undefined {
  const { top } = host.getBoundingClientRect()
  for (const selector of TITLES) {
    const title = page.querySelector(selector)
    const place = title?.getBoundingClientRect()
    if (title && place?.width && place.top < top + HEAD) return besideText(page, title, place)
  }
  return undefined
}

export function createNotices(
  page: Document,
  { fadeAway }: Pick<Motion, 'fadeAway'>,
  showError: (error: unknown) => void,
) {
  /** Nothing moves for a notice, and it lies over no button, whatever is open. */
  function place(): void {
    const host = page.getElementById('toasts')
    if (!host?.childElementCount) return
    const free = titlePlace(page, host)
    const last = host.lastElementChild
    const letters = last?.textContent.length ?? 0
    // A notice with an Undo needs the title's line for that button, which may lie over no other.
    const saysTitle = Boolean(free?.over) && !last?.querySelector('.toast-action')
    // A column of many lines would hide the amount below. The buttons beside still answer through the notice.
    const isLong = saysTitle && letters * LETTER > 2 * ((free?.width ?? 0) - SIDES)
    host.style.left = free ? `${free.left}px` : ''
    host.style.width = free ? `${isLong ? Math.max(free.width, free.head) : free.width}px` : ''
    host.style.setProperty('--title', JSON.stringify(free?.over ?? ''))
    host.classList.toggle('over-title', saysTitle)
  }
  let watched = false
  /** A tap may open or close what the notice stands in, and a tablet is turned. */
  function watch(): void {
    if (watched) return
    watched = true
    page.addEventListener('click', () => requestAnimationFrame(place))
    page.defaultView?.addEventListener('resize', place)
    // A sheet may also open without a tap, and so does the till behind a PIN.
    for (const id of ['modal-root', 'app']) {
      const root = page.getElementById(id)
      if (root) new MutationObserver(place).observe(root, { childList: true })
    }
  }

  return function toast(message: string, options: NoticeOptions = {}): void {
    const host = page.getElementById('toasts')
    if (!host) return
    const action = options.action?.label ? options.action : undefined
    const className = classes('toast', options.error && 'error-toast', action && 'has-action')
    const shown = [...host.children] as HTMLElement[]
    shown.find((notice) => notice.dataset.message === message && notice.className === className)?.remove()

    const notice = page.createElement('div')
    notice.className = className
    notice.dataset.message = message
    notice.setAttribute('role', options.error ? 'alert' : 'status')
    fill(
      notice,
      html`<span class="toast-text">${dotted(message)}</span>${action && html`<button type="button" class="toast-action">${action.label}</button>`}`,
    )
    notice.querySelector('.toast-action')?.addEventListener('click', () => {
      notice.remove()
      setTimeout(async () => {
        try {
          await action?.run()
        } catch (error) {
          showError(error)
        }
      })
    })
    // The last one is in front: an error stays there while there is one.
    host.insertBefore(notice, options.error ? null : host.querySelector('.error-toast'))
    // Three errors must not keep from anybody that money has to go back.
    while (host.childElementCount > MOST) [...host.children].find((other) => other !== notice)?.remove()
    place()
    watch()
    const time = options.duration ?? (options.error ? ERROR_TIME : action ? ACTION_TIME : PLAIN_TIME)
    setTimeout(() => fadeAway(notice), time)
  }
}
