/*
 * Adds the charge row to `payment` at once and returns an empty list.
 */
import { createChargeRow } from '../../accounts/charge-row.ts'
import type { Room } from '../room.ts'

export const accounts: Room = {
  atOnce({ client, adds }) {
    adds.add('payment', createChargeRow(client))
    return []
  },
}
