import type { NoticeOptions } from '../app/client.ts'
import { classes, fill, html } from '../ui/html.ts'

/** Short notices at the edge of the screen: three at most, each for as long as it takes to read it. */

const MOST = 3
const ERROR_TIME = 10_000
const ACTION_TIME = 6_000
const PLAIN_TIME = 4_200

export function createNotices(page: Document, showError: (error: unknown) => void) {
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
      html`<span class="toast-text">${message}</span>${action && html`<button type="button" class="toast-action">${action.label}</button>`}`,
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
    host.append(notice)
    while (host.childElementCount > MOST) host.firstElementChild?.remove()
    const time = options.duration ?? (options.error ? ERROR_TIME : action ? ACTION_TIME : PLAIN_TIME)
    setTimeout(() => notice.remove(), time)
  }
}
