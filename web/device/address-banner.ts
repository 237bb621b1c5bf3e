import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'

/** The till works on by what it holds. Only whoever runs the server can tell it the address that it is asked at. */
export const addressBanner = (address: string): Markup | false =>
  address !== '' &&
  html`<div class="banner is-warn" role="alert">${uiIcon('alert')}<span>${t('storage.unknownAddress', { address })}</span></div>`
