import { allowedPayload } from '../../shared/access/predicates.ts'
import { findById, type PlainObject } from '../../shared/core/validate.ts'
import { changedFields } from '../../shared/schemas/changes.ts'
import { valuesBeforeEdit } from '../../shared/schemas/concurrent-edits.ts'
import { rowsOf } from '../../shared/schemas/fields.ts'
import type { RowChange } from '../../shared/setup/commands.ts'
import { ENTITY_SCHEMAS } from '../../shared/setup/entity-schemas.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import type { Screen } from '../client/screen.ts'
import { type ServerClient, sendToServer } from '../client/send-to-server.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { textButton } from '../ui/kit.ts'

/** Saves and deletes the rows of a shop's setup. */

/** Sends only the fields that differ from the opened row, and nothing if there are none. */
export async function saveEntity(
  client: Pick<Client, 'state' | 'command' | 'roleId'>,
  entity: string,
  opened: object | undefined,
  row: PlainObject & { id: string },
): Promise<void> {
  const changes = changedFields(ENTITY_SCHEMAS[entity]?.fields ?? {}, opened, row)
  const allowed = allowedPayload(client.roleId(), entity, changes, client.state)
  if (opened && Object.keys(allowed).length === 1) return
  const edited = opened && { known: valuesBeforeEdit(opened, allowed) }
  // Many forms make such rows, so no type checks their fields here.
  const changed: RowChange = { ...allowed, ...edited, id: row.id }
  await client.command('entity.upsert', changed, { entity })
}

export type RemovingClient = ServerClient & Pick<Client, 'networkDown'>

/**
 * Deletes a row of the setup. Receipts that this device no longer has may still need the row: so the server answers
 * first, unless there is no connection.
 */
export async function deleteRow(client: RemovingClient, entity: string, id: string): Promise<void> {
  try {
    if (!client.networkDown()) return await sendToServer(client, 'entity.delete', { id }, { entity })
  } catch (error) {
    // Otherwise, the connection has just broken.
    if (!client.networkDown()) throw error
  }
  await client.command('entity.delete', { id }, { entity })
}

type EntitiesClient = RemovingClient & Pick<Client, 'state' | OpensSheets>

export function createEntityActions(client: EntitiesClient) {
  /** Asks before it deletes the row. The question replaces the row's form. */
  function deleteEntity(button: HTMLElement): void {
    const { id = '', entity = '' } = button.dataset
    const hasSwitch = Boolean(button.closest?.('form')?.querySelector('[name="active"]'))
    const row = findById(rowsOf<{ id: string; name?: string }>({ ...client.state }, entity), id)
    const confirm = async () => {
      await deleteRow(client, entity, id).catch((error) => {
        // The usual text suggests switching the row off.
        throw error.code === 'DELETE_BLOCKED' && !hasSwitch ? new Error(t('edit.deleteInUse')) : error
      })
      finishSheet(client, t('edit.deleted'))
    }
    const text = html`<p>${t('edit.deleteBody', { name: row?.name || id })}</p>`
    const options = { kind: 'dialog', danger: true, submit: t('edit.confirmDelete') } as const
    client.showModal(t('edit.deleteTitle'), text, confirm, options)
  }

  return { actions: { 'delete-entity': deleteEntity } } satisfies Screen
}

export const deleteButton = (entity: string, id: string, label = t('common.delete')): Markup =>
  textButton(label, 'delete-entity', { id, danger: true, icon: 'trash', attrs: { 'data-entity': entity } })
