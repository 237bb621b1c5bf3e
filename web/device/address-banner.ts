import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'

/** The till keeps working offline. Whoever runs the server has to add this address to its settings. */
export const addressBanner = (address: string): Markup | false =>
  address !== '' &&
  html`<div class="banner is-warn" role="alert">${uiIcon('alert')}<span>${t('storage.unknownAddress', { address })}</span></div>`
