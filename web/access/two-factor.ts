import type { Client, SubmitHandler } from '../client/client.ts'
import { failure } from '../device/failure.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { qrSvg } from '../ui/qr.ts'

/** The second step of an account's sign-in, and what its first setup shows. None of it is ever stored. */

/** Six digits, or a recovery code in two groups of five. */
const LONGEST_CODE = 11
const KEY_GROUP = /.{1,4}/g

export function codeField(help: string = t('twoFactor.codeHelp')): Markup {
  const attrs = html`maxlength="${LONGEST_CODE}" autocapitalize="characters" spellcheck="false"`
  const options = { required: true, full: true, autocomplete: 'one-time-code', help, attrs }
  return field('twoFactorCode', t('twoFactor.code'), '', 'text', options)
}

export const groupKey = (secret: string): string => (secret.match(KEY_GROUP) ?? []).join(' ')

export function setupBody(secret: string, uri: string): Markup {
  const drawing = qrSvg(uri, { label: t('twoFactor.qrLabel'), className: 'enroll-qr-image' })
  return html`<p>${t('twoFactor.scan')}</p>${drawing}<p>${t('twoFactor.key')} · ${t('twoFactor.keyHelp')}</p><p><b data-setup-key>${groupKey(secret)}</b></p>${codeField(t('twoFactor.confirmHelp'))}`
}

export function recoveryBody(codes: readonly string[]): Markup {
  const rows = codes.map((code, at) => listRow({ leading: at + 1, title: code }))
  return html`<p>${t('twoFactor.recoveryIntro')}</p>${listGroup(rows)}<p>${t('twoFactor.recoveryOnce')}</p>`
}

/** They are shown this once. */
export const showRecoveryCodes = (
  client: Pick<Client, 'showModal'>,
  codes: readonly string[],
  saved: SubmitHandler,
): void =>
  client.showModal(t('twoFactor.recoveryTitle'), recoveryBody(codes), saved, {
    submit: t('twoFactor.recoverySaved'),
    name: 'two-factor-recovery',
  })

/** Of a sheet that asks for a code. */
export const codeSheet = (name: string) => ({
  name,
  submit: t('twoFactor.verify'),
  autofocus: '[name="twoFactorCode"]',
})

export function readCode(form: HTMLFormElement): string {
  const code = formText(form, 'twoFactorCode')
  if (!code) throw failure('error.TWO_FACTOR_INVALID')
  return code
}
