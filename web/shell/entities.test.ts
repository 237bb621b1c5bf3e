import { expect, test } from 'vitest'
import { command } from '../../shared/testing/shop.ts'
import { deleteRow, type RemovingClient } from './entities.ts'

test('deleting a row reports at once that the server refused it', async () => {
  const record = command('entity.delete', { id: 'tab' }, { entity: 'paymentMethods' })
  const client = {
    envelope: { outbox: [], rejected: [{ ...record, code: 'DELETE_BLOCKED', message: 'Still in use' }] },
    command: async () => record,
    sync: async () => undefined,
    persist: async () => undefined,
    networkDown: () => false,
  }
  await expect(deleteRow(client as unknown as RemovingClient, 'paymentMethods', 'tab')).rejects.toMatchObject({
    code: 'DELETE_BLOCKED',
  })
})
