import type { KitchenNews } from '../../kitchen/kitchen-news.ts'
import { createNotMade, type NotMadeDeps } from '../../kitchen/not-made.ts'
import type { createProductionUI } from '../../plugins/production/production.ts'
import { createUnsent } from '../../plugins/production/unsent.ts'
import type { Core } from '../core.ts'

/** Dishes that guests wait for in vain: a station cancelled them, or was never told. */
export function createUnmade(
  { client, adds }: Core,
  production: ReturnType<typeof createProductionUI>,
  deps: NotMadeDeps,
) {
  const unmade = createNotMade(client, deps)
  adds.add('banner', unmade.banner)
  adds.add('basketLine', unmade.onLine)
  adds.add('payment', unmade.payment)
  adds.add('session', unmade.session)
  const unsent = createUnsent(client, { ...production, payment: deps.payment })
  adds.add('payment', unsent.payment, 'production')
  adds.add('paymentWatcher', unsent.watcher, 'production')
  const kitchenNews: KitchenNews = {
    cancelled: ({ id }) => unmade.mark(id),
    aboutCancelled: ({ id }) => unmade.about(id),
    unsent: unsent.about,
  }
  return { kitchenNews, parts: [unmade, unsent] }
}
