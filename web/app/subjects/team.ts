/*
 * Adds attendance and commissions to screens of the core, and loads the code of the time clock and
 * earnings when their pages open. The small buttons and rows are imported directly, because the
 * lock screen and settings need them before either page is opened. The loaders take photos, the
 * PIN check and the opening of external links from the till.
 */
import { type Screen, whenOpened } from '../../client/screen.ts'
import { printBrowser } from '../../documents/printing.ts'
import { punchButton, punchIcon, shiftAttendanceHtml } from '../../plugins/team/attendance.ts'
import { commissionsButton, commissionsRow } from '../../plugins/team/commissions-row.ts'
import type { Core } from '../core.ts'
import type { Subject } from './subject.ts'
import type { Till } from './till.ts'

async function loadTimeclock({ client, platform }: Core, { photos, verifyStaffPin }: Till) {
  const { createTimeclockUI } = await import('../../plugins/team/timeclock.ts')
  return createTimeclockUI(client, {
    document: platform.page,
    verifyStaffPin,
    takeSelfie: photos.takeSelfie,
  })
}

async function loadEarnings({ client, platform }: Core, { openExternal }: Till) {
  const [{ createServicePoolUI }, { createCommissionsUI }] = await Promise.all([
    import('../../plugins/team/service-pool.ts'),
    import('../../plugins/team/commissions.ts'),
  ])
  const { page: document } = platform
  const pool = createServicePoolUI(client, {
    document,
    commissions: () => commissionsButton(client),
    print: (markup, width) => printBrowser(document, markup, width),
    openExternal,
  })
  // Opening the service pool also brings the commissions, so its button finds a handler already
  // loaded.
  return { parts: [pool, createCommissionsUI(client, { document })] } satisfies Screen
}

export const team: Subject = (core, till) => {
  const { client, extensions, platform } = core
  extensions.add('lock', punchButton, 'team')
  // Only the app host gets this icon in the top bar; the lock button is added everywhere.
  if (platform.host === 'app') extensions.add('topBar', punchIcon, 'team')
  extensions.add('settingsRow', () => commissionsRow(client), 'team')
  extensions.add('shift', (shift) => shiftAttendanceHtml(client.state, shift, Date.parse(client.now())))
  return [
    whenOpened(['timeclock'], () => loadTimeclock(core, till)),
    whenOpened(['service-pool'], () => loadEarnings(core, till)),
  ]
}
