import { t } from '../../i18n.ts'
import type { KitchenNews } from '../../kitchen/kitchen-news.ts'
import { createNotMade, type NotMadeDeps } from '../../kitchen/not-made.ts'
import type { createProductionUI } from '../../plugins/production/production.ts'
import { createUnsent } from '../../plugins/production/unsent.ts'
import type { Core } from '../core.ts'

/** Dishes that guests wait for in vain: a station cancelled them, or was never told. */
export function createUnmade(
  { client, adds, identity, sheets }: Core,
  production: ReturnType<typeof createProductionUI>,
  deps: Omit<NotMadeDeps, 'locked' | 'covered' | 'sent'>,
) {
  const unmade = createNotMade(client, {
    locked: identity.locked,
    covered: sheets.modalOpen,
    ...deps,
    sent(command) {
      const isRouted = client.state.kitchenOrders.some(({ sendId }) => sendId === command.id)
      if (isRouted) production.sent(command, 'plugin.production.send.done')
      else client.toast(t('kitchenSend.done'))
    },
  })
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
