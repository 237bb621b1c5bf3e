import type { NoticeOptions } from '../client/client.ts'
import { classes, factLine, fill, html } from '../ui/html.ts'
import type { Motion } from './motion.ts'

/** Shows up to three short notices over the page title, each long enough to be read. */

const MAX_NOTICES = 3
const ERROR_MS = 10_000
const ACTION_MS = 6_000
const PLAIN_MS = 4_200

/** Titles to cover, topmost layer first. */
const TITLES = [
  '#modal-root .app-bar-title',
  '#modal-root .modal-head h2',
  '.basket.expanded .basket-title',
  '.app-bar-title',
  '.topbar-title',
]
/** In pixels. A lower title belongs to a sheet that doesn't reach the top of the screen. */
const HEAD_HEIGHT = 34
/** In pixels. In a narrower space, the notice also covers the buttons beside it; taps still reach them. */
const MIN_WIDTH = 120
const READABLE_WIDTH = 200
/** Estimates in pixels whether a text fits on two lines. */
const LETTER_WIDTH = 7
const PADDING = 24
const GAP = 12

interface Place {
  left: number
  width: number
  /** The covered title, which the notice repeats. */
  over?: string
  /** The width from `left` to the end of the head. */
  head: number
}

/** Notices appear beside the title's text if that leaves enough width, else over it. */
function noticePlace(page: Document, title: Element, { left, right, width }: DOMRect): Place {
  const heading = title.querySelector('h1, h2') ?? title
  const words = page.createRange()
  words.selectNodeContents(heading)
  const start = words.getBoundingClientRect().right + GAP
  const end = (title.parentElement ?? title).getBoundingClientRect().right - GAP
  if (right - start >= READABLE_WIDTH) return { left: start, width: right - start, head: end - start }
  return {
    left,
    width: width < MIN_WIDTH ? READABLE_WIDTH : width,
    head: end - left,
    over: (heading.querySelector('.title-short') ?? heading).textContent.trim(),
  }
}

/** The top is measured, since a camera cut-out or the training mark may be above it. */
function titlePlace(page: Document, host: HTMLElement): Place | undefined {
  const { top } = host.getBoundingClientRect()
  for (const selector of TITLES) {
    const title = page.querySelector(selector)
    const place = title?.getBoundingClientRect()
    if (title && place?.width && place.top < top + HEAD_HEIGHT) return noticePlace(page, title, place)
  }
  return undefined
}

export function createNotices(
  page: Document,
  { fadeAway }: Pick<Motion, 'fadeAway'>,
  showError: (error: unknown) => void,
) {
  /** Moves the notices over the current title, so that they cover no buttons and shift nothing. */
  function positionNotices(): void {
    const host = page.getElementById('toasts')
    if (!host?.childElementCount) return
    const titleSpace = titlePlace(page, host)
    const last = host.lastElementChild
    const letters = last?.textContent.length ?? 0
    // An action such as Undo needs the title's line for its button.
    const coversTitle = Boolean(titleSpace?.over) && !last?.querySelector('.toast-action')
    // A tall, narrow notice would hide the amount below. Buttons beneath a wide one still receive taps.
    const isLong = coversTitle && letters * LETTER_WIDTH > 2 * ((titleSpace?.width ?? 0) - PADDING)
    host.style.left = titleSpace ? `${titleSpace.left}px` : ''
    host.style.width = titleSpace ? `${isLong ? Math.max(titleSpace.width, titleSpace.head) : titleSpace.width}px` : ''
    host.style.setProperty('--title', JSON.stringify(titleSpace?.over ?? ''))
    host.classList.toggle('over-title', coversTitle)
  }
  let isWatching = false
  /** The title changes when a layer opens or closes, and when a tablet is turned. */
  function watchTitle(): void {
    if (isWatching) return
    isWatching = true
    page.addEventListener('click', () => requestAnimationFrame(positionNotices))
    page.defaultView?.addEventListener('resize', positionNotices)
    // Sheets and the unlocked till also appear without a click.
    for (const id of ['modal-root', 'app']) {
      const root = page.getElementById(id)
      if (root) new MutationObserver(positionNotices).observe(root, { childList: true })
    }
  }

  return function toast(message: string, options: NoticeOptions = {}): void {
    const host = page.getElementById('toasts')
    if (!host) return
    const action = options.action?.label ? options.action : undefined
    const className = classes('toast', options.error && 'error-toast', action && 'has-action')
    const current = [...host.children] as HTMLElement[]
    current.find((notice) => notice.dataset.message === options.replaces)?.remove()
    current.find((notice) => notice.dataset.message === message && notice.className === className)?.remove()

    const notice = page.createElement('div')
    notice.className = className
    notice.dataset.message = message
    notice.setAttribute('role', options.error ? 'alert' : 'status')
    fill(
      notice,
      html`<span class="toast-text">${factLine(message)}</span>${action && html`<button type="button" class="toast-action">${action.label}</button>`}`,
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
    // The last one is in front. Errors stay there until something else is used.
    host.insertBefore(notice, options.error ? null : host.querySelector('.error-toast:not([data-old])'))
    // Always keep the new notice: it may be about money to return.
    while (host.childElementCount > MAX_NOTICES) [...host.children].find((oldNotice) => oldNotice !== notice)?.remove()
    positionNotices()
    watchTitle()
    const time = options.duration ?? (options.error ? ERROR_MS : action ? ACTION_MS : PLAIN_MS)
    setTimeout(() => fadeAway(notice), time)
  }
}
