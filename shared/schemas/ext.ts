import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { assertPlainObject, isForbiddenKey, isPlainObject, type PlainObject } from '../core/validate.ts'
import { type Field, optional, type Validator, validateRecord } from './fields.ts'
import { registeredPlugins } from './hooks.ts'

/** Plugin data on core records, by plugin id. Core rules copy it and never read it. */
export type Ext = Record<string, PlainObject>

/**
 * Creates a validator for plugin data on one kind of record. Keeps the data of plugins that the input leaves out. Null
 * removes that of a plugin.
 */
export function validateExt(target: string): Validator<Ext | undefined> {
  return (value, path, _record, context, existing) => {
    const input = assertPlainObject(value, path)
    const ext: Ext = isPlainObject(existing?.ext) ? (clone(existing.ext) as Ext) : {}
    for (const [id, entry] of Object.entries(input)) {
      const fields = registeredPlugins().find((plugin) => plugin.id === id)?.ext[target]
      if (!fields || isForbiddenKey(id)) fail('UNKNOWN_FIELD', `${path}.${id} is not a known field`)
      if (entry === null) delete ext[id]
      else
        ext[id] = validateRecord(entry, fields, `${path}.${id}`, context, isPlainObject(ext[id]) ? ext[id] : undefined)
    }
    return Object.keys(ext).length ? ext : undefined
  }
}

/** A field for plugin data on the records of a collection. */
export function ext(target: string): Field<Ext, 'optional'> {
  return optional(validateExt(target))
}
