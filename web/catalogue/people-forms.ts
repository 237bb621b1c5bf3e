/*
 * Builds the form descriptions for suppliers, customers and staff. Each is a function, so labels,
 * roles and stores are taken from the current state whenever a form is opened. The signed-in role
 * decides whether customers show points. Staff need more than plain fields: `extraContent` adds
 * stores and access rows, and `read` turns the typed values into a record with a hashed PIN.
 */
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

/** Forms for customers, suppliers and staff. */

export interface PeopleDeps {
  /** Rows to set another role or a password. Empty if the user may not. */
  accessRows(member: Staff): readonly Markup[]
}

/**
 * The anchors make the whole entry count: `1234` passes, while `123`, `12a4` and nine digits fail.
 */
const PIN_PATTERN = /^\d{4,8}$/

export function createPeopleForms(client: Pick<Client, 'state' | 'roleId'>, { accessRows }: PeopleDeps) {
  const nameField = () => ({ name: 'name', label: t('common.name'), options: { required: true, full: true } })
  const contactFields = () =>
    [
      { name: 'phone', label: t('common.phone'), type: 'tel' },
      { name: 'email', label: t('common.email'), type: 'email' },
    ] as const

  const suppliers = (): EntityForm => ({
    label: t('common.supplier'),
    plural: t('schema.suppliers'),
    fields: [nameField(), ...contactFields(), { name: 'address', label: t('common.address'), type: 'textarea' }],
  })

  function customers(): EntityForm {
    // Taken apart by position, so the order in `contactFields` matters here.
    const [phone, email] = contactFields()
    const points = {
      name: 'points',
      label: t('schema.points'),
      type: 'number',
      options: { min: 0, step: 0.01 },
    } as const
    // Goes by the base and not the id, so a role the shop derived from cashier or waiter is
    // treated like the original.
    const base = roleBase(client.state, client.roleId())
    return {
      label: t('common.customer'),
      plural: t('schema.customers'),
      fields: [
        nameField(),
        email,
        phone,
        ...(base === 'cashier' || base === 'waiter' ? [] : [points]),
        { name: 'note', label: t('common.notes'), type: 'textarea', options: { full: true } },
      ],
    }
  }

  function storesField({ storeIds = [] }: Partial<Staff>): Content {
    const { stores } = client.state
    // With a single store there is nothing to choose, so no boxes are drawn. `read` has a matching
    // condition, as missing boxes would otherwise look like no store ticked.
    if (stores.length < 2) return ''
    return fieldGroup(t('staff.storesTitle'), tickRows('storeIds', stores, storeIds), { help: t('staff.storesHelp') })
  }

  /**
   * The first active cashier role, which has the fewest rights needed to sell. The shop may have replaced `cashier` by
   * its own.
   */
  const defaultRole = (): string =>
    roleList(client.state).find(({ base, active }) => base === 'cashier' && active !== false)?.id ?? 'cashier'

  const staff = (): EntityForm => ({
    label: t('schema.staff'),
    plural: t('schema.team'),
    fields: [
      nameField(),
      {
        name: 'role',
        label: t('schema.role'),
        type: 'select',
        start: defaultRole(),
        options: { options: roleChoices(client.state) },
      },
      {
        name: 'pin',
        label: t('schema.pin'),
        type: 'password',
        options: { inputmode: 'numeric', autocomplete: 'new-password' },
        // The text depends on whether the member already has a PIN, as an empty field then means
        // keeping it.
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
    extraContent: (row): Content => [storesField(row), accessRows(row as unknown as Staff)],
    // Takes `pin` out of the record, so the typed digits are not in the result; the fields from
    // `hashPin` are added instead. Access rows are not read here.
    async read({ pin, language, ...record }, form, row) {
      // An empty PIN passes and adds no fields, which leaves the stored one alone.
      if (pin && !PIN_PATTERN.test(String(pin))) throw new Error(t('edit.pinFormat'))
      const storeIds = checkedValues(form, 'storeIds')
      // Whoever works in all shops may have no list: an empty one would undo what a colleague chose meanwhile.
      const hasList = storeIds.length > 0 || row.storeIds !== undefined
      // Unticking the last store of a member who had a list gives an empty list. A member without
      // a list and without ticks gets no `storeIds` at all, since spreading `false` adds nothing.
      const shops = client.state.stores.length > 1 && hasList && { storeIds }
      // The empty choice stands for the language of the device and is stored as null.
      return { ...record, language: language || null, ...shops, ...(pin ? await hashPin(String(pin)) : {}) }
    },
  })

  return { suppliers, customers, staff } satisfies EntityForms
}
