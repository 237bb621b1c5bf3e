/*
 * Joins the staff pages, the line sheet, the review and the manager forms into one screen. Their
 * actions go into a single map, and a click looks up the name on its button there. All parts share
 * one way to tell who is acting.
 */
import { openTab } from '../client/on-screen.ts'
import '../ui/styles/staff.css'
import '../ui/styles/staff-count.css'
import { staffActor } from '../../shared/access/owner-key.ts'
import type { Action, Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { createLineSheet, type LineSheetDeps } from './line-sheet.ts'
import { createManagerForms } from './manager-forms.ts'
import { createStaffPages, REVIEW_TAB } from './pages.ts'
import { createReview } from './review.ts'
import type { SheetKind } from './words.ts'

/** The staff pages, with the sheets that they open. */

const SHEETS: readonly SheetKind[] = [
  ...(['count', 'delivery', 'stockop', 'task'] as const),
  ...(['transfer-request', 'transfer-approve', 'transfer-ship', 'transfer-receive'] as const),
]

export function createStaffUI(client: Client, deps: Omit<LineSheetDeps, 'actorId'>) {
  // Evaluated at each call, so a change of the acting person is noticed without building the
  // screen again.
  const actorId = () => staffActor(client.state, client.actor())
  const sheet = createLineSheet(client, { ...deps, actorId })
  // The name of a sheet kind is also the name of the action that opens it.
  const openActions = SHEETS.map((kind): [string, Action] => [kind, ({ dataset }) => sheet.open(kind, dataset.id)])

  // If two parts use the same name, the later entry replaces the earlier one.
  const actions = new Map<string, Action>([
    ...openActions,
    ...Object.entries<Action>(sheet.actions),
    ...Object.entries(createReview(client, { actorId }).actions),
    ...Object.entries(createManagerForms(client, { actorId, sheet }).actions),
    [
      'review-queue',
      () => {
        // A second press leaves the review tab again.
        openTab(client.page, client.page.tab === REVIEW_TAB ? '' : REVIEW_TAB)
        client.render()
      },
    ],
  ])

  /** Runs the action named in `data-staff-action`. An error shows in the sheet of its button. */
  async function runAction(button: HTMLElement): Promise<void> {
    try {
      // Awaited, so that a rejected promise is caught too. An unknown name does nothing.
      await actions.get(button.dataset.staffAction ?? '')?.(button)
    } catch (error) {
      // An error that the sheet can't show is thrown on, so it isn't lost.
      if (!sheet.showError(button, error)) throw error
    }
  }

  return {
    ...createStaffPages(client, { actorId }),
    actions: { staff: runAction },
    /** Saves the draft of the open sheet. */
    flush: sheet.flush,
  } satisfies Screen & Record<string, unknown>
}
