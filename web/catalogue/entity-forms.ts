import { findById, type PlainObject } from '../../shared/core/validate.ts'
import { rowsOf } from '../../shared/schemas/fields.ts'
import type { Client, OpensSheets, SheetListener } from '../client/client.ts'
import { t } from '../i18n.ts'
import { deleteButton, saveEntity } from '../shell/entities.ts'
import { type FieldOptions, type FieldType, type FieldValue, field } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { colorChoice } from './color-choice.ts'

/** One form for every simple record of the setup: what it holds is told by a description of its fields. */

export interface FormField {
  name: string
  label: string
  type?: FieldType | 'color'
  options?: FieldOptions
  /** What it says of itself, where that depends on the record. */
  help?: (row: FormRow) => string
  /** On a new record; without it a switch is on, a number 0, a text empty. An empty number may stay so. */
  start?: FieldValue
}

/** A record of any list; whatever it lacks reads as its default. */
export type FormRow = PlainObject & { id: string; name?: string }

export interface EntityForm {
  /** One of them, and many. */
  label: string
  plural: string
  /** The second and the third are the columns of their list. */
  fields: readonly FormField[]
  /** Leads its card on a phone, in the place of initials. */
  icon?(row: FormRow): Markup
  /** What stands under the fields. */
  more?(row: FormRow): Content
  /** Completes what the fields say, or refuses it. */
  read?(record: PlainObject, form: HTMLFormElement, row: FormRow): PlainObject | Promise<PlainObject>
  change?: readonly SheetListener[]
  /** What is asked once a new record is there. */
  added?(id: string): void
}

/** Made anew at each use, so that the words follow the language. */
export type EntityForms = Readonly<Record<string, () => EntityForm>>

export interface EditOptions {
  /** What a new record starts with. */
  prefill?: object
  saved?(id: string): unknown
  /** Whoever gives the record up is led back to the sheet that asked for it. */
  over?: true
}

type EntityClient = Pick<Client, 'state' | 'command' | 'roleId' | 'uid' | OpensSheets>

const STARTS: Partial<Record<string, FieldValue>> = { checkbox: true, number: 0 }

function startValue({ name, type = 'text', start = STARTS[type] ?? '' }: FormField, row: FormRow): FieldValue {
  // A secret is only ever written anew.
  return type === 'password' ? '' : ((row[name] as FieldValue) ?? start)
}

function control(description: FormField, row: FormRow): Markup {
  const { name, label, type = 'text', options, help } = description
  const value = startValue(description, row)
  if (type === 'color') return colorChoice(String(value), label)
  return field(name, label, value, type, { ...options, ...(help && { help: help(row) }) })
}

function fieldsRecord({ fields }: EntityForm, form: HTMLFormElement): PlainObject {
  const values = formValues(form)
  const read = ({ name, type, start }: FormField) => {
    const value = values[name]
    if (type !== 'number') return typeof value === 'string' ? value.trim() : value
    return value === '' && start === '' ? null : Number(value)
  }
  // A control that is switched off says nothing.
  return Object.fromEntries(fields.filter(({ name }) => name in values).map((one) => [one.name, read(one)]))
}

export function createEntityForms(client: EntityClient, forms: EntityForms) {
  function editEntity(entity: string, id?: string, { prefill, saved, over }: EditOptions = {}): void {
    const description = forms[entity]?.()
    if (!description) throw new Error(t('edit.unknownType'))
    const stored = findById(rowsOf<FormRow>({ ...client.state }, entity), id)
    const row: FormRow = { ...prefill, ...stored, id: stored?.id ?? client.uid() }
    const { label, fields, more, read, added, change = [] } = description

    const body = html`${fields.map((one) => control(one, row))}${more?.(row)}${stored && deleteButton(entity, row.id)}`
    const submit = async (form: HTMLFormElement) => {
      const record = fieldsRecord(description, form)
      const complete = read ? await read(record, form, row) : record
      await saveEntity(client, entity, stored, { ...complete, id: row.id })
      client.closeModal()
      client.render()
      saved?.(row.id)
      client.toast(t('edit.saved', { label }))
      if (!stored) added?.(row.id)
    }
    client.showModal(`${t(stored ? 'common.edit' : 'common.add')} · ${label}`, body, submit, {
      name: `edit-${entity}`,
      change,
      ...(over && { kind: 'dialog' }),
      // Who is added on the way has a name already, as it was looked for.
      ...(prefill && { autofocus: `[name="${row.name ? 'phone' : 'name'}"]` }),
    })
  }

  return { editEntity }
}
