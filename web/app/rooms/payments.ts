import { createRowProof } from '../../checkout/row-proof.ts'
import type { Room } from '../room.ts'

export const payments: Room = {
  atOnce({ client, adds }, { payment, photos }) {
    const proof = createRowProof(client, payment, photos.takePhoto)
    adds.add('payment', proof)
    return [proof]
  },
}
