import { createDevicePurpose } from '../../device/fleet/device-purpose.ts'
import type { Subject } from './subject.ts'

/** This device may be told to be something else, also while somebody works on it. */
export const purpose: Subject = {
  atOnce({ client, identity, sheets, adds }) {
    const { page } = client
    const isIdle = () => identity.locked() || !(page.busy || page.basket.length || sheets.modalOpen())
    const { takeUp, soon } = createDevicePurpose(client, { isIdle })
    adds.add('session', { shown: () => void takeUp() })
    adds.add('banner', soon)
    return []
  },
}
