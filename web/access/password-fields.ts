import { isLengthAllowed } from '../../shared/wire/password-rule.ts'
import { failure } from '../device/failure.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'

/** Fields for sheets that ask for an account's password or set a new one. */

/** Prevents keyboards from changing what is typed. */
export const SECRET_INPUT_ATTRS = html`autocapitalize="none" autocorrect="off" spellcheck="false"`

export const secretField = (name: string, label: string, autocomplete: string, help?: string): Markup =>
  field(name, label, '', 'password', { required: true, full: true, autocomplete, help, attrs: SECRET_INPUT_ATTRS })

/** Identifies the account by email address, phone number or id. */
export const accountField = (value = '', help?: string): Markup =>
  field('account', t('consoleLogin.account'), value, 'text', {
    required: true,
    full: true,
    autocomplete: 'username',
    help,
    attrs: SECRET_INPUT_ATTRS,
  })

export const currentPasswordField = (): Markup =>
  secretField('currentPassword', t('staff.password.current'), 'current-password')

export const newPasswordFields = (): Markup[] => [
  secretField('newPassword', t('staff.password.new'), 'new-password', t('staff.password.newHelp')),
  secretField('confirmPassword', t('staff.password.confirm'), 'new-password'),
]

/** Throws if the new password is too weak or the two entries differ. */
export function readNewPassword(form: HTMLFormElement): { password: string; currentPassword?: string } {
  const { newPassword, confirmPassword, currentPassword } = formValues(form)
  const password = String(newPassword ?? '')
  if (!isLengthAllowed(password)) throw failure('error.ACCOUNT_PASSWORD_WEAK')
  if (password !== confirmPassword) throw failure('staff.password.mismatch')
  return { password, ...(currentPassword !== undefined && { currentPassword: String(currentPassword) }) }
}
