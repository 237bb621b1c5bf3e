import type { Markup } from '../ui/html.ts'
import { notice } from '../ui/states.ts'
import type { Served } from './served-reports.ts'

interface ServedNotices {
  /** Stands above the figures. */
  pageNotice: Markup | false
  /** Lies over the figures while the server still computes them, so that nothing moves when its answer comes. */
  countingNotice: Markup | false
}

/** Says why figures may be incomplete. At most one of the two notices is shown. */
export function servedNotices({ notice: text, pending }: Served<unknown>): ServedNotices {
  const markup = text !== undefined && notice(text, 'info', { className: pending ? 'over-figures' : '' })
  return { pageNotice: !pending && markup, countingNotice: pending === true && markup }
}
