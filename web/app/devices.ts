import { createPrintsPage } from '../device/prints-page.ts'
import type { Core } from './core.ts'
import type { Till } from './till.ts'

/** The pages about this device, its printers and the other tills. */

export const printJobs = ({ client, platform }: Core, till: Till) =>
  createPrintsPage(client, { ...till, preferences: platform.preferences })
