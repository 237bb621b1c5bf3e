/*
 * Adds the outage banner and the meterai notice for a sale's total at once, both under 'l10n_id',
 * while the code of the fiscal page is imported only when that page is opened.
 */
import { whenOpened } from '../../client/screen.ts'
import { meteraiNotice, outageBanner } from '../../plugins/l10n_id/notices.ts'
import type { Subject } from './subject.ts'

export const fiscal: Subject = ({ client, extensions, platform }) => {
  extensions.add('banner', () => outageBanner(client), 'l10n_id')
  extensions.add('payment', { name: 'meterai', headline: ({ total }) => meteraiNotice(client, total) }, 'l10n_id')
  return [
    whenOpened(['fiscal'], async () => {
      const { createFiscalUI } = await import('../../plugins/l10n_id/fiscal.ts')
      return createFiscalUI(client, { document: platform.page, bridge: platform.bridge })
    }),
  ]
}
