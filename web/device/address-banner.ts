import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'

/**
 * Says that the server refuses this address, until whoever runs it adds the address to its settings. The till keeps
 * working offline.
 */
export const addressBanner = (address: string): Markup | false =>
  address !== '' &&
  html`<div class="banner is-warn" role="alert">${uiIcon('alert')}<span>${t('storage.unknownAddress', { address })}</span></div>`
