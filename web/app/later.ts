import type { PageKey } from '../shell/page-list.ts'

/**
 * What screens ask for and nobody builds yet. A screen then shows no button for it, or leaves the rule to the engine,
 * which refuses with a code. Each row goes when its unit is wired; the file ends empty.
 */

const drafts = { saveDrafts: null }

export const LATER = {
  /** They stand in the list of pages, and in no menu until they have a screen. */
  pages: [
    'staff-stockops',
    'staff-counts',
    'staff-deliveries',
    'staff-transfers',
    'staff-activity',
    'timeclock',
    'customers',
    'tasks',
    'accounts',
    'receivables',
    'payment-review',
    'prepaid',
    'service-pool',
    'folios',
    'orders',
    'integrations',
    'fiscal',
  ] satisfies PageKey[],
  /** Places for plugins that no screen draws. */
  slots: ['customer.panel'] as const,
  checkout: {
    display: null,
    payAttempt: null,
  },
  /** Orders for another day, taken at the till. */
  pos: { ordersAhead: false },
  /** A menu read from its photo. */
  catalogue: { menuImport: false },
  sales: { paymentProofsOf: null },
  bills: { onBill: null },
  shifts: { shiftAttendanceHtml: null },
  session: { ...drafts, stopRelay: null },
  grants: { ...drafts, pendingTasks: null },
  setup: drafts,
  login: { timeClock: null },
  fleet: { latestVersion: null },
  /** Of the screen that faces the customer. */
  settings: { display: null },
}
