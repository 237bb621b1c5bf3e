import type { Markup } from '../ui/html.ts'
import { notice } from '../ui/states.ts'
import type { Served } from './served-reports.ts'

/**
 * Why figures may not be whole. While the server still counts, that lies over the figures themselves: when its answer
 * comes, nothing on the page moves.
 */
export function noticesOf({ notice: words, pending }: Served<unknown>): Record<'lasting' | 'counting', Markup | false> {
  const said = words !== undefined && notice(words, 'info', { className: pending ? 'over-figures' : '' })
  return { lasting: !pending && said, counting: pending === true && said }
}
