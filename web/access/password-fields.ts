import { passwordFits } from '../../shared/wire/password-rule.ts'
import { failure } from '../device/failure.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'

/** The fields of every sheet in which an account's password is asked or chosen. */

/** The keyboard must not correct what nobody sees. */
export const TYPED_SECRET = html`autocapitalize="none" spellcheck="false"`

export const secretField = (name: string, label: string, autocomplete: string, help?: string): Markup =>
  field(name, label, '', 'password', { required: true, full: true, autocomplete, help, attrs: TYPED_SECRET })

/** Whom the account belongs to, as they type it. */
export const accountField = (value = '', help?: string): Markup =>
  field('account', t('consoleLogin.account'), value, 'text', {
    required: true,
    full: true,
    autocomplete: 'username',
    help,
    attrs: TYPED_SECRET,
  })

export const currentPasswordField = (): Markup =>
  secretField('currentPassword', t('staff.password.current'), 'current-password')

export const newPasswordFields = (): Markup[] => [
  secretField('newPassword', t('staff.password.new'), 'new-password', t('staff.password.newHelp')),
  secretField('confirmPassword', t('staff.password.confirm'), 'new-password'),
]

/** What the sheet sends, once both new ones agree. */
export function readNewPassword(form: HTMLFormElement): { password: string; currentPassword?: string } {
  const { newPassword, confirmPassword, currentPassword } = formValues(form)
  const password = String(newPassword ?? '')
  if (!passwordFits(password)) throw failure('error.ACCOUNT_PASSWORD_WEAK')
  if (password !== confirmPassword) throw failure('staff.password.mismatch')
  return { password, ...(currentPassword !== undefined && { currentPassword: String(currentPassword) }) }
}
