import { decide } from '../../shared/access/decision.ts'
import { findById, type PlainObject } from '../../shared/core/validate.ts'
import { rowsOf } from '../../shared/schemas/fields.ts'
import type { Client, OpensSheets, SheetListener } from '../client/client.ts'
import { t } from '../i18n.ts'
import { deleteButton, saveEntity } from '../shell/entities.ts'
import { type FieldOptions, type FieldType, type FieldValue, field } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { colorChoice } from './color-choice.ts'

/** Forms for simple records of the setup, such as taxes. Each is described by its fields. */

export interface FormField {
  name: string
  label: string
  type?: FieldType | 'color'
  options?: FieldOptions
  /** Help text that depends on the record. */
  help?: (row: FormRow) => string
  /**
   * Value in a new record. By default, checkboxes are checked, numbers 0 and texts empty. A number that starts empty
   * may stay empty.
   */
  start?: FieldValue
}

/** A record of any collection. Missing fields have their defaults. */
export type FormRow = PlainObject & { id: string; name?: string }

export interface EntityForm {
  /** Singular, for one record. */
  label: string
  plural: string
  /** The second and third are also the columns of the list. */
  fields: readonly FormField[]
  /** Shown on a phone's cards instead of initials. */
  icon?(row: FormRow): Markup
  /** Shown below the fields. */
  extraContent?(row: FormRow): Content
  /** Completes the record from the form, or throws an error. */
  read?(record: PlainObject, form: HTMLFormElement, row: FormRow): PlainObject | Promise<PlainObject>
  change?: readonly SheetListener[]
  /** Called after a new record was saved. */
  onAdded?(id: string): void
}

/** Functions, so that the texts follow the language. */
export type EntityForms = Readonly<Record<string, () => EntityForm>>

export interface EditOptions {
  /** Fields of a new record. */
  prefill?: object
  onSaved?(id: string): unknown
  /** Opens a dialog: cancelling it returns to the sheet below. */
  asDialog?: true
}

type EntityClient = Pick<Client, 'state' | 'command' | 'roleId' | 'uid' | OpensSheets>

const TYPE_DEFAULTS: Partial<Record<string, FieldValue>> = { checkbox: true, number: 0 }

function initialValue({ name, type = 'text', start = TYPE_DEFAULTS[type] ?? '' }: FormField, row: FormRow): FieldValue {
  // Stored passwords are never shown.
  return type === 'password' ? '' : ((row[name] as FieldValue) ?? start)
}

function renderField(description: FormField, row: FormRow): Markup {
  const { name, label, type = 'text', options, help } = description
  const value = initialValue(description, row)
  if (type === 'color') return colorChoice(String(value), label)
  return field(name, label, value, type, { ...options, ...(help && { help: help(row) }) })
}

function readRecord({ fields }: EntityForm, form: HTMLFormElement): PlainObject {
  const values = formValues(form)
  const readValue = ({ name, type, start }: FormField) => {
    const value = values[name]
    if (type !== 'number') return typeof value === 'string' ? value.trim() : value
    return value === '' && start === '' ? null : Number(value)
  }
  // Disabled fields have no value, and are left out.
  return Object.fromEntries(
    fields.filter(({ name }) => name in values).map((formField) => [formField.name, readValue(formField)]),
  )
}

export function createEntityForms(client: EntityClient, forms: EntityForms) {
  function editEntity(entity: string, id?: string, { prefill, onSaved, asDialog }: EditOptions = {}): void {
    const description = forms[entity]?.()
    if (!description) throw new Error(t('edit.unknownType'))
    const stored = findById(rowsOf<FormRow>({ ...client.state }, entity), id)
    const row: FormRow = { ...prefill, ...stored, id: stored?.id ?? client.uid() }
    const { label, fields, extraContent, read, onAdded, change = [] } = description

    const { state } = client
    // Cashiers and waiters may edit customers, but not delete them.
    const canDelete =
      stored && decide({ role: client.roleId(), type: 'entity.delete', entity, data: { id: row.id }, state }).ok
    const body = html`${fields.map((formField) => renderField(formField, row))}${extraContent?.(row)}${canDelete && deleteButton(entity, row.id)}`
    const submit = async (form: HTMLFormElement) => {
      const record = readRecord(description, form)
      const completeRecord = read ? await read(record, form, row) : record
      // A switch without a stored value counts as it was shown: a colleague may have turned it on meanwhile.
      const switches = fields.filter(({ type }) => type === 'checkbox')
      const shown = Object.fromEntries(switches.map((formField) => [formField.name, initialValue(formField, row)]))
      await saveEntity(client, entity, stored && { ...shown, ...stored }, { ...completeRecord, id: row.id })
      client.closeModal()
      client.render()
      onSaved?.(row.id)
      client.toast(t('edit.saved', { label }))
      if (!stored) onAdded?.(row.id)
    }
    client.showModal(`${t(stored ? 'common.edit' : 'common.add')} · ${label}`, body, submit, {
      name: `edit-${entity}`,
      change,
      ...(asDialog && { kind: 'dialog' }),
      // A name may already be known from a search.
      ...(prefill && { autofocus: `[name="${row.name ? 'phone' : 'name'}"]` }),
    })
  }

  return { editEntity }
}
