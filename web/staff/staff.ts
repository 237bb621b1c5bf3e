import { openTab } from '../client/on-screen.ts'
import '../ui/styles/staff.css'
import '../ui/styles/staff-count.css'
import { staffActor } from '../../shared/access/owner-key.ts'
import type { Action, Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { createLineSheet, type LineSheetDeps } from './line-sheet.ts'
import { createManagerForms } from './manager-forms.ts'
import { createStaffPages, REVIEW } from './pages.ts'
import { createReview } from './review.ts'
import type { SheetKind } from './words.ts'

/** The staff's own pages, with the sheets that they open. */

const SHEETS: readonly SheetKind[] = [
  ...(['count', 'delivery', 'stockop', 'task'] as const),
  ...(['transfer-request', 'transfer-approve', 'transfer-ship', 'transfer-receive'] as const),
]

export function createStaffUI(client: Client, deps: Omit<LineSheetDeps, 'actorId'>) {
  const actorId = () => staffActor(client.state, client.actor())
  const sheet = createLineSheet(client, { ...deps, actorId })
  const opens = SHEETS.map((kind): [string, Action] => [kind, ({ dataset }) => sheet.open(kind, dataset.id)])

  const actions = new Map<string, Action>([
    ...opens,
    ...Object.entries<Action>(sheet.actions),
    ...Object.entries(createReview(client, { actorId }).actions),
    ...Object.entries(createManagerForms(client, { actorId, sheet }).actions),
    [
      'review-queue',
      () => {
        openTab(client.page, client.page.tab === REVIEW ? '' : REVIEW)
        client.render()
      },
    ],
  ])

  /** Its buttons have names of their own, and tell what went wrong in the sheet where they stand. */
  async function act(button: HTMLElement): Promise<void> {
    try {
      await actions.get(button.dataset.staffAction ?? '')?.(button)
    } catch (error) {
      if (!sheet.refused(button, error)) throw error
    }
  }

  return {
    ...createStaffPages(client, { actorId }),
    actions: { staff: act },
    /** Writes what is being typed. */
    flush: sheet.flush,
  } satisfies Screen & Record<string, unknown>
}
