import { staffPendingCount } from '../../../shared/staff/waiting.ts'
import { type Screen, whenOpened } from '../../client/screen.ts'
import type { createStaffUI } from '../../staff/staff.ts'
import type { Core } from '../core.ts'
import type { Subject } from './subject.ts'
import type { Till } from './till.ts'

type Requested = Awaited<ReturnType<Parameters<typeof createStaffUI>[1]['reviewTransfer']>>

/** As in the settings, whose buttons come with their own code. */
async function teamPage(client: Core['client']) {
  const [{ createStaffAccess }, { createRolesUI }, { createTeamPage }] = await Promise.all([
    import('../../access/staff-access.ts'),
    import('../../access/roles-editor.ts'),
    import('../../settings/team-page.ts'),
  ])
  const { rolesSummary } = createStaffAccess(client)
  return createTeamPage(client, { rolesSummary, roleList: createRolesUI(client).list, enrollRow: () => false })
}

async function staffApp({ client, platform, adds }: Core, { photos, scan }: Till) {
  const [{ createStaffUI: createApp }, { createTasksPage }, team] = await Promise.all([
    import('../../staff/staff.ts'),
    import('../../staff/tasks-page.ts'),
    teamPage(client),
  ])
  const { page: document } = platform
  const app = createApp(client, {
    document,
    cameraScan: scan.cameraScan,
    takePhoto: photos.takePhoto,
    async reviewTransfer(id) {
      const { envelope, page } = client
      if (!envelope || envelope.demo || client.networkDown()) return null
      const staffId = client.actor()
      const grant = page.currentGrant?.staffId === staffId ? page.currentGrant.grant : undefined
      const asked = { id, staffId, deviceId: envelope.deviceId, ...(grant && { grant }) }
      return (await client.request('POST', '/api/staff/transfer-review', asked)) as Requested
    },
  })
  adds.add('session', { saveDrafts: app.flush })
  // Whoever puts the phone away, or runs out of battery, finds what was typed.
  const leaves = () => void app.flush().catch(console.error)
  document.addEventListener('visibilitychange', () => document.hidden && leaves())
  document.defaultView?.addEventListener('pagehide', leaves)
  return { parts: [app, createTasksPage(client, { ...photos, team })] } satisfies Screen
}

export const staff: Subject = {
  atOnce({ client, adds }) {
    adds.add('session', {
      pendingTasks: (staffId) => staffPendingCount(client.state, staffId, client.page.activeStore),
    })
    return []
  },
  whenAsked: (core, till) => [
    whenOpened(
      ['staff-stockops', 'staff-counts', 'staff-deliveries', 'staff-transfers', 'staff-activity', 'tasks'],
      () => staffApp(core, till),
    ),
  ],
}
