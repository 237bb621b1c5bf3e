/*
 * Draws the code field, reads it back, and shows recovery codes. The field name `twoFactorCode`
 * ties the parts together: `codeField` draws it, `codeSheetOptions` puts the focus on it and
 * `readCode` takes its value, so a new name must be changed in all three.
 */
import type { Client, SubmitHandler } from '../client/client.ts'
import { failure } from '../device/failure.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { listGroup, listRow } from '../ui/kit.ts'

/** Sheets for the second step of an account's sign-in. Codes are never stored. */

/** Six digits, or a recovery code in two groups of five. */
const MAX_CODE_LENGTH = 11

export function codeField(help: string = t('twoFactor.codeHelp')): Markup {
  // Eleven is 5 + 1 + 5, two groups and the separator between them; six digits fit as well.
  const attrs = html`maxlength="${MAX_CODE_LENGTH}" autocapitalize="characters" autocorrect="off" spellcheck="false"`
  const options = { required: true, full: true, autocomplete: 'one-time-code', help, attrs }
  return field('twoFactorCode', t('twoFactor.code'), '', 'text', options)
}

export function recoveryBody(codes: readonly string[]): Markup {
  // Rows are numbered from 1, so index 0 shows as 1.
  const rows = codes.map((code, index) => listRow({ leading: index + 1, title: code }))
  return html`<p>${t('twoFactor.recoveryIntro')}</p>${listGroup(rows)}<p>${t('twoFactor.recoveryOnce')}</p>`
}

/** The codes can't be shown again. */
export const showRecoveryCodes = (
  client: Pick<Client, 'showModal'>,
  codes: readonly string[],
  onSaved: SubmitHandler,
): void =>
  client.showModal(t('twoFactor.recoveryTitle'), recoveryBody(codes), onSaved, {
    submit: t('twoFactor.recoverySaved'),
    name: 'two-factor-recovery',
  })

export const codeSheetOptions = (name: string) => ({
  name,
  submit: t('twoFactor.verify'),
  autofocus: '[name="twoFactorCode"]',
})

export function readCode(form: HTMLFormElement): string {
  const code = formText(form, 'twoFactorCode')
  // Only an empty entry is refused here. A code of the wrong length or form goes on to the caller
  // unchecked.
  if (!code) throw failure('error.TWO_FACTOR_INVALID')
  return code
}
