/*
 * Follows `deleteRow` down both paths after it has asked the server: a refusal reaches the caller,
 * and a lost connection falls back to the client's own command.
 */
import { expect, test, vi } from 'vitest'
import { command } from '../../shared/testing/shop.ts'
import { deleteRow, type RemovingClient } from './entities.ts'

const record = command('entity.delete', { id: 'tab' }, { entity: 'paymentMethods' })

function clientWith(more: object) {
  const send = vi.fn(async () => record)
  const client = { command: send, sync: async () => undefined, persist: async () => undefined, ...more }
  return { send, remove: () => deleteRow(client as unknown as RemovingClient, 'paymentMethods', 'tab') }
}

test('deleting a row reports at once that the server refused it', async () => {
  const refused = { ...record, code: 'DELETE_BLOCKED', message: 'Still in use' }
  const { remove } = clientWith({ envelope: { outbox: [], rejected: [refused] }, networkDown: () => false })
  await expect(remove()).rejects.toMatchObject({ code: 'DELETE_BLOCKED' })
})

test('deleting a row is queued if the connection has just broken', async () => {
  // Only the first call answers false, so `deleteRow` starts by asking the server. Later calls
  // answer true, so an error from that attempt leads to the queued command instead of being
  // thrown.
  const networkDown = vi.fn(() => true).mockReturnValueOnce(false)
  const { send, remove } = clientWith({ envelope: { outbox: [record] }, networkDown })
  await remove()
  expect(send).toHaveBeenLastCalledWith('entity.delete', { id: 'tab' }, { entity: 'paymentMethods' })
})
