import type { Staff } from '../../shared/schemas/people.ts'
import { roleBase, roleList } from '../../shared/schemas/role-rights.ts'
import type { Client } from '../client/client.ts'
import { hashPin } from '../device/pin-crypto.ts'
import { languageOptions, t } from '../i18n.ts'
import { roleChoices } from '../shell/role-name.ts'
import { fieldGroup } from '../ui/fields.ts'
import { checkedValues } from '../ui/forms.ts'
import type { Content, Markup } from '../ui/html.ts'
import { tickRows } from '../ui/tick-rows.ts'
import type { EntityForm, EntityForms } from './entity-forms.ts'

/** The forms of whom the shop deals with: its customers, its suppliers and its team. */

export interface PeopleDeps {
  /** Rows about another role or a password, for who may set them. */
  accessRows(member: Staff): readonly Markup[]
}

const PIN = /^\d{4,8}$/

export function createPeopleForms(client: Pick<Client, 'state' | 'roleId'>, { accessRows }: PeopleDeps) {
  const name = () => ({ name: 'name', label: t('common.name'), options: { required: true, full: true } })
  const contact = () =>
    [
      { name: 'phone', label: t('common.phone'), type: 'tel' },
      { name: 'email', label: t('common.email'), type: 'email' },
    ] as const

  const suppliers = (): EntityForm => ({
    label: t('common.supplier'),
    plural: t('schema.suppliers'),
    fields: [name(), ...contact(), { name: 'address', label: t('common.address'), type: 'textarea' }],
  })

  function customers(): EntityForm {
    const [phone, email] = contact()
    const points = {
      name: 'points',
      label: t('schema.points'),
      type: 'number',
      options: { min: 0, step: 0.01 },
    } as const
    const base = roleBase(client.state, client.roleId())
    return {
      label: t('common.customer'),
      plural: t('schema.customers'),
      fields: [
        name(),
        email,
        phone,
        ...(base === 'cashier' || base === 'waiter' ? [] : [points]),
        { name: 'note', label: t('common.notes'), type: 'textarea', options: { full: true } },
      ],
    }
  }

  function shopsField({ storeIds = [] }: Partial<Staff>): Content {
    const { stores } = client.state
    if (stores.length < 2) return ''
    return fieldGroup(t('staff.storesTitle'), tickRows('storeIds', stores, storeIds), { help: t('staff.storesHelp') })
  }

  /** Whoever is added in a hurry gets the least that lets them sell: a shop may have put a role of its own in its place. */
  const firstRole = (): string =>
    roleList(client.state).find(({ base, active }) => base === 'cashier' && active !== false)?.id ?? 'cashier'

  const staff = (): EntityForm => ({
    label: t('schema.staff'),
    plural: t('schema.team'),
    fields: [
      name(),
      {
        name: 'role',
        label: t('schema.role'),
        type: 'select',
        start: firstRole(),
        options: { options: roleChoices(client.state) },
      },
      {
        name: 'pin',
        label: t('schema.pin'),
        type: 'password',
        options: { inputmode: 'numeric', autocomplete: 'new-password' },
        help: ({ pinHash }) => t(pinHash ? 'schema.pinHelp' : 'schema.pinFirst'),
      },
      {
        name: 'language',
        label: t('schema.language'),
        type: 'select',
        options: {
          options: [{ id: '', name: t('lang.device') }, ...languageOptions()],
          help: t('schema.languageHelp'),
        },
      },
      { name: 'active', label: t('common.active'), type: 'checkbox' },
    ],
    more: (row): Content => [shopsField(row), accessRows(row as unknown as Staff)],
    async read({ pin, language, ...record }, form) {
      if (pin && !PIN.test(String(pin))) throw new Error(t('edit.pinFormat'))
      const shops = client.state.stores.length > 1 && { storeIds: checkedValues(form, 'storeIds') }
      return { ...record, language: language || null, ...shops, ...(pin ? await hashPin(String(pin)) : {}) }
    },
  })

  return { suppliers, customers, staff } satisfies EntityForms
}
