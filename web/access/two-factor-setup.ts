import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { qrSvg } from '../ui/qr.ts'
import { codeField } from './two-factor.ts'

/** Sets up two-step verification. Loaded only when needed, since other sign-ins don't draw QR codes. */

const KEY_GROUP = /.{1,4}/g

export const groupKey = (secret: string): string => (secret.match(KEY_GROUP) ?? []).join(' ')

export function setupBody(secret: string, uri: string): Markup {
  const drawing = qrSvg(uri, { label: t('twoFactor.qrLabel'), className: 'enroll-qr-image' })
  return html`<p>${t('twoFactor.scan')}</p>${drawing}<p>${t('twoFactor.key')} · ${t('twoFactor.keyHelp')}</p><p><b data-setup-key>${groupKey(secret)}</b></p>${codeField(t('twoFactor.confirmHelp'))}`
}
