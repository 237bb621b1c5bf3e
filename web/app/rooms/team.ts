/*
 * Adds staff attendance to the lock screen, the shift and, in the app only, the top bar. The
 * timeclock and its photo compression are imported when `timeclock` is first needed.
 */
import { punchButton, punchIcon, shiftAttendanceHtml } from '../../plugins/team/attendance.ts'
import type { Core } from '../core.ts'
import type { Room } from '../room.ts'
import { whenOpened } from '../screen.ts'
import type { Till } from '../till.ts'

async function timeclock({ client, platform }: Core, { photos, verifyStaffPin }: Till) {
  const [{ createTimeclockUI }, { compressStaffPhoto }] = await Promise.all([
    import('../../plugins/team/timeclock.ts'),
    import('../../staff/small-photo.ts'),
  ])
  return createTimeclockUI(client, {
    ...{ document: platform.page, verifyStaffPin },
    async takeSelfie() {
      const photo = await photos.takeSelfie()
      // Without a selfie, the empty result is passed on and nothing is compressed.
      return photo && compressStaffPhoto(photo)
    },
  })
}

export const team: Room = {
  atOnce({ client, adds, platform }) {
    adds.add('lock', punchButton, 'team')
    if (platform.host === 'app') adds.add('topBar', punchIcon, 'team')
    // The time is read inside the callback, so each drawing of a shift uses the current one.
    adds.add('shift', (shift) => shiftAttendanceHtml(client.state, shift, Date.parse(client.now())))
    return []
  },
  whenAsked: (core, till) => [whenOpened(['timeclock'], () => timeclock(core, till))],
}
