import type { Markup } from '../ui/html.ts'
import { notice } from '../ui/states.ts'
import type { Served } from './served-reports.ts'

/**
 * Says why figures may be incomplete. `counting` is shown over the figures while the server still computes them, so
 * that nothing moves when its answer comes; `lasting` stands above them.
 */
export function servedNotices({
  notice: text,
  pending,
}: Served<unknown>): Record<'lasting' | 'counting', Markup | false> {
  const markup = text !== undefined && notice(text, 'info', { className: pending ? 'over-figures' : '' })
  return { lasting: !pending && markup, counting: pending === true && markup }
}
