/*
 * Creates two watchers and registers their banner, line mark, payment and session hooks as
 * extensions. It also returns `kitchenNews`, through which the sales screen shows the same news.
 */
import type { KitchenNews } from '../../kitchen/kitchen-news.ts'
import { createNotMade, type NotMadeDeps } from '../../kitchen/not-made.ts'
import type { createProductionUI } from '../../plugins/production/production.ts'
import { createUnsent } from '../../plugins/production/unsent.ts'
import type { Core } from '../core.ts'

/** Warns about dishes that won't be made, because a station cancelled them or never received them. */
export function createUnmade(
  { client, extensions }: Core,
  production: ReturnType<typeof createProductionUI>,
  deps: NotMadeDeps,
) {
  const unmade = createNotMade(client, deps)
  extensions.add('banner', unmade.banner)
  extensions.add('basketLine', unmade.lineMark)
  extensions.add('payment', unmade.payment)
  extensions.add('session', unmade.session)
  // `payment` follows the spread, so the checkout passed by the caller is the one used by both
  // watchers.
  const unsent = createUnsent(client, { ...production, payment: deps.payment })
  extensions.add('payment', unsent.payment, 'production')
  extensions.add('paymentWatcher', unsent.watcher, 'production')
  // Callers hand over an object, but the cancelled marks are looked up by its id alone.
  const kitchenNews: KitchenNews = {
    cancelledMark: ({ id }) => unmade.cancelledMark(id),
    cancelledNotice: ({ id }) => unmade.cancelledNotice(id),
    unsent: unsent.unsentBadge,
  }
  return { kitchenNews, parts: [unmade, unsent] }
}
