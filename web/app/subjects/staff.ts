/*
 * Registers the staff pages and loads their code when one of them is opened. The count of pending
 * tasks is registered at once, because it reads just the shared state. `loadStaffApp` then creates
 * the app and the tasks page together, and adds the saving of drafts to the session, which matters
 * only once there is an app that can hold them.
 */
import { staffPendingCount } from '../../../shared/staff/open-work.ts'
import { type Screen, whenOpened } from '../../client/screen.ts'
import type { createStaffUI } from '../../staff/staff.ts'
import type { Core } from '../core.ts'
import type { Subject } from './subject.ts'
import type { Till } from './till.ts'

/**
 * Derived from the staff app's own parameter, so the two can't drift apart. The import is
 * type-only and loads no code.
 */
type ReviewedTransfer = Awaited<ReturnType<Parameters<typeof createStaffUI>[1]['reviewTransfer']>>

/** The settings have this page, too, but load the code for its buttons separately. */
async function loadTeamPage(client: Core['client']) {
  const [{ createStaffAccess }, { createRolesUI }, { createTeamPage }] = await Promise.all([
    import('../../access/staff-access.ts'),
    import('../../access/roles-editor.ts'),
    import('../../settings/team-page.ts'),
  ])
  const { rolesSummary } = createStaffAccess(client)
  return createTeamPage(client, { rolesSummary, roleList: createRolesUI(client).list, enrollRow: () => false })
}

async function loadStaffApp({ client, platform, extensions }: Core, { photos, scan }: Till) {
  const [{ createStaffUI: createApp }, { createTasksPage }, team] = await Promise.all([
    import('../../staff/staff.ts'),
    import('../../staff/tasks-page.ts'),
    loadTeamPage(client),
  ])
  const { page: document } = platform
  const app = createApp(client, {
    document,
    cameraScan: scan.cameraScan,
    takePhoto: photos.takePhoto,
    async reviewTransfer(id) {
      const { envelope, page } = client
      // Without an envelope, in the demo or without network no request is sent, and the caller
      // must cope with `null`.
      if (!envelope || envelope.demo || client.networkDown()) return null
      const staffId = client.actor()
      // A grant counts only for the member it was given to. If another member acts now, it is left
      // out of the request instead of being sent under the wrong name.
      const grant = page.currentGrant?.staffId === staffId ? page.currentGrant.grant : undefined
      const body = { id, staffId, deviceId: envelope.deviceId, ...(grant && { grant }) }
      return (await client.request('POST', '/api/staff/transfer-review', body)) as ReviewedTransfer
    },
  })
  extensions.add('session', { saveDrafts: app.flush })
  // Save input when the app goes to the background, since the phone may run out of battery.
  const saveDrafts = () => void app.flush().catch(console.error)
  document.addEventListener('visibilitychange', () => document.hidden && saveDrafts())
  document.defaultView?.addEventListener('pagehide', saveDrafts)
  return { parts: [app, createTasksPage(client, { ...photos, team })] } satisfies Screen
}

export const staff: Subject = (core, till) => {
  const { client, extensions } = core
  extensions.add('session', {
    pendingTasks: (staffId) => staffPendingCount(client.state, staffId, client.page.activeStore),
  })
  return [
    whenOpened(
      ['staff-stockops', 'staff-counts', 'staff-deliveries', 'staff-transfers', 'staff-activity', 'tasks'],
      () => loadStaffApp(core, till),
    ),
  ]
}
